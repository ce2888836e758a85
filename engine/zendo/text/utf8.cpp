/*
 * Walks UTF-8 text character by character, decodes and encodes it, and lower-cases it with the
 * help of category and offset tables. Decoding answers ZENDO_INVALID_CHAR for broken bytes; the
 * table lookups accept that value and the lower-casing functions then copy the bytes as they are.
 * zendo_utf8_strdown writes through BoundedText, so one loop serves both for filling a buffer and
 * for measuring the room it takes.
 */
#include "engine/zendo/text/utf8.h"

#include <algorithm>
#include <cstring>

namespace Quellex {
namespace {

#include "unicode.inc"

constexpr char32_t kLastCharacter = 0x10FFFF;
constexpr char32_t kCapitalSigma = 0x3A3, kSmallSigma = 0x3C3, kFinalSigma = 0x3C2;
constexpr char32_t kCapitalDottedI = 0x130;
constexpr std::string_view kSmallDottedI = "i\xCC\x87";

// Collects text in a buffer that may be absent. What no longer fits is only counted.
class BoundedText {
 public:
  BoundedText(char* output, size_t room) : output_(output), room_(room) {}

  void add(const char* text, size_t length) {
    needed_ += length;
    if (full_ || !output_) return;
    // written_ never exceeds room_, so the difference cannot wrap. Once one piece fails to fit,
    // full_ stays set: a shorter piece later on must not land behind a gap.
    full_ = length > room_ - written_;
    if (full_) return;
    memcpy(output_ + written_, text, length);
    written_ += length;
  }
  void add(char32_t character) {
    char form[4];
    add(form, zendo_unichar_to_utf8(character, form, sizeof form));
  }
  // As much of the text as there is room for.
  void addPart(std::string_view text) {
    if (output_) text = text.substr(0, full_ ? 0 : room_ - written_);
    add(text.data(), text.size());
  }
  size_t length() const { return output_ ? written_ : needed_; }

