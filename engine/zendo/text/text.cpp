/*
 * Turns trust classes into bytes and back, reads numbers in many bases, and lower-cases and
 * compares texts. Parsing a trust class rests on the unsigned number reader, both for a class in
 * hex and for the three bytes after it. The two number readers share the steps for blanks and
 * prefix and return 0 for no number, but part ways on overflow.
 */
#include "engine/zendo/text/text.h"

#include <algorithm>
#include <charconv>
#include <limits>

#include "engine/base/text.h"
#include "engine/zendo/text/feature_types.h"
#include "engine/zendo/text/utf8.h"

namespace Quellex {
namespace {

// ---- Trust classes

constexpr uint8_t kOtherWord = 6;
constexpr size_t kLongestClassWord = 2047;

struct ClassWord {
  std::string_view word;
  uint8_t number;
};
// 6 is left out: a word that is neither listed nor hexadecimal gets it.
constexpr ClassWord kClassWords[] = {{"UNK", 0},    {"HAM", 1},       {"SPAM", 2},
                                     {"SKIP", 3},   {"SKIPTOKEN", 4}, {"BREAK", 5},
                                     {"RULEID", 7}, {"BOUNCE", 8},    {"HIT", 255}};

uint8_t classOf(std::string_view word) {
  for (const ClassWord& known : kClassWords) {
    if (word == known.word) return known.number;
  }
  uint64_t number = 0;
  const bool isNumber = std::all_of(word.begin(), word.end(), [](char c) { return hexDigitValue(c) >= 0; });
  if (!isNumber) return kOtherWord;
  zendo_strtoull_n(16, word, number);
  return static_cast<uint8_t>(number);
}

// ---- Numbers

size_t skipBlanks(std::string_view text) { return std::min(text.find_first_not_of(" \t"), text.size()); }

// Finds the base where it is 0. Returns the length of a "0x" that belongs to it.
size_t takePrefix(std::string_view text, int& base) {
  // The x counts only with a hex digit behind it: with base 0, "0xg" is read as an octal 0 that
  // ends at the x.
  const bool isHex =
      text.size() > 2 && text[0] == '0' && lowerCase(text[1]) == 'x' && hexDigitValue(text[2]) >= 0;
  if (isHex && (base == 0 || base == 16)) {
    base = 16;
    return 2;
  }
  if (base == 0) base = text.starts_with('0') ? 8 : 10;
  return 0;
}

}  // namespace

int zendo_token_to_lower(int code, std::string_view value, char* buffer, size_t& length) {
  const bool isWordLike = (code >= 4104 && code <= 4179 && code != 4106) || code == 4208;
  const size_t room = length;
  length = 0;
  if (!isWordLike) return 0;
  // No room must be refused here, as room - 1 below would wrap.
  if (!buffer || room == 0) return 7;
  length = zendo_utf8_strdown(value, buffer, std::min(room - 1, ZENDO_LONGEST_TOKEN));
  buffer[length] = '\0';
  return 0;
}

bool zendo_parse_trust_class(std::string_view text, zendo_trust_class& record) {
  const size_t comma = text.find(',');
  // Without a comma find gives npos, which is above the limit, so this refuses that too.
  if (comma == 0 || comma > kLongestClassWord) return false;
  record[0] = classOf(text.substr(0, comma));
  // The comma stays in front, so that each round of the loop starts at one.
  text.remove_prefix(comma);
  for (size_t i = 1; i < record.size(); ++i) {
    if (!text.starts_with(',')) return false;
    text.remove_prefix(1);
    uint64_t number = 0;
    const size_t used = zendo_strtoull_n(16, text, number);
    if (used == 0) return false;
    record[i] = static_cast<uint8_t>(number);
    text.remove_prefix(used);
  }
  return true;
}

std::string zendo_format_trust_class(const zendo_trust_class& record) {
  // A class without a name stays hexadecimal: 6 becomes "06", which the parser reads back as 6.
  std::string word = formatString("%02X", record[0]);
  for (const ClassWord& known : kClassWords) {
    if (known.number == record[0]) word = known.word;
  }
  return word + formatString(",%02X,%02X,%02X", record[1], record[2], record[3]);
}

size_t zendo_strtoull_n(int base, std::string_view text, uint64_t& value) {
  value = 0;
  size_t at = skipBlanks(text);
  at += takePrefix(text.substr(at), base);
  if (base < 2 || base > 36) return 0;
  const size_t firstDigit = at;
  for (; at < text.size(); ++at) {
    const char c = lowerCase(text[at]);
    // What is no digit gets the base itself, which the next line takes as the end.
    const int digit = isDigit(c) ? c - '0' : c >= 'a' && c <= 'z' ? c - 'a' + 10 : base;
    if (digit >= base) break;
    // Asked before multiplying, which could wrap: in base 10, after 1844674407370955161 a 5 still
    // fits and a 6 does not.
    if (value > (std::numeric_limits<uint64_t>::max() - digit) / base) break;
    value = value * base + digit;
  }
  return at > firstDigit ? at : 0;
}

size_t zendo_strtoll(int base, std::string_view text, int64_t& value) {
  value = 0;
  size_t at = skipBlanks(text);
  const bool isNegative = text.substr(at).starts_with('-');
  if (isNegative || text.substr(at).starts_with('+')) ++at;
  at += takePrefix(text.substr(at), base);
  if (base < 2 || base > 36) return 0;

  // The negative side reaches one further, to 2 to the power 63.
  const uint64_t largest = uint64_t{std::numeric_limits<int64_t>::max()} + isNegative;
  uint64_t number = 0;
  const char* const digits = text.data() + at;
  const auto [end, error] = std::from_chars(digits, text.data() + text.size(), number, base);
  if (end == digits) return 0;
  // On overflow from_chars passes all digits but leaves number at 0, so the error must be tested
  // too.
  if (error != std::errc() || number > largest) number = largest;
  // Negated while unsigned, as 2 to the power 63 does not fit a positive int64_t.
  value = static_cast<int64_t>(isNegative ? 0 - number : number);
  return static_cast<size_t>(end - text.data());
}

int zendo_bytes_compare(std::string_view a, std::string_view b) {
  // 1 either way round, so the result tells equality but is no order to sort by.
  if (a.size() != b.size()) return 1;
  const int order = a.compare(b);
  return (order > 0) - (order < 0);
}

}  // namespace Quellex
