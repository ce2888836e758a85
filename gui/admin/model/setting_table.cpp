#include "gui/admin/model/setting_table.h"

#include <stdexcept>
#include <string>

#include "gui/admin/model/texts.h"

namespace Quellex::admin {
namespace {

constexpr Control numberField(std::string_view name, std::string_view label = {},
                              std::string_view unit = {}) {
  return {name, Control::numberBox, label, {Check::number, kTitle}, unit};
}

// The list table tells how a list is shown.
Setting listSetting(std::string_view page, const Kind& kind, std::vector<std::string_view> keys,
                    std::string_view name, std::vector<std::string_view> trace = {}) {
  return {.page = page, .kind = &kind, .keys = std::move(keys), .control = {name}, .trace = std::move(trace)};
}

}  // namespace

const std::vector<Setting>& settingTable() {
  using enum Control::Look;
  // clang-format off
  static const std::vector<Setting> table = {
      {.page = "IncomingListeningPort", .kind = &kNumber, .keys = {"listen_port"},
       .control = {"txtInPort", numberBox, "Inbound Listening Port", {Check::port, "Inbound Listening Port", 1}},
       .trace = {"MaxConcurrentConn"}},

      listSetting("ApprovedIP", kList, {"approved_ip_list"}, "lstApprovedIPs"),
      listSetting("BlockedIP", kList, {"blocked_ip_list"}, "lstBlockedIPs"),
      listSetting("IgnoreIPs", kList, {"ignored_ip_list"}, "lstIgnoredIPs"),
      listSetting("RBLs", kCheckList, {"rbl_list", "available_rbl_list"}, "lstRBLs"),
      listSetting("SURBLs", kCheckList, {"dnsbl_list", "available_dnsbl_list"}, "lstDnsbl"),
      listSetting("CountryBlocking", kList, {"blocked_country_list"}, "lstBlockedCountries"),
      listSetting("BlockedCharset", kList, {"blocked_charset_list"}, "tvCharsets"),
      listSetting("IgnoredCountries", kList, {"home_country_list"}, "lstIgnoredCountries"),
      listSetting("IgnoreDomains", kList, {"ignored_domain_list"}, "lstIgnDomain"),
      listSetting("PreferredLanguages", kList, {"home_language_list"}, "lstPrefLanguage"),
      listSetting("ApprovedDomains", kList, {"approved_domain_list"}, "lstAppDomain"),
      listSetting("BlockedDomains", kList, {"blocked_domain_list"}, "lstBlockDomain", {"LoadOutgoingServerList()"}),

      {.page = "Netcheck", .kind = &kText, .keys = {"snhost"}, .byDefault = "auto",
       .control = {"snhost"}},
      {.page = "NotificationUpgrades", .kind = &kSwitch, .keys = {"enable_upgrade_notification"},
       .control = {"NotificationUpgrades"}},
      {.page = "StatShare", .kind = &kBothSwitch, .keys = {"enable_stat_file", "enable_stat_file_upload_thread"},
       .control = {"StatShare"}},
      {.page = "RuleUpdate", .kind = &kSwitchedChoice, .keys = {"ruleupdate"}, .byDefault = "900",
       .control = {"cmbRuleUpdFreq", dropDown, "Rule Update Frequency"},
       .choices = {{"900", "Every 15 minutes"}, {"3600", "Every hour"}, {"86400", "Every day"},
                   {"604800", "Every week"}, {"2592000", "Every month"}},
       .trace = {"RuleUpdate"}},
      {.page = "Netcheck", .kind = &kText, .keys = {"netcheck"}, .byDefault = "no", .control = {"netcheck"},
       .fixed = true},
      {.page = "Netcheck", .kind = &kFeedSwitch, .keys = {"livefeed"}, .control = {"Netcheck"},
       .trace = {"NetCheck"}},

      {.page = "SubjectModification", .kind = &kSwitchedNumber, .keys = {"spam_subject", "spam_subject_threshold"},
       .control = {"txtSubjModThreshold", strength, "Add [quellex] to subject if spam score is at or above :",
                   {Check::threshold, "Subject Modification Threshold", 4}},
       .strengthPage = StrengthPage{"sldSubjModThreshold", "UpDown1", "optSubjMod", "lblStrengthDesc",
                                    "Subject Modification Threshold"},
       .trace = {"SubjectMod Threshold"}},
      {.page = "SpamFlagging", .kind = &kSwitchedNumber, .keys = {"spam_flag", "spam_flag_threshold"},
       .control = {"txtMsgModThreshold", strength, "Add X-Quellex-Flag header if spam score is at or above :",
                   {Check::threshold, "Spam Flagging Threshold", 3}},
       .strengthPage = StrengthPage{"sldMsgModThreshold", "udMsgModThreshold", "optFlag", "lblStrengthDescFlag",
                                    "Message Modification Threshold", true, true},
       .trace = {"Flag Threshold"}},
      {.page = "OESpamThreshold", .kind = &kText, .keys = {}, .byDefault = "90",
       .control = {"txtOESpamThreshold", strength,
                   "Filter messages to Quellex folder in Outlook Express if score is at or above",
                   {Check::threshold, "Outlook Express Spam Threshold"}},
       .strengthPage = StrengthPage{"sldOESpamThreshold", "udOESpamThreshold", "optOESpamThresholdMod",
                                    "lblOESpamThresholdDesc", "Outlook Express Spam Threshold", false, true}},
      // The proxy goes by the first key.
      {.page = "ScoringTimeout", .kind = &kSwitchedNumber,
       .keys = {"scoring_timeout", "spam_timeout_value", "spam_timeout"},
       .control = {"txtMaxTimeoutSpamChk", numberBox, "Maximum timeout for spam check:",
                   {Check::number, "Maximum Timeout", 2}, "Seconds"},
       .trace = {"Spam Timeout"}},

      {.page = "ProxySupport", .kind = &kSwitch, .keys = {"use_proxy_server"}, .control = {"ProxySupport"},
       .trace = {"HTTP Proxy Server"}},
      {.page = "NotSentToMe", .kind = &kCheckBox, .keys = {"restrict_to_me"}, .control = {"restrict_to_me"},
       .trace = {"Restrict to me"}},

      {.page = "ScanOE", .kind = &kSwitch, .keys = {"oe_scan"}, .control = {"ScanOE"}, .trace = {"OE Scan"}},
      {.page = "ScanOE", .kind = &kChoice, .keys = {"oe_scan_frequency"},
       .control = {"cmbOEScanFrequency", dropDown, "Scan Outlook Express folders every"},
       .choices = {{"30", "half hour"}, {"60", "hour"}, {"3600", "day"}}},
      {.page = "ScanOE", .kind = &kText, .keys = {"oe_block_folder"},
       .control = {"txtOEBlockFolderName", textBox, "Outlook Express Block folder name:", {Check::otherFolder, "", 7}},
       .partner = "txtOEApproveFolderName"},
      {.page = "ScanOE", .kind = &kText, .keys = {"oe_approve_folder"},
       .control = {"txtOEApproveFolderName", textBox, "Outlook Express Approve folder name:", {Check::otherFolder}},
       .partner = "txtOEBlockFolderName", .trace = {"OE Block/Approve folders"}},
      {.page = "ScanOE", .kind = &kCheckBox, .keys = {},
       .control = {"chkDoNotRemoveScanned", checkBox,
                   "Do not remove scanned email addresses when messages in your Block/Approve folders are removed"},
       .hidden = true},

      {.page = "ProxySupport", .kind = &kHost, .keys = {"proxy_host"},
       .control = {"txtProxyServer", textBox, "Proxy Server", {Check::server, "Proxy Server", 6, true}},
       .second = {"txtProxyPort", numberBox, "Proxy Port", {Check::numberOrEmpty, "Proxy Port", 5, true}}},
      {.page = "ProxySupport", .kind = &kLogin, .keys = {"proxy_userpwd"},
       .control = {"txtProxyUsername", textBox, "Proxy Username"},
       .second = {"txtProxyPassword", passwordBox, "Proxy Password"},
       .trace = {"HTTP Proxy Server Info"}},

      {.page = "SPF", .kind = &kSwitch, .keys = {"enable_spf"}, .control = {"SPF"}, .writtenAtOnce = "no"},
      {.page = "EnableRules", .kind = &kSwitch, .keys = {"enable_rules"}, .control = {"EnableRules"}},
      {.page = "EnableRules", .kind = &kCheckBox, .keys = {"extended_rules"},
       .control = {"chkEnableExtendedRules", checkBox, "Enable extended rules"}},

      {.page = "WordTraining", .kind = &kSwitch, .keys = {"enable_word_training"}, .control = {"WordTraining"}},
      {.page = "WordTraining", .kind = &kNumber, .keys = {"max_word_entries"},
       .control = numberField("txtMaxWordEntries", "Maximum number of word entries")},
      {.page = "WordTraining", .kind = &kNumber, .keys = {"min_training"},
       .control = numberField("txtMinTraining", "Minimum training")},
      {.page = "WordTraining", .kind = &kEitherOr, .keys = {"full_training_weight"},
       .control = {"lblTrainingWeight", buttons, "Training Weight"},
       .choices = {{"no", "Low", "optLowTrainingWeight"}, {"yes", "High", "optHighTrainingWeight"}}},

      {.page = "RBLExpert", .kind = &kCheckBox, .keys = {"rbl_multi_hit", "dnsbl_multi_hit"},
       .control = {"chkRBLMultiHit", checkBox, "Enable BL Multi Hit"}, .hidden = true},
      {.page = "RBLExpert", .kind = &kNumber, .keys = {"rbl_timeout", "dnsbl_timeout"},
       .control = numberField("txtRBLTimeout", "BL Timeout", "Seconds")},
      {.page = "RBLExpert", .kind = &kNumber, .keys = {"rbl_max_ips", "dnsbl_max_ips"},
       .control = numberField("txtMaxRBLIPs", "Maximum number of IPs/Domains to query against BLs")},
      {.page = "RBLExpert", .kind = &kRange, .keys = {"rbl_threshold", "dnsbl_threshold"},
       .control = numberField("txtMinRBLThreshold", "BL Threshold"), .second = numberField("txtMaxRBLThreshold")},

      {.page = "Expert", .kind = &kRange, .keys = {"auto_training_threshold"},
       .control = numberField("txtMinAutoTrainingThreshold", "Auto Training Threshold"),
       .second = numberField("txtMaxAutoTrainingThreshold"), .group = "Thresholds"},
      {.page = "Expert", .kind = &kRange, .keys = {"netcheck_threshold"},
       .control = numberField("txtMinNetcheckThreshold", "Netcheck Threshold"),
       .second = numberField("txtMaxNetcheckThreshold"), .group = "Thresholds"},
      {.page = "Expert", .kind = &kText, .keys = {}, .control = numberField("txtMsgReadSize", "Message read size"),
       .group = "Thresholds", .hidden = true},
      {.page = "Expert", .kind = &kText, .keys = {}, .control = numberField("txtMsgScanSize", "Message scan size"),
       .group = "Thresholds", .hidden = true},
      {.page = "Expert", .kind = &kCheckBox, .keys = {"add_scoring_summary"},
       .control = {"chkAddScoringSummary", checkBox, "Add spam analysis header to every message."},
       .group = "Spam Analysis Header"},
      {.page = "Expert", .kind = &kCheckBox, .keys = {"enable_realtime_spf"},
       .control = {"chkRealTimeSPF", checkBox, "Use real time SPF checks."}, .group = "Sender Policy Framework"},
      {.page = "Expert", .kind = &kCheckBox, .keys = {"enable_all_spf"},
       .control = {"chkSPFPolicy", checkBox, "Check all sender domains for SPF policy."},
       .group = "Sender Policy Framework", .partner = "chkRealTimeSPF"},
      {.page = "Expert", .kind = &kChoice, .keys = {"extrainfo_verbose_level"},
       .control = {"cmbVerboseLevel", dropDown, "Spam analysis header verbose level."},
       .group = "Spam Analysis Header", .choices = {{"0", "Low"}, {"1", "Medium"}, {"2", "High"}},
       .trace = {"Load Approved/Blocked sender list", "End of PopulateFormPOP3"}},
  };
  // clang-format on
  return table;
}

const Setting& settingOf(std::string_view control) {
  for (const Setting& row : settingTable()) {
    if (row.control.name == control) return row;
  }
  throw std::logic_error("no setting " + std::string(control));
}

const Setting* switchOf(std::string_view node) {
  for (const Setting& row : settingTable()) {
    if (row.page == node && row.kind->inTree) return &row;
  }
  return nullptr;
}

}  // namespace Quellex::admin
