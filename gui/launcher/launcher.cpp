#include "gui/launcher/launcher.h"

#include <cerrno>
#include <cstdlib>
#include <cstring>

#include "apps/common/installation.h"
#include "engine/base/sender_name.h"
#include "engine/base/text.h"
#include "gui/common/procedures.h"
#include "gui/common/scan_time.h"
#include "platform/settings_store.h"

namespace Quellex {
namespace {

constexpr std::string_view kLoggedKeys =
    "approved_ip_list auto_training_threshold blocked_charset_list blocked_country_list blocked_ip_list "
    "dbg_verbose_level enable_fingerprint_cache enable_rules enable_word_training extended_rules "
    "extended_rules2 full_training_weight max_word_entries min_training netcheck netcheck_threshold oe_scan "
    "oe_scan_frequency protocol proxy_port proxy_server rbl_max_ips rbl_multi_hit rbl_threshold rbl_timeout "
    "ruleupdate restrict_to_me spam_flag spam_subject spam_timeout training_write_buffer use_internal_rpc "
    "use_previous_from use_proxy_server use_secure_https";

// Yes and no as 1 and 0.
std::string listed(std::string_view key, std::string value) {
  const std::string_view silent = silentSetting(key);
  if (silent == "yes" || silent == "no") return yesOrNo(value).value_or(silent == "yes") ? "1" : "0";
  return value;
}

std::string listingOf(const SettingsMap& file) {
  std::string text = "Settings:\n";
  for (const std::string_view key : splitViews(kLoggedKeys, " ")) {
    text.append(key).append(" = ").append(listed(key, settingIn(file, key))).append("\n");
  }
  return text;
}

std::string changeLists(const std::string& folder, std::string_view text, SenderLists::Mode mode) {
  const platform::FileLock lock = lock_list_files(folder);
  if (!lock) return folder + ": " + std::strerror(errno);
  SenderLists lists;
  const std::string unread = lists.load(folder);
  lists.add(text, mode);
  const std::string unwritten = lists.save(folder);
  return unread.empty() ? unwritten : unread;
}

}  // namespace

Launcher::Launcher(std::string folder)
    : folder_(std::move(folder)), log_(folder_ + "launcher.txt", folder_ + "launcher0.txt", 100'000) {}

void Launcher::start() {
  const std::string file = folder_ + "conf/quellex.conf";
  read_config_file(file, config_);
  log(listingOf(settingsOfFile(file)));
  open("qxserve");
}

void Launcher::open(const std::string& program) const { ShellOpen(folder_ + program, {}, folder_); }

void Launcher::tick(std::time_t now) {
  // The mail program leaves this mark when it changes its identity.
  platform::SettingsKey("HKCU\\Identities").remove("Changing");
  if (config_.oe_scan && IsScanDue(now)) StartScan(now);
}

bool Launcher::IsScanDue(std::time_t now) const {
  const std::chrono::seconds interval = scanInterval(intToString(config_.oe_scan_frequency));
  // A scan in the future was noted while the clock was wrong, so it counts as long ago.
  const auto longAgo = [&](std::time_t time) { return time <= now - interval.count() || time > now; };
  const std::string stored = platform::SettingsKey(kProductKey).readText("lastscan").value_or("");
  return (stored.empty() || longAgo(std::strtoll(stored.c_str(), nullptr, 10))) &&
         (!lastScan_ || longAgo(*lastScan_));
}

void Launcher::StartScan(std::time_t now) {
  platform::SettingsKey product(kProductKey);
  lastScan_.reset();
  if (!product.writeText("lastscan", std::to_string(now))) lastScan_ = now;
  product.writeText("LastOEScan", dateTimeText(now));
  open("boxsweep");
}

std::string Launcher::AddSender(std::string_view text, SenderLists::Mode mode) {
  log("AddSender::" + std::string(text) + "::" + folder_ + "conf/\n");
  const std::string failure = changeLists(folder_ + "conf", text, mode);
  NotifyOEPlugin(kListReload);
  if (failure.empty())
    return listedSender(typedEntry(text)).empty() ? "Please enter an email address or domain" : "";
  log("Error: " + failure);
  return "A list of senders could not be changed.\n" + failure;
}

}  // namespace Quellex
