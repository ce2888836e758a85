#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "engine/base/regex.h"
#include "engine/message/content/language_guesser.h"
#include "engine/message/content/message_classes.h"
#include "engine/message/content/phrase_engine.h"
#include "engine/message/content/pseudo_domains.h"
#include "engine/message/content/qx_kalto.h"
#include "engine/rules/global_offsets.h"
#include "engine/rules/learnt_message.h"
#include "engine/rules/rule_set.h"
#include "engine/rules/rule_word_index.h"
#include "engine/sender/sender_policy.h"
#include "engine/update/xml_rpc.h"
#include "engine/zendo/text/token.h"

namespace Quellex {

class DnsSource;
class MailReader;
class QXAddressLists;
class QXLog;
class QXRuleHistory;
class QXScoreOffsets;
class QXWordHistory;
class SenderServices;
struct EngineSettings;
struct SiteSettings;

// What the rule server has learnt for everybody.
struct GlobalStores {
  std::shared_ptr<const GlobalOffsets> offsets = std::make_shared<const GlobalOffsets>();
  std::shared_ptr<const QXWordHistory> words;  // null without one
};

// Everything that the engine derives from its rule files, as one load left it. Nobody
// changes it after it was published, so any number of scorings read it without a lock.
struct RuleCopy {
  QXRuleSet ruleSet;
  QXRuleWordIndex wordIndex;            // of ruleSet
  std::vector<QXRegex> urlExpressions;  // links that spam leads to; none without rule file 2
  QXIpRangeSet ipRanges;                // addresses that say nothing about a sender
  SenderStores senders;
  GlobalStores global;
  QXLanguageGuesser languages;
  QXPseudoDomains pseudoDomains;
  QXPhraseEngine phrases;
  QXKalto kalto;
  ContentWeights contentWeights;  // of the classes that some rule asks for
};

// Holds one rule copy for a scoring pass and gives it back when destroyed. Take it once
// a pass and let it go soon: with one rule copy a reload waits for it. Never null.
using RuleSnapshot = std::shared_ptr<const RuleCopy>;

// Named conditions that the engine counts in its statistics. The numbers are those of
// the statistics server.
enum class Assertion {
  liveFeedEnabled = 0,
  senderIpCount = 1,
  liveFeedFailures = 2,
  rulesAtStart = 3,
  rulesRetrieved = 4,
  lblAnswerShape = 5,
  dnsblAnswerShape = 6,
  realtimeSpfEnabled = 7,
  lblListEnabled = 8,
  rblListEnabled = 9,
  directoryPermission = 10,
  ruleTrainingEnabled = 11,
  ruleDownloadFailures = 12,
  scoredWithinOneSecond = 13,
  ruleDownloadEnabled = 14,
  domainInBody = 15,
  fromMissing = 16,
  dnsblListDefault = 17,
  rblCheckDefault = 18,
  rulesDefault = 19,
  lblListDefault = 20,
  netcheckDefault = 21,
  rblListDefault = 22,
  spamThresholdDefault = 23,
  spfFailure = 24,
  messageNotEnglish = 25
};

// All that a message asks of its engine. Any thread may call anything here at any time;
// what a call returns stays valid as long as it is held, whatever the engine reloads
// meanwhile. A scoring takes settings and rules once, so that it judges by one state.
class EngineServices {
 public:
  virtual ~EngineServices() = default;

  // True once the engine was initialised; messages can't be scored before.
  virtual bool ready() const = 0;

  virtual std::shared_ptr<const EngineSettings> settings() const = 0;
  // Waits only while the one copy of an engine with `num_rule_copies` 1 is being made anew.
  virtual RuleSnapshot rules() const = 0;
  virtual const SiteSettings& site() const = 0;
  virtual QXLog& log() const = 0;

  virtual const QXAddressLists& addressLists() const = 0;
  virtual SenderServices& senders() const = 0;
  virtual DnsSource& dns() const = 0;
  // The stores are null until the options ask for them. They lock themselves.
  virtual std::shared_ptr<QXRuleHistory> ruleHistory() const = 0;
  virtual std::shared_ptr<QXWordHistory> wordHistory() const = 0;
  virtual std::shared_ptr<QXScoreOffsets> scoreOffsets() const = 0;
  virtual std::shared_ptr<const MailReader> mailReader() const = 0;  // never null

  // What the rule server says of a message, within the limit; nothing without an answer.
  virtual std::optional<BulkAnswer> checkBulk(BulkQuestion question, platform::Timeout limit) const = 0;

  // Teaches the histories a message that the engine judged by itself, with its score.
  virtual void trainHistories(const LearntMessage& message, bool isSpam, unsigned score) = 0;
  // These count for the statistics what was found in a message, and one run of a rule. The options may keep
  // that out of the statistics.
  virtual void countMessage(const MessageRecord& message, const zendo_message_class& kind) const = 0;
  virtual void countRule(int32_t id, bool hit, uint32_t micros) const = 0;
  // Counts a condition as met or missed.
  virtual void recordAssertion(Assertion what, bool met) = 0;
  // Every message calls this when it is made: the first one starts the engine's
  // background thread when `delay_bg_thread` is on.
  virtual void messageMade() = 0;

  // ---- Questions to the stores above. A store that is missing or switched off gives
  // the neutral answer: false, 0, or the score as it came.

  // Whether the history is in use and has learned enough to be believed.
  bool ruleHistoryReady() const;
  bool wordHistoryReady() const;
  // What the user's own actions have left: the trust in this address, and the points of this message.
  int32_t getAddressOffset(std::string_view address) const;
  int32_t getScoreOffset(const LearntMessage& message) const;
  // The score blended with earlier ones of the address. Only with `mayTeach` the score is recorded for later.
  int32_t lookupAddressScore(std::string_view address, int32_t score, bool mayTeach) const;
  // How probably the message is spam, from 0 to 1, by its words in the user's history and by the rules that
  // hit; nothing without that history. Excluded words never speak for spam.
  std::optional<double> computeRuleHistoryProbability(const LearntMessage& message, const QXRuleVector& rules,
                                                      const TextSet& excluded = {}) const;
  // The same by the words alone: in the user's history or, with `global`, in what others have learnt.
  std::optional<double> computeWordProbability(const WordSet& words, bool global,
                                               const TextSet& excluded = {}) const;
  // The country of an IPv4 address; empty when no table knows it.
  std::string lookupCountry(uint32_t address) const;
  // Whether `blocked_country_list` is set, and the points that it gives a country.
  bool countryChecksEnabled() const;
  std::optional<int32_t> checkCountry(std::string_view country) const;
  // Whether a URL falls under one of the names that the lists of the network called pink.
  static bool lookupPinkUrl(std::string_view url, const TextSet& names) {
    return QXPinkDomain::lookupUrl(url, names);
  }
};

}  // namespace Quellex
