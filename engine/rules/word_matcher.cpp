#include "engine/rules/word_matcher.h"

#include <algorithm>
#include <utility>

#include "engine/base/text.h"
#include "engine/zendo/text/look_alike.h"
#include "engine/zendo/text/utf8.h"

namespace Quellex {
namespace {

constexpr size_t kLongestSeparation = 3;
constexpr int kKeyBits = 15;

struct Character {
  char32_t lower;
  char32_t look;
  uint8_t length;    // in bytes
  uint8_t branch;    // of the tree; several characters may share one
  bool isInWord;     // a letter or a digit
  bool mayBeLetter;  // a letter, a digit, or a sign that looks like a letter
};

Character describe(char32_t character, size_t length) {
  const char32_t lower = zendo_unichar_tolower(character), look = zendo_look_alike(character);
  const bool isInWord = zendo_unichar_is_letter(character) || (character >= '0' && character <= '9');
  const char32_t branch = look >= 'a' && look <= 'z' ? look - 'a' : 26 + look % 5;
  return {lower,
          look,
          static_cast<uint8_t>(length),
          static_cast<uint8_t>(branch),
          isInWord,
          isInWord || look != lower};
}

const auto kAscii = [] {
  std::array<Character, 128> table;
  for (char32_t c = 0; c < table.size(); ++c) table[c] = describe(c, 1);
  return table;
}();

[[gnu::noinline]] Character describeAt(std::string_view text, size_t at) {
  size_t end = at;
  const char32_t character = zendo_read_char(text, end);
  return describe(character, end - at);
}

// The character that begins at this place. Behind the text a line end stands, so that every word ends.
inline Character characterAt(std::string_view text, size_t at) {
  const auto byte = static_cast<uint8_t>(at < text.size() ? text[at] : '\n');
  if (byte < kAscii.size()) [[likely]]
    return kAscii[byte];
  return describeAt(text, at);
}

std::u32string lettersOf(std::string_view word) {
  std::u32string letters;
  for (size_t at = 0; at < word.size();) letters += zendo_unichar_tolower(zendo_read_char(word, at));
  return letters;
}

// The keys under which the start and the end of a word are filed, for a misspelling of `length` letters.
inline std::array<uint32_t, 2> endsOf(std::u32string_view word, size_t length) {
  const size_t kept = std::clamp<size_t>((length - 1) / 2, 2, 4);
  auto start = static_cast<uint32_t>(length), end = ~start;
  for (size_t i = 0; i < kept; ++i) {
    start = (start * 64 + word[i]) * 0x9E3779B1;
    end = (end * 64 + word[word.size() - 1 - i]) * 0x9E3779B1;
  }
  return {start >> (32 - kKeyBits), end >> (32 - kKeyBits)};
}

bool isOneEditApart(std::u32string_view a, std::u32string_view b) {
  if (a.size() < b.size()) std::swap(a, b);
  const auto same = static_cast<size_t>(std::ranges::mismatch(a, b).in1 - a.begin());
  a.remove_prefix(same);
  b.remove_prefix(same);
  if (a.size() != b.size()) return a.substr(1) == b;
  if (a.empty()) return false;
  return a.substr(1) == b.substr(1) || (a[0] == b[1] && a[1] == b[0] && a.substr(2) == b.substr(2));
}

// The letters of a word as a set of bits. One edit of the word changes at most two of them.
uint32_t letterSetOf(std::u32string_view word) {
  uint32_t set = 0;
  for (const char32_t letter : word) set |= 1u << letter % 32;
  return set;
}

bool hasThreeBits(uint32_t bits) {
  bits &= bits - 1;
  return (bits & (bits - 1)) != 0;
}

}  // namespace

void QXWordMatcher::addMisspelt(std::string_view word, uint32_t rule) {
  const std::u32string letters = lettersOf(word);
  if (letters.size() < kShortestMisspelt || letters.size() > kLongestWord) return;
  endByKey_.resize(1 << kKeyBits);
  for (size_t length = letters.size() - 1; length <= letters.size() + 1; ++length) {
    for (const uint32_t key : endsOf(letters, length)) {
      const uint32_t next = std::exchange(endByKey_[key], static_cast<uint32_t>(ends_.size()));
      ends_.push_back({letterSetOf(letters), static_cast<uint32_t>(words_.size()), next});
    }
  }
  words_.push_back({letters, rule});
}

void QXWordMatcher::addLookAlike(std::string_view word, uint32_t rule) {
  const std::u32string letters = lettersOf(word);
  if (letters.size() > kLongestWord) return;
  if (tree_.empty()) tree_.emplace_back();
  uint32_t node = 0;
  for (const char32_t letter : letters) {
    const Character character = describe(letter, 0);
    if (!character.mayBeLetter) continue;
    if (tree_[node].children[character.branch] == 0) {
      tree_[node].children[character.branch] = static_cast<uint32_t>(tree_.size());
      tree_.emplace_back();
    }
    node = tree_[node].children[character.branch];
  }
  if (node == 0) return;
  const uint32_t next = std::exchange(tree_[node].word, static_cast<uint32_t>(words_.size()));
  words_.push_back({letters, rule, next});
  for (size_t byte = 0; byte < mayStart_.size(); ++byte) {
    mayStart_[byte] =
        byte >= kAscii.size() || (kAscii[byte].mayBeLetter && tree_[0].children[kAscii[byte].branch] != 0);
  }
}

class WordSearch {
 public:
  WordSearch(const QXWordMatcher& matcher, std::string_view text, std::vector<uint32_t>& rules)
      : matcher_(matcher), text_(text), rules_(rules) {}

