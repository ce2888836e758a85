#pragma once

#include <chrono>
#include <filesystem>
#include <mutex>
#include <vector>

#include "engine/base/published.h"
#include "engine/core/active_rules.h"
#include "engine/core/rule_copy_builder.h"

namespace Quellex {

class OptionStore;

// Keeps the rules that scorings use in step with the rule files of a folder. Scoring
// goes on while it loads. Whatever the folder holds, rules that were good once stay in
// force until better ones are there.
class RuleKeeper {
 public:
  // `patience` is how long a load waits for scorings that use an old copy.
  RuleKeeper(OptionStore& options, const Published<EngineSettings>& settings, const SiteSettings& site,
             QXLog& log, std::chrono::milliseconds patience = std::chrono::seconds(10));

  RuleSnapshot current() const { return active_.get(); }

  // Loads all rule files of the folder and puts the result in force. One load runs at a
  // time, others wait for it. Without a history the rules keep their own probabilities.
  // 0, or 10017 when files could not be merged. With one copy that is in use all the time
  // nothing changes, and the result is 0 as well.
  int reload(const std::filesystem::path& folder, const QXRuleHistory* history);

  // True when the folder's rule files are not those of the last load, or when that load
  // had to leave something out.
  bool isDue(const std::filesystem::path& folder) const;

 private:
  RuleFolders foldersAt(const std::filesystem::path& rules) const;
  void readText(const RuleFolders& folders, int set, std::shared_ptr<const RuleSetContent>& text);
  void loadOverrides(const RuleFolders& folders);
  bool mergeOverrides(const RuleFolders& folders);
  bool replaceCopy(const RuleFolders& folders, const QXRuleHistory* history);
  RuleSnapshot build(const RuleFolders& folders, const QXRuleHistory* history);
  void cleanUp(const RuleFolders& folders);

  OptionStore& options_;
  const Published<EngineSettings>& settings_;
  const SiteSettings& site_;
  QXLog& log_;
  const std::chrono::milliseconds patience_;
  ActiveRules active_;

  mutable std::mutex loading_;  // held for a whole load; guards what follows
  RuleTexts texts_;
  std::vector<RuleFileStamp> seen_;  // the rule files as the last load found them
  bool leftOut_ = false;             // that load could not read something now
  bool due_ = false;                 // and so, or because it failed, another one should come
};

}  // namespace Quellex
