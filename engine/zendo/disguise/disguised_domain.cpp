/*
 * Reads labels and the gaps between them from the start of a text, until a gap can't stand for a
 * dot, and then tries to make a host name of the longest such chain, dropping its last link after
 * each failure. A try checks the ending first, then how the name was written, builds the plain
 * name in the caller's obf_address, counts the changes in a Tally and looks for a registered
 * domain last. A word with DOT or D0T inside takes a path of its own and never becomes a chain.
 * After a failure the address holds leftovers.
 */
#include <algorithm>
#include <array>
#include <span>

#include "engine/base/limit.h"
#include "engine/base/text.h"
#include "engine/kit/name_table.h"
#include "engine/zendo/disguise/disguised_address.h"
#include "engine/zendo/text/address.h"

namespace Quellex {
namespace {

constexpr size_t kLongestLabel = 20;
constexpr size_t kShortestDomain = 6;
constexpr size_t kMostLabels = usualOrSmall(8, 3);
// Four blanks in a row end the chain: the fourth is left where a dot or a label should begin.
constexpr size_t kLongestRun = 3;  // of separators
constexpr size_t kDotWord = 3;

constexpr CharacterSet kAroundDot(" \t()[]{}<>\"*");
constexpr CharacterSet kSeparators(" \t\"`~!#$%^*(){}[]+=<>,?;:/|\\");

// Whether a label is a common word: then it belongs to a sentence, also in front of "dot com".
bool isCommonWord(std::string_view label) {
  // Without this list "the dot com years" would give the.com.
  static constexpr std::string_view kWords[] = {"the",  "and",   "for",  "this", "that",  "these",   "those",
                                                "all",  "any",   "many", "some", "other", "another", "our",
                                                "your", "their", "new",  "big",  "from",  "with",    "was"};
  static const NameTable table(kWords);
  return table.findNoCase(label) >= 0;
}

bool isUpper(char c) { return c >= 'A' && c <= 'Z'; }

// What stands between two labels.
struct Gap {
  enum Kind {
    none,
    dot,          // example.com
    dotAndBlank,  // example. com
    apartDot,     // example . com, example[.]com
    dotWord,      // example dot com, example(D0T)com
    blank,        // www example com
    junk,         // www!example!com
  } kind = none;
  std::string_view text;
};

Gap readGap(std::string_view text, bool behindWww) {
  const auto run = [text](const CharacterSet& set, size_t at) {
    return set.countIn(text.substr(at, kLongestRun));
  };
  const size_t before = run(kAroundDot, 0);
  const std::string_view middle = text.substr(before, kDotWord);
  if (middle.starts_with('.')) {
    const size_t after = run(kAroundDot, before + 1);
    const std::string_view gap = text.substr(0, before + 1 + after);
    if (before == 0 && (after == 0 || gap == ". ")) return {after == 0 ? Gap::dot : Gap::dotAndBlank, gap};
    // "Microsoft .NET" and "(see above). Net" are no names.
    const bool isApart = before > 0 && after > 0 && isBlankOrTab(gap.front()) == isBlankOrTab(gap.back());
    // Both ends must be blank or neither: "[.]" and " . " are apart, but "). " isn't.
    return {isApart || behindWww ? Gap::apartDot : Gap::none, gap};
  }
  // The size is checked first because middle may be empty at the end of the text.
  if (before > 0 && middle.size() == kDotWord && lowerCase(middle[0]) == 'd' &&
      (equalNoCase(middle, "dot") || equalNoCase(middle, "d0t"))) {
    // Something from kAroundDot must follow, or "example dotted" would have a dot in it.
    if (const size_t after = run(kAroundDot, before + kDotWord))
      return {Gap::dotWord, text.substr(0, before + kDotWord + after)};
  }
  if (!behindWww) return {};
  const std::string_view gap = text.substr(0, run(kSeparators, 0));
  return {gap.empty() ? Gap::none : isBlank(gap) ? Gap::blank : Gap::junk, gap};
}

// A word, or single letters with a blank between each two.
std::string_view readLabel(std::string_view text) {
  // Counts one character more than is allowed, so that a label of 21 is seen to be too long and
  // gives nothing, instead of being cut to 20.
  size_t length = kInLabel.countIn(text.substr(0, kLongestLabel + 1));
  if (length != 1) return text.substr(0, length > kLongestLabel ? 0 : length);
  // Goes on while a blank and exactly one label character follow: "c o m" is read whole, but "a
  // big" gives just "a". The limit of 39 is 20 letters with 19 blanks.
  while (length < 2 * kLongestLabel - 1 && text.substr(length).starts_with(' ') &&
         kInLabel.countIn(text.substr(length + 1, 2)) == 1)
    length += 2;
  return text.substr(0, length);
}

// The first link keeps the default gap, of kind none and without text.
struct Link {
  Gap gap;  // in front of the label
  std::string_view label;
};
using Chain = std::span<const Link>;

bool isWww(std::string_view label) {
  return lowerCase(label[0]) == 'w' && (equalNoCase(label, "www") || equalNoCase(label, "w w w"));
}

// The ways to write a name. They are rated each in its own way.
enum class Form { none, dotWords, wwwBlanks, wwwJunk, blanks, scheme, glued };

// Only what is announced as an address may be written in any way: a sentence ends with ". " too.
Form formOf(Chain chain, bool behindScheme) {
  const auto count = [chain](Gap::Kind kind) {
    return static_cast<size_t>(
        std::ranges::count(chain, kind, [](const Link& link) { return link.gap.kind; }));
  };
  // More than one blank means at least three single letters; "r u" isn't enough.
  const bool isSpaced =
      std::ranges::any_of(chain, [](const Link& link) { return std::ranges::count(link.label, ' ') > 1; });
  const bool hasWww = isWww(chain[0].label);
  // Plain dots throughout are no disguise, unless letters stand apart as in "w w w.example.com".
  if (count(Gap::dot) + 1 == chain.size() && !isSpaced) return Form::none;
  // readGap() gives these kinds only behind www, so two labels, as in "www example", are too few.
  if (count(Gap::junk) + count(Gap::blank) > 0)
    return chain.size() < 3 ? Form::none : count(Gap::junk) > 0 ? Form::wwwJunk : Form::wwwBlanks;
  if (isSpaced) return count(Gap::dotWord) > 0 ? Form::dotWords : Form::blanks;
  const Form form = count(Gap::dotWord) + count(Gap::apartDot) > 0 ? Form::dotWords
                    : behindScheme                                 ? Form::scheme
                                                                   : Form::blanks;
  if (hasWww || behindScheme) return form;

  const Link& last = chain.back();
  const std::string_view name = chain[chain.size() - 2].label;
  if (isCommonWord(name) || last.label.find(' ') != last.label.npos) return Form::none;
  // One ". " is accepted, as the last gap and with no dot word or apart dot elsewhere: "example.
  // com" passes, "one. example. com" doesn't.
  if (count(Gap::dotAndBlank) > (form == Form::blanks && last.gap.kind == Gap::dotAndBlank ? 1 : 0))
    return Form::none;
  const bool mayBeSentence =
      isUpper(last.label[0]) || name.size() < 3 || !std::ranges::any_of(name, isLetter);
  // A dot word outweighs these signs, while "the end. Net profits" fails by its capital.
  return count(Gap::dotWord) == 0 && mayBeSentence ? Form::none : form;
}

// What a name is made of, for its index.
struct Tally {
  zendo_disguise index;
  int dots = 0;
  int zeros = 0;  // in dot words
  int capitals = 0;
  bool capitalAtStart = false;
  int capitalisedDotWords = 0;
  // They are in index.junk as well, and amount() takes them out again.
  int junkAtDotWords = 0;
  int innerBlanks = 0;
  bool allApart = true;  // a blank stands between each two letters

