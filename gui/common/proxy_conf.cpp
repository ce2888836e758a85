#include "gui/common/proxy_conf.h"

#include "apps/common/installation.h"
#include "engine/base/text.h"
#include "gui/common/procedures.h"
#include "gui/common/text_file.h"

namespace Quellex {
namespace {

constexpr const char* kTemplateName = "default_quellex.conf";
constexpr std::string_view kMailPort = "25";

// A file gets a line for each of these with the first save.
constexpr std::string_view kWrittenWhenMissing[] = {
    "full_training_weight",
    "scoring_timeout",
    "spam_timeout",
    "ruleupdate",
    "enable_rules",
    "extended_rules",
    "enable_word_training",
    "max_word_entries",
    "min_training",
    "rbl_multi_hit",
    "rbl_timeout",
    "rbl_max_ips",
    "dnsbl_max_ips",
    "rbl_threshold",
    "auto_training_threshold",
    "netcheck_threshold",
    "spam_flag_threshold",
    "spam_subject_threshold",
    "spam_reject_threshold",
    "enable_fingerprint_cache",
    "training_write_buffer",
    "add_scoring_summary",
};

// Offered to choose from. None is asked before the user has chosen it. Each answers only for what it calls
// spam, or names the answer that says so: a bare zone takes every answer.
constexpr std::pair<std::string_view, std::string_view> kOfferedZones[] = {
    {"available_rbl_list",
     "b.barracudacentral.org,bl.mailspike.net,bl.spamcop.net,bl.spameatingmonkey.net,"
     "dnsbl-1.uceprotect.net,psbl.surriel.com,sbl-xbl.spamhaus.org,truncate.gbudb.net"},
    {"available_dnsbl_list",
     "black.uribl.com,dbl.spamhaus.org:127.0.1.2:100,dbl.spamhaus.org:127.0.1.4:100,"
     "dbl.spamhaus.org:127.0.1.5:100,dbl.spamhaus.org:127.0.1.6:100,uribl.spameatingmonkey.net"},
};

std::string joined(const EntryList& list) {
  std::vector<std::string> entries = list.Get();
  std::erase(entries, "");
  std::string text;
  joinStrings(text, entries, ",");
  return text;
}

std::string serverEntry(std::string_view host, std::string_view port) {
  return std::string(host).append(":").append(port);
}

}  // namespace

EntryList::AddResult EntryList::Add(std::string_view entry) {
  if (isBlank(entry)) return blank;
  if (Exists(entry)) return present;
  entries_.Add(std::string(entry));
  return added;
}

QXProxyConf::QXProxyConf(Messenger& user, SiteSettings site, Role role)
    : user_(user), site_(std::move(site)), role_(role) {
#define QUELLEX_LIST_KEY(key, Whole, One) key,
  for (const char* key : {QUELLEX_LIST_SETTINGS(QUELLEX_LIST_KEY) kOutgoingServer.data()}) lists_[key];
#undef QUELLEX_LIST_KEY
}

void QXProxyConf::ConfigurationFile(const std::string& path) {
  settings_.ConfigFile(path);
  if (FileExists(path)) return;
  if (const auto text = readTextFile(program_folder() + "conf/" + kTemplateName)) {
    writeTextFile(path, *text, true);  // as the installation makes it: it may come to hold a password
  } else {
    user_.tell({std::string("Can not find ") + kTemplateName});
  }
}

void QXProxyConf::Load() {
  settings_.Load();
  for (auto& [key, entries] : lists_) entries = entriesOf(key);
  // What needs no disk comes first, so that the model is whole also when the file can't be written.
  addDefaults();
  if (role_ == Role::writer && FileExists(ConfigurationFile())) writeMissingHosts();
}

bool QXProxyConf::reloadIfChanged() {
  if (!settings_.changedOnDisk()) return false;
  Load();
  return true;
}

void QXProxyConf::addDefaults() {
  for (const auto& [key, zones] : kOfferedZones) {
    if (list(key).Get().empty()) SetValue(key, zones);
  }
  if (!Exists("extended_rules") && !Exists("extended_rules2")) SetValue("extended_rules2", "no");
  for (const std::string_view key : kWrittenWhenMissing) {
    if (GetValue(key).empty()) SetValue(key, silentSetting(key));
  }
}

// By words that stand for the hosts of site.conf: most installations name theirs later, if ever.
void QXProxyConf::writeMissingHosts() {
  const auto setAndWrite = [this](std::string_view key, std::string_view value) {
    SetValue(key, value);
    WriteValue(key, value);
  };
  if (!Exists("snhost")) WriteValue("snhost", "auto");
  if (!Exists("livefeed")) {
    // The live feed took the place of the older network check, and takes over its switch.
    setAndWrite("livefeed", !Exists("netcheck") || isOn("netcheck") ? "yes" : "no");
    setAndWrite("netcheck", "no");
  }
  if (!Exists("stat_file_upload_url")) WriteValue("stat_file_upload_url", "auto");
}

void QXProxyConf::Save() {
  for (const auto& [key, entries] : lists_) {
    const std::string text = joined(entries);
    if (text != joined(entriesOf(key))) settings_.SetValue(key, text);
  }
  settings_.Save();
}

void QXProxyConf::SetValue(std::string_view key, std::string_view value) {
  settings_.SetValue(key, value);
  for (auto& [listKey, entries] : lists_) {
    if (equalNoCase(listKey, key)) entries = entriesOf(listKey);
  }
}

EntryList QXProxyConf::entriesOf(std::string_view key) const {
  EntryList entries;
  const std::string text = GetValue(key);
  if (text.empty()) return entries;
  for (std::string& piece : SplitList(text, {","})) {
    const bool lacksPort = key == kOutgoingServer && !piece.empty() && piece.find(':') == piece.npos;
    entries.entries_.Add(lacksPort ? serverEntry(piece, kMailPort) : std::move(piece));
  }
  return entries;
}

EntryList::AddResult QXProxyConf::Add_Outgoing_Server(std::string_view host, std::string& port) {
  if (isBlank(host)) return EntryList::blank;
  if (isBlank(port)) port = kMailPort;
  return list(kOutgoingServer).Add(serverEntry(host, port));
}

bool QXProxyConf::Exists_Outgoing_Server(std::string_view host, std::string_view port) const {
  return list(kOutgoingServer).Exists(serverEntry(host, port));
}

std::vector<std::string> QXProxyConf::Get_Outgoing_Ports() const {
  std::vector<std::string> ports = Get_Outgoing_Servers();
  for (std::string& entry : ports) entry.erase(0, entry.find(':') + 1);
  return ports;
}

std::vector<std::string> QXProxyConf::SplitList(std::string_view text,
                                                const std::vector<std::string>& delimiters) {
  std::vector<std::string> pieces;
  while (true) {
    size_t start = text.npos;
    size_t size = 0;
    for (const std::string& delimiter : delimiters) {
      const size_t at = delimiter.empty() ? text.npos : text.find(delimiter);
      if (at < start) std::tie(start, size) = std::pair(at, delimiter.size());
    }
    if (start == text.npos) break;
    pieces.emplace_back(trimmed(text.substr(0, start)));
    text = trimmed(text.substr(start + size));
  }
  pieces.emplace_back(text);
  return pieces;
}

}  // namespace Quellex
