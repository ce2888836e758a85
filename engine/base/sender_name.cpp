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

// As an address has it. Chinese and Japanese texts have wide letters and marks, and brackets and commas of
// their own.
char32_t plainCharacter(char32_t c) {
  constexpr std::u32string_view kDoubleQuotes = U"“”„«»", kSingleQuotes = U"‘’‚";
  if (kDoubleQuotes.find(c) != kDoubleQuotes.npos) return U'"';
  if (kSingleQuotes.find(c) != kSingleQuotes.npos) return U'\'';
  if (c >= 0xFF01 && c <= 0xFF5E) return c - 0xFF01 + U'!';
  if (c == 0x3002) return U'.';
  return isOtherBlank(c) || c == 0x3001 || (c >= 0x3008 && c <= 0x301F) ? U' ' : c;
}

// The text in plain characters, without what nobody sees.
std::u32string plainCharactersOf(std::string_view text) {
  std::u32string characters = charactersOf(text);
  std::erase_if(characters, isInvisible);
  std::ranges::transform(characters, characters.begin(), plainCharacter);
  return characters;
}

// How long the mark is by which a line is a remark, or was switched off. A table's empty columns are none.
size_t commentMark(std::string_view line) {
  if (line.starts_with(";;")) return 0;
  for (const std::string_view mark : {"#", ";", "//", "/*", "-- "}) {
    if (line.starts_with(mark)) return mark.size();
  }
  return 0;
}

// A list's points and a bracket hide nobody either.
size_t typedMark(std::string_view line) {
  if (line.starts_with('(')) return 1;
  return line.starts_with("- ") || line.starts_with("* ") ? 2 : commentMark(line);
}

// A blank, or a mark that divides senders and their parts.
bool dividesWords(char c) { return isSpace(c) || c == ',' || c == ';' || c == '<' || c == '(' || c == ')'; }

bool isQuoted(std::string_view word) { return word.starts_with('"') || word.starts_with('\''); }

// With something behind the "@".
bool isAddress(std::string_view word) { return word.find('@') != word.npos && !word.ends_with('@'); }

// "Mr." is none, and quotes make a name of it.
bool isDomain(std::string_view word) {
  return word.find('.') != word.npos && !isQuoted(word) &&
         std::string_view(".:!?\"'").find(word.back()) == word.npos;
}

// Whether a blank or a slip of the finger, as in "willia,@x.example", has torn the "@" from the word before
// it: the domain alone would stand for everybody there. It is meant in "- @x.example" and "all of:
// @x.example".
bool isCutOff(std::string_view word, std::string_view rest) {
  const bool isName = word.find_first_not_of("*->") != word.npos && !word.ends_with(':');
  return isName && word.find('@') == word.npos &&
         (rest.substr(0, 2).ends_with('@') || trimmed(rest).starts_with('@'));
}

// The first word that ends at `start` or behind it. That of "ann @x.example" is "ann @", which names nobody.
std::string_view firstWord(std::string_view text, size_t start = 0) {
  const std::string_view word(text.begin(), std::ranges::find_if(text.substr(start), dividesWords));
  return isCutOff(word, text.substr(word.size())) ? text.substr(0, text.find('@') + 1) : word;
}

// The first word, or all that quotes make one: "Ann Lee", but also "Ann Lee"@x.example.
std::string_view firstName(std::string_view text) {
  const size_t end = isQuoted(text) ? text.find(text.front(), 1) + 1 : 0;
  const bool isWhole = end == text.size() || text[end] == '@' || dividesWords(text[end]);
  return firstWord(text, isWhole ? end : 0);
}

// What stands in the brackets of "Ann Lee <ann@x.example>", or of "[mailto:ann@x.example]". A name may hold
// brackets, too: the last address counts, but of several senders the first one's.
std::string_view addressInBrackets(std::string_view text) {
  std::string_view address;
  for (size_t open; (open = text.find_first_of("<[")) != text.npos;) {
    text.remove_prefix(open);
    const size_t end = std::min(text.find_first_of(text.front() == '<' ? "<>" : "<>[]", 1), text.size());
    const std::string_view word = firstName(trimmed(text.substr(1, end - 1)));
    text.remove_prefix(end);
    if (word.find('@') == word.npos) continue;
    address = word;
    const size_t next = text.find_first_not_of(">] \t");
    if (next != text.npos && (text[next] == ',' || text[next] == ';')) break;
  }
  return address;
}

