#pragma once

#include <cmath>
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "engine/base/clock.h"
#include "engine/message/engine_services.h"
#include "engine/message/evidence.h"
#include "engine/message/message_record.h"
#include "engine/rules/learnt_message.h"

namespace Quellex {

// The time that one scoring may take.
class TimeBudget {
 public:
  // Without a limit: 0.
  explicit TimeBudget(int32_t milliseconds) : start_(getTimeOfDay()), limit_(milliseconds) {}
  uint64_t spentMicros() const { return elapsedMicros(start_); }
  bool isSpent() const { return limit_ > 0 && spentMicros() >= uint64_t{1000} * limit_; }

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

  bool phishing = false;  // a rule about pretended senders has hit
  std::vector<Evidence> evidence{};

  void add(std::string source, std::string name, int32_t points, std::string text = {}) {
    evidence.push_back({std::move(source), std::move(name), points, std::move(text)});
  }
};

inline int32_t wholePoints(double points) { return static_cast<int32_t>(std::lround(points)); }

}  // namespace Quellex
