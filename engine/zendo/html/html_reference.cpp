/*
 * Reads one character reference at the start of a text, and resolves all of them in the value of
 * an attribute. html_read_reference hands "&#" to readNumber and the rest to readName; both return
 * how many bytes the reference takes and which character it means. Length 0 means that there is
 * none, while a length with character 0 is a well-formed reference of unknown meaning.
 * html_read_value copies the plain runs and puts the resolved characters between them as UTF-8.
 */
#include "engine/zendo/html/html_reference.h"

#include <algorithm>

#include "engine/base/text.h"
#include "engine/kit/name_table.h"
#include "engine/zendo/html/html_grammar.h"
#include "engine/zendo/text/text.h"
#include "engine/zendo/text/utf8.h"

namespace Quellex {
namespace {

constexpr CharacterSet kDigits = CharacterSet("").addDigits();
constexpr CharacterSet kHexDigits = CharacterSet("abcdefABCDEF").addDigits();
constexpr CharacterSet kInReference = CharacterSet("").addLetters().addDigits();
constexpr CharacterSet kStartsReference("&");
constexpr CharacterSet kStartsReferenceOrLine("&\n\t\r");

struct BrowserEntity {
  std::string_view name;
  char32_t character;
  char32_t second;
  bool isOld;  // needs no semicolon
};
constexpr BrowserEntity kBrowserEntities[] = {
#include "browser_entities.inc"
};

html_reference readName(std::string_view text, HtmlReading reading) {
  const std::string_view name = text.substr(1, kInReference.countIn(text.substr(1, html_reference::LONGEST)));
  const bool isClosed = text.substr(1 + name.size()).starts_with(';');
  if (reading == HtmlReading::STRICT) {
    // The limit of 32 counts the "&" and the semicolon. An unknown name still returns its length,
    // with character 0.
    if (name.empty() || !isClosed || name.size() + 2 > 32) return {};
    return {name.size() + 2, entity_lookup(name)};
  }
  static const NameTable table(kBrowserEntities);
  if (const int place = isClosed ? table.find(name) : -1; place >= 0)
    return {name.size() + 2, kBrowserEntities[place].character, kBrowserEntities[place].second};
  constexpr size_t kLongestOld = 6;
  // The longest beginning of the name is tried first, down to two letters, so an old name is also
  // found with more letters behind it.
  for (size_t length = std::min(name.size(), kLongestOld); length > 1; --length) {
    const int place = table.find(name.substr(0, length));
    if (place < 0 || !kBrowserEntities[place].isOld) continue;
    // In "&copy=2" the four letters are the whole name, but "=" follows: in a value this is no
    // reference, in text it is one of 5 bytes.
    const bool goesOn = length < name.size() || text.substr(1 + length).starts_with('=');
    if (reading == HtmlReading::BROWSERS_VALUE && goesOn) return {};
    return {1 + length, kBrowserEntities[place].character};
  }
  return {};
}

// Numbers from 128 to 159 mean the characters of Windows-1252.
char32_t characterOf(uint64_t number) {
  constexpr char16_t kWindows[] =
      u"\u20AC\u0081\u201A\u0192\u201E\u2026\u2020\u2021\u02C6\u2030\u0160\u2039\u0152\u008D\u017D\u008F"
      u"\u0090\u2018\u2019\u201C\u201D\u2022\u2013\u2014\u02DC\u2122\u0161\u203A\u0153\u009D\u017E\u0178";
  // 128 takes place 0 and becomes U+20AC. The next line tests the range before its cast, which
  // would cut a larger number down to some other character.
  if (number >= 0x80 && number < 0xA0) return kWindows[number - 0x80];
  return number <= 0x10FFFF ? static_cast<char32_t>(number) : 0;
}

html_reference readNumber(std::string_view text, bool isLoose) {
  const bool isHex = text.size() > 2 && lowerCase(text[2]) == 'x';
  const size_t start = isHex ? 3 : 2;
  const std::string_view number = isLoose ? text.substr(start) : text.substr(start, 32 - start);
  const size_t digits = (isHex ? kHexDigits : kDigits).countIn(number);
  const bool isClosed = digits < number.size() && number[digits] == ';';
  // "&#x41;" has start 3, two digits and a semicolon: length 6, character 0x41. Loose reading also
  // takes "&#x41" with length 5.
  if (digits == 0 || !(isClosed || isLoose)) return {};
  uint64_t character = 0;
  const bool isRead = zendo_strtoull_n(isHex ? 16 : 10, number.substr(0, digits), character) == digits;
  if (isLoose) return {start + digits + isClosed, isRead ? characterOf(character) : 0};
  return {start + digits + isClosed, character <= 0x10FFFF ? static_cast<char32_t>(character) : 0};
}

void append(std::string& text, char32_t character) {
  char form[4];
  text.append(form, zendo_unichar_to_utf8(character, form, sizeof form));
}

}  // namespace

html_reference html_read_reference(std::string_view text, HtmlReading reading) {
  return text.starts_with("&#") ? readNumber(text, reading != HtmlReading::STRICT) : readName(text, reading);
}

void html_read_value(std::string_view value, HtmlReading reading, std::string& output) {
  const bool isStrict = reading == HtmlReading::STRICT;
  const CharacterSet& special = isStrict ? kStartsReferenceOrLine : kStartsReference;
  if (isStrict) value = trimmed(value);
  // The value must not point into the output, which is emptied before the value is read.
  output.clear();
  while (!value.empty()) {
    const size_t plain = special.countOut(value);
    output.append(value.substr(0, plain));
    value.remove_prefix(plain);
    if (value.empty()) return;
    const html_reference reference = value[0] == '&' ? html_read_reference(value, reading) : html_reference();
    if (reference.character != 0) {
      append(output, reference.character);
      if (reference.second != 0) append(output, reference.second);
      value.remove_prefix(reference.length);
      continue;
    }
    // Strict reading drops a line feed and makes a blank of a tab or carriage return. An "&"
    // without a known character stays, and only it is removed here, so the name behind it follows
    // as plain text.
    if (value[0] != '\n') output += value[0] == '&' ? '&' : ' ';
    value.remove_prefix(1);
  }
}

}  // namespace Quellex
