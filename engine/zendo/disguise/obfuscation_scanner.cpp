#include "engine/zendo/disguise/obfuscation_scanner.h"

#include <algorithm>

#include "engine/base/text.h"

namespace Quellex {
namespace {

constexpr CharacterSet kInWord = CharacterSet("").addLetters().addDigits();
constexpr CharacterSet kEndsUrl(" \t\n<>\"");
// A number behind one of these belongs to something else.
constexpr CharacterSet kHoldsNumber("$#=&%@/\\_-.,");
// All letters but the "D" of a word that may hold DOT, and the "W" of WWW.
constexpr CharacterSet kInPlainWord = CharacterSet("abcdefghijklmnopqrstuvwxyzABCEFGHIJKLMNOPQRSTUVXYZ");

// Nearly all words end here: one blank follows, and then a word that can't be "dot".
bool isRunningText(std::string_view text, size_t length) {
  if (length < 2 || length + 2 >= text.size() || text[length] != ' ' || !isLetter(text[length + 1]))
    return false;
  return !(lowerCase(text[length + 1]) == 'd' &&
           (lowerCase(text[length + 2]) == 'o' || text[length + 2] == '0')) &&
         !text.starts_with("ww");
}

// A word, and those that are joined to it by dots.
size_t nameLength(std::string_view text) {
  size_t length = kInLabel.countIn(text);
  while (length + 1 < text.size() && text[length] == '.' && kInLabel(text[length + 1]))
    length += 1 + kInLabel.countIn(text.substr(length + 1));
  return length;
}

}  // namespace

void obf_scanner::readLine(std::string_view line) {
  noPhoneBefore_ = line.data();
  for (size_t at = kInWord.countOut(line); at < line.size(); at += kInWord.countOut(line.substr(at))) {
    const std::string_view text = line.substr(at);
    if (const size_t length = kInPlainWord.countIn(text); isRunningText(text, length)) {
      at += length;
    } else if (line.substr(0, at).ends_with("://")) {
      at += std::max(takeDomain(text, true), kEndsUrl.countOut(text));
    } else if (const size_t phone = takePhone(line, at)) {
      at += phone;
    } else {
      at += std::max(takeDomain(text, false), nameLength(text));
    }
  }
}

size_t obf_scanner::takeDomain(std::string_view text, bool behindScheme) {
  const size_t length = deobfuscate_domain(text, behindScheme, address_);
  if (length == 0) return 0;
  std::string_view domain = address_.text;
  size_t offset = 0;
  if (options_.registered_domain_only && zendo_registered_domain(options_, domain, offset) == 0)
    domain.remove_prefix(offset);
  sink_.insert(
      {.code = ZENDO_DOMAIN, .text = domain, .raw = text.substr(0, length), .disguise = &address_.index});
  return length;
}

size_t obf_scanner::takePhone(std::string_view line, size_t word) {
  if (line.data() + word < noPhoneBefore_) return 0;
  size_t start = word;
  while (start > 1 && line[start - 2] == '\xd0') start -= 2;  // Cyrillic letters may be its first digits
  if (start > 0 && (line[start - 1] == '(' || line[start - 1] == '[' || line[start - 1] == '|')) --start;
  if (start > 0 && line[start - 1] == '+') --start;
  size_t lookedAt = 0;
  const size_t length = deobfuscate_phone(line.substr(start), address_, lookedAt);
  noPhoneBefore_ = line.data() + start + (length > 0 ? length : lookedAt);
  if (start + length <= word || (start > 0 && kHoldsNumber(line[start - 1]))) return 0;
  sink_.insert({.code = ZENDO_PHONE,
                .text = address_.text,
                .raw = line.substr(start, length),
                .disguise = &address_.index});
  return start + length - word;
}

}  // namespace Quellex
