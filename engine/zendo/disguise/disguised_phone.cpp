/*
 * Reads a run of digit groups with short gaps between them and decides whether it is a telephone
 * number in disguise. Letters that look like digits are read as digits. For each try a Number
 * writes the digits and marks of the groups into the caller's text and counts what is odd about
 * them, refuses what is plain or, without a plus, looks like a date or an amount, and has the rest
 * normalised and rated. A run with a plus in front is tried again with fewer groups; others get a
 * single try as a whole.
 */
#include <algorithm>
#include <array>
#include <cmath>
#include <span>

#include "engine/base/limit.h"
#include "engine/base/text.h"
#include "engine/zendo/disguise/disguised_address.h"
#include "engine/zendo/tokens/phone_number.h"

namespace Quellex {
namespace {

constexpr size_t kMostGroups = usualOrSmall(20, 5);
// A sixth separator is left where the next group should begin, so the run ends there.
constexpr size_t kLongestGap = 5;
constexpr CharacterSet kBrackets("()[]/\\|");
constexpr CharacterSet kInGap(" \t-._*^~\"()[]/\\|");

struct Digit {
  char value = '\0';  // none
  size_t length = 1;  // 2: a Cyrillic letter
};

Digit digitAt(std::string_view text) {
  // The two strings run in step: the digit at a letter's place is its value, so "l" gives '1' and
  // "S" gives '5'.
  constexpr std::string_view kLatin = "GIlOoSsg", kLatinValues = "61100559";
  constexpr std::string_view kCyrillic = "\x97\xb7\x9e\xbe\xa7\xb1",
                             kCyrillicValues = "330046";  // behind 0xD0
  static constexpr CharacterSet kLatinSet(kLatin);
  if (text.empty()) return {};
  if (isDigit(text[0])) return {text[0]};
  if (kLatinSet(text[0])) return {kLatinValues[kLatin.find(text[0])]};
  const size_t found = text[0] == '\xd0' && text.size() > 1 ? kCyrillic.find(text[1]) : kCyrillic.npos;
  return found == kCyrillic.npos ? Digit() : Digit{kCyrillicValues[found], 2};
}

// A whole word of digits and letters that look like digits; empty when it is none.
std::string_view readGroup(std::string_view text) {
  size_t length = 0;
  // At the end of the text, or at a character that is no digit, the value is '\0' and the loop
  // stops.
  for (Digit digit; (digit = digitAt(text.substr(length))).value;) length += digit.length;
  const char next = length < text.size() ? text[length] : ' ';
  // A letter right behind, or the first byte of a Cyrillic one, makes this the start of a longer
  // word, so nothing is taken.
  const bool goesOn = isLetter(next) || next == '\xd0' || next == '\xd1';
  // The "10" of "10:30" is no group.
  const bool isTime = next == ':' && length + 1 < text.size() && isDigit(text[length + 1]);
  const std::string_view group = text.substr(0, length);
  // "so" and "Is" are words, and "100s", "5G" are counts.
  const bool isNumber = std::ranges::any_of(group, isDigit)
                            ? std::string_view("sgG").find(group.back()) == group.npos
                            : group.find_first_not_of("Ol") == group.npos;
  return isNumber && !goesOn && !isTime ? group : std::string_view();
}

struct Group {
  std::string_view gap;  // in front of it
  std::string_view digits;
};
using Groups = std::span<const Group>;

Group groupAt(std::string_view text, size_t gap) {
  return {text.substr(0, gap), readGroup(text.substr(gap))};
}

// b + b r + b r r ..., one term for each of the first `most`.
int series(int count, double first, int most, double ratio) {
  // Closed form of the sum, so the ratio must not be 1. Two letters at 44 and 0.5 give 44 + 22 =
  // 66. The 1e-6 keeps a whole result that came out a trifle low from being cut to one less.
  return static_cast<int>(first * (std::pow(ratio, std::min(count, most)) - 1) / (ratio - 1) + 1e-6);
}

// One try over some of the groups. The constructor collects and counts, then rebuild() judges.
// Each try overwrites the caller's text, but the caller's index is set only on success.
class Number {
 public:
  Number(Groups groups, std::string& text)
      : groups_(groups), text_(text), hasPlus_(groups[0].gap.starts_with('+')) {
    text_.assign(hasPlus_ ? 1 : 0, ZENDO_PHONE_INTERNATIONAL);
    for (const Group& group : groups) {
      // The plus is in text_ already as a mark, and would count as junk here.
      addGap(group.gap.substr(&group == &groups[0] && hasPlus_ ? 1 : 0));
      addDigits(group.digits);
    }
    index_.substitutions = latin_ + cyrillic_ + slashes_;
    index_.changes = index_.spacing + index_.substitutions + index_.junk;
  }

