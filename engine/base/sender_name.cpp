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
  std::string meant = isUtf8(text) ? std::string(text) : platform::utf8FromWindows1252(text);
  std::string stored = platform::windows1252FromUtf8(meant);
  if (isUtf8(stored) && platform::utf8FromWindows1252(stored) == meant) meant = std::move(stored);
  return platform::utf32FromUtf8(meant);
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

std::string dnsLabel(std::string_view label) {
  if (platform::isAscii(label)) return std::string(label);
  const std::u32string characters = platform::utf32FromUtf8(label);
  char code[59];  // with "xn--" a label has 63 at most
  size_t length = sizeof code;
  const bool done = encodePunycode(characters.data(), characters.size(), code, length) == 0;
  return done ? "xn--" + std::string(code, length) : std::string(label);
}

}  // namespace

std::string senderName(std::string_view address) {
  address = address.substr(0, address.find_last_not_of('.') + 1);  // "x.example." is the same domain
  if (platform::isAscii(address)) return lowered(address);
  std::u32string characters = charactersOf(address);
  std::ranges::transform(characters, characters.begin(), lowerLetter);
  const std::string text = platform::utf8FromUtf32(characters);
  const size_t domain = text.rfind('@') + 1;
  std::string name = text.substr(0, domain);
  for (const std::string_view label : splitViews(std::string_view(text).substr(domain), "."))
    name += dnsLabel(label) + '.';
  name.pop_back();
  return name;
}

std::string listedSender(std::string_view line) {
  if (platform::isAscii(line)) return lowered(senderEntry(line));
  std::u32string characters = charactersOf(line);
  std::erase_if(characters, isInvisible);
  std::ranges::replace_if(characters, isOtherBlank, U' ');
  return senderName(senderEntry(platform::utf8FromUtf32(characters)));
}

}  // namespace Quellex
