#include "engine/zendo/tokens/word_lexer.h"

#include <algorithm>
#include <array>
#include <cstdint>
#include <iterator>

#include "engine/base/text.h"
#include "engine/zendo/text/look_alike.h"
#include "engine/zendo/text/mail_date.h"
#include "engine/zendo/text/script.h"
#include "engine/zendo/text/utf8.h"

namespace Quellex {
namespace {

enum CharClass : uint16_t {
  kLetter = 1 << 0,
  kDigit = 1 << 1,
  kHexLetter = 1 << 2,
  kHigh = 1 << 3,   // above 127
  kBlank = 1 << 4,  // not a line end: nothing but a link to a word spans lines
  kHost = 1 << 5,   // in a label of a host name
  kLocal = 1 << 6,  // before the @ of an address
  kLink = 1 << 7,   // in a URL
  kGap = 1 << 8,    // between the groups of a telephone number, a date or a time
  kJoin = 1 << 9,   // behind a letter: there may be more to it than a word
  kWordByte = kLetter | kDigit | kHigh,
  kAlnum = kLetter | kDigit,
};

constexpr std::array<uint16_t, 256> makeClasses() {
  std::array<uint16_t, 256> table{};
  auto add = [&](std::string_view characters, uint16_t classes) {
    for (char c : characters) table[static_cast<unsigned char>(c)] |= classes;
  };
  for (int c = 33; c < 256; ++c) table[c] = kLink;
  for (int c = 'A'; c <= 'Z'; ++c) {
    table[c] |= kLetter | kHost | kLocal;
    table[c + 32] |= kLetter | kHost | kLocal;
  }
  for (int c = '0'; c <= '9'; ++c) table[c] |= kDigit | kHost | kLocal | kJoin;
  for (int c = 128; c < 256; ++c) table[c] |= kHigh | kJoin;
  for (char c : std::string_view("<>\"`{}\x7f")) table[static_cast<unsigned char>(c)] = 0;
  add("abcdefABCDEF", kHexLetter);
  add(" \t", kBlank | kGap);
  add("-_", kHost | kLocal | kJoin);
  add(".'+=&%", kLocal | kJoin);
  add("@:$", kJoin);
  add("-/()[]:", kGap);
  return table;
}
constexpr std::array<uint16_t, 256> kClasses = makeClasses();

constexpr unsigned classOf(char c) { return kClasses[static_cast<unsigned char>(c)]; }

template <size_t N>
bool isOneOf(std::string_view text, const std::string_view (&words)[N]) {
  return std::any_of(std::begin(words), std::end(words),
                     [&](std::string_view word) { return equalNoCase(text, word); });
}

// What may stand directly behind a number: 0mm, 0px, 1st.
constexpr std::string_view kNumberEndings[] = {
    "st",  "nd",  "rd",  "th", "mm",  "cm",  "m",   "km", "in", "ft", "px", "pt", "em", "kg",  "g",
    "mg",  "lb",  "lbs", "oz", "ml",  "l",   "k",   "kb", "mb", "gb", "tb", "h",  "hr", "hrs", "s",
    "sec", "min", "ms",  "hz", "khz", "mhz", "ghz", "w",  "kw", "v",  "x",  "yr", "yrs"};

// Schemes that need no slashes.
constexpr std::string_view kSchemes[] = {"http", "https", "ftp", "mailto"};

// The code of a group of digits, alone or with letters among them.
int codeOfGroup(std::string_view text, bool hexOnly) {
  if (hexOnly) return ZENDO_NUMBER;
  if (!(classOf(text[0]) & kDigit)) return ZENDO_LatinDigit;
  size_t digits = 1;
  while (classOf(text[digits]) & kDigit) ++digits;
  std::string_view ending = text.substr(digits);
  if (ending.size() > 1 && lowerCase(ending[0]) == 'x') {  // 0x1F, 800x600
    const bool hex = text.substr(0, digits) == "0";
    const unsigned wanted = hex ? kDigit | kHexLetter : kDigit;
    if (std::all_of(ending.begin() + 1, ending.end(), [&](char c) { return (classOf(c) & wanted) != 0; }))
      return hex ? ZENDO_NUMBER : ZENDO_XWORD;
  }
  return isOneOf(ending, kNumberEndings) ? ZENDO_XWORD : ZENDO_LatinDigit;
}

bool isWordScript(int script) {
  return script == ZENDO_SCRIPT_MARK || (script >= ZENDO_LatinBasic && script <= ZENDO_Ancient);
}

// Follows the characters of a word, which has to stay in one script, and tells the code of such words.
struct ScriptRun {
  int code = 0;
  bool digits = false;

