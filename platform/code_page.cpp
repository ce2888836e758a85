#include "platform/code_page.h"

#include <algorithm>
#include <array>
#include <cstdint>

namespace Quellex::platform {

namespace {

constexpr char32_t kReplacement = 0xFFFD;

// The characters of 0x80 to 0x9F; all other bytes are the characters of the same number.
constexpr std::array<char16_t, 32> kWindows1252 = {
    0x20AC, 0x0081, 0x201A, 0x0192, 0x201E, 0x2026, 0x2020, 0x2021, 0x02C6, 0x2030, 0x0160,
    0x2039, 0x0152, 0x008D, 0x017D, 0x008F, 0x0090, 0x2018, 0x2019, 0x201C, 0x201D, 0x2022,
    0x2013, 0x2014, 0x02DC, 0x2122, 0x0161, 0x203A, 0x0153, 0x009D, 0x017E, 0x0178,
};

char32_t fromWindows1252(unsigned char byte) {
  return byte >= 0x80 && byte < 0xA0 ? kWindows1252[byte - 0x80] : char32_t{byte};
}

char toWindows1252(char32_t character) {
  if (character < 0x80 || (character >= 0xA0 && character <= 0xFF)) return static_cast<char>(character);
  for (size_t i = 0; i < kWindows1252.size(); ++i) {
    if (kWindows1252[i] == character) return static_cast<char>(0x80 + i);
  }
  return '?';
}

void appendUtf8(std::string& text, char32_t character) {
  const auto continuation = [&](int shift) { text += static_cast<char>(0x80 | (character >> shift & 0x3F)); };
  if (character < 0x80) {
    text += static_cast<char>(character);
  } else if (character < 0x800) {
    text += static_cast<char>(0xC0 | character >> 6);
    continuation(0);
  } else if (character < 0x10000) {
    text += static_cast<char>(0xE0 | character >> 12);
    continuation(6);
    continuation(0);
  } else {
    text += static_cast<char>(0xF0 | character >> 18);
    continuation(12);
    continuation(6);
    continuation(0);
  }
}

// Takes the next character off a text that is not empty; a byte that begins none gives the
// replacement character and is passed over alone.
char32_t takeUtf8(std::string_view& text) {
  const auto first = static_cast<unsigned char>(text[0]);
  const size_t size = first < 0x80 ? 1 : first >= 0xF0 ? 4 : first >= 0xE0 ? 3 : 2;
  // The lowest character of each length: a longer form of a lower one is no valid text.
  constexpr std::array<char32_t, 5> kLowest = {0, 0, 0x80, 0x800, 0x10000};

  char32_t character = size == 1 ? first : first & (0xFFu >> (size + 1));
  bool valid = size == 1 || (first >= 0xC0 && first < 0xF8 && size <= text.size());
  for (size_t i = 1; valid && i < size; ++i) {
    const auto byte = static_cast<unsigned char>(text[i]);
    valid = (byte & 0xC0) == 0x80;
    character = character << 6 | (byte & 0x3Fu);
  }
  const bool surrogate = character >= 0xD800 && character < 0xE000;
  valid = valid && character >= kLowest[size] && character <= 0x10FFFF && !surrogate;
  text.remove_prefix(valid ? size : 1);
  return valid ? character : kReplacement;
}

}  // namespace

bool isAscii(std::string_view text) {
  return std::ranges::all_of(text, [](char byte) { return static_cast<unsigned char>(byte) < 0x80; });
}

std::string utf8FromWindows1252(std::string_view text) {
  if (isAscii(text)) return std::string(text);
  std::string result;
  result.reserve(text.size());
  for (const char byte : text) appendUtf8(result, fromWindows1252(static_cast<unsigned char>(byte)));
  return result;
}

std::string windows1252FromUtf8(std::string_view text) {
  if (isAscii(text)) return std::string(text);
  std::string result;
  result.reserve(text.size());
  while (!text.empty()) result += toWindows1252(takeUtf8(text));
  return result;
}

std::string printableText(std::string_view text) {
  std::string result;
  result.reserve(text.size());
  while (!text.empty()) {
    const char32_t character = takeUtf8(text);
    const bool control = character < ' ' || (character >= 0x7F && character < 0xA0);
    appendUtf8(result, character == '\t' ? U' ' : control ? U'?' : character);
  }
  return result;
}

std::u16string utf16FromUtf8(std::string_view text) {
  std::u16string result;
  result.reserve(text.size());
  while (!text.empty()) {
    const char32_t character = takeUtf8(text);
    if (character < 0x10000) {
      result += static_cast<char16_t>(character);
    } else {
      result += static_cast<char16_t>(0xD7C0 + (character >> 10));
      result += static_cast<char16_t>(0xDC00 + (character & 0x3FF));
    }
  }
  return result;
}

std::string utf8FromUtf16(std::u16string_view text) {
  std::string result;
  result.reserve(text.size());
  for (size_t i = 0; i < text.size(); ++i) {
    char32_t character = text[i];
    const bool high = character >= 0xD800 && character < 0xDC00;
    if (high && i + 1 < text.size() && text[i + 1] >= 0xDC00 && text[i + 1] < 0xE000) {
      character = 0x10000 + ((character - 0xD800) << 10) + (text[++i] - 0xDC00u);
    } else if (character >= 0xD800 && character < 0xE000) {
      character = kReplacement;
    }
    appendUtf8(result, character);
  }
  return result;
}

std::u32string utf32FromUtf8(std::string_view text) {
  std::u32string result;
  while (!text.empty()) result += takeUtf8(text);
  return result;
}

std::string utf8FromUtf32(std::u32string_view text) {
  std::string result;
  for (const char32_t character : text) appendUtf8(result, character);
  return result;
}

}  // namespace Quellex::platform
