/*
 * Guesses languages by reducing a text to words in lower case and scoring these against n-gram
 * profiles. The profiles are built from the loaded lines by whichever question comes first, so
 * load has to come before that. Ranking may go over the text twice, the second time without Latin
 * words.
 */
#include "engine/message/content/language_guesser.h"

#include <algorithm>
#include <numeric>
#include <utility>

#include "engine/base/text.h"
#include "engine/zendo/text/utf8.h"

namespace Quellex {
namespace {

constexpr size_t kFewestBytes = 100;
// With 0.95, three Italian texts in a hundred pass for Latin, which everybody is taken to read.
constexpr double kNear = 0.96;

// Words in lower case with a blank behind each, and how many bytes of the text they were.
struct Words {
  std::u32string letters;
  size_t bytes = 0;

  void endWord() {
    if (letters.empty() || letters.back() == ' ') return;
    // The blank counts as a byte too, so the words "ab cd" make 6 bytes.
    letters += U' ';
    ++bytes;
  }
};

// Everything below the Greek block, so ASCII and the combining accents count as Latin, and so does
// Latin Extended Additional at 0x1E00.
bool isLatin(char32_t letter) { return letter < 0x370 || (letter >= 0x1E00 && letter < 0x1F00); }
bool isInWord(char32_t character) {
  return zendo_unichar_is_letter(character) || zendo_unichar_category(character) == ZENDO_CHAR_SPACING_MARK ||
         zendo_unichar_category(character) == ZENDO_CHAR_NONSPACING_MARK;
}

Words wordsOf(std::string_view text, bool withLatin, size_t& otherBytes) {
  Words words;
  // Enough for any text: each blank takes the place of a byte that ended a word, except for one at
  // the very end.
  words.letters.reserve(text.size() + 1);
  otherBytes = 0;
  for (size_t at = 0; at < text.size();) {
    const size_t start = at;
    const char32_t character = zendo_read_char(text, at);
    const bool isAscii = character < 0x80;
    // Without Latin, a Latin letter ends a word just as a digit or a comma does.
    if (!(isAscii ? isLetter(text[start]) : isInWord(character)) || (!withLatin && isLatin(character))) {
      words.endWord();
      continue;
    }
    words.letters +=
        isAscii ? static_cast<char32_t>(lowerCase(text[start])) : zendo_unichar_tolower(character);
    words.bytes += at - start;
    if (!isLatin(character)) otherBytes += at - start;
  }
  words.endWord();
  return words;
}

}  // namespace

const NgramProfiles& QXLanguageGuesser::profiles() const {
  // Threads that come at the same time wait here until one has built the profiles. The lines are
  // moved out, as nothing needs them afterwards.
  std::call_once(built_, [this] { profiles_.emplace(std::exchange(lines_, {})); });
  return *profiles_;
}

bool QXLanguageGuesser::hasProfile(std::string_view code) const {
  return std::ranges::count(profiles().codes(), code) > 0;
}

std::vector<QXLanguageGuesser::Rank> QXLanguageGuesser::rankLanguages(std::string_view text) const {
  size_t otherBytes = 0;
  Words words = wordsOf(text, true, otherBytes);
  if (words.bytes < kFewestBytes) return {};
  // With 120 bytes of words, 40 in Cyrillic are enough for the second pass. The minimum of 100 was
  // tested with the Latin words included and isn't tested again.
  if (3 * otherBytes >= words.bytes) words = wordsOf(text, false, otherBytes);

  const std::vector<uint32_t> scores = profiles().score(words.letters);
  std::vector<size_t> order(scores.size());
  std::iota(order.begin(), order.end(), 0);
  // Falling scores, and the lower index first among equals: scores 7, 9, 7 give the order 1, 0, 2.
  std::ranges::sort(order,
                    [&](size_t a, size_t b) { return std::pair(scores[b], a) < std::pair(scores[a], b); });
  std::vector<Rank> ranks;
  for (const size_t profile : order) {
    // With a best score of 1000, a profile with 960 is near and one with 959 is not. The best
    // itself is always near.
    if (scores[profile] > 0)
      ranks.push_back({profiles().codes()[profile], scores[profile] >= kNear * scores[order[0]]});
  }
  return ranks;
}

}  // namespace Quellex
