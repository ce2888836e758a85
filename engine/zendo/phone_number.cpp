#include "engine/zendo/phone_number.h"

#include <algorithm>

#include "engine/base/text.h"
#include "engine/zendo/text.h"

namespace Quellex {
namespace {

// What the candidate reduces to: its digits, with marks for what decides.
constexpr char kBracket = 'v';
constexpr char kInternational = 'x';

bool isBlank(char c) { return c == ' ' || c == '\t'; }
bool opens(char c) { return c == '(' || c == '['; }
bool closes(char c) { return c == ')' || c == ']'; }

struct Shape {
  std::string text;
  int digits = 0;
  int closedGroups = 0;  // digit groups with something behind them
  int dashGroups = 0;    // ... with a dash behind them
  int zeros = 0;
  int strayDashes = 0;              // a dash behind a blank, with no blank behind it
  char closing = '\0';              // the last closing bracket
  size_t open = std::string::npos;  // brackets within the text
  size_t close = std::string::npos;
  bool singleDigitInBrackets = false;
};

Shape shapeOf(std::string_view raw) {
  Shape shape;
  size_t i = 0;
  if (raw[0] == '+') {
    shape.text = kInternational;
    for (++i; i < raw.size() && isBlank(raw[i]);) ++i;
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
      if (shape.open == std::string::npos) shape.open = shape.text.size();
      shape.text += kBracket;
      if (i + 2 < raw.size() && isDigit(raw[i + 1]) && raw[i + 1] != '0' && closes(raw[i + 2]))
        shape.singleDigitInBrackets = true;
    } else if (closes(c)) {
      shape.close = shape.text.size();
      shape.closing = c;
      shape.text += kBracket;
    } else if (c == '-' && i > 0 && isBlank(raw[i - 1]) && i + 1 < raw.size() && !isBlank(raw[i + 1])) {
      ++shape.strayDashes;
    }
  }
  return shape;
}

int digitsIn(std::string_view text) {
  return static_cast<int>(std::count_if(text.begin(), text.end(), isDigit));
}

bool isPlausible(const Shape& shape, std::string_view raw) {
  if (shape.close != std::string::npos) {
    if (digitsIn(std::string_view(shape.text).substr(shape.close)) < 6) return false;
    size_t open = shape.open == std::string::npos ? 0 : shape.open;
    if (shape.text[0] != kInternational && shape.text.size() - open - 1 <= 7) return false;
  }
  if (shape.digits <= 6) return false;
  if (shape.closedGroups > 0 && raw.size() == static_cast<size_t>(shape.digits) + 1) return false;
  if (shape.digits <= 8 && shape.text[0] == '0') return false;
  return shape.digits < 16 || shape.text[0] == '0';
}

// Finds the ways to write an international prefix and marks them all alike.
void markInternational(Shape& shape) {
  std::string& text = shape.text;
  if (text.starts_with("00")) {
    text.replace(0, 2, 1, kInternational);
    return;
  }
  if (shape.digits > 12 && text.starts_with("011")) {
    text.replace(0, 3, 1, kInternational);
    return;
  }
  if (text[0] == kInternational) return;
  size_t open = text.find(kBracket);
  bool codeBefore = open != std::string::npos && open > 0 && (open > 1 || (text[0] != '0' && text[0] != '8'));
  if (codeBefore) {
    text.insert(text.begin(), kInternational);
  } else if (shape.digits >= 13) {
    if (text[0] >= '1' && text[0] <= '9')
      text.insert(text.begin(), kInternational);
    else if (text[0] == kBracket && text.size() > 1 && text[1] >= '1' && text[1] <= '9')
      text[0] = kInternational;
  }
}

// Checks the number behind the calling code and leaves out its trunk prefix.
bool checkInternational(std::string& text, int& countryCode) {
  std::string_view national = std::string_view(text).substr(1);
  size_t codeLength = 0;
  while (codeLength < 3 && codeLength < national.size() && isDigit(national[codeLength])) ++codeLength;
  zendo_phone_country country;
  if (!check_phone_cc(national, codeLength, country)) return false;
  countryCode = country.code;
  std::string code(national.substr(0, country.digits));
  national.remove_prefix(country.digits);

  auto inRange = [&](std::string_view digits) {
    int count = digitsIn(digits);
    return count >= country.min_length && count <= country.max_length;
  };
  size_t open = national.find(kBracket);
  if (open != std::string_view::npos && open > 0) return false;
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
  static constexpr size_t kMost = 8;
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

bool isAmount(const Groups& groups) {
  if (groups.count < 2 || groups.group[0].size() > 3) return false;
  for (size_t i = 1; i < groups.count; ++i)
    if (groups.gap[i - 1] != " " || groups.group[i].size() != 3) return false;
  return true;
}

bool isLocalNumber(std::string_view raw) {
  Groups groups(raw);
  bool pair = groups.count == 2 && (groups.gap[0] == " " || groups.gap[0] == "-");
  return !pair && !isDate(groups) && !isAmount(groups);
}

int confidenceOf(const Shape& shape, std::string_view raw, zendo_phone_info& info) {
  const int d = shape.digits;
  const int g = shape.closedGroups;
  const int h = shape.dashGroups;
  double confidence;
  if (info.country_code != 0) return raw[0] == '+' ? 99 : 80;
  if (shape.close == std::string::npos) {
    confidence = d >= 12 ? 54 : d * 8 - (raw[0] == '0' ? 32 : 42);
    if (h > 0) {
      if (h == g)
        confidence += 20;
      else if (d != g + 1)
        confidence -= h > 1 && g - h > 1 ? 20 : d < 9 && g - h > 0 ? 10 : 0;
    } else if (d == g + 1) {
      confidence -= 15;
    } else if (2 * g >= d) {
      confidence -= (static_cast<double>(g) / d - 0.5) * 20 + 20;
    } else {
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
    info.score2 = confidence <= 30 ? 15 : 50;
    if (!shape.singleDigitInBrackets) confidence += 20;
  }
  return std::clamp(static_cast<int>(confidence), 0, 100);
}

}  // namespace

bool zendo_recognise_phone(std::string_view candidate, std::string& number, zendo_phone_info& info) {
  info = {};
  if (candidate.empty()) return false;
  Shape shape = shapeOf(candidate);
  if (!isPlausible(shape, candidate)) return false;
  markInternational(shape);
  if (shape.text[0] == kInternational) {
    if (!checkInternational(shape.text, info.country_code)) return false;
  } else if (!isLocalNumber(candidate)) {
    return false;
  } else {
    std::erase(shape.text, kBracket);
  }
  info.confidence = confidenceOf(shape, candidate, info);
  number = shape.text;
  return true;
}

}  // namespace Quellex