  void run() {
    if (!matcher_.endByKey_.empty()) {
      for (size_t at = 0; at < text_.size();) at = step(at);
      return;
    }
    // Without misspellings to look for, most words are not worth reading.
    for (size_t at = 0, start; (start = nextPossibleStart(at)) < text_.size();) {
      for (at = boundaryBefore(start, at); at <= start;) at = step(at);
    }
  }

 private:
  using Node = QXWordMatcher::Node;
  using Word = QXWordMatcher::Word;
  // The search for one word gives up after so many steps. "|" and "$" are letters or separators, so a row of
  // them can be read in very many ways.
  static constexpr int kMostSteps = 4 * QXWordMatcher::kLongestWord;

  void hit(const Word& word) {
    if (std::ranges::find(rules_, word.rule) == rules_.end()) rules_.push_back(word.rule);
  }

  // Looks at the word or sign that begins here, and returns where it ends.
  size_t step(size_t at) {
    const Character first = characterAt(text_, at);
    if (first.mayBeLetter && !matcher_.tree_.empty()) {
      start_ = at;
      stepsLeft_ = kMostSteps;
      follow(0, at, 0);
    }
    return first.isInWord ? readWord(at) : at + first.length;
  }

  // The next place where a word of the tree may begin.
  size_t nextPossibleStart(size_t from) const {
    for (size_t at = from; at < text_.size(); ++at) {
      if (!matcher_.mayStart_[static_cast<uint8_t>(text_[at])]) continue;
      if (at == from || !isLetter(text_[at]) || !isLetter(text_[at - 1])) return at;
    }
    return text_.size();
  }

  // Goes back from a place to where no word is cut in two. All between `earliest` and that place is ASCII, so
  // each byte there is a character.
  size_t boundaryBefore(size_t at, size_t earliest) const {
    while (at > earliest && characterAt(text_, at - 1).mayBeLetter) --at;
    return at;
  }

