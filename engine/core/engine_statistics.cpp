/*
 * Fills two tables, one with counts of message features and rules, the other with assertions and
 * API results, and writes them to the temporary folder when the options allow it. The message
 * table is replaced by each prepareMstat, and a reader holding the old one can finish with it. The
 * assertion table is made at first use and kept. prepareMstat has to run before messages or rules
 * are counted, because messages() is null until then.
 */
#include "engine/core/engine_statistics.h"

#include <algorithm>
#include <array>

#include "engine/base/log.h"
#include "engine/base/text.h"
#include "engine/base/version.h"
#include "engine/options/override.h"
#include "engine/options/settings.h"
#include "engine/update/rule_files.h"
#include "engine/zendo/text/feature_types.h"

namespace Quellex {
namespace {

// The order must follow the Assertion values, which serve as the index. A name inserted on one
// side only would shift the names behind it, and conditions would be counted under the wrong key.
constexpr std::array<std::string_view, 26> kAssertionNames = {
    "ASSERTLIVEFEEDENABLED_",
    "ASSERTSENDERIPCOUNT_",
    "ASSERTLIVEFEEDFAILURES_",
    "ASSERTRULESINIT_",
    "ASSERTRULESRETRIEVE_",
    "ASSERTLBLRESCOUNT_",
    "ASSERTDNSBLRESCOUNT_",
    "ASSERTREALTIMESPFENABLED_",
    "ASSERTLBLLISTENABLED_",
    "ASSERTRBLLISTENABLED_",
    "ASSERTINCORRECTDIRECTORYPERMISSION_",
    "ASSERTRULETRAININGENABLED_",
    "ASSERTRULESDOWNLOADFAILURES_",
    "ASSERTCOMPUTESCOREONESEC_",
    "ASSERTRULESDOWNLOADDISABLED_",
    "ASSERTDOMAININBODY_",
    "ASSERTFROMMISSING_",
    "ASSERTDNSBLLISTDEFAULT_",
    "ASSERTENABLERBLCHECKDEFAULT_",
    "ASSERTENABLERULESDEFAULT_",
    "ASSERTLBLLISTDEFAULT_",
    "ASSERTNETCHECKDEFAULT_",
    "ASSERTRBLLISTDEFAULT_",
    "ASSERTSPAMTHRESHOLDDEFAULT_",
    "ASSERTSPFFAILURE_",
    "ASSERTMSGNONENGLISH_",
};

// The place of a result is its column.
constexpr std::array kResultColumns = {0,     1001,  1002,  1003,  1004,  1005,  1006, 1007, 1008, 1009,
                                       10010, 10011, 10016, 10017, 10018, 10019, 1,    2,    3};

// These limits are for the assertion table only; those for messages come from the settings.
constexpr int32_t kMostAssertions = 100;
constexpr int32_t kMostAssertionsAtEnd = 1000;

// The type is relative to ZENDO_FEATURE_BASE, so callers holding a feature number subtract the
// base first. A type is left out if the options list its name, in upper or lower case, or if
// ordinary features are skipped and it is a word or number.
bool isCounted(const EngineSettings& settings, int type) {
  const auto namesIt = [type](const auto& item) { return equalNoCase(item, zendo_feature_type_name(type)); };
  return std::ranges::none_of(settings.statistics.ignored_stat_file_tokens.items, namesIt) &&
         (settings.kits.zendo_skip_ordinary == 0 || !isWordOrNumber(ZENDO_FEATURE_BASE + type));
}

}  // namespace

EngineStatistics::EngineStatistics(QXLog& log, std::string_view productId)
    : log_(log), keySuffix_(std::string(productId) + '_' + kEngineVersion) {
  buildAssertionKeys();
}

void EngineStatistics::buildAssertionKeys() {
  for (const std::string_view name : kAssertionNames)
    assertionKeys_.push_back(std::string(name) + keySuffix_);
}

void EngineStatistics::prepareMstat(const EngineSettings& settings) {
  // Comes first because the next step replaces the table, and its unsaved counts would go with it.
  saveMessages(settings);
  messages_.set(
      std::make_shared<const QXZendo>(log_, QXZendo::Options{.threads = settings.kits.zendo_scanner_count,
                                                             .records = settings.kits.zendo_records_count,
                                                             .raw = settings.statistics.rawTokens}));
}

const QXZendo& EngineStatistics::prepareAssertStat() {
  // Several threads may make the first record at once; one builds the table and the others wait
  // for it.
  std::call_once(assertionsMade_, [this] {
    assertions_ = std::make_unique<const QXZendo>(log_, QXZendo::Options{.fileName = "error"});
  });
  return *assertions_;
}

void EngineStatistics::countMessage(const EngineSettings& settings, const MessageRecord& message,
                                    const zendo_message_class& kind) const {
  if (!settings.statistics.enable_stat_file) return;
  QXZendo::Types uncounted;
  // Types count from 1 up to and including the last, and the flags use the same index.
  for (int type = 1; type <= ZENDO_FEATURE_TYPE_COUNT; ++type)
    uncounted[static_cast<size_t>(type)] = !isCounted(settings, type);
  messages()->countMessage(message, kind, uncounted);
}

void EngineStatistics::countRule(const EngineSettings& settings, int32_t id, bool hit,
                                 uint32_t micros) const {
  if (settings.statistics.enable_stat_file && isCounted(settings, ZENDO_RULE - ZENDO_FEATURE_BASE))
    messages()->countRule(id, hit, micros);
}

void EngineStatistics::recordAssertion(Assertion what, bool met) {
  // The checked access throws for a value beyond the list of names instead of reading past its
  // end.
  const std::string& key = assertionKeys_.at(static_cast<size_t>(what));
  // Each record raises one of two counters: a condition that was met adds 1 and 0, one that was
  // not adds 0 and 1.
  prepareAssertStat().error2mstat(key, met ? 1 : 0, met ? 0 : 1);
}

// Each call adds one record per condition, met or not, so the counters show how many set-ups had
// it.
void EngineStatistics::recordSetUp(const EngineSettings& settings, const QXOverride& options) {
  const auto& lists = settings.blockLists;
  recordAssertion(Assertion::rulesAtStart, has_recent_rule_file(settings.folders.confdir));
  recordAssertion(Assertion::ruleTrainingEnabled, settings.learning.enable_rule_training);
  recordAssertion(Assertion::realtimeSpfEnabled, settings.sender.enable_realtime_spf);
  recordAssertion(Assertion::rblListEnabled, !lists.rbl_list.empty());
  recordAssertion(Assertion::lblListEnabled, !lists.lbl_list.empty());
  recordAssertion(Assertion::liveFeedEnabled, !lists.livefeed.empty());

  auto defaultOf = [&](std::string_view option) { return options.defaultValue(option); };
  // Compares a switch with the text of its default, where anything but "yes" means off. A switch
  // that is off with the default "no" therefore counts as default.
  auto isDefault = [&](std::string_view option, bool on) { return on == (defaultOf(option) == "yes"); };
  recordAssertion(Assertion::dnsblListDefault, lists.dnsbl_list == defaultOf("dnsbl_list"));
  recordAssertion(Assertion::rblCheckDefault, isDefault("enable_rbl_check", lists.enable_rbl_check));
  recordAssertion(Assertion::rulesDefault, isDefault("enable_rules", settings.rules.enable_rules));
  recordAssertion(Assertion::lblListDefault, lists.lbl_list == defaultOf("lbl_list"));
  recordAssertion(Assertion::netcheckDefault, isDefault("netcheck", settings.server.networkChecks));
  recordAssertion(Assertion::rblListDefault, lists.rbl_list == defaultOf("rbl_list"));
  // The default is text while the setting is a number, so the text is converted before comparing.
  recordAssertion(Assertion::spamThresholdDefault,
                  settings.analysis.spam_threshold == leadingInt(defaultOf("spam_threshold")));
}

void EngineStatistics::recordApiStat(std::string_view call, int result, uint32_t count) {
  // The call name goes before the suffix, as in ENGINITIALIZE_0123abcd_6.5.2, and the result picks
  // the column: 1008 is counted in column 8.
  prepareAssertStat().api2mstat(std::string(call) + '_' + keySuffix_, apiStatColumn(result), count);
}

void EngineStatistics::saveMessages(const EngineSettings& settings) {
  saveMessages(settings, settings.statistics.zendo_max_file_entries);
}

void EngineStatistics::saveAssertions(const EngineSettings& settings) {
  saveAssertions(settings, kMostAssertions);
}

// Both tables get limits other than those of the regular saves: 1000 for assertions, and a second
// setting for messages.
void EngineStatistics::saveAtEnd(const EngineSettings& settings) {
  saveAssertions(settings, kMostAssertionsAtEnd);
  saveMessages(settings, settings.statistics.zendo_max_file_entries2);
}

void EngineStatistics::saveMessages(const EngineSettings& settings, int32_t recordLimit) {
  // The local pointer keeps the table alive while it is written, even if prepareMstat replaces it.
  // It is null before the first prepareMstat, and then there is nothing to save.
  const auto table = messages_.get();
  if (table && settings.statistics.enable_stat_file) save(*table, settings, recordLimit);
}

void EngineStatistics::saveAssertions(const EngineSettings& settings, int32_t recordLimit) {
  // The table is made here if nothing was recorded yet, so there is no null case to handle.
  if (settings.statistics.enable_status_upload) save(prepareAssertStat(), settings, recordLimit);
}

void EngineStatistics::save(const QXZendo& table, const EngineSettings& settings, int32_t recordLimit) {
  const std::string& folder = settings.folders.temporary;
  // A failed write goes to the log only; the callers are not told.
  if (!table.saveStatistics(folder, settings.statistics.zendo_stat_purge, recordLimit)) {
    debugLog(log_, 5, "Statistics could not be written to %s\n", folder.c_str());
  }
}

// The index in the list is the column, so 10016 is column 12 although its number is far higher. A
// result that is not listed, such as 42, yields the length of the list, 19, one past the last
// known column.
size_t apiStatColumn(int result) {
  return static_cast<size_t>(std::find(kResultColumns.begin(), kResultColumns.end(), result) -
                             kResultColumns.begin());
}

}  // namespace Quellex
