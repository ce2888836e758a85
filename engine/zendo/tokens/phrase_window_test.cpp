/*
 * Feeds runs of words to a phrase window and compares the phrases in the order in which they come
 * out.
 */
#include "engine/zendo/tokens/phrase_window.h"

#include <gtest/gtest.h>

namespace Quellex {
namespace {

std::vector<std::string> phrasesOf(int min, int max, const std::vector<std::string>& words) {
  PhraseWindow window;
  window.configure(min, max);
  std::vector<std::string> phrases;
  auto emit = [&](std::string_view phrase, size_t) { phrases.emplace_back(phrase); };
  for (const std::string& word : words) window.add(word, emit);
  EXPECT_EQ(window.end(emit), !words.empty());
  // The first end has cleared the run, so a second one finds no words.
  EXPECT_FALSE(window.end(emit));
  return phrases;
}

TEST(PhraseWindow, GivesEverySequenceOnce) {
  using Phrases = std::vector<std::string>;
  EXPECT_EQ(phrasesOf(2, 3, {"alpha", "bravo", "charlie", "delta"}),
            (Phrases{"alpha bravo", "alpha bravo charlie", "bravo charlie", "bravo charlie delta",
                     "charlie delta"}));
  // Dropping a1 emits phrases from two words up, so b1 c1 comes despite the minimum of 3.
  EXPECT_EQ(phrasesOf(3, 3, {"a1", "b1", "c1"}), (Phrases{"a1 b1 c1", "b1 c1"}));
  EXPECT_EQ(phrasesOf(2, 3, {"alone"}), Phrases());
  EXPECT_EQ(phrasesOf(2, 0, {"alpha", "bravo"}), Phrases());
}

TEST(PhraseWindow, LongWordsPushTheFirstOnesOut) {
  // Two such words exceed the room of 1024 characters. The second pushes out a, which emits the
  // phrase that starts with b, and then the rest.
  const std::string word(600, 'x');
  EXPECT_EQ(phrasesOf(2, 9, {"a", "b", word, word}),
            (std::vector<std::string>{"a b", "a b " + word, "b " + word}));
}

}  // namespace
}  // namespace Quellex
