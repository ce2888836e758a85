#pragma once

#include <atomic>
#include <cstdint>
#include <filesystem>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>
#include <thread>

#include "engine/base/log.h"
#include "engine/base/published.h"
#include "engine/base/site_settings.h"
#include "engine/core/engine_statistics.h"
#include "engine/core/rule_keeper.h"
#include "engine/core/unknown_domains.h"
#include "engine/message/engine_services.h"
#include "engine/options/option_store.h"
#include "engine/options/settings.h"
#include "engine/sender/address_lists.h"
#include "platform/sync.h"

namespace Quellex {

// The scoring engine of one configuration folder: owns the options, the rules, the
// stores and the thread that looks after them. Several engines may live in one process.
//
// Any thread may call anything between construction and destruction. Results are the
// codes of engine/base/result.h.
class QXEngine final : public EngineServices, private OptionEffects {
 public:
  // Reads quellex.conf of the folder; an empty name is the current folder. Rules and
  // stores come with initialize().
  explicit QXEngine(const std::string& configDirectory);
  // Ends the background thread and saves what was learned.
  ~QXEngine() override;

  // Loads everything that the options ask for. 1008 when the folder can't be used: the
  // engine is then ready, but knows nothing. Run again, it loads everything anew, while
  // scorings go on.
  int initialize();

  OptionStore& options() { return options_; }

  // ---- Scoring. The first scoring initialises the engine.

  int computeScore(const char* text, unsigned length, unsigned* score);
  int computeScore(const char* headers, const char* body, unsigned length, unsigned* score);

  // ---- Training. A weight from 100 up teaches spam, one below -100 wanted mail; any
  // weight becomes the message's own score offset where those are in use.

  int addMessage(int weight, const char* text, unsigned length, int flag);
  int addMessage(int weight, const char* headers, const char* body, unsigned length, int flag);

  // Corrections of the score of single addresses (kind 1 is a sender, any other a recipient)
  // and messages. 0 and nothing happens while score offsets are switched off.
  int addAddress(int kind, const char* address);
  int deleteAddress(const char* address);
  int deleteMessage(const char* text, unsigned length);  // takes back what addMessage stored
  int saveScoreOffsets();
  // Writes at once what the background thread would write by and by. 1001 before
  // initialisation, else 0; the log names a store that could not be written.
  int flushTrainingWriteBuffer();

  // Offsets of single addresses; 1001 while address scores are switched off.
  int addSpamAddrTo(const char* address, int offset, int accumulate);
  int addSpamAddrFrom(const char* address, int offset, int accumulate);
  int getSpamAddrFrom(const char* address, int* offset);
  int importAddressSettings(const std::filesystem::path& file);

  // ---- Rules and versions

  // Loads the rule files of a folder. 0, also when the rules stay in use all the time (the
  // next tick tries again); 1008 for an unusable folder; 10017 when a merge failed.
  int reloadRules(const std::filesystem::path& folder);

  // Called on the background thread each time that it has loaded changed rule files. Null
  // calls nobody. A call that is under way still uses the former pair. Returns 0.
  using RuleUpdateCallback = void (*)(void* userData);
  int setRuleUpdateCallback(RuleUpdateCallback function, void* userData);
  // For the transfer of rule files, which the engine doesn't do yet: the pair is only kept.
  using RetrieveRuleProgressCallback = int (*)(void* userData, int ruleFile, int, int, int, int);
  int setRetrieveRuleProgressCallback(RetrieveRuleProgressCallback function, void* userData);

  static int getVersion(char* buffer, unsigned* length);
  // `version` receives up to 20 bytes.
  int getRuleVersion(int ruleFile, char* version);
  // The newest version of all rule files as a time; 0 without any.
  int64_t getLastRuleUpdateTime();

  // ---- EngineServices

  bool ready() const override { return ready_; }
  std::shared_ptr<const EngineSettings> settings() const override { return settings_.get(); }
  RuleSnapshot rules() const override { return rules_.current(); }
  const SiteSettings& site() const override { return site_.settings; }
  QXLog& log() const override { return log_; }
  const QXAddressLists& addressLists() const override { return addressLists_; }
  std::shared_ptr<QXRuleHistory> ruleHistory() const override { return stores_.get()->ruleHistory; }
  std::shared_ptr<QXWordHistory> wordHistory() const override { return stores_.get()->wordHistory; }
  std::shared_ptr<QXWordHistory> globalWordHistory() const override {
    return stores_.get()->globalWordHistory;
  }
  std::shared_ptr<QXScoreOffsets> scoreOffsets() const override { return stores_.get()->scoreOffsets; }
  std::shared_ptr<const QXZendo> mailReader() const override { return statistics_.messages(); }
  void trainHistories(const LearntMessage& message, bool isSpam, unsigned score) override;
  void recordAssertion(Assertion what, bool met) override { statistics_.recordAssertion(what, met); }
  void messageMade() override;

 private:
  template <class Function>
  struct Callback {
    Function function = nullptr;
    void* userData = nullptr;
  };

  // What the engine learns. A store is made when the options first ask for it and then
  // stays as long as the engine uses its folder.
  struct Stores {
    std::string folder;
    std::shared_ptr<QXRuleHistory> ruleHistory;
    std::shared_ptr<QXWordHistory> wordHistory;
    std::shared_ptr<QXWordHistory> globalWordHistory;
    std::shared_ptr<QXScoreOffsets> scoreOffsets;
  };

  // OptionEffects
  bool initialised() const override { return ready_; }
  void refresh(Service service, const EngineSettings& settings) override;
  void loadAddressLists() override { addressLists_.load(folder()); }
  void applyDerivedSettings(const EngineSettings& settings) override;

  // The configuration folder; an option can change it.
  std::filesystem::path folder() const { return settings()->folders.confdir; }

  void initialiseOnce();
  int initialiseAll();
  void prepareStores(const EngineSettings& settings);
  void saveHistories(const Stores& stores);
  bool validateConfigDir(const std::filesystem::path& folder);
  void recordSetUp(const EngineSettings& settings);

  int learn(int weight, const LearntMessage& message, int flag);
  bool learns(const EngineSettings& settings, int weight) const;
  void publishTrainingTotals();
  template <class Change>
  int changeScoreOffsets(Change change);
  std::shared_ptr<QXScoreOffsets> addressScores() const;  // null while switched off

  void startBackgroundThread(bool delayed);
  void ruleUpdateLoop();
  void updateRules();
  std::filesystem::path unknownDomainFile() const;

  const SiteSettingsResult site_;
  const std::string productId_;
  mutable QXLog log_;
  Published<EngineSettings> settings_;
  OptionStore options_;
  QXAddressLists addressLists_;
  EngineStatistics statistics_;
  RuleKeeper rules_;
  UnknownDomainCache unknownDomains_;
  Published<Callback<RuleUpdateCallback>> ruleUpdateCallback_;
  Published<Callback<RetrieveRuleProgressCallback>> retrieveRuleProgressCallback_;

  std::mutex changingStores_;
  Published<Stores> stores_;

  std::mutex initialising_;
  std::atomic<bool> ready_ = false;

  std::atomic<bool> threadStarted_ = false;
  platform::Event stop_;
  std::thread thread_;
};

}  // namespace Quellex