// Of a label right in front of an address, as in "mailto:ann@x.example", or the ">" of a quoted mail. One
// letter at least stays before the "@": the rest of "x:@x.example" would be a whole domain.
size_t labelLength(std::string_view word) {
  const size_t at = word.find('@');
  return at == word.npos || at == 0 ? 0 : word.substr(0, at - 1).find_last_of(":>") + 1;
}

std::string_view addressAmongWords(std::string_view text) {
  while (!text.empty()) {
    const std::string_view word = firstWord(text);
    if (word.find('@') != word.npos) return firstName(text);
    text.remove_prefix(std::max<size_t>(word.size(), 1));
  }
  return {};
}

// What stands behind a remark in round brackets, unless the address is in there.
std::string_view withoutRemark(std::string_view text) {
  if (!text.starts_with('(')) return text;
  const std::string_view rest = trimmed(text.substr(text.rfind(')', text.find('<')) + 1));
  return rest.find('@') == rest.npos ? text : rest;
}

// The word that names the sender, as it is written.
std::string_view senderAmongWords(std::string_view text) {
  const std::string_view first = firstName(text);
  const std::string_view rest = withoutRemark(trimmed(text.substr(first.size())));
  // Forgers call themselves by a friend's address. Only what else stands behind an address is a remark.
  const bool isName = !isAddress(first) || isQuoted(first) || rest.starts_with('<') || rest.starts_with('[');
  std::string_view address = isName ? addressInBrackets(rest) : first;
  if (address.empty() && first.find('@') == first.npos && !isDomain(first)) address = addressAmongWords(rest);
  return address.empty() ? first : address;
}

}  // namespace

std::string_view senderEntry(std::string_view line) {
  line = trimmed(line);
  if (commentMark(line) > 0) return {};
  std::string_view entry = firstName(line);
  if (line.find('@', entry.size()) != line.npos) {
    entry = senderAmongWords(line);
  } else if (isQuoted(entry)) {  // and holds all that counts: "Ann Lee <ann@x.example>";"friends"
    entry = senderAmongWords(trimmed(withoutQuotes(entry)));
  }
  if (isQuoted(entry)) entry = firstName(withoutQuotes(entry));
  if (!isQuoted(entry)) entry.remove_prefix(labelLength(entry));
  entry = entry.substr(0, entry.find_last_not_of(".:!?>") + 1);
  // The "IT" of "IT Support" is no country.
  const bool isWord = entry.size() < line.size() && entry.find_first_of("@.") == entry.npos;
  if (isWord || entry.ends_with('@')) return {};
  return entry.substr(entry.starts_with('@') || entry.starts_with('.') ? 1 : 0);
}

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
  std::u32string characters = plainCharactersOf(text);
  std::ranges::replace_if(
      characters, [](char32_t c) { return c < U' '; }, U' ');
  std::string line = platform::utf8FromUtf32(characters);
  std::string_view entry = line;
  size_t mark = 0;
  do {
    entry.remove_prefix(std::min(entry.find_first_not_of(" ,;", mark), entry.size()));
    mark = senderEntry(entry).empty() ? typedMark(entry) : 0;
  } while (mark > 0 && !isAddress(firstWord(entry)));
  // "//eve@x.example" is an address, but "//x.example" a domain.
  line = (mark > 0 ? "@" : "") + std::string(entry);
  const bool isStorable = platform::utf8FromWindows1252(platform::windows1252FromUtf8(line)) == line;
  return isStorable ? line : listEntry(listedSender(line));
}

std::string_view firstSenderOf(std::string_view lines) {
  size_t end = lines.find('@');
  while ((end = lines.find_first_of("\r\n", end)) != lines.npos) {
    const size_t next = lines.find_first_not_of(" \t\r\n", end);
    const bool isWrapped = next != lines.npos && (lines[next] == '<' || lines[next] == '[');
    if (!isWrapped) return lines.substr(0, end);
    end = next;
  }
  return lines;
}

}  // namespace Quellex