  void addLabel(std::string_view label) {
    const auto blanks = static_cast<int>(std::ranges::count(label, ' '));
    innerBlanks += blanks;
    index.spacing += blanks;
    allApart &= blanks > 0;
    capitals += static_cast<int>(std::ranges::count_if(label, isUpper));
    capitalAtStart |= isUpper(label[0]);
  }

  void addGap(const Gap& gap) {
    ++dots;
    const auto blanks = static_cast<int>(std::ranges::count_if(gap.text, isBlankOrTab));
    const int others = static_cast<int>(gap.text.size()) - blanks;
    if (gap.kind == Gap::dotWord) {
      // Skips what stands in front, since addDotWord() expects the word to begin with its "d".
      // Blanks around a dot word don't go into spacing.
      addDotWord(gap.text.substr(kAroundDot.countIn(gap.text)));
      // The gap of "example(dot)com" has 5 characters, which leaves 2 as junk.
      index.junk += others - int{kDotWord};
      junkAtDotWords += others - int{kDotWord};
    } else if (gap.kind == Gap::blank || gap.kind == Gap::junk) {
      // One for the gap, however many separators it has.
      ++index.substitutions;
    } else {
      index.spacing += blanks;
      // The dot itself is taken off, so "[.]" gives 2.
      index.junk += others - 1;
    }
  }

