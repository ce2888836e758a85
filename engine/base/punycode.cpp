/*
 * Converts code points to Punycode and back. Both directions copy the ASCII characters first and
 * then go through the others in ascending order, keeping the same running state: the code point
 * reached, a distance and a bias. They must therefore share threshold() and adaptBias(), or the
 * decoder would end a number at another digit than the encoder did. Output goes straight into the
 * caller's buffer, so after a failure it may hold a part.
 */
#include "engine/base/punycode.h"

#include <algorithm>
#include <cstdint>
#include <limits>

#include "engine/base/text.h"

namespace Quellex {
namespace {

constexpr uint32_t kBase = 36, kTMin = 1, kTMax = 26, kSkew = 38, kDamp = 700, kInitialBias = 72,
                   kInitialN = 128;
constexpr uint32_t kMax = std::numeric_limits<uint32_t>::max();

// Sets the bias for the next number by the size of the last. For a later delta of 2000 and a count
// of 10: 1000 + 100 = 1100 exceeds 455, so it becomes 31 with k = 36, and the result is 36 + 36 *
// 31 / 69 = 52. The count must not be 0; both callers pass at least 1.
uint32_t adaptBias(uint32_t delta, uint32_t count, bool first) {
  delta = first ? delta / kDamp : delta / 2;
  delta += delta / count;
  uint32_t k = 0;
  for (; delta > (kBase - kTMin) * kTMax / 2; k += kBase) delta /= kBase - kTMin;
  return k + (kBase - kTMin + 1) * delta / (delta + kSkew);
}

uint32_t threshold(uint32_t k, uint32_t bias) {
  return k <= bias ? kTMin : k >= bias + kTMax ? kTMax : k - bias;
}

char digitCharacter(uint32_t digit) {
  return static_cast<char>(digit < 26 ? 'a' + digit : '0' + (digit - 26));
}

// Takes letters of either case; kBase marks a character that is no digit.
uint32_t digitValue(char c) {
  if (isDigit(c)) return static_cast<uint32_t>(c - '0') + 26;
  const char lower = lowerCase(c);
  return lower >= 'a' && lower <= 'z' ? static_cast<uint32_t>(lower - 'a') : kBase;
}

}  // namespace

int encodePunycode(const char32_t* text, size_t count, char* output, size_t& length) {
  const size_t room = length;
  length = 0;
  auto put = [&](char c) {
    if (length == room) return false;
    output[length++] = c;
    return true;
  };

  for (size_t i = 0; i < count; ++i) {
    if (text[i] < kInitialN && !put(static_cast<char>(text[i]))) return 2;
  }
  const uint32_t basic = static_cast<uint32_t>(length);
  // Written even when nothing follows: "abc" becomes "abc-".
  if (basic > 0 && !put('-')) return 2;

  uint32_t n = kInitialN, delta = 0, bias = kInitialBias;
  for (uint32_t handled = basic; handled < count; ++delta, ++n) {
    uint32_t next = kMax;
    for (size_t i = 0; i < count; ++i) {
      if (text[i] >= n) next = std::min<uint32_t>(next, text[i]);
    }
    // Divides instead of multiplying, so that the check itself cannot overflow.
    if (next - n > (kMax - delta) / (handled + 1)) return 3;
    delta += (next - n) * (handled + 1);
    n = next;
    for (size_t i = 0; i < count; ++i) {
      // Smaller characters are in the decoder's output already, and each is one more position to
      // pass. For "bücher" delta is (252 - 128) * 6 = 744, and the "b" makes it 745, which is
      // written as "kva".
      if (text[i] < n && ++delta == 0) return 3;
      if (text[i] != n) continue;
      uint32_t q = delta;
      for (uint32_t k = kBase;; k += kBase) {
        const uint32_t t = threshold(k, bias);
        if (q < t) break;
        if (!put(digitCharacter(t + (q - t) % (kBase - t)))) return 2;
        q = (q - t) / (kBase - t);
      }
      if (!put(digitCharacter(q))) return 2;
      bias = adaptBias(delta, handled + 1, handled == basic);
      delta = 0;
      ++handled;
    }
  }
  return 0;
}

int decodePunycode(std::string_view text, char32_t* output, size_t& count) {
  const size_t room = count;
  count = 0;
  // The last "-" is the separator, since the basic characters may contain others.
  const size_t dash = text.rfind('-');
  const std::string_view basic = dash == text.npos ? std::string_view() : text.substr(0, dash);
  for (char c : basic) {
    if (static_cast<uint8_t>(c) >= kInitialN) return 1;
    if (count == room) return 2;
    output[count++] = static_cast<char32_t>(c);
  }
  // A "-" at the very start has no basic characters before it and is none itself.
  if (dash != text.npos && dash > 0) text.remove_prefix(dash + 1);

  uint32_t n = kInitialN, place = 0, bias = kInitialBias;
  while (!text.empty()) {
    const uint32_t before = place;
    for (uint32_t weight = 1, k = kBase;; k += kBase) {
      if (text.empty()) return 1;
      const uint32_t digit = digitValue(text[0]);
      text.remove_prefix(1);
      if (digit >= kBase) return 1;
      if (digit > (kMax - place) / weight) return 3;
      place += digit * weight;
      const uint32_t t = threshold(k, bias);
      if (digit < t) break;
      if (weight > kMax / (kBase - t)) return 3;
      weight *= kBase - t;
    }
    const uint32_t length = static_cast<uint32_t>(count) + 1;
    // After an insertion place is at least 1, so 0 marks the first number, as handled == basic
    // does in the encoder.
    bias = adaptBias(place - before, length, before == 0);
    if (place / length > kMax - n) return 3;
    // Each full round through the possible positions raises the code point by one. "kva" after
    // "bcher" gives 745: 745 / 6 = 124 leads to 252, "ü", and the remainder 1 is its position.
    n += place / length;
    place %= length;
    if (count == room) return 2;
    // Source and target overlap, hence from the back.
    std::copy_backward(output + place, output + count, output + count + 1);
    output[place++] = n;
    ++count;
  }
  return 0;
}

}  // namespace Quellex
