#pragma once

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "engine/base/clock.h"
#include "engine/message/checks/engine_services.h"
#include "engine/message/record/evidence.h"
#include "engine/message/record/message_record.h"
#include "engine/message/record/sender_findings.h"
#include "engine/rules/learnt_message.h"
#include "platform/clock.h"

namespace Quellex {

// The time that one scoring may take.
class TimeBudget {
 public:
  // The lower of two limits; 0 is none.
  explicit TimeBudget(int32_t milliseconds, int32_t messagesPerSecond = 0) : start_(getTimeOfDay()) {
    if (milliseconds > 0) limit_ = uint64_t{1000} * static_cast<uint64_t>(milliseconds);
    if (messagesPerSecond > 0)
      limit_ = std::min(limit_, 1'000'000 / static_cast<uint64_t>(messagesPerSecond));
  }
  uint64_t spentMicros() const { return elapsedMicros(start_); }
  bool isSpent() const { return limit_ != kNoLimit && spentMicros() >= limit_; }
  platform::Timeout remaining() const {
    if (limit_ == kNoLimit) return platform::kForever;
    return platform::Timeout(static_cast<int64_t>(limit_ - std::min(limit_, spentMicros())));
  }

 private:
  static constexpr uint64_t kNoLimit = UINT64_MAX;

  TimeOfDay start_;
  uint64_t limit_ = kNoLimit;  // microseconds
};

// What a check gets: the message, what the engine knows, and what the checks before it found. It adds its
// evidence and what else is asked of the findings below; of `learnt` it may write only the rules that hit.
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

  bool mayTeach = true;            // else the engine remembers nothing of the message
  bool fixed = false;              // a list or our own header decides; the network is not asked
  bool networkIncomplete = false;  // a question got no answer
  ScoreLimits limits{};
  Origin origin = Origin::content;  // of the check that is running
  bool isLearnt = false;            // that check tells what the user's own mail has taught
  bool phishing = false;            // a rule about pretended senders has hit
  std::optional<bool> isEnglish{};  // when its language was asked for and could be told
  std::vector<Evidence> evidence{};
  SenderFindings senderFindings{};
  std::vector<std::pair<Assertion, bool>> assertions{};  // for the statistics

  void add(std::string source, std::string name, int32_t points, std::string text = {}) {
    evidence.push_back({std::move(source), std::move(name), points, std::move(text), origin, isLearnt});
  }
  void addUnanswered(std::string source, std::string name) {
    networkIncomplete = true;
    add(std::move(source), std::move(name), 0, "left out: no answer");
  }
  int32_t scoreSoFar() const { return scoreOf(evidence, limits); }
};

inline int32_t wholePoints(double points) { return static_cast<int32_t>(std::lround(points)); }

}  // namespace Quellex