  void addDotWord(std::string_view word) {
    ++index.words;
    zeros += word[1] == '0';
    index.substitutions += word[1] == '0';
    capitalisedDotWords += word.starts_with("Do");
  }

  int plausibility(Form form) const {
    switch (form) {
      case Form::dotWords:
        // "example dot com" scores 60. "example Dot com" loses 30 of it, but "Example Dot com"
        // nothing.
        return 60 + 20 * zeros + 20 * (dots - 1) + (index.junk > 0 ? 10 : 0) -
               (capitalAtStart ? 0 : 30 * capitalisedDotWords);
      case Form::wwwBlanks:
        return 50;
      case Form::wwwJunk:
        return 55;
      case Form::glued:
        return 90 + 10 * zeros;
      default:
        if (allApart) return 70;
        return (form == Form::scheme ? 60 : 50) - (innerBlanks == 0 ? 0 : innerBlanks == 1 ? 25 : 20);
    }
  }

  // "www example com" gets 60 for blanks in place of dots and 40 for having fewer dot words than
  // dots, which makes 100.
  int amount(Form form) const {
    int score = 5 * capitalAtStart + 7 * std::min(capitals - capitalAtStart, 4) +
                15 * std::min(index.junk - junkAtDotWords, 4);
    if (zeros > 0) score += 40;
    if (index.substitutions > zeros) score += form == Form::wwwBlanks ? 60 : 70;
    if (index.words < dots) score += 40;
    return score + (allApart ? 10 : 11 * std::min(innerBlanks, 4));
  }

  int kind(Form form) const {
    if (form == Form::wwwBlanks) return 70;
    if (form == Form::wwwJunk) return innerBlanks > 0 ? 65 : 60;
    if (form == Form::glued) return zeros > 0 ? 70 : 60;
    // "e x a m p l e . r u" gives 50 - 20 - 30 + 30 for the letters apart, and 7 for each of the 2
    // blanks at the dot: 44.
    return 50 + 10 * std::min(index.junk, 5) - (zeros == 0 ? 20 : 0) - (index.words == 0 ? 30 : 0) +
           (capitals > 0 ? 3 : 0) + (allApart ? 30 : 20 * std::min(innerBlanks, 4)) +
           7 * std::min(index.spacing - innerBlanks, 4);
  }

