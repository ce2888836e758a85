#pragma once

#include <cstdint>

namespace Quellex {

// Sheds load when a scanner falls behind the messages per second it has to keep up
// with: first it leaves out body parts at random, up to all of them, then whole
// messages, up to 99 of 100. Belongs to one thread at a time.
class LoadControl {
 public:
  explicit LoadControl(uint32_t seed) : random_(seed) {}

  // A message took this long. Every eighth sets anew how much is left out. A
  // target of 0 turns the control off.
  void messageDone(unsigned targetRate, int64_t microseconds);

  // Whether to leave out the next body part, the next piece of a message.
  bool skipPart() { return partThreshold_ != 0 && nextRandom() < partThreshold_; }
  bool skipMessage() { return messageThreshold_ != 0 && nextRandom() <= messageThreshold_; }

  // Messages per second between two adjustments; 0 before the first.
  int64_t lowestRate() const { return lowestRate_; }
  int64_t highestRate() const { return highestRate_; }

 private:
  struct Work {
    int64_t messages = 0;
    int64_t microseconds = 0;

    int64_t rate() const;  // messages per second
  };

  int64_t nextRandom();
  void adjust(unsigned targetRate);

  uint32_t random_;
  int64_t partThreshold_ = 0;     // out of 2^31
  int64_t messageThreshold_ = 0;  // out of 2^31
  Work window_;                   // since the last adjustment
  Work recent_, before_;          // what the average rate is taken from
  int64_t lowestRate_ = 0, highestRate_ = 0;
  int64_t average_ = 0;  // messages per second
  int64_t change_ = 0;   // how much it fell at the last adjustment
};

}  // namespace Quellex