  // Latin letters of all kinds mix, and with Cyrillic ones; others stay among themselves.
  bool accept(int script) {
    if (script == ZENDO_SCRIPT_MARK || script == code) return true;
    if (code == 0) {
      code = script;
      return true;
    }
    bool latin = isLatin(script);
    if (isLatin(code) && latin) {
      code = std::max(code, script);
      return true;
    }
    if ((isCyrillic(code) && (latin || isCyrillic(script))) || (isLatin(code) && isCyrillic(script))) {
      code = ZENDO_CyrLat;
      return true;
    }
    return false;
  }
  int result() const {
    if (!digits) return code;
    if (isLatin(code)) return ZENDO_LatinENum;
    return isCyrillic(code) ? ZENDO_CyrLatNum : ZENDO_LetterNum;
  }

 private:
  static bool isLatin(int script) { return script >= ZENDO_LatinBasic && script <= ZENDO_LatinE; }
  static bool isCyrillic(int script) { return script == ZENDO_Cyrillic || script == ZENDO_CyrLat; }
};

}  // namespace

const char* WordLexer::skip(const char* p, unsigned classes) {
  while (classOf(*p) & classes) ++p;
  return see(p);
}

bool WordLexer::is(const char* p, unsigned classes) { return (classOf(*see(p)) & classes) != 0; }

int WordLexer::next() {
  if (atEnd()) return 0;
  touchedEnd_ = false;
  Match found = match(position_);
  if (touchedEnd_ && !last_) return 0;
  start_ = position_;
  position_ = found.end;
  return found.code;
}

WordLexer::Match WordLexer::match(const char* p) {
  unsigned classes = classOf(*p);
  if (classes & kLetter) return matchWord(p);
  if (classes & kDigit) return matchNumber(p);
  if (classes & kHigh) return matchWideWord(p);
  if (*p == '$') return matchMoney(p);
  if (*p == '+' || *p == '(' || *p == '[') {
    bool phoneShape;
    if (const char* end = numberSequenceEnd(p, phoneShape); end && phoneShape) return {ZENDO_PHONE, end};
  }
  return matchSkipped(p);
}

WordLexer::Match WordLexer::matchSkipped(const char* p) { return {ZENDO_SKIPPED_BYTE, p + 1}; }

WordLexer::Match WordLexer::matchWord(const char* p) {
  const char* end = skip(p, kLetter);
  unsigned next = classOf(*end);
  if (next & kJoin) return matchCompound(p, end);
  if (next & kBlank) {
    if (end - p == 1) {
      if (const char* suspect = spacedLettersEnd(p)) return {ZENDO_SUSPECT, suspect};
    } else if (end - p == 3 && logDates_) {
      if (const char* date = logDateEnd(p)) return {ZENDO_BODYCVSDATE, date};
    }
  }
  return {ZENDO_LatinBasic, end};
}

// A word with something behind it that may belong to it.
WordLexer::Match WordLexer::matchCompound(const char* p, const char* wordEnd) {
  if (!splitsHere(p)) {
    if (*wordEnd == ':') {
      const char* end = linkEnd(p, wordEnd);
      return end ? Match{ZENDO_RAW_LINK, end} : Match{ZENDO_LatinBasic, wordEnd};
    }
    if (Match address = matchAddress(p); address.code) return address;
  }
  return matchMixed(p);
}

WordLexer::Match WordLexer::matchAddress(const char* p) {
  if (p >= noAddressBefore_) {
    const char* local = skip(p, kLocal);
    if (*local == '@')
      if (const char* end = addressEnd(local + 1)) return {ZENDO_EMAIL, end};
    noAddressBefore_ = local;
  }
  if (p >= noHostBefore_) {
    Host host = matchHost(p);
    if (host.end) return {host.international ? ZENDO_RAW_INTERNATIONAL_DOMAIN : ZENDO_DOMAIN, host.end};
    noHostBefore_ = host.runEnd;
  }
  return {};
}

// Letters and digits in groups, joined by dots, dashes and apostrophes, or with
// a dollar sign put in for an S.
WordLexer::Match WordLexer::matchMixed(const char* p) {
  const char* q = p;
  const char* end = p;
  unsigned all = 0;
  bool hexOnly = true;
  bool singles = true;
  bool apostrophe = false;
  int groups = 0;
  bool dollar = false;
  for (;;) {
    const char* group = q;
    unsigned inGroup = 0;
    bool hex = true;
    for (unsigned c; (c = classOf(*q)) & kAlnum; ++q) {
      inGroup |= c;
      hex &= (c & (kDigit | kHexLetter)) != 0;
    }
    see(q);
    // U.S.A is one word, but a sentence may end without a blank: end.Next
    bool single = q - group == 1;
    bool sentence = group > p && group[-1] == '.' && !((all | inGroup) & kDigit) && !(singles && single);
    if (sentence) break;
    end = q;
    ++groups;
    all |= inGroup;
    hexOnly &= hex;
    singles &= single;
    if (*q == '$' && q > p) {
      dollar = true;
      end = ++q;
      continue;
    }
    bool joins = *q == '-' || *q == '\'' || (*q == '.' && !splitsHere(q));
    if (!joins || !is(q + 1, kAlnum)) break;
    apostrophe |= *q == '\'';
    ++q;
  }
  if (is(end, kHigh)) {
    Match wide = matchWideWord(p);
    if (wide.end > end) return wide;
  }
  if (dollar) return {ZENDO_LatinNum, end};
  if (!(all & kDigit)) {
    return {groups > 1 && singles && !apostrophe ? ZENDO_LatinDigit : ZENDO_LatinBasic, end};
  }
  if (groups > 1) return {ZENDO_LatinDigit, end};
  return {codeOfGroup({p, static_cast<size_t>(end - p)}, hexOnly), end};
}

WordLexer::Match WordLexer::matchNumber(const char* p) {
  const char* end = skip(p, kDigit);
  unsigned next = classOf(*end);

  // 10pm, 10:30pm
  const char* clock = end;
  while (*clock == ':' && is(clock + 1, kDigit)) clock = skip(clock + 1, kDigit);
  if ((*clock | 0x20) == 'a' || (*clock | 0x20) == 'p')
    if ((*see(clock + 1) | 0x20) == 'm' && !is(clock + 2, kWordByte)) return {ZENDO_TIME, clock + 2};

  if ((next & (kJoin | kLetter)) && *end != ':' && !splitsHere(p))
    if (Match address = matchAddress(p); address.code) return address;
  if ((*end == '.' || *end == ',') && !splitsHere(end) && is(end + 1, kDigit)) return matchDotted(p, end);
  if ((next & (kLetter | kHigh)) || *end == '$') return matchMixed(p);
  if ((*end == '-' || *end == '\'' || (*end == '.' && !splitsHere(end))) && is(end + 1, kLetter))
    return matchMixed(p);
  if (next & kGap) {
    bool phoneShape;
    if (const char* sequence = numberSequenceEnd(p, phoneShape))
      return {phoneShape ? ZENDO_PHONE : ZENDO_NumbersSeq, sequence};
  }
  return {ZENDO_NUMBER, end};
}

// 1.5, 1,000.50, 1.2.3 and IPv4 addresses.
WordLexer::Match WordLexer::matchDotted(const char* p, const char* digitsEnd) {
  const char* end = digitsEnd;
  int dots = 0;
  int commas = 0;
  while ((*end == '.' || *end == ',') && is(end + 1, kDigit)) {
    ++(*end == '.' ? dots : commas);
    end = skip(end + 1, kDigit);
  }
  bool glued = is(end, kWordByte) || *end == '_' || *end == '@' ||
               ((*end == '-' || *end == '.') && is(end + 1, kWordByte));
  if (dots == 3 && commas == 0 && !glued) return {ZENDO_IPTEXT, end};
  if (dots >= 2 && commas == 0) return {ZENDO_XNUMBER, end};
  if (is(end, kLetter)) return matchMixed(p);
  return {ZENDO_NUMBER, end};
}

// Groups of digits with blanks, dashes, brackets, slashes or colons between them.
// Null for a single number, but for one with a plus sign. phoneShape: it may be
// a telephone number.
const char* WordLexer::numberSequenceEnd(const char* p, bool& phoneShape) {
  constexpr int kWidestGap = 3;
  constexpr int kShortestPhone = 7;
  const char* q = p;
  while (q - p < 2 && (*q == '+' || *q == '(' || *q == '[')) ++q;  // +(44)
  if (!is(q, kDigit)) return nullptr;
  const char* end = nullptr;
  int groups = 0;
  ptrdiff_t digits = 0;
  bool colon = false;
  for (;;) {
    const char* group = q;
    q = skip(q, kDigit);
    bool runsOn = is(q, kWordByte) || *q == '$' || *q == '@' || *q == '_' ||
                  ((*q == '.' || *q == ',') && is(q + 1, kDigit));
    if (runsOn) break;
    end = q;
    ++groups;
    digits += q - group;
    const char* gap = q;
    while (q - gap < kWidestGap && is(q, kGap)) ++q;
    if (q == gap || !is(q, kDigit)) break;
    colon |= std::find(gap, q, ':') != q;
  }
  if (groups < 2 && (groups == 0 || *p != '+')) return nullptr;
  phoneShape = !colon && digits >= kShortestPhone;
  return end;
}

WordLexer::Match WordLexer::matchMoney(const char* p) {
  if (!is(p + 1, kDigit)) return matchSkipped(p);
  const char* end = skip(p + 1, kDigit);
  while ((*end == '.' || *end == ',') && is(end + 1, kDigit)) end = skip(end + 1, kDigit);
  return {ZENDO_MONEY, end};
}

// A word with characters above 127.
WordLexer::Match WordLexer::matchWideWord(const char* p) {
  if (findsMixed_) {
    const size_t length = zendo_mixed_word({p, end_});
    constexpr ptrdiff_t kSeen = ZENDO_LONGEST_MIXED_WORD + 4;  // with the character behind it
    if (end_ - p <= kSeen) see(end_);
    if (length > 0) return {ZENDO_RAW_MIXED_WORD, p + length};
  }
  return scripts_ ? matchScriptWord(p) : matchHighWord(p);
}

WordLexer::Match WordLexer::matchHighWord(const char* p) {
  const char* end = p;
  unsigned all = 0;
  while (classOf(*end) & kWordByte) all |= classOf(*end++);
  see(end);
  return {all & kDigit ? ZENDO_NoneSpNum : ZENDO_WORD, end};
}

WordLexer::Match WordLexer::matchScriptWord(const char* p) {
  ScriptRun run;
  const char* end = p;  // behind the last character that belongs to the word
  const char* q = p;
  for (;;) {
    unsigned c = classOf(*see(q));
    if (c & kLetter) {
      if (!run.accept(ZENDO_LatinBasic)) break;
      end = ++q;
    } else if (c & kDigit) {
      run.digits = true;
      end = ++q;
    } else if (c & kHigh) {
      std::string_view rest(q, static_cast<size_t>(end_ - q));
      size_t length = zendo_utf8_char_length(rest);
      if (q + length >= end_) see(end_);
      int script = zendo_script(zendo_utf8_get_char(rest));
      if (!isWordScript(script)) {
        if (q > p) break;
        // No word starts here.
        if (script == ZENDO_SCRIPT_NONE)
          return {length > 1 ? ZENDO_SKIPPED_CHAR : ZENDO_SKIPPED_BYTE, p + length};
        return {script, p + length};
      }
      if (!run.accept(script)) break;
      end = q += length;
    } else if ((*q == '-' || *q == '\'') && q > p && is(q + 1, kWordByte)) {
      ++q;
    } else {
      break;
    }
  }
  if (run.code == 0) {
    // Digits with a symbol behind them, or marks with no letter to stand on.
    return {run.digits ? int{ZENDO_NUMBER} : int{ZENDO_SKIPPED_CHAR}, end};
  }
  return {run.result(), end};
}

// A URL with a scheme, up to where its text ends. Punctuation at its end belongs
// to the sentence around it.
const char* WordLexer::linkEnd(const char* p, const char* colon) {
  const char* start = colon + 1;
  bool slashes =
      (*see(start) == '/' && *see(start + 1) == '/') || (*start == '\\' && *see(start + 1) == '\\');
  if (slashes)
    start += 2;
  else if (!isOneOf({p, static_cast<size_t>(colon - p)}, kSchemes))
    return nullptr;
  if (!is(start, kWordByte) && *start != '[') return nullptr;
  const char* end = skip(start, kLink);
  // A closing bracket belongs to the link only when the link has opened one.
  const std::string_view link(start, end);
  const bool opensRound = link.find('(') != link.npos, opensSquare = link.find('[') != link.npos;
  const auto isSentence = [&](char c) {
    if (c == ')') return !opensRound;
    if (c == ']') return !opensSquare;
    return std::string_view(".,;:!?'*>|").find(c) != std::string_view::npos;
  };
  while (end > start && isSentence(end[-1])) --end;
  return end;
}

// Behind an at sign: a host name, or an IP address, also in brackets.
const char* WordLexer::addressEnd(const char* p) {
  if (*see(p) == '[') {
    const char* end = p + 1;
    while (is(end, kAlnum) || *end == '.' || *end == ':') ++end;
    return *end == ']' ? end + 1 : nullptr;
  }
  if (Host host = matchHost(p); host.end && !host.international) return host.end;
  const char* end = skip(p, kDigit);
  int dots = 0;
  while (end > p && *end == '.' && is(end + 1, kDigit)) {
    end = skip(end + 1, kDigit);
    ++dots;
  }
  return dots == 3 ? end : nullptr;
}

// Labels joined by dots, up to the last one that could be a top-level domain: two
// or more letters with nothing behind them.
WordLexer::Host WordLexer::matchHost(const char* p) {
  Host host;
  const char* q = p;
  bool high = false;
  for (;;) {
    const char* label = q;
    for (unsigned c; (c = classOf(*q)) & (scripts_ ? kHost | kHigh : kHost); ++q) high |= (c & kHigh) != 0;
    see(q);
    if (q == label) break;
    if (label > p) {
      const char* letters = skip(label, kLetter);
      if (letters - label >= 2 && !is(letters, kWordByte) && *letters != '_') {
        host.end = letters;
        host.international = high;
      }
    }
    if (*q != '.' || !is(q + 1, kWordByte | kHost)) break;
    ++q;
  }
  host.runEnd = q;
  return host;
}

// V i a g r a: three or more single letters with one blank between them.
const char* WordLexer::spacedLettersEnd(const char* p) {
  const char* end = p + 1;
  int letters = 1;
  while (is(end, kBlank) && is(end + 1, kLetter) && !is(end + 2, kWordByte)) {
    end += 2;
    ++letters;
  }
  return letters >= 3 ? end : nullptr;
}

// Jan 5 12:30:00 2008
const char* WordLexer::logDateEnd(const char* p) {
  const char* day = skip(p + 3, kBlank);
  if (!is(day, kDigit) || zendo_month({p, 3}) < 0) return nullptr;
  const char* time = skip(day, kDigit);
  if (time - day > 2 || !is(time, kBlank)) return nullptr;
  time = skip(time, kBlank);
  const char* q = skip(time, kDigit);
  if (q == time || *q != ':') return nullptr;
  while (*q == ':') q = skip(q + 1, kDigit);
  if (!is(q, kBlank)) return nullptr;
  const char* year = skip(q, kBlank);
  const char* end = skip(year, kDigit);
  return end - year == 4 ? end : nullptr;
}

}  // namespace Quellex
