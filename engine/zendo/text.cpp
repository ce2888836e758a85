/*
 * Text helpers that turn short strings into numbers, codes or lower case and back. The number
 * reader serves the trust class parser twice, for a class given in hex and for the three bytes
 * after it. Entities and calling codes are looked up in constant tables, the first through an
 * index built on first use, the second by binary search. Apart from that index, no state is kept
 * between calls.
 */
#include "engine/zendo/text.h"

#include <algorithm>
#include <limits>

#include "engine/base/text.h"
#include "engine/zendo/feature_types.h"
#include "engine/zendo/name_table.h"
#include "engine/zendo/utf8.h"

namespace Quellex {
namespace {

constexpr size_t kLongestToken = 1023;

// ---- Trust classes

constexpr uint8_t kOtherWord = 6;
constexpr size_t kLongestClassWord = 2047;

struct ClassWord {
  std::string_view word;
  uint8_t number;
};
// 6 has no word here, because it stands for every word that is neither listed nor hex. It is
// written as "06", which reads back as 6.
constexpr ClassWord kClassWords[] = {{"UNK", 0},    {"HAM", 1},       {"SPAM", 2},
                                     {"SKIP", 3},   {"SKIPTOKEN", 4}, {"BREAK", 5},
                                     {"RULEID", 7}, {"BOUNCE", 8},    {"HIT", 255}};

// Listed words match in upper case only and go first; then a word made up of hex digits gives its
// value, so "0A" is 10. The whole word is checked beforehand because the number reader stops at
// the first other character and would take "12XY" as 0x12.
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

// ---- HTML entities

struct Entity {
  std::string_view name;
  char32_t character;
};
constexpr Entity kEntities[] = {
#include "entities.inc"
};

// ---- Calling codes

struct CallingCode {
  int16_t code;
  int8_t shortest;  // digits of a national number
  int8_t longest;
};
// Must stay sorted by code for the binary search in check_phone_cc. No code begins with another
// one, so the first match while reading digits is the only possible one.
constexpr CallingCode kCallingCodes[] = {
    {1, 10, 10},  {7, 10, 10},  {20, 8, 9},   {27, 9, 9},   {30, 10, 10}, {31, 9, 9},   {32, 8, 9},
    {33, 9, 9},   {34, 9, 9},   {36, 8, 8},   {39, 9, 10},  {40, 9, 9},   {41, 9, 9},   {43, 4, 13},
    {44, 10, 10}, {45, 4, 8},   {46, 7, 9},   {47, 8, 8},   {48, 6, 9},   {49, 6, 12},  {51, 8, 8},
    {52, 8, 10},  {53, 5, 10},  {54, 10, 10}, {55, 10, 10}, {56, 8, 9},   {57, 8, 8},   {58, 10, 10},
    {60, 8, 9},   {61, 9, 10},  {62, 7, 10},  {63, 8, 11},  {64, 8, 8},   {65, 8, 8},   {66, 8, 8},
    {81, 9, 10},  {82, 4, 10},  {84, 8, 9},   {86, 8, 13},  {90, 10, 10}, {91, 10, 10}, {92, 9, 9},
    {93, 9, 9},   {94, 7, 9},   {95, 7, 7},   {98, 10, 10}, {212, 8, 8},  {213, 4, 8},  {216, 8, 8},
    {218, 8, 9},  {220, 7, 7},  {221, 4, 8},  {222, 4, 8},  {223, 4, 8},  {224, 4, 8},  {225, 8, 8},
    {226, 8, 8},  {227, 4, 8},  {228, 7, 7},  {229, 8, 8},  {230, 7, 7},  {231, 4, 8},  {232, 8, 8},
    {233, 5, 9},  {234, 8, 10}, {235, 7, 7},  {236, 4, 8},  {237, 4, 8},  {238, 4, 8},  {239, 6, 6},
    {240, 6, 6},  {241, 7, 7},  {242, 7, 7},  {243, 7, 7},  {244, 8, 9},  {245, 4, 8},  {246, 4, 8},
    {247, 4, 4},  {248, 6, 6},  {249, 9, 9},  {250, 4, 8},  {251, 9, 9},  {252, 7, 7},  {253, 4, 8},
    {254, 6, 9},  {255, 9, 9},  {256, 9, 9},  {257, 4, 8},  {258, 8, 8},  {260, 7, 7},  {261, 4, 8},
    {262, 7, 9},  {263, 5, 10}, {264, 6, 11}, {265, 4, 8},  {266, 4, 8},  {267, 7, 7},  {268, 7, 7},
    {269, 6, 6},  {290, 4, 8},  {291, 7, 7},  {297, 4, 8},  {298, 4, 8},  {299, 6, 6},  {350, 5, 8},
    {351, 9, 9},  {352, 4, 8},  {353, 8, 9},  {354, 7, 7},  {355, 7, 7},  {356, 4, 8},  {357, 8, 8},
    {358, 5, 12}, {359, 7, 8},  {370, 8, 8},  {371, 7, 8},  {372, 7, 7},  {373, 8, 8},  {374, 8, 8},
    {375, 9, 9},  {376, 6, 6},  {377, 8, 8},  {378, 6, 6},  {380, 9, 9},  {381, 7, 9},  {382, 7, 8},
    {385, 8, 8},  {386, 4, 8},  {387, 8, 8},  {388, 9, 12}, {389, 8, 8},  {420, 9, 10}, {421, 9, 9},
    {423, 7, 7},  {500, 4, 8},  {501, 7, 7},  {503, 8, 8},  {504, 7, 7},  {505, 7, 7},  {506, 4, 8},
    {507, 7, 7},  {508, 4, 8},  {509, 4, 8},  {590, 4, 8},  {591, 8, 8},  {592, 7, 7},  {593, 8, 8},
    {594, 9, 9},  {595, 9, 9},  {596, 9, 9},  {597, 6, 6},  {598, 4, 11}, {599, 7, 8},  {670, 7, 7},
    {672, 6, 6},  {673, 7, 7},  {674, 4, 8},  {675, 6, 6},  {676, 5, 5},  {677, 5, 5},  {678, 4, 8},
    {679, 7, 7},  {680, 7, 7},  {681, 6, 6},  {682, 5, 5},  {683, 4, 4},  {685, 4, 8},  {686, 5, 5},
    {687, 6, 6},  {688, 4, 8},  {689, 4, 8},  {690, 4, 4},  {691, 7, 7},  {692, 4, 8},  {699, 5, 5},
    {850, 5, 11}, {852, 7, 8},  {853, 4, 8},  {855, 8, 8},  {856, 8, 8},  {870, 9, 10}, {871, 9, 10},
    {872, 9, 10}, {873, 9, 10}, {874, 9, 10}, {880, 8, 9},  {881, 9, 12}, {882, 9, 12}, {883, 9, 12},
    {886, 8, 9},  {960, 7, 7},  {961, 7, 7},  {962, 8, 8},  {963, 8, 9},  {964, 8, 8},  {965, 7, 7},
    {966, 8, 8},  {967, 7, 8},  {968, 8, 8},  {970, 8, 8},  {971, 8, 8},  {972, 8, 8},  {973, 4, 8},
    {974, 4, 8},  {975, 7, 7},  {976, 4, 8},  {977, 8, 8},  {992, 9, 9},  {993, 8, 8},  {994, 8, 9},
    {995, 8, 8},  {996, 9, 9},  {998, 9, 9},
};

}  // namespace

// On entry length is the size of the buffer, on return the bytes written without the closing zero.
// A room of 16 thus allows 15 bytes, and a room of 4096 allows 1023. A token that is not word-like
// returns 0 before the buffer is looked at; a missing or empty buffer gives 7 for the others.
int zendo_token_to_lower(int code, std::string_view value, char* buffer, size_t& length) {
  const bool isWordLike = (code >= 4104 && code <= 4179 && code != 4106) || code == 4208;
  const size_t room = length;
  length = 0;
  if (!isWordLike) return 0;
  if (!buffer || room == 0) return 7;
  length = zendo_utf8_strdown(value, buffer, std::min(room - 1, kLongestToken));
  buffer[length] = '\0';
  return 0;
}

// "SPAM,0A,00,FF" becomes 2, 10, 0, 255. Text after the fourth field is ignored. The record is
// filled while reading, so "SPAM,0A" returns false with its first two bytes already changed.
bool zendo_parse_trust_class(std::string_view text, zendo_trust_class& record) {
  const size_t comma = text.find(',');
  // A missing comma gives npos, which is above the limit and so is refused here as well.
  if (comma == 0 || comma > kLongestClassWord) return false;
  record[0] = classOf(text.substr(0, comma));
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
  std::string word = formatString("%02X", record[0]);
  for (const ClassWord& known : kClassWords) {
    if (known.number == record[0]) word = known.word;
  }
  return word + formatString(",%02X,%02X,%02X", record[1], record[2], record[3]);
}

size_t zendo_strtoull_n(int base, std::string_view text, uint64_t& value) {
  value = 0;
  size_t at = std::min(text.find_first_not_of(" \t"), text.size());
  // The prefix counts only with a hex digit behind it; otherwise "0x" reads as the number 0 and
  // ends before the x.
  const bool hexPrefix = at + 2 < text.size() && text[at] == '0' && lowerCase(text[at + 1]) == 'x' &&
                         hexDigitValue(text[at + 2]) >= 0;
  if (hexPrefix && (base == 0 || base == 16)) {
    base = 16;
    at += 2;
  } else if (base == 0) {
    base = at < text.size() && text[at] == '0' ? 8 : 10;
  }
  if (base < 2 || base > 36) return 0;
  const size_t firstDigit = at;
  for (; at < text.size(); ++at) {
    const char c = lowerCase(text[at]);
    const int digit = isDigit(c) ? c - '0' : c >= 'a' && c <= 'z' ? c - 'a' + 10 : base;
    if (digit >= base) break;
    // Tests before multiplying, since value * base + digit would wrap. In base 16, sixteen F
    // digits just fit and a seventeenth ends the number.
    if (value > (std::numeric_limits<uint64_t>::max() - digit) / base) break;
    value = value * base + digit;
  }
  // Blanks and prefix are included, so callers can cut off exactly this much: " 0x1F," gives 5 and
  // the value 31. Without a digit it is 0.
  return at > firstDigit ? at : 0;
}

char32_t entity_lookup(std::string_view name) {
  // Built once, on the first call. The places it finds are indexes into kEntities, and a negative
  // one means an unknown name, reported as 0.
  static const NameTable table(kEntities);
  const int place = table.find(name);
  return place < 0 ? 0 : kEntities[place].character;
}

// Adds one digit at a time and looks the code up after each: "4930" tries 4, then 49, and yields
// code 49, 2 digits used, 6 to 12 to follow. Whether the rest has such a length is left to the
// caller. The test for 999 ends the search after four digits, so code can't overflow. The result
// is set only on success.
bool check_phone_cc(std::string_view digits, size_t max_digits, zendo_phone_country& result) {
  int code = 0;
  for (size_t i = 0; i < std::min(max_digits, digits.size()); ++i) {
    if (!isDigit(digits[i]) || digits[0] == '0' || code > 999) return false;
    code = code * 10 + (digits[i] - '0');
    const CallingCode* known = std::lower_bound(std::begin(kCallingCodes), std::end(kCallingCodes), code,
                                                [](const CallingCode& a, int b) { return a.code < b; });
    if (known != std::end(kCallingCodes) && known->code == code) {
      result = {code, i + 1, known->shortest, known->longest};
      return true;
    }
  }
  return false;
}

// Reads the fields as UTC, and timegm also normalizes them in place. Times before 1970 give -1,
// just like a failure.
int64_t utc_time(std::tm& fields) {
  const time_t seconds = timegm(&fields);
  return seconds < 0 ? -1 : seconds;
}

}  // namespace Quellex
