#pragma once

#include <string_view>

namespace Quellex {

// Marks in the written text of a page where tags stand in the middle of a word, so that such words can be
// counted. The text that people see has no such mark.
constexpr char ZENDO_TAG_IN_WORD = '\x11';

// How many words of a text are disguised, in percent; fewer than five give 0. Spam disguises a word by
// something between its Latin letters: an unseen character, a tag, or a letter or sign of another alphabet.
// Or it writes the word in mathematical, circled or boxed letters. Honest mail does so only where a heading
// or a part of a word is to stand out. Such a word counts half, a quarter when a single letter stands out,
// and not at all when that is its initial.
double zendo_disguised_words(std::string_view written);

}  // namespace Quellex
