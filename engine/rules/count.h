#pragma once

#include <algorithm>
#include <cstdint>
#include <limits>

namespace Quellex {

// A number that one thread at a time sets while others may read it. A thread that reads a value also sees
// what was written before that value was set. Unlike an atomic it can be copied, as long as nobody sets it.
template <class Number>
class Watched {
 public:
  Watched() = default;
  explicit Watched(Number value) : value_(value) {}

  Number get() const { return __atomic_load_n(&value_, __ATOMIC_ACQUIRE); }
  void set(Number value) { __atomic_store_n(&value_, value, __ATOMIC_RELEASE); }

 private:
  Number value_ = 0;
};

// A number that several processes add to, up to the limit of its type. It remembers how much of it the
// common file doesn't have yet. Other threads may ask for `all` while one adds.
template <class Number>
class CountUpTo {
 public:
  CountUpTo() = default;
  explicit CountUpTo(Number saved) : all_(saved) {}

  int32_t all() const { return all_.get(); }
  int32_t unsaved() const { return unsaved_; }

  void add(int64_t amount) {
    all_.set(sum(all(), amount));
    unsaved_ = sum(unsaved_, amount);
  }
  void set(Number value) { add(int64_t{value} - all()); }
  // Leaves this part of the count, from 0 to 1. What waits to be saved stays whole: else two processes that
  // shrink a count at once would take it off the common file twice.
  void shrinkTo(double part) { all_.set(static_cast<Number>(all() * part)); }
  // Notes that so much of what was not saved is on disk now.
  void forget(int32_t saved) { unsaved_ = sum(unsaved_, -saved); }

 private:
  static Number sum(int64_t a, int64_t b) {
    using Limits = std::numeric_limits<Number>;
    return static_cast<Number>(std::clamp<int64_t>(a + b, Limits::min() + 1, Limits::max()));
  }

  Watched<Number> all_;
  Number unsaved_ = 0;
};
using Count = CountUpTo<int32_t>;
using SmallCount = CountUpTo<int16_t>;

// Messages are counted in fifteenths, so that automatic training can count for less
// than training by hand.
inline constexpr int32_t kCountsPerMessage = 15;

constexpr int32_t wholeMessages(int32_t counts) {
  return counts / kCountsPerMessage + (counts % kCountsPerMessage * 2 >= kCountsPerMessage ? 1 : 0);
}

// How much a message counts that is trained with this weight and this score (0 to 100):
// the more, the farther the score lies from the undecided 50.
constexpr int32_t countsFor(int weight, int score) {
  const int distance = std::clamp(score, 0, 100) - 50;
  return weight <= 0 ? 0 : (weight * (distance < 0 ? -distance : distance) + 49) / 50;
}

}  // namespace Quellex
