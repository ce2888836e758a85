/*
 * Tells telephone numbers from other digit sequences and reduces them to a form that can be
 * compared. A candidate first becomes a Shape: its digits with marks for a plus and for brackets,
 * and counts of how it was written. Implausible shapes drop out, then the reduced text is
 * normalised, which finds a calling code or leaves the number local. Local numbers must also pass
 * tests on the raw groups, because the reduced text no longer shows the separators. The confidence
 * comes last, as it needs both the counts from before normalising and the calling code found by
 * it.
 */
#include "engine/zendo/tokens/phone_number.h"

#include <algorithm>

#include "engine/base/limit.h"
#include "engine/base/text.h"

namespace Quellex {
namespace {

struct CallingCode {
  int16_t code;
  int8_t shortest;  // digits of a national number
  int8_t longest;
};
// Must stay sorted by code, for check_phone_cc searches it by halves. No code here is the
// beginning of another, so the first match is the only possible one: with 44 in the table there
// can be no 442.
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

// Opening and closing brackets get the same mark, and so does a leading slash. Which was which is
// known only from the offsets in Shape.
constexpr char kBracket = ZENDO_PHONE_BRACKET;
constexpr char kInternational = ZENDO_PHONE_INTERNATIONAL;

bool opens(char c) { return c == '(' || c == '['; }
bool closes(char c) { return c == ')' || c == ']'; }

// A reduced candidate and what was counted on the way. The offsets point into text, not into the
// raw candidate, and the counts aren't updated when text is normalised later.
struct Shape {
  std::string text;
  int digits = 0;
  // A group at the very end isn't counted: 555-123-4567 has three groups, but two closed ones,
  // both with a dash.
  int closedGroups = 0;  // digit groups with something behind them
  int dashGroups = 0;    // ... with a dash behind them
  int zeros = 0;
  int strayDashes = 0;              // a dash behind a blank, with no blank behind it
  char closing = '\0';              // the last closing bracket
  size_t open = std::string::npos;  // brackets within the text
  size_t close = std::string::npos;
  bool singleDigitInBrackets = false;
};

// Needs a raw text that isn't empty, since it looks at the first character at once. Characters
// other than digits and brackets leave no trace in the text: (555) 123-4567 becomes v555v1234567,
// with 10 digits, 2 closed groups and 1 dash group.
Shape shapeOf(std::string_view raw) {
  Shape shape;
  size_t i = 0;
  if (raw[0] == '+') {
    shape.text = kInternational;
    for (++i; i < raw.size() && isBlankOrTab(raw[i]);) ++i;
  } else if (raw[0] == '/') {
    shape.text = kBracket;
    ++i;
  }
  for (; i < raw.size(); ++i) {
    char c = raw[i];
    if (isDigit(c)) {
      shape.text += c;
      ++shape.digits;
      shape.zeros += c == '0';
      if (i + 1 < raw.size() && !isDigit(raw[i + 1])) {
        ++shape.closedGroups;
        shape.dashGroups += raw[i + 1] == '-';
      }
    } else if (opens(c)) {
      // The first opening bracket is kept, but the last closing one, so later pairs widen the
      // span.
      if (shape.open == std::string::npos) shape.open = shape.text.size();
      shape.text += kBracket;
      // A zero is left out, because (0) is a common way to write a trunk prefix, as in +44 (0)20.
      if (i + 2 < raw.size() && isDigit(raw[i + 1]) && raw[i + 1] != '0' && closes(raw[i + 2]))
        shape.singleDigitInBrackets = true;
    } else if (closes(c)) {
      shape.close = shape.text.size();
      shape.closing = c;
      shape.text += kBracket;
    } else if (c == '-' && i > 0 && isBlankOrTab(raw[i - 1]) && i + 1 < raw.size() &&
               !isBlankOrTab(raw[i + 1])) {
      ++shape.strayDashes;
    }
  }
  return shape;
}

int digitsIn(std::string_view text) {
  return static_cast<int>(std::count_if(text.begin(), text.end(), isDigit));
}

// Cheap tests on length and brackets, made before any calling code is looked up.
bool isPlausible(const Shape& shape, std::string_view raw) {
  if (shape.close != std::string::npos) {
    // At least 6 digits must follow the last closing bracket.
    if (digitsIn(std::string_view(shape.text).substr(shape.close)) < 6) return false;
    size_t open = shape.open == std::string::npos ? 0 : shape.open;
    // Without a plus, more than 7 characters of reduced text must follow the first opening
    // bracket. The subtraction can't wrap, as the mark at that place is itself part of the text.
    if (shape.text[0] != kInternational && shape.text.size() - open - 1 <= 7) return false;
  }
  if (shape.digits <= 6) return false;
  // One more character than digits, with a group closed, means two plain groups or a single
  // trailing character: 7193 0833 has 8 digits in 9 characters. A plus directly before the digits
  // closes no group, so +15123740500 passes.
  if (shape.closedGroups > 0 && raw.size() == static_cast<size_t>(shape.digits) + 1) return false;
  if (shape.digits <= 8 && shape.text[0] == '0') return false;
  // From 16 digits on a leading zero is required, which leaves room for prefixes such as 00 and
  // 011 but excludes four groups of four digits like those of a credit card.
  return shape.digits < 16 || shape.text[0] == '0';
}

// Finds the ways to write an international prefix and marks them all alike.
void markInternational(std::string& text) {
  const int digits = digitsIn(text);
  if (text.starts_with("00")) {
    text.replace(0, 2, 1, kInternational);
    return;
  }
  // Needs more than 12 digits, for a shorter number may begin with 011 by itself. 011 44 20 7946
  // 0958 has 15.
  if (digits > 12 && text.starts_with("011")) {
    text.replace(0, 3, 1, kInternational);
    return;
  }
  if (text[0] == kInternational) return;
  size_t open = text.find(kBracket);
  // Digits before the first bracket are taken for a calling code: 1 (512) 374-0500 is
  // 1v512v3740500 here, with the bracket at 1. A lone 0 or 8 there isn't.
  bool codeBefore = open != std::string::npos && open > 0 && (open > 1 || (text[0] != '0' && text[0] != '8'));
  if (codeBefore) {
    text.insert(text.begin(), kInternational);
  } else if (digits >= 13) {
    // So many digits are read as including a calling code, which can't begin with 0. A bracket
    // mark in front is overwritten, so that the code directly follows the international mark.
    if (text[0] >= '1' && text[0] <= '9')
      text.insert(text.begin(), kInternational);
    else if (text[0] == kBracket && text.size() > 1 && text[1] >= '1' && text[1] <= '9')
      text[0] = kInternational;
  }
}

// Checks the number behind the calling code and leaves out its trunk prefix.
bool checkInternational(std::string& text, int& countryCode) {
  // A view into text, so text may not change until the new form is complete. The code is copied
  // out for the same purpose of building that form.
  std::string_view national = std::string_view(text).substr(1);
  size_t codeLength = 0;
  while (codeLength < 3 && codeLength < national.size() && isDigit(national[codeLength])) ++codeLength;
  zendo_phone_country country;
  if (!check_phone_cc(national, codeLength, country)) return false;
  // Set before the length is checked, so the caller may use it only when the result is true.
  countryCode = country.code;
  std::string code(national.substr(0, country.digits));
  national.remove_prefix(country.digits);

  auto inRange = [&](std::string_view digits) {
    int count = digitsIn(digits);
    return count >= country.min_length && count <= country.max_length;
  };
  size_t open = national.find(kBracket);
  // A bracket may stand only directly behind the calling code. +44 20 (79) 460 958 leaves
  // 20v79v460958, with the bracket at 2, and fails.
  if (open != std::string_view::npos && open > 0) return false;
  // The trunk prefix goes only when the number doesn't fit with it. +44 (0)20 7946 0958 leaves 11
  // digits where 10 are allowed, so the bracketed part is cut and 10 remain. In +1 (512) 374 0500
  // the 10 digits fit at once, and the area code in brackets stays.
  if (!inRange(national)) {
    if (open == 0) {
      size_t close = national.find(kBracket, 1);
      if (close == std::string_view::npos) return false;
      national.remove_prefix(close + 1);
    } else if (national.starts_with('0')) {
      national.remove_prefix(1);
    }
    if (!inRange(national)) return false;
  }
  std::string normal(1, kInternational);
  normal += code;
  std::copy_if(national.begin(), national.end(), std::back_inserter(normal), isDigit);
  text = std::move(normal);
  return true;
}

// The digit groups of a text and what separates them.
struct Groups {
  // Groups beyond this many aren't read. The views point into the raw text, which must outlive
  // them.
  static constexpr size_t kMost = usualOrSmall(8, 2);
  std::string_view group[kMost];
  std::string_view gap[kMost];  // behind the group
  size_t count = 0;