  // Gives the text its plain form.
  bool rebuild(zendo_disguise& index) {
    // isDisguised() must come before isSomethingElse(), which relies on there being two groups. A
    // plus in front spares the number the last check.
    if (!isDisguised() || !hasShape() || (!hasPlus_ && isSomethingElse())) return false;
    if (!zendo_normalise_phone(text_, index_.country_code)) return false;
    constexpr size_t kShortestWithoutPlus = 9;
    // "x442079460958" with the code 44 has 13 - 1 - 2 = 10. The value is used only when there is a
    // country code.
    const size_t national = text_.size() - 1 - std::to_string(index_.country_code).size();
    if (index_.country_code != 0 && !hasPlus_ && national < kShortestWithoutPlus) return false;
    rate();
    index_.plausibility = std::clamp(plausibility(), 0, 100);
    index = index_;
    return true;
  }

 private:
  void addGap(std::string_view gap) {
    int separators = 0;
    for (const char c : gap) {
      if (kBrackets(c)) {
        addBracket(c);
        separators = 0;
        continue;
      }
      if (!isBlankOrTab(c) && c != '-') ++index_.junk;
      dots_ += c == '.';
      // Counts a run once, at its third separator; a bracket starts a new run.
      if (++separators == 3) ++index_.spacing;
      hasLongRun_ |= separators > 3;
      if (!isBlankOrTab(c)) addSeparator(c);
    }
  }

  void addBracket(char c) {
    brackets_ += c;
    // A third bracket needn't be written, as hasShape() then refuses the number by brackets_.
    if (brackets_.size() <= 2) text_ += ZENDO_PHONE_BRACKET;
    slashes_ += c == '/' || c == '\\' || c == '|';
  }

  // Arithmetic and decimal numbers have separators too; a second dot tells that it is none of them.
  void addSeparator(char c) {
    const bool isUsual = c == '"' || c == '*' || c == '-' || ((c == '.' || c == '^') && separator_ != c);
    // In "555.123.4567" it goes from ' ' to '.' and at the second dot to '\0', where it stays.
    if (separator_ != '\0') separator_ = isUsual ? c : '\0';
  }

  void addDigits(std::string_view written) {
    const int before = digits_;
    while (!written.empty()) {
      const Digit digit = digitAt(written);
      text_ += digit.value;
      ++digits_;
      zeros_ += digit.value == '0';
      // A plain digit equals its value, a letter doesn't.
      if (digit.value != written[0]) ++(digit.length == 1 ? latin_ : cyrillic_);
      written.remove_prefix(digit.length);
    }
    // One longer group clears it for good.
    allSingle_ &= digits_ == before + 1;
  }

  int lookAlikes() const { return latin_ + cyrillic_; }
  int groupCount() const { return static_cast<int>(groups_.size()); }
  bool isDisguised() const {
    // "555-123-4567" has no junk and is plain. "555*1234567" has some, but only two groups.
    return lookAlikes() > 0 ? groupCount() > 1 : index_.junk > 0 && groupCount() > 2;
  }

  bool hasShape() const {
    const size_t open = text_.find(ZENDO_PHONE_BRACKET), close = text_.rfind(ZENDO_PHONE_BRACKET);
    if (brackets_.size() > 2 || (brackets_.size() == 1 && !hasPlus_)) return false;
    // More than 4 digits must follow the second bracket and, without a plus, at least 8 the first
    // one. "(555)123.4567" has 7 and 10.
    if (open != close && (text_.size() - close <= 5 || (!hasPlus_ && text_.size() - open <= 9))) return false;
    return text_[0] == '0' ? digits_ >= 9 : digits_ >= 7 && digits_ <= 15;
  }

  // A date, an address, a version, an amount, times, or numbers side by side.
  bool isSomethingElse() const {
    if (lookAlikes() > 0 || allSingle_) return false;
    const Groups rest = groups_.subspan(1);
    const auto withGap = [rest](std::string_view gap) { return std::ranges::count(rest, gap, &Group::gap); };
    const auto longerThan = [](Groups groups, size_t digits) {
      return std::ranges::count_if(groups,
                                   [digits](const Group& group) { return group.digits.size() > digits; });
    };
    const bool endsLikeNumber =
        groups_.back().digits.size() >= 4 && groups_[groups_.size() - 2].digits.size() >= 3;
    // An ending such as "123.4567" is enough for a number, unless a ". " between groups may end a
    // sentence.
    if (endsLikeNumber) return withGap(". ") > 0;
    // "10.30-12.45 14.00-16.30" is eight groups of two digits.
    if (longerThan(groups_, 2) == 0 && groupCount() >= 5) return true;
    if (!brackets_.empty()) return brackets_ != "()";
    // One single digit behind the first group is enough to refuse: "2.4.18-3.1234" ends here.
    if (longerThan(rest, 1) < std::ssize(rest)) return true;
    // "12*25*2008" is taken for a date.
    if (dots_ == 0) return groupCount() == 3 && longerThan(groups_.subspan(1, 1), 2) == 0;
    if (withGap(".") < std::ssize(rest)) return true;
    // "25.12.2008" and "2008.12.25" both have two digits in the middle.
    const bool isDate = groupCount() == 3 && groups_[1].digits.size() <= 2;
    const bool isAddressOrAmount =
        longerThan(groups_, 3) == 0 && (groupCount() == 4 || longerThan(rest, 2) == std::ssize(rest));
    return isDate || isAddressOrAmount;
  }

