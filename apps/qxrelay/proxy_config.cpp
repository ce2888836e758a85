/*
 * Turns named options into the fields of a ProxyConfig and prints the help text from the defaults
 * of that same struct. The table ties each pair of names to a member, so an ordinary setting needs
 * a row there and no code of its own. Two settings get extra treatment after the table has been
 * applied: the protocol is brought to lower case, and the config file may be set to nothing.
 * Sources are applied one after the other to the same object, so the order of these calls decides
 * which value stays.
 */
#include "apps/qxrelay/proxy_config.h"

#include "apps/qxrelay/score_tagger.h"
#include "engine/base/text.h"

namespace Quellex {

namespace {

using C = ProxyConfig;

// Each row: the long name, the field, the value of a number or switch that is named without one ({}: its
// default), and the short name.
constexpr RecordOption<ProxyConfig> kOptions[] = {
    {"--debug", &C::debug, false, "-d"},
    {"--config_dir", &C::config_dir, 0, "-D"},
    {"--esmtp_mode", &C::esmtp_mode, false, "-e"},
    {"--log_facility", &C::log_facility, 0, "-F"},
    {"--group", &C::group, 0, "-g"},
    {"--inetd_mode", &C::inetd_mode, false, "-i"},
    {"--idle_timeout", &C::idle_timeout, 0, "-I"},
    {"--spam_subject", &C::spam_subject, 0, "-j"},
    {"--connection_limit", &C::connection_limit, 40, "-L"},
    {"--listen_port", &C::listen_port, {}, "-l"},
    {"--qxserve_port", &C::qxserve_port},
    {"--mx_lookup", &C::mx_lookup, 0, "-m"},
    {"--strip_rcpt_defdomain", &C::strip_rcpt_defdomain, 0, "-o"},
    {"--outgoing_port", &C::outgoing_port, 25, "-p"},
    {"--quiet", &C::quiet, true, "-q"},
    {"--spam_reject", &C::spam_reject, 0, "-r"},
    {"--strip_rcpt_domain", &C::strip_rcpt_domain, 0, "-R"},
    {"--outgoing_server", &C::outgoing_server, 0, "-s"},
    {"--spam_flag", &C::spam_flag, 0, "-S"},
    {"--scoring_timeout", &C::scoring_timeout, {}, "-t"},
    {"--user", &C::user, 0, "-u"},
    {"--dynamic_conf", &C::dynamic_conf, false, "-y"},
    {"-P", &C::protocol, 0, "--protocol"},  // here the short name wins
    {"--use_internal_rpc", &C::use_internal_rpc, false},
    {"--use_secure_http", &C::use_secure_http, true},
    {"--netcheck_timeout", &C::netcheck_timeout, 300},
    {"--bind_address", &C::bind_address, 0, "-b"},
    {"--restrict_to_me", &C::restrict_to_me, false},
    {"--use_proxy_server", &C::use_proxy_server, false},
    {"--proxy_server", &C::proxy_server, 0},
    {"--proxy_port", &C::proxy_port, 0},
    {"--proxy_host", &C::proxy_host, 0},
    {"--proxy_userpwd", &C::proxy_userpwd, 0},
    {"--tmf", &C::tmf, 5},
    {"--use_previous_from", &C::use_previous_from, true},
    {"--dbg_verbose_level", &C::dbg_verbose_level, 0},
    {"--add_scoring_summary", &C::add_scoring_summary, false},
};

// A printf format whose conversions are filled by position in usageText(): adding, moving or
// removing one here needs the same change in the arguments there, with the matching type. A
// literal percent sign would have to be doubled. The text is kept apart from kOptions and doesn't
// list all of its rows, "--tmf" for one, so a new option doesn't show up here by itself.
constexpr const char* kUsage = R"(Quellex SMTP Proxy v%s

Usage: quellex [options]

Options:
 -b|--bind_address ipaddress:
    IP address to use when binding to interfaces.  If not specified then
    the operating system will choose a source address.
 -c|--config_file :
    Location of config file.
    (default "%s%s")
 -D|--config_dir :
    Location of configuration directory.  The configuration directory
    is where Quellex expects to find its main config file,
    as well as optional config files such as:
    approvedsenders and blockedsenders.
    (default "%s")
 -g|--group group:
     Group to run as. (default "%s")
 -h|--help:
    Display this message
 -j|--spam_subject
    If message has a spam score of this threshold, then the message's
    subject will be prepended with the string "%s"
    A value of 0 disables subject modification. (default %d)
 -I|--idle_timeout seconds:
    Idle connection timeout. Value of zero sets infinite timeout.
    (default %d)
 -l|--listen_port:
    Port to listen on. (default "%d")
 -L|--connection_limit number:
    Maximum number of connections to accept simultaneously. A value
    of zero sets no limit on the number of connections.  (default %d)
 -m|--mx_lookup servername
    Get list of outgoing servers by doing an MX lookup of servername.
    If no server is specified no lookup is performed.
 -p|--outgoing_port port:
    Outgoing port. (default "%d")
 -r|--spam_reject
    If message has a spam score of this threshold, then the message is
    rejected by returning SMTP error code "550" to the sending MTA.
    A value of 0 disables automatic rejection of spam. (default %d)
 -s|--outgoing_server servername
    Outgoing server. If a server is specified on the command line
    the servers listed in the "outgoingsmtp" file are ignored.
    Format is servername[:port].
 -S|--spam_flag
    If message has a spam score above this threshold, then an extra
    header (X-Quellex-Flag) is inserted into message.
    A value of 0 disables insertion of header. (default %d)
 -t|--scoring_timeout seconds:
    Quellex scoring timeout. Maximum time to wait for
    a spam score.  If timeout is exceeded, the 
    X-Quellex-Score header is set to 0. (default %d)
 -u|--user username:
    Username to run as. (default "%s")

)";

}  // namespace

// An option that is absent leaves its field alone, which is not the same as one named without a
// value: without "-L" the limit stays at 50 or at what an earlier source set, while a bare "-L"
// makes it 40.
void ProxyConfig::apply_options(const OptionStore& options) {
  applyOptions<ProxyConfig>(options, kOptions, *this);
  // isPop3() compares with a lower-case "pop", so "POP3" would otherwise start an SMTP gateway.
  toLower(protocol);
  // This option without a value means that no file is to be read.
  for (const char* name : {"-c", "--config_file"}) {
    // Has no row in the table because texts without a value keep their old content there, while
    // here the empty fallback must get through. When both names are given, the long one wins, as
    // it comes later in the loop, whatever their order on the command line.
    if (options.has(name)) config_file = options.get_string(name, 0, "");
  }
}

std::string usageText() {
  // A fresh object, so the help shows the built-in defaults and not the settings in force.
  const ProxyConfig d;
  // The order follows the conversions in kUsage, and config_dir appears twice because the text
  // names it for the file and for the directory. The temporary string made of kSubjectPrefix lives
  // until the call has returned, so its pointer stays valid long enough.
  return formatString(kUsage, "1.3", d.config_dir.c_str(), d.config_file.c_str(), d.config_dir.c_str(),
                      d.group.c_str(), std::string(kSubjectPrefix).c_str(), d.spam_subject, d.idle_timeout,
                      d.listen_port, d.connection_limit, d.outgoing_port, d.spam_reject, d.spam_flag,
                      d.scoring_timeout, d.user.c_str());
}

}  // namespace Quellex
