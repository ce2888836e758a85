#pragma once

#include <string_view>

namespace Quellex {

// Stands in a text where tags do, in the middle of a word. Nobody sees it.
constexpr char ZENDO_TAG_IN_WORD = '\x11';

// How many words of a text are disguised, in percent; 0 for a few. They hold, between two Latin letters,
// something that people don't see, a tag, or a letter or sign of another alphabet; or they are written in
// mathematical, circled or boxed letters. Who writes honestly does nothing of that, but for a heading or a
// part of a word that stands out: such a word counts half, or a quarter for a letter, and not at all for an
// initial.
double zendo_disguised_words(std::string_view written);

}  // namespace Quellex