  void rate() {
    const auto add = [this](bool applies, int kind, int amount) {
      if (!applies) return;
      index_.kind = std::min(index_.kind + kind, 100);
      index_.amount = std::min(index_.amount + amount, 100);
    };
    const int others = index_.junk - dots_;
    const bool isMarked = hasPlus_ || !brackets_.empty() || lookAlikes() > 0 || allSingle_;
    add(cyrillic_ > 0, 50, series(cyrillic_, 60, 3, 0.5));
    add(latin_ > 0, 30, series(latin_, 44, 3, 0.5));
    add(slashes_ > 0, 10, 15);
    add(dots_ > 0 && others == 0, 15, lookAlikes() > 0 || dots_ > 4 ? series(dots_, 20, 3, 0.8) : 5);
    // The nine underscores of "5_5_5_1_2_3_4_5_6_7" give 20 + 16 + 12.8, cut to 48. The single
    // digits add 50 below, so the amount is 98 and the kind 35 + 20 = 55.
    add(others > 0, 35, isMarked ? series(others, 20, 3, 0.8) : series(others, 8, 2, 1.3));
    add(index_.spacing > 0, 10, 5);
    add(allSingle_, 20, 50);
  }

  int plausibility() const {
    if (index_.country_code != 0) return hasPlus_ ? 99 : 80;
    int score = brackets_.empty() ? plausibilityOfDigits() : plausibilityOfBrackets();
    // Three quarters of the digits are zeros, such as 6 of 8.
    if (4 * zeros_ >= 3 * digits_) score -= 25;
    if (groupCount() < 3) score -= 20;
    return score + (allSingle_ ? 15 : hasLongRun_ ? -10 : 0);
  }

  int plausibilityOfBrackets() const {
    const Group& first = groups_[0];
    if (!first.gap.empty() && first.digits.size() == 1 && first.digits != "0" && first.digits != "8")
      return 20;
    // The ends are also equal for a lone bracket and for a pair like "//".
    return brackets_ == "()" || brackets_.front() == brackets_.back() ? 70 : brackets_ == "[]" ? 60 : 40;
  }

  int plausibilityOfDigits() const {
    int score = lookAlikes() == 0 ? 6 : isDigit(groups_.back().digits.back()) ? 40 : 20;
    // "555 l23 4567" ends in a real digit and has 4 digits above six: 40 + 4 * 4 = 56.
    score += (score <= 20 ? 8 : 4) * std::min(digits_ - 6, 6);
    if (text_[0] == '0') score += 10;
    if (lookAlikes() == 0 && separator_ != '\0' && dots_ < digits_ - 1) score -= 20;
    if (allSingle_) return score;
    if (digits_ <= 8 && groups_[0].digits.size() == 1) return score - 20;
    // Many short groups count against it: 10 digits reach this with 6 groups, as 2 * 6 - 2 = 10.
    return 2 * groupCount() - 2 >= digits_ && (lookAlikes() > 0 || separator_ == '\0') ? score - 10 : score;
  }

  const Groups groups_;
  std::string& text_;
  const bool hasPlus_;
  zendo_disguise index_;
  std::string brackets_;
  char separator_ = ' ';  // the last usual one; none once there was another
  int digits_ = 0, zeros_ = 0, dots_ = 0;
  int latin_ = 0, cyrillic_ = 0, slashes_ = 0;
  bool allSingle_ = true;
  bool hasLongRun_ = false;
};

}  // namespace

size_t deobfuscate_phone(std::string_view text, obf_address& address, size_t& looked_at) {
  // The text must not be empty, since its first character is read. What is skipped here becomes
  // the gap of the first group, where Number looks for the plus.
  const size_t opening = text.starts_with("+(") ? 2 : text.starts_with('+') || kBrackets(text[0]);
  const Group first = groupAt(text, opening);
  looked_at = 0;
  if (first.digits.empty()) return 0;  // as with nearly all words

  std::array<Group, kMostGroups> groups;
  size_t count = 0;
  for (Group group = first; !group.digits.empty() && count < kMostGroups;) {
    groups[count++] = group;
    // Ends behind the last group read, also when no number comes of it, so that the caller needn't
    // start again inside the run.
    looked_at += group.gap.size() + group.digits.size();
    const std::string_view rest = text.substr(looked_at);
    group = groupAt(rest, kInGap.countIn(rest.substr(0, kLongestGap)));
  }
  // A calling code tells how long its number is, so what follows that can be left.
  const size_t fewest = text.starts_with('+') ? 2 : std::max<size_t>(count, 2);
  // "+44.(0)20.7946.0958 24" is tried whole first and found without its " 24". Without a plus the
  // loop runs once, or not at all for a single group.
  for (; count >= fewest; --count) {
    if (Number({groups.data(), count}, address.text).rebuild(address.index))
      return static_cast<size_t>(groups[count - 1].digits.end() - text.begin());
  }
  return 0;
}

}  // namespace Quellex
