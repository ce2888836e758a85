#include "engine/base/sender_name.h"

#include <locale.h>
#include <wctype.h>

#include <algorithm>

#include "engine/base/punycode.h"
#include "engine/base/text.h"
#include "platform/code_page.h"

namespace Quellex {
namespace {

bool isUtf8(std::string_view text) {
  return platform::utf32FromUtf8(text).find(U'\uFFFD') == std::u32string::npos;
}

// Lists are kept as Windows-1252, but who edits them by hand stores "müller" as UTF-8, which the windows read
// as "mÃ¼ller".
std::u32string charactersOf(std::string_view text) {
  if (!isUtf8(text)) return platform::utf32FromUtf8(platform::utf8FromWindows1252(text));
  const std::string stored = platform::windows1252FromUtf8(text);
  const bool isMisread = isUtf8(stored) && platform::utf8FromWindows1252(stored) == text;
  return platform::utf32FromUtf8(isMisread ? stored : text);
}

bool isOtherBlank(char32_t c) {
  return c == 0xA0 || (c >= 0x2000 && c <= 0x200A) || c == 0x2028 || c == 0x2029 || c == 0x202F ||
         c == 0x205F || c == 0x3000;
}

// Soft hyphens, and marks that join or divide letters or turn the line.
bool isInvisible(char32_t c) {
  return c == 0xAD || (c >= 0x200B && c <= 0x200F) || (c >= 0x202A && c <= 0x202E) ||
         (c >= 0x2060 && c <= 0x206F) || c == 0xFEFF;
}

char32_t lowerLetter(char32_t c) {
  static const locale_t locale = newlocale(LC_CTYPE_MASK, "C.UTF-8", nullptr);
  return locale ? ::towlower_l(c, locale) : c;
}

// A letter that stays what it is in a list, whether that is UTF-8 or Windows-1252.
bool isKeptByLists(char32_t c) { return c < 0x80 || (c > 0xA0 && c <= 0xFF && !isInvisible(c)); }

// As DNS has a label, or unchanged when that would be longer than `longest`.
std::string inAscii(std::u32string_view label, size_t longest) {
  if (std::ranges::all_of(label, [](char32_t c) { return c < 0x80; })) return platform::utf8FromUtf32(label);
  std::string code = "xn--" + std::string(longest - 4, ' ');
  size_t length = longest - 4;
  if (encodePunycode(label.data(), label.size(), &code[4], length) != 0)
    return platform::utf8FromUtf32(label);
  code.resize(4 + length);
  return code;
}

// The text with common blanks, and without what nobody sees.
std::u32string plainCharactersOf(std::string_view text) {
  std::u32string characters = charactersOf(text);
  std::erase_if(characters, isInvisible);
  std::ranges::replace_if(characters, isOtherBlank, U' ');
  return characters;
}

}  // namespace

std::string senderName(std::string_view address) {
  address = address.substr(0, address.find_last_not_of('.') + 1);  // "x.example." is the same domain
  if (platform::isAscii(address)) return lowered(address);
  std::u32string characters = charactersOf(address);
  std::ranges::transform(characters, characters.begin(), lowerLetter);
  std::u32string_view rest = characters;
  std::string name;
  if (const size_t at = rest.rfind(U'@'); at != rest.npos) {
    const std::u32string_view user = rest.substr(0, at);
    name = std::ranges::all_of(user, isKeptByLists) ? platform::utf8FromUtf32(user) : inAscii(user, 100);
    name += '@';
    rest.remove_prefix(at + 1);
  }
  for (size_t dot; (dot = rest.find(U'.')) != rest.npos; rest.remove_prefix(dot + 1))
    name += inAscii(rest.substr(0, dot), 63) + '.';
  return name + inAscii(rest, 63);
}

std::string listedSender(std::string_view line) {
  if (platform::isAscii(line)) return lowered(senderEntry(line));
  return senderName(senderEntry(platform::utf8FromUtf32(plainCharactersOf(line))));
}

std::string listEntry(const std::string& name) { return listedSender(name) == name ? name : '@' + name; }

std::string typedEntry(std::string_view text) {
  constexpr std::u32string_view kDoubleQuotes = U"“”„«»", kSingleQuotes = U"‘’‚";
  std::u32string characters = plainCharactersOf(text);
  for (char32_t& c : characters) {
    if (kDoubleQuotes.find(c) != kDoubleQuotes.npos) c = U'"';
    if (kSingleQuotes.find(c) != kSingleQuotes.npos) c = U'\'';
    if (c < U' ') c = U' ';
  }
  std::string line = platform::utf8FromUtf32(characters);
  line.erase(0, line.find_first_not_of(" ,;"));
  if (listedSender(line).empty()) {
    const std::string separators = " ,;(";
    const size_t name = std::min(line.find_first_not_of(separators + "#/*-"), line.size());
    const size_t end = std::min(line.find_first_of(separators + "@", name), line.size());
    // "//eve@x.example" is an address, but "//x.example" a domain behind a mark.
    const bool isAddress = end > name && line[end] == '@';
    line.erase(0, isAddress ? line.find_last_of(separators, name) + 1 : name);
    if (isAddress && listedSender(line).empty()) line.insert(0, 1, '@');
  }
  const bool isStorable = platform::utf8FromWindows1252(platform::windows1252FromUtf8(line)) == line;
  return isStorable ? line : listEntry(listedSender(line));
}

}  // namespace Quellex
