#pragma once

#include <map>
#include <memory>
#include <string>
#include <vector>

namespace Quellex {

class QXAddressLists;
class QXIpRangeSet;
class QXLog;
class QXMessage;
class QXRegex;
class QXRule;
class QXRuleHistory;
class QXRuleSet;
class QXRuleWordIndex;
class QXWordHistory;
class QXZendo;
struct EngineSettings;
struct SiteSettings;

// Everything that the engine derives from its rule files, as one load left it. Nobody
// changes it after it was published, so any number of scorings read it without a lock.
struct RuleCopy {
  std::shared_ptr<const QXRuleSet> rules;                  // never null
  std::map<int, const QXRule*> rulesById;                  // the rules of `rules`
  std::shared_ptr<const QXRegex> urlExpression;            // null without one
  std::shared_ptr<const QXRuleWordIndex> wordIndex;        // null unless the pre-compiler is on
  std::shared_ptr<const QXIpRangeSet> ignoredIpAddresses;  // never null
};

// Holds one rule copy for a scoring pass and gives it back when destroyed. Take it once
// a pass and let it go soon: with one rule copy a reload waits for it.
using RuleSnapshot = std::shared_ptr<const RuleCopy>;

// Named conditions that the engine counts in its statistics. The numbers are those of
// the statistics server.
enum class Assertion {
  LiveFeedEnabled = 0,
  SenderIpCount = 1,
  LiveFeedFailures = 2,
  RulesAtStart = 3,
  RulesRetrieved = 4,
  LblAnswerShape = 5,
  DnsblAnswerShape = 6,
  RealtimeSpfEnabled = 7,
  LblListEnabled = 8,
  RblListEnabled = 9,
  DirectoryPermission = 10,
  RuleTrainingEnabled = 11,
  RuleDownloadFailures = 12,
  ScoredWithinOneSecond = 13,
  RuleDownloadEnabled = 14,
  DomainInBody = 15,
  FromMissing = 16,
  DnsblListDefault = 17,
  RblCheckDefault = 18,
  RulesDefault = 19,
  LblListDefault = 20,
  NetcheckDefault = 21,
  RblListDefault = 22,
  SpamThresholdDefault = 23,
  SpfFailure = 24,
  MessageNotEnglish = 25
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
  // Null while the options switch the history off. The histories lock themselves.
  virtual std::shared_ptr<QXRuleHistory> ruleHistory() const = 0;
  virtual std::shared_ptr<QXWordHistory> wordHistory() const = 0;
  // The mail reader with the table of message statistics. Null before initialisation.
  virtual std::shared_ptr<QXZendo> messageStatistics() const = 0;

  // Counts a condition as met or missed.
  virtual void recordAssertion(Assertion what, bool met) = 0;
  // Every message calls this when it is made: the first one starts the engine's
  // background thread when `delay_bg_thread` is on.
  virtual void messageMade() = 0;
};

}  // namespace Quellex
