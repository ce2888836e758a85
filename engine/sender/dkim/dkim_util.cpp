/*
 * Decodes the values of DKIM tags and splits the first address out of a header value. For an
 * address the text is first cut into tokens, so that commas or "@" within quotes and comments
 * can't mislead the walk that follows. Input that can't be read gives an empty optional.
 */
#include "engine/sender/dkim/dkim_util.h"

#include <algorithm>
#include <utility>
#include <vector>

#include "engine/base/base_encoding.h"
#include "engine/base/text.h"

namespace Quellex {
namespace {

constexpr std::string_view kSpecials = "<>@,;:\\\"/[]?=";

bool isSpecial(char c) { return kSpecials.find(c) != kSpecials.npos; }
bool isInAtom(char c) { return !isSpecial(c) && !isSpace(c) && c != '('; }

// The length of the comment, quoted string or literal that the text begins with; 0 when it isn't closed.
size_t enclosedLength(std::string_view text, char closing) {
  // Counts the opening character, so the scan starts behind it. Only parentheses nest: "(J (x)
  // \))" goes to 2, back to 1, skips the escaped one and closes at length 10.
  size_t depth = 1;
  for (size_t i = 1; i < text.size(); ++i) {
    if (text[i] == '\\') {
      ++i;
    } else if (text[i] == closing && --depth == 0) {
      return i + 1;
    } else if (text[i] == '(' && closing == ')') {
      ++depth;
    }
  }
  return 0;
}

// Without comments and white space.
std::optional<std::vector<std::string_view>> tokensOf(std::string_view text) {
  std::vector<std::string_view> tokens;
  while (!text.empty()) {
    const char first = text.front();
    // Stays 1 for white space and for a special character that opens nothing.
    size_t length = 1;
    if (const size_t kind = std::string_view("(\"[").find(first); kind != text.npos) {
      length = enclosedLength(text, ")\"]"[kind]);
      if (length == 0) return {};
    } else if (isInAtom(first)) {
      length = static_cast<size_t>(std::ranges::find_if_not(text, isInAtom) - text.begin());
    }
    if (first != '(' && !isSpace(first)) tokens.push_back(text.substr(0, length));
    text.remove_prefix(length);
  }
  return tokens;
}

}  // namespace

std::optional<std::string> dkim_base64_decode(std::string_view text) {
  text = text.substr(0, text.find('='));
  const auto isOfAlphabet = [](char c) { return isLetter(c) || isDigit(c) || c == '+' || c == '/'; };
  // One character left over holds only 6 bits, too few for a byte.
  if (std::ranges::count_if(text, isOfAlphabet) % 4 == 1) return {};
  return base64Decode(text);
}

std::optional<std::string> dkim_qp_decode(std::string_view text) {
  std::string bytes;
  for (size_t equals; (equals = text.find('=')) != text.npos; text.remove_prefix(equals + 3)) {
    const std::string_view digits = text.substr(equals + 1, 2);
    // Also ensures that the step of the loop, which removes three characters, stays within the
    // text.
    if (digits.size() < 2 || digits.find_first_not_of("0123456789ABCDEF") != text.npos) return {};
    (bytes += text.substr(0, equals)) += *bytesFromHex(digits);
  }
  return bytes += text;
}

std::optional<rfc2822_address> rfc2822_split_address(std::string_view text) {
  const auto tokens = tokensOf(text);
  if (!tokens) return {};
  rfc2822_address address;
  std::string collected;
  bool inAngles = false, hasDomain = false, afterAtom = false;
  for (const std::string_view token : *tokens) {
    const bool separates = token == "," || token == ";";
    if (token == ">" || (separates && !inAngles && hasDomain)) break;
    const bool isAtom = isInAtom(token.front());
    if (token == "<" || token == ":" || separates) {  // what came so far is a name or a route
      inAngles |= token == "<";
      hasDomain = false;
      address = {};
      collected.clear();
    } else if (token == "@") {
      if (std::exchange(hasDomain, true)) address.local_part += '@';
      address.local_part += std::exchange(collected, {});
    } else {
      // Puts back one blank between neighbouring words, since the tokens come without white space.
      if (isAtom && afterAtom && !inAngles) collected += ' ';
      collected += token;
    }
    afterAtom = isAtom;
  }
  (hasDomain ? address.domain : address.local_part) = std::move(collected);
  return address;
}

}  // namespace Quellex
