#pragma once

#include <atomic>
#include <cstdint>
#include <filesystem>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>
#include <vector>

#include "engine/base/log.h"
#include "engine/base/published.h"
#include "engine/base/site_settings.h"
#include "engine/core/background_loop.h"
#include "engine/core/engine_dns.h"
#include "engine/core/engine_statistics.h"
#include "engine/core/learning.h"
#include "engine/core/rule_keeper.h"
#include "engine/core/rule_retriever.h"
#include "engine/message/checks/engine_services.h"
#include "engine/options/option_keeper.h"
#include "engine/options/settings.h"
#include "engine/sender/lists/address_lists.h"
#include "engine/sender/sender_services.h"
#include "engine/update/bulk_asker.h"
#include "engine/update/report_queue.h"
#include "engine/update/xml_rpc.h"

namespace Quellex {

// The scoring engine of one configuration folder: owns one object for each capability and
// wires them; it does none of their work. Several engines may live in one process.
//
// Any thread may call anything between construction and destruction. Results are the
// codes of engine/base/result.h.
class QXEngine final : public EngineServices, private OptionEffects {
 public:
  // Reads quellex.conf of the folder; an empty name is the current folder. Rules and
  // stores come with initialize().
  explicit QXEngine(const std::string& configDirectory);
  // Ends its transfers and threads, and saves what was learned.
  ~QXEngine() override;

  // Loads everything that the options ask for. 1008 when the folder can't be used: the
  // engine is then ready, but knows nothing. Run again, it loads everything anew, while
  // scorings go on.
  int initialize();

  OptionKeeper& options() { return options_; }

  // ---- Scoring. The first scoring initialises the engine.

  int computeScore(const char* text, unsigned length, unsigned* score, bool autoTrain = true);

  // ---- Training; learning.h says what each call does.

  int addMessage(int weight, const char* text, unsigned length, int flag) {
    return learning_.addMessage(weight, text, length, flag);
  }
  int addAddress(int kind, const char* address) { return learning_.addAddress(kind, address); }
  int deleteAddress(const char* address) { return learning_.deleteAddress(address); }
  int deleteMessage(const char* text, unsigned length) { return learning_.deleteMessage(text, length); }
  int saveScoreOffsets() { return learning_.saveScoreOffsets(); }
  int flushTrainingWriteBuffer() { return learning_.flush(); }
  Learning& learning() { return learning_; }
  int addSpamAddrTo(const char* address, int offset, int accumulate) {
    return learning_.addSpamAddrTo(address, offset, accumulate);
  }
  int addSpamAddrFrom(const char* address, int offset, int accumulate) {
    return learning_.addSpamAddrFrom(address, offset, accumulate);
  }
  int getSpamAddrFrom(const char* address, int* offset) { return learning_.getSpamAddrFrom(address, offset); }
  int importAddressSettings(const std::filesystem::path& file) {
    return learning_.importAddressSettings(file);
  }

  // ---- Reputation: from 1 for the best to 99 for the worst, 50 when nothing is known. 1001 before
  // initialisation.

  int getReputeIP(const char* address, unsigned* value);
  int getReputeDomain(const char* url, unsigned* value);

  // ---- Rules and versions

  // Loads the rule files of a folder. 0, also when the rules stay in use all the time (the
  // next tick tries again); 1008 for an unusable folder; 10017 when a merge failed. That folder is
  // watched from then on, until a retrieval of the engine's own brings news.
  int reloadRules(const std::filesystem::path& folder);

  // Fetches newer ones into it, as RuleRetriever says; 1008 for an unusable folder.
  int retrieveRules(const std::filesystem::path& folder, bool allFiles);
  int verifyRuleFileFormat(const char* path, int* valid) {
    return Quellex::verifyRuleFileFormat(path, valid, site(), log_);
  }
  // Null calls nobody. A call that is under way still uses the former pair. Both return 0.
  int setRuleUpdateCallback(RuleRetriever::UpdateCallback function, void* userData);
  int setRetrieveRuleProgressCallback(RetrieveRuleProgressCallback function, void* userData);

  static int getVersion(char* buffer, unsigned* length);
  // `version` receives up to 20 bytes.
  int getRuleVersion(int ruleFile, char* version);
  // The newest version of all rule files as a time; 0 without any.
  int64_t getLastRuleUpdateTime();

  // ---- The rule server and the server of newer engines