  // Call it after the last label and gap. What kind() takes off is at most 50, its base, so only
  // the plausibility needs a lower bound.
  zendo_disguise finish(Form form) {
    index.changes = index.spacing + index.words + index.substitutions + index.junk;
    index.plausibility = std::clamp(plausibility(form), 0, 100);
    index.amount = std::min(amount(form), 100);
    index.kind = std::min(kind(form), 100);
    return index;
  }
};

bool isDomain(std::string_view name) {
  size_t offset = 0;
  return name.size() >= kShortestDomain && zendo_get_registered_domain(name, offset) == 0;
}

void appendLabel(std::string& name, std::string_view label) {
  for (const char c : label)
    if (c != ' ') name += lowerCase(c);
}

// Most chains fail here, so it comes first.
bool isSafeEnding(std::string_view label, std::string& scratch) {
  scratch.clear();
  appendLabel(scratch, label);
  return suffix_known_word_safe(scratch);
}

bool rebuild(Chain chain, bool behindScheme, obf_address& address) {
  // address.text is the scratch space here, so it must be cleared before the name is built in it.
  if (!isSafeEnding(chain.back().label, address.text)) return false;
  const Form form = formOf(chain, behindScheme);
  if (form == Form::none) return false;
  Tally tally;
  address.text.clear();
  for (const Link& link : chain) {
    if (link.gap.kind != Gap::none) {
      tally.addGap(link.gap);
      address.text += '.';
    }
    tally.addLabel(link.label);
    appendLabel(address.text, link.label);
  }
  address.index = tally.finish(form);
  return isDomain(address.text);
}

// The search starts at 1, so that something stands in front of the dot word. Only capitals are
// matched.
size_t findDotWord(std::string_view word) {
  for (size_t at = word.find('D', 1); at != word.npos; at = word.find('D', at + 1))
    if (word.substr(at, kDotWord) == "DOT" || word.substr(at, kDotWord) == "D0T") return at;
  return word.npos;
}

// Reads a name in one word with DOT in it. The ending must be in lower case, or ANECDOTES would be Spanish.
bool rebuildGlued(std::string_view word, obf_address& address) {
  // npos is the largest size_t, so when one of the two is missing, min gives the other.
  const size_t lastDot = std::min(word.rfind("DOT"), word.rfind("D0T"));
  if (lastDot == word.npos || isUpper(word.back())) return false;
  // Drops the user of a mail address: "johnATexampleD0Tcom" has AT at 4 and D0T at 13, which
  // leaves "exampleD0Tcom". AT needs a character on both sides.
  if (const size_t at = word.substr(0, lastDot).find("AT", 1); at != word.npos && at + 2 < lastDot)
    word.remove_prefix(at + 2);
  Tally tally;
  // addLabel() isn't called here, so the flag would stay true and add 10 to the amount.
  tally.allApart = false;
  address.text.clear();
  for (;;) {
    // When no dot word is left, npos makes the label the whole rest, and the loop ends.
    const std::string_view label = word.substr(0, findDotWord(word));
    if (label.empty() || label.size() > kLongestLabel) return false;
    appendLabel(address.text, label);
    if (label.size() == word.size()) break;
    tally.addDotWord(word.substr(label.size()));
    ++tally.dots;
    address.text += '.';
    word.remove_prefix(label.size() + kDotWord);
  }
  address.index = tally.finish(Form::glued);
  // Unlike rebuild(), this doesn't refuse endings that are words, so "exampleDOTat" gives
  // example.at.
  return isDomain(address.text);
}

}  // namespace

bool suffix_known_word_safe(std::string_view name) {
  static constexpr std::string_view kWords[] = {"al", "am", "an", "as", "at", "be", "by", "cd", "do", "id",
                                                "im", "in", "is", "it", "je", "me", "mr", "ms", "my", "no",
                                                "pk", "ps", "qa", "re", "si", "so", "st", "to", "tv", "us"};
  // All the other long endings are words, or were chosen to look like one.
  static constexpr std::string_view kLong[] = {"arpa", "biz", "com",  "coop", "edu", "gov",
                                               "info", "mil", "mobi", "net",  "org", "pro"};
  static const NameTable words(kWords), longEndings(kLong);
  // Without a dot, npos + 1 wraps to 0 and the whole name is the ending.
  const std::string_view ending = name.substr(name.rfind('.') + 1);
  // Two letters pass unless they are listed; longer endings pass only when they are.
  return (ending.size() == 2 ? words.find(ending) < 0 : longEndings.find(ending) >= 0) && suffix_known(name);
}

size_t deobfuscate_domain(std::string_view text, bool behind_scheme, obf_address& address) {
  const std::string_view word = text.substr(0, kInLabel.countIn(text));
  // If this fails, the word isn't tried as a chain. Its size includes the user in front of AT,
  // which rebuildGlued() removes from its own copy.
  if (findDotWord(word) != word.npos) return rebuildGlued(word, address) ? word.size() : 0;

  std::array<Link, kMostLabels> links;
  size_t count = 0;
  for (Gap gap; count < kMostLabels;) {
    // The last gap is a view into text, so its end tells where the next label begins. A gap of
    // kind none may lack a text, but the loop has ended by then.
    const std::string_view rest =
        count == 0 ? text : text.substr(static_cast<size_t>(gap.text.end() - text.begin()));
    const std::string_view label = readLabel(rest);
    if (label.empty()) break;
    links[count++] = {gap, label};
    const bool isPlainName = gap.kind == Gap::dot && isSafeEnding(label, address.text);
    gap = readGap(rest.substr(label.size()), isWww(links[0].label));
    // What follows a whole name without a dot is text again.
    if (gap.kind == Gap::none || (isPlainName && gap.kind != Gap::dot && gap.kind != Gap::dotWord)) break;
  }
  // Starting with the longest chain makes "example dot co dot uk" give example.co.uk and not
  // example.co. Words of the sentence behind "www example com" are dropped one by one until "com"
  // is last.
  for (; count > 1; --count)
    if (rebuild({links.data(), count}, behind_scheme, address))
      return static_cast<size_t>(links[count - 1].label.end() - text.begin());
  return 0;
}

}  // namespace Quellex
