#pragma once

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "engine/base/clock.h"
#include "engine/message/engine_services.h"
#include "engine/message/evidence.h"
#include "engine/message/message_record.h"
#include "engine/message/sender_findings.h"
#include "engine/rules/learnt_message.h"
#include "platform/clock.h"

namespace Quellex {

// The time that one scoring may take.
class TimeBudget {
 public:
  // Without a limit: 0.
  explicit TimeBudget(int32_t milliseconds) : start_(getTimeOfDay()), limit_(milliseconds) {}
  uint64_t spentMicros() const { return elapsedMicros(start_); }
  bool isSpent() const { return limit_ > 0 && spentMicros() >= uint64_t{1000} * limit_; }
  platform::Timeout remaining() const {
    const auto spent = static_cast<int64_t>(spentMicros());
    return limit_ > 0 ? platform::Timeout(std::max<int64_t>(int64_t{1000} * limit_ - spent, 0))
                      : platform::kForever;
  }

 private:
  TimeOfDay start_;
  uint32_t limit_;
};

// One message before its judges. A check reads the record and what the engine knows, and
// adds its evidence; the only other thing that it may write are the rules that hit.
struct Hearing {
  const MessageRecord& record;
  LearntMessage& learnt;
  const EngineServices& engine;
  const EngineSettings& settings;
  const RuleCopy& rules;
  const TimeBudget& time;
  const bool wordsTrained;
  const bool forTraining;
  const SenderPolicy& policy;
  const std::string_view rawText;  // only signatures need it
  const int32_t spamThreshold;

  bool fixed = false;              // a list or our own header decides; the network is not asked
  bool networkIncomplete = false;  // a question got no answer
  ScoreLimits limits{};
  Origin origin = Origin::content;  // of the check that is running
  bool phishing = false;            // a rule about pretended senders has hit
  std::optional<bool> isEnglish{};  // when its language was asked for and could be told
  std::vector<Evidence> evidence{};
  SenderFindings senderFindings{};
  std::vector<std::pair<Assertion, bool>> assertions{};  // for the statistics

  void add(std::string source, std::string name, int32_t points, std::string text = {}) {
    evidence.push_back({std::move(source), std::move(name), points, std::move(text), origin});
  }
  void addUnanswered(std::string source, std::string name) {
    networkIncomplete = true;
    add(std::move(source), std::move(name), 0, "left out: no answer");
  }
  int32_t scoreSoFar() const { return scoreOf(evidence, limits); }
};

inline int32_t wholePoints(double points) { return static_cast<int32_t>(std::lround(points)); }

}  // namespace Quellex
