#include "engine/zendo/text/shown_text.h"

#include <algorithm>
#include <cstdint>
#include <cstring>
#include <string_view>

#include "engine/zendo/text/byte_stops.h"
#include "engine/zendo/text/utf8.h"

namespace Quellex {
namespace {

#include "shown.inc"

// The values of the table that are no letter. 2 is an ornament, in place of which nothing is read.
constexpr uint8_t kAsItIs = 0, kInvisible = 1, kLigature = 3;
constexpr std::string_view kLigatures[] = {"ff", "fi", "fl", "ffi", "ffl", "st", "st"};  // from U+FB00 on

// Bytes with which something may begin that is not left as it is.
constexpr std::string_view kZero("\0", 1);
constexpr std::string_view kControls =
    "\x01\x02\x03\x04\x05\x06\x07\x08\x0B\x0E\x0F\x10\x11\x12\x13\x14\x15\x16\x17\x18\x19\x1A\x1B\x1C\x1D\x1E"
    "\x1F\x7F";
constexpr ByteStops kStops[] = {ByteStops().add(kZero), ByteStops().add(kZero).add(kShownLeads),
                                ByteStops().add(kZero).add(kShownLeads).add(kControls)};

uint8_t shownAs(char32_t character) {
  return character > 0x10FFFF ? kAsItIs : kShown[kShownPage[character >> 8]][character & 0xFF];
}

}  // namespace

size_t zendo_show_text(char* text, size_t length, zendo_shown how) {
  const ByteStops& stops = kStops[static_cast<size_t>(how)];
  char* to = text;
  for (std::string_view rest(text, length); !rest.empty();) {
    size_t kept = stops.lengthBefore(rest);
    size_t replaced = 0;
    std::string_view shown;
    char letter = '\0';
    if (const std::string_view next = rest.substr(kept); !next.empty()) {
      const char32_t character = zendo_utf8_get_char(next);
      const uint8_t value = character < 0x80 ? kInvisible : shownAs(character);
      const bool isChanged = value == kInvisible || (value != kAsItIs && how == zendo_shown::LETTERS);
      // Byte by byte: in broken text too a character is found wherever it starts.
      isChanged ? replaced = std::max<size_t>(zendo_utf8_char_length(next), 1) : ++kept;
      if (isChanged && value == kLigature) {
        shown = kLigatures[character - 0xFB00];
      } else if (isChanged && value > kLigature) {
        letter = static_cast<char>(value);
        shown = {&letter, 1};
      }
    }
    if (to != rest.data()) memmove(to, rest.data(), kept);
    to += kept;
    to += shown.copy(to, shown.size());
    rest.remove_prefix(kept + replaced);
  }
  return static_cast<size_t>(to - text);
}

}  // namespace Quellex
