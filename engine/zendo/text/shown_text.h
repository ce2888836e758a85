#pragma once

#include <cstddef>

namespace Quellex {

// How far a text is brought to what people see of it.
enum class zendo_shown {
  BYTES,       // in an unknown charset: zero bytes go
  CHARACTERS,  // in UTF-8: so do soft hyphens, characters without a width and marks of direction
  LETTERS,     // and control characters, and marks that underline a letter or strike it through; bold, wide
               // and circled letters, ligatures and their like become plain letters
};

// Changes a text in place to what people see of it. Returns the new length. Pieces of a text may be cut
// between any two characters.
size_t zendo_show_text(char* text, size_t length, zendo_shown how);

}  // namespace Quellex