  // Looks whether the word that begins here is a misspelling, and returns where it ends. A sign within it, as
  // in "vi@gra", belongs to it.
  size_t readWord(size_t at) {
    std::array<char32_t, QXWordMatcher::kLongestWord + 2> letters;
    size_t length = 0;
    for (;;) {
      const Character next = characterAt(text_, at);
      if (!next.isInWord && !(next.mayBeLetter && characterAt(text_, at + next.length).isInWord)) break;
      letters[std::min(length++, letters.size() - 1)] = next.lower;
      at += next.length;
    }
    if (!matcher_.endByKey_.empty() && length + 1 >= QXWordMatcher::kShortestMisspelt &&
        length < letters.size())
      findMisspelt({letters.data(), length});
    return at;
  }

  void findMisspelt(std::u32string_view written) {
    const uint32_t letterSet = letterSetOf(written);
    for (const uint32_t key : endsOf(written, written.size())) {
      for (uint32_t at = matcher_.endByKey_[key]; at != 0; at = matcher_.ends_[at].next) {
        if (hasThreeBits(matcher_.ends_[at].letterSet ^ letterSet)) continue;
        const Word& word = matcher_.words_[matcher_.ends_[at].word];
        if (isOneEditApart(word.letters, written)) hit(word);
      }
    }
  }

  // Goes on from a node of the tree: the next letter of a word stands here, or behind a few separators.
  void follow(uint32_t node, size_t at, size_t depth) {
    for (size_t skipped = 0; skipped <= kLongestSeparation && --stepsLeft_ > 0;) {
      const Character next = characterAt(text_, at);
      at += next.length;
      const uint32_t child = next.mayBeLetter ? matcher_.tree_[node].children[next.branch] : 0;
      if (child != 0) {
        read_[depth] = next;
        if (matcher_.tree_[child].word != 0) findLookAlike(matcher_.tree_[child], at);
      }
      if (next.isInWord) {
        if (child == 0) return;
        node = child;
        ++depth;
        skipped = 0;
        continue;
      }
      if (child != 0) follow(child, at, depth + 1);
      if (next.lower == '\n' || depth == 0) return;
      ++skipped;
    }
  }

  void findLookAlike(const Node& node, size_t end) {
    if (characterAt(text_, end).isInWord) return;
    const std::string_view written = text_.substr(start_, end - start_);
    for (uint32_t at = node.word; at != 0; at = matcher_.words_[at].next) {
      const Word& word = matcher_.words_[at];
      if (!isPlain(word, written) && looksLike(word)) hit(word);
    }
  }

  static bool isPlain(const Word& word, std::string_view written) {
    size_t at = 0;
    for (const char32_t letter : word.letters) {
      const Character next = characterAt(written, at);
      if (next.lower != letter) return false;
      at += next.length;
    }
    return at == written.size();
  }

  // Whether what was read is a disguise of the word. The tree can't say so: it doesn't tell the letters of
  // one branch apart, nor "i" from "l", though "fall" is no "fail" in disguise. And a text without any letter
  // is a number.
  bool looksLike(const Word& word) const {
    const Character* read = read_.data();
    bool hasLetter = false;
    for (const char32_t letter : word.letters) {
      const Character wanted = describe(letter, 0);
      if (!wanted.mayBeLetter) continue;
      if (read->look != wanted.look) return false;
      if ((read->lower == 'i' && letter == 'l') || (read->lower == 'l' && letter == 'i')) return false;
      hasLetter |= zendo_unichar_is_letter(read++->lower);
    }
    return hasLetter;
  }

  const QXWordMatcher& matcher_;
  const std::string_view text_;
  std::vector<uint32_t>& rules_;
  size_t start_ = 0;  // of what is followed through the tree
  int stepsLeft_ = 0;
  std::array<Character, QXWordMatcher::kLongestWord> read_;
};

void QXWordMatcher::match(std::string_view text, std::vector<uint32_t>& rules) const {
  if (!endByKey_.empty() || !tree_.empty()) WordSearch(*this, text, rules).run();
}

}  // namespace Quellex
