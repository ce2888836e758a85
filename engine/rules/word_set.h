#pragma once

#include <algorithm>
#include <array>
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace Quellex {

// Where in a message a word stands. The same text in two places is two words.
enum class WordPlace : uint8_t {
  text,       // a word that a reader sees
  pair,       // two that follow each other
  subject,    // words and pairs of the subject
  sender,     // addresses and domains in the sender's fields
  recipient,  // the same of the recipients
  relay,      // domains on the way here
  field,      // names of header fields
  charset,    // names of character sets
  link,       // hosts that links lead to
  build,      // how the message is built
};

inline constexpr size_t kWordPlaces = 10;

// Whether it is what a message says, and neither how it is made nor how it came.
constexpr bool isSaid(WordPlace place) {
  return place == WordPlace::text || place == WordPlace::pair || place == WordPlace::link;
}
// Whether it is written in some language.
constexpr bool isOfLanguage(WordPlace place) {
  return place == WordPlace::text || place == WordPlace::pair || place == WordPlace::subject;
}
// Whether it tells more than a word alone: fewer texts share it by chance.
constexpr bool isPhrase(WordPlace place) { return place == WordPlace::pair || place == WordPlace::link; }
// Whether the servers on the way write there, the receiver's own among them.
constexpr bool isOfServers(WordPlace place) {
  return place == WordPlace::recipient || place == WordPlace::relay || place == WordPlace::field;
}
// Whether what hands mail on names itself there. Servers change too often.
constexpr bool tellsWay(WordPlace place) {
  return place == WordPlace::sender || place == WordPlace::recipient || place == WordPlace::field;
}

// What the reader's own provider looks at, as he names it in Authentication-Results. A trait that begins so,
// such as "spf_pass", is his finding. It is learnt as a part of the header, for he writes it there.
inline constexpr std::array<std::string_view, 3> kChecksOfProvider = {"spf", "dkim", "dmarc"};
constexpr bool isOfProvider(std::string_view trait) {
  return std::ranges::find(kChecksOfProvider, trait.substr(0, trait.find('_'))) != kChecksOfProvider.end();
}

// The distinct words of one message, in order of first appearance. All texts lie
// in one buffer, so a message costs a handful of allocations.
class WordSet {
 public:
  struct Word {
    uint64_t hash;  // stands for the word: no two texts that ever meet share one
    uint32_t offset;
    uint16_t length;
    WordPlace place;
  };

  // Adds "place:text" in lower case (ASCII) unless it is there already. With `second` the text is both words
  // with a blank between them.
  void add(WordPlace place, std::string_view text, std::string_view second = {});

  std::string_view text(const Word& word) const { return {texts_.data() + word.offset, word.length}; }
  const std::vector<Word>& words() const { return words_; }
  size_t size() const { return words_.size(); }

  static uint64_t hash(std::string_view text);
  // Of a word as `text` gives it; a place that nobody knows counts as the text.
  static WordPlace placeOf(std::string_view text);

 private:
  std::string_view spell(WordPlace place, std::string_view text, std::string_view second);
  void grow();

  std::string texts_;
  size_t used_ = 0;  // of the texts; the rest is room
  std::vector<Word> words_;
  std::vector<uint32_t> slots_;  // index of a word + 1, found by its hash; a power of two
};

}  // namespace Quellex