  void setRuleServer(int, const std::string& host) { ruleServer_.setServer(host); }
  // Queues a report about a sender and its message. 1001 for a null text, or unless the action is 0 or 1.
  int addReportSender(int action, const char* sender, const char* text, unsigned length);
  // Sends them. 0 whatever the server says.
  int reportSenders();
  bool bounce(const std::string& address, const std::string& headers) {
    return ruleServer_.bounceMessage(address, headers);
  }
  // The pair is only kept. 1001 for a null function.
  int setNetworkCallback(void* function, void* userData);
  int retrieveEngineUpdate();
  // Ends the HTTP requests and DNS waits under way and fails all later ones: for an engine that is about
  // to end.
  void stopTransfers() {
    ruleServer_.stopTransfers();
    dns_.client().stop();
  }

  void recordApiStat(std::string_view call, int result, uint32_t count) {
    statistics_.recordApiStat(call, result, count);
  }

  // ---- EngineServices

  bool ready() const override { return ready_; }
  std::shared_ptr<const EngineSettings> settings() const override { return settings_.get(); }
  RuleSnapshot rules() const override { return rules_.current(); }
  const SiteSettings& site() const override { return site_.settings; }
  QXLog& log() const override { return log_; }
  const QXAddressLists& addressLists() const override { return addressLists_; }
  SenderServices& senders() const override { return senders_; }
  DnsSource& dns() const override { return dns_.client(); }
  std::shared_ptr<QXRuleHistory> ruleHistory() const override { return learning_.stores()->ruleHistory; }
  std::shared_ptr<QXWordHistory> wordHistory() const override { return learning_.stores()->wordHistory; }
  std::shared_ptr<QXScoreOffsets> scoreOffsets() const override { return learning_.stores()->scoreOffsets; }
  std::shared_ptr<const MailReader> mailReader() const override { return reader_.get(); }
  std::optional<BulkAnswer> checkBulk(BulkQuestion question, platform::Timeout limit) const override {
    return bulk_.ask(std::move(question), limit);
  }
  void trainHistories(const LearntMessage& message, bool isSpam, unsigned score) override {
    learning_.trainHistories(message, isSpam, score);
  }
  void countMessage(const MessageRecord& message, const zendo_message_class& kind) const override {
    statistics_.countMessage(*settings(), message, kind);
  }
  void countRule(int32_t id, bool hit, uint32_t micros) const override {
    statistics_.countRule(*settings(), id, hit, micros);
  }
  void recordAssertion(Assertion what, bool met) override { statistics_.recordAssertion(what, met); }
  void messageMade() override;

 private:
  // OptionEffects
  bool initialised() const override { return ready_; }
  void refresh(Service service, const EngineSettings& settings) override;
  void loadAddressLists() override { addressLists_.load(folder()); }
  void applyDerivedSettings(const EngineSettings& settings) override;

  // The configuration folder; an option can change it.
  std::filesystem::path folder() const { return settings()->folders.confdir; }

  void initialiseOnce();
  int initialiseAll();
  void prepareReader(const EngineSettings& settings);
  void prepareStores(const EngineSettings& settings);
  int loadRules(const std::filesystem::path& folder);
  void loadCountries(const std::filesystem::path& folder);
  bool validateConfigDir(const std::filesystem::path& folder);

  void startBackgroundThread(bool delayed);
  std::vector<BackgroundTask> backgroundTasks();
  std::vector<BackgroundTask> transferTasks();
  void updateRules(bool retrieved);
  void doRuleUpdates();
  void keepUpSenders(const EngineSettings& settings);
  void logSchedule() const;

  const SiteSettingsResult site_;
  const std::string productId_;
  mutable QXLog log_;
  Published<EngineSettings> settings_;
  OptionKeeper options_;
  QXAddressLists addressLists_;
  Published<MailReader> reader_{nullptr};
  EngineStatistics statistics_;
  RuleKeeper rules_;
  Learning learning_;
  mutable SenderServices senders_{site_.settings, log_};
  QXXmlRpc ruleServer_{settings_, site_.settings, log_};
  QXReportQueue reports_{ruleServer_};
  BulkAsker bulk_{ruleServer_};
  mutable EngineDns dns_{ruleServer_, statistics_, senders_, settings_, site_.settings, log_};
  RuleRetriever retriever_{
      ruleServer_, rules_, statistics_, settings_, site_.settings, log_, [this](const std::string& name) {
        return dns_.firstAddress(name);
      }};
  Published<Callback<void*>> networkCallback_;

  std::mutex initialising_;
  std::mutex choosingRules_;  // from the choice of a folder until its rules are loaded
  std::atomic<bool> ready_ = false;

  std::atomic<bool> threadStarted_ = false;
  BackgroundLoop background_;
  BackgroundLoop transfers_{settings_, log_};  // apart, so that no server can hold up the other's work
};

}  // namespace Quellex