 private:
  char* output_;
  size_t room_;
  size_t written_ = 0;
  size_t needed_ = 0;
  bool full_ = false;
};

// The length that a first byte announces, 0 when none can start with it.
size_t announcedLength(unsigned char lead) {
  if (lead < 0x80) return 1;
  if (lead < 0xC0 || lead >= 0xFE) return 0;
  return lead < 0xE0 ? 2 : lead < 0xF0 ? 3 : lead < 0xF8 ? 4 : lead < 0xFC ? 5 : 6;
}

}  // namespace

size_t zendo_utf8_strlen(std::string_view text) {
  size_t count = 0;
  for (; !text.empty() && text[0] != '\0'; text = zendo_utf8_next_char(text)) ++count;
  return count;
}

std::string zendo_utf8_join(std::string_view first, size_t first_count, std::string_view second,
                            size_t second_count) {
  const auto start = [](std::string_view text, size_t count) {
    std::string_view rest = text;
    for (; count > 0 && !rest.empty() && rest[0] != '\0'; --count) rest = zendo_utf8_next_char(rest);
    return text.substr(0, text.size() - rest.size());
  };
  // Only a null first text is replaced; an empty one that is not null adds nothing.
  std::string joined(start(first.data() ? first : second, first_count));
  return joined += start(second, second_count);
}

size_t zendo_utf8_unfinished(std::string_view text) {
  // Goes back to the last byte that is no continuation byte and compares its distance from the end
  // with the length it announces. After E2 82 that is 2 of 3 bytes, so 2 are unfinished; after E2
  // 82 AC it is 3 of 3, so none.
  for (size_t back = 1; back <= std::min<size_t>(text.size(), 3); ++back) {
    const unsigned char byte = static_cast<unsigned char>(text[text.size() - back]);
    const bool continues = byte >= 0x80 && byte < 0xC0;
    if (!continues) return back < announcedLength(byte) ? back : 0;
  }
  return 0;
}

char32_t zendo_utf8_get_char(std::string_view text) {
  if (text.empty()) return ZENDO_INVALID_CHAR;
  const unsigned char lead = static_cast<unsigned char>(text[0]);
  if (lead < 0x80) return lead;
  const size_t length = announcedLength(lead);
  if (length == 0 || length > text.size()) return ZENDO_INVALID_CHAR;
  // The mask keeps the payload bits of the first byte, and each further byte adds six. For E2 82
  // AC it is 0x0F: 2, then 0x82, then 0x20AC.
  char32_t character = lead & (0x7F >> length);
  for (size_t i = 1; i < length; ++i) {
    const unsigned char next = static_cast<unsigned char>(text[i]);
    if ((next & 0xC0) != 0x80) return ZENDO_INVALID_CHAR;
    character = character << 6 | (next & 0x3F);
  }
  return character;
}

zendo_char_category zendo_unichar_category(char32_t character) {
  // Five- and six-byte forms and ZENDO_INVALID_CHAR lie above the last character and would index
  // past the page table.
  if (character > kLastCharacter) return ZENDO_CHAR_UNASSIGNED;
  return static_cast<zendo_char_category>(kCategory[kCategoryPage[character >> 8]][character & 0xFF]);
}

char32_t zendo_unichar_tolower(char32_t character) {
  if (character > kLastCharacter) return character;
  // Unsigned addition wraps, so an offset can also lead downwards: from U+0130 to U+0069 it is
  // -199 modulo 2^32.
  return character + static_cast<char32_t>(kLowerOffset[kLowerOffsetPage[character >> 8]][character & 0xFF]);
}

size_t zendo_unichar_to_utf8(char32_t character, char* output, size_t room) {
  const size_t length = character < 0x80 ? 1 : character < 0x800 ? 2 : character < 0x10000 ? 3 : 4;
  if (!output || length > room) return length;
  if (length == 1) {
    output[0] = static_cast<char>(character);
    return length;
  }
  for (size_t i = length - 1; i > 0; --i, character >>= 6) {
    output[i] = static_cast<char>(0x80 | (character & 0x3F));
  }
  // The low byte of 0xF00 >> length is the mark of the first byte: C0 for 2, E0 for 3, F0 for 4.
  // The loop has shifted out all bits but those that belong here.
  output[0] = static_cast<char>((0xF00 >> length) | character);
  return length;
}

size_t zendo_utf8_strdown(std::string_view text, char* output, size_t room) {
  if (const size_t end = text.find('\0'); end != text.npos) text = text.substr(0, end);
  BoundedText result(output, room);
  while (!text.empty()) {
    const unsigned char lead = static_cast<unsigned char>(text[0]);
    if (lead < 0x80) {
      const char lower = lead >= 'A' && lead <= 'Z' ? static_cast<char>(lead + 32) : text[0];
      result.add(&lower, 1);
      text.remove_prefix(1);
      continue;
    }
    const size_t length = announcedLength(lead);
    // With no usable length there is no next character to go on from, so the rest is passed on
    // unchanged: "A\x80Z" becomes "a\x80Z".
    if (length == 0 || length > text.size()) {
      result.addPart(text);
      break;
    }
    const char32_t character = zendo_utf8_get_char(text);
    const std::string_view form = text.substr(0, length);
    text.remove_prefix(length);
    if (character == kCapitalSigma) {
      // The sigma is already removed, so this reads the character behind it. At the end of the
      // text that is ZENDO_INVALID_CHAR, which is no letter. What stands before the sigma plays no
      // part: one standing alone becomes final too.
      const bool insideWord = zendo_unichar_is_letter(zendo_utf8_get_char(text));
      result.add(insideWord ? kSmallSigma : kFinalSigma);
    } else if (character == kCapitalDottedI) {
      // Two bytes become three here, so the result can be longer than the text.
      result.add(kSmallDottedI.data(), kSmallDottedI.size());
    } else if (const char32_t lower = zendo_unichar_tolower(character); lower != character) {
      result.add(lower);
    } else {
      result.add(form.data(), form.size());
    }
  }
  return result.length();
}

std::string zendo_utf8_strdown_dup(std::string_view text) {
  std::string result;
  result.reserve(text.size());
  while (!text.empty() && text[0] != '\0') {
    // A stray byte counts as a character of its own, so lower-casing goes on behind it, unlike in
    // zendo_utf8_strdown.
    const std::string_view form = text.substr(0, zendo_utf8_char_length(text));
    const char32_t character = zendo_utf8_get_char(form);
    const char32_t lower = zendo_unichar_tolower(character);
    if (lower == character) {  // also what is no character
      result.append(form);
    } else {
      char lowerForm[4];
      result.append(lowerForm, zendo_unichar_to_utf8(lower, lowerForm, sizeof lowerForm));
    }
    text.remove_prefix(form.size());
  }
  return result;
}

}  // namespace Quellex
