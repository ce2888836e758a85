#pragma once

namespace Quellex {

constexpr int ZENDO_SCRIPT_NONE = 0;   // no part of a word
constexpr int ZENDO_SCRIPT_MARK = -1;  // an accent or a joiner: belongs to the letter before it

// The feature type (Latin to Ancient, or Currency to EncldAlphanum for symbols)
// of a character above 127.
int zendo_script(char32_t character);

}  // namespace Quellex
