/*
 * Turns the measured times of messages into two thresholds that random numbers are compared with.
 * The times gather in window_; when it holds eight messages and the target is above 1, adjust()
 * adds them to the average and moves one threshold by the share of speed that is missing. Whole
 * messages are left out only once the parts are at their top, and are let in again before the
 * parts.
 */
#include "engine/zendo/load_control.h"

#include <algorithm>
#include <utility>

namespace Quellex {
namespace {

constexpr int64_t kAll = int64_t{1} << 31;
constexpr int64_t kMostMessages = 2'126'008'810;  // 99 %
constexpr int64_t kWindow = 8;
constexpr int64_t kRecent = 65'536;
constexpr int64_t kUnknownRate = 262'140;

}  // namespace

int64_t LoadControl::nextRandom() {
  // The mask keeps each number below 2^31, so a threshold of kAll is above every one of them.
  random_ = (random_ * 1103515245u + 12345u) & 0x7FFFFFFF;
  return random_;
}

void LoadControl::messageDone(unsigned targetRate, int64_t microseconds) {
  if (targetRate == 0) return;
  ++window_.messages;
  window_.microseconds += std::max<int64_t>(microseconds, 0);
  if (window_.messages < kWindow) return;
  if (targetRate > 1) adjust(targetRate);
  window_ = {};
}

int64_t LoadControl::Work::rate() const {
  return microseconds == 0 ? kUnknownRate : messages * 1'000'000 / microseconds;
}

// Steers by how far the average rate is from the target, and by how it changes.
void LoadControl::adjust(unsigned targetRate) {
  const int64_t rate = window_.rate();
  lowestRate_ = lowestRate_ == 0 ? rate : std::min(lowestRate_, rate);
  highestRate_ = std::max(highestRate_, rate);

  // Past 65,536 messages recent_ becomes before_ and the older block is dropped, so the average
  // forgets old speeds step by step.
  if (recent_.messages > kRecent) before_ = std::exchange(recent_, {});
  recent_.messages += window_.messages;
  recent_.microseconds += window_.microseconds;
  const int64_t average =
      Work{before_.messages + recent_.messages, before_.microseconds + recent_.microseconds}.rate();
  const int64_t change = average_ - average;
  const int64_t changeOfChange = change - change_;
  average_ = average;
  change_ = change;

  const int64_t goal = static_cast<int64_t>(targetRate * 1.05);
  // With a target of 100 and a first window at 10 a second, goal is 105 and both changes are -10:
  // 61.75 - 1.5 - 2 is cut to 58, and partThreshold_ rises from 0 to about 55 % of kAll.
  const int64_t missing =
      static_cast<int64_t>(static_cast<double>(goal - average) * 0.65 + static_cast<double>(change) * 0.15 +
                           static_cast<double>(changeOfChange) * 0.2);
  const int64_t step =
      static_cast<int64_t>(static_cast<double>(missing) / static_cast<double>(goal) * (kAll - 1));
  if (missing < 0) {
    int64_t& threshold = messageThreshold_ != 0 ? messageThreshold_ : partThreshold_;
    threshold = -missing < goal ? threshold + step : 0;
  } else if (partThreshold_ < kAll - 1) {
    partThreshold_ = missing < goal ? partThreshold_ + step : kAll;
  } else {
    messageThreshold_ = missing < goal ? messageThreshold_ + step : kMostMessages;
  }
  partThreshold_ = std::clamp<int64_t>(partThreshold_, 0, kAll);
  messageThreshold_ = std::clamp<int64_t>(messageThreshold_, 0, kMostMessages);
}

}  // namespace Quellex
