#pragma once

#include <chrono>
#include <filesystem>
#include <map>
#include <mutex>
#include <optional>
#include <set>
#include <vector>

#include "engine/base/published.h"
#include "engine/core/active_rules.h"
#include "engine/core/content_loader.h"
#include "engine/core/global_store_keeper.h"
#include "engine/core/rule_copy_builder.h"
#include "engine/core/sender_store_keeper.h"

namespace Quellex {

class OptionKeeper;

// Keeps the rules that scorings use in step with the rule files of a folder. Scoring
// goes on while it loads. Whatever the folder holds, rules that were good once stay in
// force until better ones are there.
class RuleKeeper {
 public:
  // `patience` is how long a load waits for scorings that use an old copy.
  RuleKeeper(OptionKeeper& options, const Published<EngineSettings>& settings, const SiteSettings& site,
             QXLog& log, std::chrono::milliseconds patience = std::chrono::seconds(10));

  RuleSnapshot current() const { return active_.get(); }

  // Loads all rule files of the folder and puts the result in force. One load runs at a
  // time, others wait for it. The history is for the rule statistics of the log; it may be null.
  // 0, or 10017 when files could not be merged. With one copy that is in use all the time
  // nothing changes, and the result is 0 as well.
  int reload(const std::filesystem::path& folder, const QXRuleHistory* history);

  // True when the folder's rule files, the user's own phrases or the weights given to rules are not
  // those of the last load. Also when that load had to leave something out: at once the
  // first time, then less and less often.
  bool isDue(const std::filesystem::path& folder) const;

  // The folder of the last load; the configuration folder when there was none, or when that has moved since.
  std::filesystem::path folderInUse() const;

  // Two steps of a load, for who fetches rule files: the options of rule file 21 are put in force;
  // files that newer ones replace are removed.
  void loadOverrides(const std::filesystem::path& folder);
  void cleanUp(const std::filesystem::path& folder);

 private:
  RuleFolders foldersAt(const std::filesystem::path& rules);
  void readText(const RuleFolders& folders, int set, std::shared_ptr<const RuleSetContent>& text);
  std::string loadOverrides(const RuleFolders& folders);
  void merge(const RuleFolders& folders, int set, const std::string& version,
             const std::function<bool(const std::string&)>& write);
  MergeOffer mergeOffer(const RuleFolders& folders, int set, const RuleSetContent* content);
  void loadContent(const RuleFolders& folders, const EngineSettings& settings, RuleCopy& copy);
  bool replaceCopy(const RuleFolders& folders, const QXRuleHistory* history);
  RuleSnapshot build(const RuleFolders& folders, const QXRuleHistory* history);
  void cleanUp(const RuleFolders& folders);

  OptionKeeper& options_;
  const Published<EngineSettings>& settings_;
  const SiteSettings& site_;
  QXLog& log_;
  const std::chrono::milliseconds patience_;
  ActiveRules active_;

  mutable std::mutex loading_;    // held for a whole load; guards what follows
  std::filesystem::path folder_;  // of the last load
  std::string home_;              // the configuration folder at that time
  RuleTexts texts_;
  SenderStoreKeeper senderStores_;
  GlobalStoreKeeper globalStores_;
  bool hasOverrides_ = false;        // some of rule file 21 are in force
  std::vector<RuleFileStamp> seen_;  // the rule files as the last load found them
  std::map<int32_t, int32_t> ruleWeights_;
  ContentSources content_;
  bool mergeIsDue_ = false;
  bool mergeFailed_ = false;
  bool leftOut_ = false;  // that load could not read something now
  std::set<std::filesystem::path> unreadable_;
  int failures_ = 0;  // so many loads in a row had to leave something out
  // When another load should come though nothing changed; none when all is in force.
  std::optional<std::chrono::steady_clock::time_point> retry_;
};

}  // namespace Quellex
