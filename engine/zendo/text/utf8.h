// UTF-8 and the letter case of Unicode 5.0. Nothing here steps over the end of
// the text or over a NUL in it; broken text stays as it is.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>

namespace Quellex {

inline constexpr char32_t ZENDO_INVALID_CHAR = 0xFFFFFFFF;

// General categories; make_tables.py counts them in this order.
enum zendo_char_category : uint8_t {
  ZENDO_CHAR_CONTROL,
  ZENDO_CHAR_FORMAT,
  ZENDO_CHAR_UNASSIGNED,
  ZENDO_CHAR_PRIVATE_USE,
  ZENDO_CHAR_SURROGATE,
  ZENDO_CHAR_LOWER_LETTER,  // this and the next four are letters
  ZENDO_CHAR_MODIFIER_LETTER,
  ZENDO_CHAR_OTHER_LETTER,
  ZENDO_CHAR_TITLE_LETTER,
  ZENDO_CHAR_UPPER_LETTER,
  ZENDO_CHAR_SPACING_MARK,
  ZENDO_CHAR_ENCLOSING_MARK,
  ZENDO_CHAR_NONSPACING_MARK,
  ZENDO_CHAR_DECIMAL_NUMBER,
  ZENDO_CHAR_LETTER_NUMBER,
  ZENDO_CHAR_OTHER_NUMBER,
  ZENDO_CHAR_CONNECTOR,
  ZENDO_CHAR_DASH,
  ZENDO_CHAR_CLOSE,
  ZENDO_CHAR_FINAL_QUOTE,
  ZENDO_CHAR_INITIAL_QUOTE,
  ZENDO_CHAR_OTHER_PUNCTUATION,
  ZENDO_CHAR_OPEN,
  ZENDO_CHAR_CURRENCY,
  ZENDO_CHAR_MODIFIER_SYMBOL,
  ZENDO_CHAR_MATH,
  ZENDO_CHAR_OTHER_SYMBOL,
  ZENDO_CHAR_LINE_SEPARATOR,
  ZENDO_CHAR_PARAGRAPH_SEPARATOR,
  ZENDO_CHAR_SPACE,
};

// Bytes to the next character: what the first byte announces, but never past the
// end or a NUL. 0 at the end.
inline size_t zendo_utf8_char_length(std::string_view text) {
  if (text.empty()) return 0;
  unsigned char lead = static_cast<unsigned char>(text[0]);
  if (lead < 0xC0) return 1;
  size_t announced = lead < 0xE0   ? 2
                     : lead < 0xF0 ? 3
                     : lead < 0xF8 ? 4
                     : lead < 0xFC ? 5
                     : lead < 0xFE ? 6
                                   : 1;
  size_t length = 1;
  while (length < announced && length < text.size() && text[length] != '\0') ++length;
  return length;
}
// What follows the first character.
inline std::string_view zendo_utf8_next_char(std::string_view text) {
  return text.substr(zendo_utf8_char_length(text));
}
// The number of characters, up to the end or a NUL.
size_t zendo_utf8_strlen(std::string_view text);
// So many characters of the first text, then of the second; without a first text
// (null) both come from the second.
std::string zendo_utf8_join(std::string_view first, size_t first_count, std::string_view second,
                            size_t second_count);
// How many bytes at the end are only the start of a character, 0 to 3.
size_t zendo_utf8_unfinished(std::string_view text);
// The first character, ZENDO_INVALID_CHAR where the text is broken or empty.
// Overlong forms and surrogates pass.
char32_t zendo_utf8_get_char(std::string_view text);

// The character at a position within the text; the position moves behind it. A byte that is no UTF-8
// is read as Latin-1, as mail without a charset mostly means it.
inline char32_t zendo_read_char(std::string_view text, size_t& position) {
  const auto byte = static_cast<uint8_t>(text[position]);
  const char32_t character = byte < 0xC0 ? ZENDO_INVALID_CHAR : zendo_utf8_get_char(text.substr(position));
  const bool isByte = character > 0x10FFFF;
  position += isByte ? 1 : zendo_utf8_char_length(text.substr(position));
  return isByte ? byte : character;
}

zendo_char_category zendo_unichar_category(char32_t character);
inline bool zendo_unichar_is_letter(char32_t character) {
  zendo_char_category category = zendo_unichar_category(character);
  return category >= ZENDO_CHAR_LOWER_LETTER && category <= ZENDO_CHAR_UPPER_LETTER;
}
char32_t zendo_unichar_tolower(char32_t character);

// Length of the character's UTF-8 form, 1 to 4; written only where it fits.
size_t zendo_unichar_to_utf8(char32_t character, char* output, size_t room);
// Lower-cases text, with a final sigma at the end of words. Returns the bytes
// written, of whole characters; without an output the bytes needed.
size_t zendo_utf8_strdown(std::string_view text, char* output, size_t room);
// The same with one character for one: for host names.
std::string zendo_utf8_strdown_dup(std::string_view text);

}  // namespace Quellex
