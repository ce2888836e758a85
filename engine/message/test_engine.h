#pragma once

#include <memory>

#include "engine/base/log.h"
#include "engine/base/site_settings.h"
#include "engine/base/test_folder.h"
#include "engine/message/checks/engine_services.h"
#include "engine/message/reading/mail_reader.h"
#include "engine/options/settings.h"
#include "engine/rules/rule_history.h"
#include "engine/rules/score_offsets.h"
#include "engine/rules/word_history.h"
#include "engine/sender/lists/address_lists.h"
#include "engine/sender/sender_services.h"
#include "engine/sender/test_dns.h"

namespace Quellex {

// For tests: the services of an engine whose parts a test sets as it likes.
class TestEngine : public EngineServices {
 public:
  TestEngine() {
    words->init(folder.path());
    ruleHits->init(folder.path());
  }

  // All rules are evaluated by the message itself.
  void addRules(std::initializer_list<const char*> lines) {
    for (const char* line : lines) copy->ruleSet.rules.addRule(line, 6005002, 1500);
    copy->ruleSet.rules.reorder(false);
  }

  bool ready() const override { return isReady; }
  std::shared_ptr<const EngineSettings> settings() const override { return options; }
  RuleSnapshot rules() const override { return copy; }
  const SiteSettings& site() const override { return siteSettings; }
  QXLog& log() const override { return logger; }
  const QXAddressLists& addressLists() const override { return lists; }
  SenderServices& senders() const override { return senderServices; }
  DnsSource& dns() const override { return names; }
  std::shared_ptr<QXRuleHistory> ruleHistory() const override { return ruleHits; }
  std::shared_ptr<QXWordHistory> wordHistory() const override { return words; }
  std::shared_ptr<QXScoreOffsets> scoreOffsets() const override { return offsets; }
  std::shared_ptr<const MailReader> mailReader() const override { return reader; }
  std::optional<BulkAnswer> checkBulk(BulkQuestion question, platform::Timeout) const override {
    asked.push_back(std::move(question));
    return {};
  }
  void trainHistories(const LearntMessage&, bool isSpam, unsigned score) override {
    taught.emplace_back(isSpam, score);
  }
  void countMessage(const MessageRecord&, const zendo_message_class& kind) const override {
    counted.push_back(kind);
  }
  void countRule(int32_t, bool, uint32_t) const override {}
  void recordAssertion(Assertion, bool) override {}
  void messageMade() override {}

  TestFolder folder;
  mutable QXLog logger;
  bool isReady = true;
  std::shared_ptr<EngineSettings> options = std::make_shared<EngineSettings>();
  std::shared_ptr<RuleCopy> copy = std::make_shared<RuleCopy>();
  SiteSettings siteSettings;
  QXAddressLists lists;
  mutable SenderServices senderServices{siteSettings, logger};
  mutable TestDns names;
  std::shared_ptr<QXRuleHistory> ruleHits = std::make_shared<QXRuleHistory>(logger);
  std::shared_ptr<QXWordHistory> words = std::make_shared<QXWordHistory>(logger);
  std::shared_ptr<QXScoreOffsets> offsets;
  std::shared_ptr<const MailReader> reader = std::make_shared<MailReader>(2, logger);
  std::vector<std::pair<bool, unsigned>> taught;
  mutable std::vector<zendo_message_class> counted;
  mutable std::vector<BulkQuestion> asked;
};

}  // namespace Quellex