  explicit Groups(std::string_view raw) {
    size_t i = 0;
    while (i < raw.size() && !isDigit(raw[i])) ++i;
    while (i < raw.size() && count < kMost) {
      size_t start = i;
      while (i < raw.size() && isDigit(raw[i])) ++i;
      group[count] = raw.substr(start, i - start);
      start = i;
      while (i < raw.size() && !isDigit(raw[i])) ++i;
      gap[count++] = raw.substr(start, i - start);
    }
  }
};

// Takes three groups with the same dash or slash between them. 12-01-2008 and 2008/12/01 fit;
// 555-123-4567 doesn't, as its first group has three digits. Two-digit groups in the first two
// places must begin with 0 to 3, as days and months do.
bool isDate(const Groups& groups) {
  if (groups.count != 3 || groups.gap[0] != groups.gap[1] || (groups.gap[0] != "-" && groups.gap[0] != "/"))
    return false;
  size_t first = groups.group[0].size();
  size_t second = groups.group[1].size();
  size_t third = groups.group[2].size();
  if ((first != 1 && first != 2 && first != 4) || second > 2) return false;
  if (third > 2 && !(third == 4 && first <= 2)) return false;
  return (first != 2 || groups.group[0][0] <= '3') && (second != 2 || groups.group[1][0] <= '3');
}

// Thousands set apart by single blanks, such as 1 000 000. One group of another length behind the
// first, as in 555 123 4567, makes it no amount.
bool isAmount(const Groups& groups) {
  if (groups.count < 2 || groups.group[0].size() > 3) return false;
  for (size_t i = 1; i < groups.count; ++i)
    if (groups.gap[i - 1] != " " || groups.group[i].size() != 3) return false;
  return true;
}

// A pair counts as bare only when its gap is exactly one blank or dash. In (555) 1234567 the gap
// also holds the bracket, so that one passes.
bool isLocalNumber(std::string_view raw) {
  Groups groups(raw);
  bool pair = groups.count == 2 && (groups.gap[0] == " " || groups.gap[0] == "-");
  return !pair && !isDate(groups) && !isAmount(groups);
}

// Scores from 0 to 100. A calling code settles the matter; otherwise digits, grouping and brackets
// are weighed.
int confidenceOf(const Shape& shape, std::string_view raw, zendo_phone_info& info) {
  const int d = shape.digits;
  const int g = shape.closedGroups;
  const int h = shape.dashGroups;
  double confidence;
  if (info.country_code != 0) return raw[0] == '+' ? 99 : 80;
  if (shape.close == std::string::npos) {
    // Grows by 8 a digit up to 11 digits: 10 give 38, or 48 with a leading zero. If all closed
    // groups end in a dash, 20 are added, so 555-123-4567 gets 58.
    confidence = d >= 12 ? 54 : d * 8 - (raw[0] == '0' ? 32 : 42);
    if (h > 0) {
      if (h == g)
        confidence += 20;
      else if (d != g + 1)
        confidence -= h > 1 && g - h > 1 ? 20 : d < 9 && g - h > 0 ? 10 : 0;
    } else if (d == g + 1) {
      // As many groups as digits, when the candidate ends in a digit: every digit stands alone.
      confidence -= 15;
    } else if (2 * g >= d) {
      // Costs 20 when there is one closed group for two digits, and more with shorter groups: 6
      // groups in 10 digits cost 22. Without the cast the division would drop the fraction.
      confidence -= (static_cast<double>(g) / d - 0.5) * 20 + 20;
    } else {
      // Few long groups are rewarded: 10 digits may have up to 3 closed ones, while a fourth turns
      // the gain into a loss.
      confidence += 0.35 * d > g ? 10 : -5;
    }
  } else {
    confidence = shape.closing == ')' ? 75 : 40;
    if (shape.singleDigitInBrackets) confidence -= 20;
  }
  if (shape.zeros >= 0.75 * d) confidence -= 25;
  if (shape.strayDashes > 0) confidence -= 5;
  if (d == g + 1) {
    info.score1 = 20;
    // Reads the confidence before the 20 points below are added. Ten digits set apart by blanks
    // stand at 38 - 15 = 23 here, which gives 15, and end at 43.
    info.score2 = confidence <= 30 ? 15 : 50;
    if (!shape.singleDigitInBrackets) confidence += 20;
  }
  return std::clamp(static_cast<int>(confidence), 0, 100);
}

}  // namespace

// Adds one digit at a time and looks up each prefix. The result is written only on success.
bool check_phone_cc(std::string_view digits, size_t max_digits, zendo_phone_country& result) {
  int code = 0;
  for (size_t i = 0; i < std::min(max_digits, digits.size()); ++i) {
    // The limit on code keeps it from overflowing, however large max_digits is.
    if (!isDigit(digits[i]) || digits[0] == '0' || code > 999) return false;
    code = code * 10 + (digits[i] - '0');
    const CallingCode* known = std::lower_bound(std::begin(kCallingCodes), std::end(kCallingCodes), code,
                                                [](const CallingCode& a, int b) { return a.code < b; });
    // The search gives the first code that isn't smaller, so it has to be compared: 99 finds 212,
    // and 999 finds the end.
    if (known != std::end(kCallingCodes) && known->code == code) {
      result = {code, i + 1, known->shortest, known->longest};
      return true;
    }
  }
  return false;
}

// Expects text that is already reduced to digits and marks. For a local number country_code isn't
// touched, so the caller sets it to 0 beforehand.
bool zendo_normalise_phone(std::string& number, int& country_code) {
  markInternational(number);
  if (number[0] == kInternational) return checkInternational(number, country_code);
  std::erase(number, kBracket);
  return true;
}

bool zendo_recognise_phone(std::string_view candidate, std::string& number, zendo_phone_info& info) {
  info = {};
  // The functions below read the first character without asking.
  if (candidate.empty()) return false;
  Shape shape = shapeOf(candidate);
  if (!isPlausible(shape, candidate)) return false;
  if (!zendo_normalise_phone(shape.text, info.country_code)) return false;
  // A calling code that fits outweighs the look of a date or an amount, so only local numbers are
  // tested for these.
  if (info.country_code == 0 && !isLocalNumber(candidate)) return false;
  info.confidence = confidenceOf(shape, candidate, info);
  number = shape.text;
  return true;
}

}  // namespace Quellex
