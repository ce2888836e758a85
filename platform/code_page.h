#pragma once

#include <string>
#include <string_view>

// Text as it is stored by single-byte programs (Windows-1252), inside this system (UTF-8) and in
// wide form (UTF-16). Nothing here fails: each byte or unit that is no valid text becomes the
// replacement character, U+FFFD, or "?" in single-byte text.
namespace Quellex::platform {

// Whether the text is the same in all of them but UTF-16.
bool isAscii(std::string_view text);

// The five bytes without a character stand for the control characters of the same number, both ways.
std::string utf8FromWindows1252(std::string_view text);
std::string windows1252FromUtf8(std::string_view text);

// For a terminal, which obeys control characters: a blank stands for a tab, and "?" for each other one, also
// for a line feed.
std::string printableText(std::string_view text);

std::u16string utf16FromUtf8(std::string_view text);
std::string utf8FromUtf16(std::u16string_view text);

// One unit for each character.
std::u32string utf32FromUtf8(std::string_view text);
std::string utf8FromUtf32(std::u32string_view text);

}  // namespace Quellex::platform
