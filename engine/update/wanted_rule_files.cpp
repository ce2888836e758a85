#include "engine/update/wanted_rule_files.h"

#include "engine/base/text.h"
#include "engine/update/rule_files.h"
#include "platform/host_name.h"

namespace Quellex {

std::set<int> listedRuleFiles(const EngineSettings& settings) {
  std::string_view list = settings.rules.retrieverules_list;
  if (list.empty()) list = "1,2,5,6,9,10,11,12,13,14,15,17,18,19,21";
  std::set<int> numbers;
  for (const std::string_view item : splitViews(list, ",")) numbers.insert(leadingInt(item));
  return numbers;
}

std::set<int> wantedRuleFiles(const EngineSettings& settings) {
  const auto& rules = settings.rules;
  if (!rules.retrieverules_list.empty()) {
    std::set<int> listed = listedRuleFiles(settings);
    std::erase_if(listed, [](int number) { return number < 1 || number > kRuleFileSets; });
    return listed;
  }

  const auto& lists = settings.blockLists;
  const bool compiled = rules.enable_spamcompiler_cache;
  const bool namesFeed = !lists.livefeed.empty();
  // Countries and SPF records come from the live feed only while it answers.
  const bool hasFeed = namesFeed && lists.livefeed != "no" && !platform::isInvalidHost(lists.livefeed);
  const bool asksCountries =
      !settings.analysis.home_country_list.empty() || !settings.analysis.blocked_country_list.empty();
  const bool asksDomains = rules.enable_domain_cache || !lists.dnsbl_list.empty() || namesFeed;
  const std::pair<int, bool> needs[] = {
      {1, true},
      {2, true},
      {4, !compiled && rules.enable_fingerprint_cache},
      {5, asksCountries && (!hasFeed || lists.lbl_list != "default")},
      {6, rules.extended_rules2},
      {7, !compiled && rules.extended_rules},
      {8, !compiled && rules.enable_domain_cache},
      {9, rules.enable_legitrepute_cache},
      {10, compiled && rules.enable_fingerprint_cache},
      {11, compiled && rules.extended_rules},
      {12, compiled && rules.enable_domain_cache},
      {13, rules.enable_newslettercheck_cache},
      {14, !settings.analysis.home_language_list.empty()},
      {15, settings.sender.enable_spf && (!hasFeed || lists.lbl_list.empty())},
      {17, settings.kits.enable_pseudodomain && asksDomains},
      {18, settings.kits.enable_phrase_engine != "no" && settings.kits.phraseEngine},
      {19, rules.enable_disk_mode && namesFeed},
      {21, true},
  };
  std::set<int> wanted;
  for (const auto& [number, needed] : needs) {
    if (needed) wanted.insert(number);
  }
  return wanted;
}

std::string wantedRuleFileSize(int ruleFile, const EngineSettings& settings) {
  const std::string& size = settings.kits.enable_phrase_engine;
  if (ruleFile != 18) return {};
  if (size == "auto") return "medium";
  return size == "small" || size == "medium" || size == "large" ? size : "";
}

}  // namespace Quellex
