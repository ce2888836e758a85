#pragma once

#include <algorithm>
#include <compare>
#include <cstdint>
#include <string>

#include "engine/dns/wire/bytes.h"
#include "platform/clock.h"

namespace Quellex {

// A moment or a span, of at most 68 years either way. Sums stop at that bound; whatever is added
// to infinity stays infinite.
class dns_time {
 public:
  constexpr dns_time() = default;
  static constexpr dns_time infinite() { return dns_time(INT64_MAX); }
  static constexpr dns_time fromMicroseconds(int64_t count) {
    return dns_time(std::clamp(count, -kMost, kMost));
  }
  static constexpr dns_time fromMilliseconds(int64_t count) {
    return fromMicroseconds(std::clamp(count, -kMost, kMost) * 1000);
  }

  constexpr bool isInfinite() const { return *this == infinite(); }
  constexpr int64_t seconds() const { return microseconds_ / 1'000'000; }
  constexpr int64_t microsecondsBeyond() const { return microseconds_ % 1'000'000; }
  constexpr int64_t roundedMilliseconds() const {
    return isInfinite() ? INT32_MAX : (microseconds_ + (microseconds_ < 0 ? -500 : 500)) / 1000;
  }
  constexpr platform::Timeout timeout() const { return platform::Timeout(microseconds_); }

  constexpr auto operator<=>(const dns_time&) const = default;
  friend constexpr dns_time operator+(dns_time a, dns_time b) {
    return a.isInfinite() || b.isInfinite() ? infinite()
                                            : fromMicroseconds(a.microseconds_ + b.microseconds_);
  }
  friend constexpr dns_time operator-(dns_time a, dns_time b) {
    return a.isInfinite() || b.isInfinite() ? infinite()
                                            : fromMicroseconds(a.microseconds_ - b.microseconds_);
  }
  friend constexpr dns_time dns_time_mul(int64_t factor, dns_time time) {
    if (time.isInfinite()) return infinite();
    int64_t product = 0;
    if (!__builtin_mul_overflow(factor, time.microseconds_, &product)) return fromMicroseconds(product);
    return dns_time((factor < 0) == (time.microseconds_ < 0) ? kMost : -kMost);
  }

 private:
  static constexpr int64_t kMost = 2'147'483'646'999'999;
  constexpr explicit dns_time(int64_t microseconds) : microseconds_(microseconds) {}

  int64_t microseconds_ = 0;
};

// Each side is rounded to milliseconds first.
constexpr int32_t dns_time_diff_ms(dns_time a, dns_time b) {
  if (a.isInfinite() || b.isInfinite()) return INT32_MAX;
  const int64_t difference = a.roundedMilliseconds() - b.roundedMilliseconds();
  return static_cast<int32_t>(std::clamp<int64_t>(difference, -(INT32_MAX - 1), INT32_MAX - 1));
}

// As eight bytes: the seconds, then the microseconds beyond them. Infinity has the highest number in both.
inline void dns_time_put(std::string& out, dns_time time) {
  dns_write_u32(out, time.isInfinite() ? INT32_MAX : time.seconds());
  dns_write_u32(out, time.isInfinite() ? INT32_MAX : time.microsecondsBeyond());
}
inline dns_time dns_time_get(dns_bytes& in) {
  const int64_t seconds = static_cast<int32_t>(in.u32());
  const int64_t microseconds = static_cast<int32_t>(in.u32());
  if (seconds == INT32_MAX && microseconds == INT32_MAX) return dns_time::infinite();
  return dns_time::fromMicroseconds(seconds * 1'000'000 + microseconds);
}

// For deadlines: it never goes back.
inline dns_time dns_time_now() { return dns_time::fromMicroseconds(platform::monotonicMicroseconds()); }

// For what expires, also in a file: seconds since 2000-01-01 UTC.
inline int32_t dns_clock() {
  return static_cast<int32_t>(
      std::clamp<int64_t>(platform::wallMicroseconds() / 1'000'000 - 946'684'800, 0, INT32_MAX));
}

// One moment on both clocks.
struct dns_now {
  dns_time time = dns_time_now();
  int32_t clock = dns_clock();
};

}  // namespace Quellex
