#include "apps/qxrelay/rfc822_address.h"

#include <algorithm>
#include <optional>

#include "engine/base/text.h"

namespace Quellex {

namespace {

using Type = Rfc822Token::Type;

constexpr std::string_view kSpecials = "<>@,;:.[]()%!\"\\?=/";

bool isWord(const Rfc822Token& token) { return token.type == Type::atom || token.type == Type::quoted; }

bool isSpecial(const Rfc822Token& token, std::string_view anyOf) {
  return token.type == Type::special && anyOf.find(token.text.front()) != std::string_view::npos;
}

// Where the quoted string or comment that begins at `start` ends: behind its closing character, or
// nothing when the text ends first.
std::optional<size_t> closingEnd(std::string_view text, size_t start) {
  const bool comment = text[start] == '(';
  int depth = 1;
  for (size_t i = start + 1; i < text.size(); ++i) {
    if (text[i] == '\\') {
      ++i;
    } else if (comment && text[i] == '(') {
      ++depth;
    } else if (text[i] == (comment ? ')' : '"') && --depth == 0) {
      return i + 1;
    }
  }
  return std::nullopt;
}

void printText(std::string_view text, const Rfc822Printer& print) {
  for (const char c : text) print(c);
}

// What a printer prints of an entry, without line feeds.
std::string printed(void (*printer)(const Rfc822Address&, const Rfc822Printer&), const Rfc822Address& entry) {
  std::string text;
  printer(entry, [&text](char c) {
    if (c != '\n') text += c;
  });
  return text;
}

// The phrase before "<": atoms and comments as they are, anything else as one quoted string.
std::vector<Rfc822Token> nameOfPhrase(const Rfc822Token* begin, const Rfc822Token* end) {
  const bool plain = std::all_of(
      begin, end, [](const Rfc822Token& t) { return t.type == Type::atom || t.type == Type::comment; });
  if (!plain) {
    const char* first = begin->text.data();
    const std::string_view last = (end - 1)->text;
    return {{Type::quoted, {first, static_cast<size_t>(last.data() + last.size() - first)}}};
  }
  std::vector<Rfc822Token> name(begin, end);
  for (Rfc822Token& token : name) {
    if (token.type == Type::comment) token = {Type::quoted, token.text.substr(1, token.text.size() - 2)};
  }
  return name;
}

}  // namespace

std::vector<Rfc822Token> rfc822_tokenize(std::string_view text, const Rfc822ErrorCallback& onError) {
  std::vector<Rfc822Token> tokens;
  const auto outOfPlace = [&](size_t position) {
    if (onError) onError(position);
  };
  bool withinBrackets = false;

  for (size_t i = 0; i < text.size();) {
    const char c = text[i];
    if (isSpace(c)) {
      ++i;
    } else if (c == '(' || c == '"') {
      const std::optional<size_t> end = closingEnd(text, i);
      if (!end) {
        outOfPlace(i);
        tokens.push_back({Type::quoted, text.substr(c == '"' ? i + 1 : i)});
        break;
      }
      tokens.push_back(c == '(' ? Rfc822Token{Type::comment, text.substr(i, *end - i)}
                                : Rfc822Token{Type::quoted, text.substr(i + 1, *end - i - 2)});
      i = *end;
    } else if (c == ')' || c == '\\' || c == (withinBrackets ? '<' : '>')) {
      outOfPlace(i++);
    } else if (kSpecials.find(c) != std::string_view::npos) {
      if (c == '<' || c == '>') withinBrackets = c == '<';
      tokens.push_back({Type::special, text.substr(i++, 1)});
      if (c == '<' && text.substr(i).starts_with('>')) tokens.push_back({Type::atom, text.substr(i, 0)});
    } else {
      const size_t start = i;
      while (i < text.size() && !isSpace(text[i]) && kSpecials.find(text[i]) == std::string_view::npos) ++i;
      tokens.push_back({Type::atom, text.substr(start, i - start)});
    }
  }
  return tokens;
}

std::vector<Rfc822Address> rfc822_parse_addresses(const std::vector<Rfc822Token>& tokens) {
  std::vector<Rfc822Address> entries;
  const Rfc822Token* const end = tokens.data() + tokens.size();
  const Rfc822Token* at = tokens.data();
  // The next token of a kind. Each remembers what it found, so that long texts are read only once.
  const auto finder = [&](auto matches) {
    return [&at, end, matches, found = at]() mutable {
      return found = std::find_if(std::max(found, at), end, matches);
    };
  };
  auto nextNonWord = finder([](const Rfc822Token& t) { return !isWord(t); });
  auto nextDivider = finder([](const Rfc822Token& t) { return isSpecial(t, "<,;"); });

  while (at != end) {
    if (isSpecial(*at, ",")) {
      ++at;
      continue;
    }
    const Rfc822Token* const nonWord = nextNonWord();
    if (nonWord != end && isSpecial(*nonWord, ":")) {
      entries.push_back({.address = {}, .name = {at, nonWord + 1}});
      at = nonWord + 1;
      continue;
    }
    if (isSpecial(*at, ";")) {
      entries.push_back({.address = {}, .name = {*at++}});
      continue;
    }

    Rfc822Address entry;
    const Rfc822Token* const divider = nextDivider();
    if (divider != end && isSpecial(*divider, "<")) {
      if (divider != at) entry.name = nameOfPhrase(at, divider);
      const Rfc822Token* const close =
          std::find_if(divider, end, [](const Rfc822Token& t) { return isSpecial(t, ">"); });
      entry.address.assign(divider + 1, close);
      at = close == end ? end : close + 1;
    } else {
      for (; at != divider; ++at) {
        if (at->type == Type::comment) {
          entry.name = {*at};
          continue;
        }
        // Two words side by side don't belong to one address.
        if (isWord(*at) && !entry.address.empty() && isWord(entry.address.back())) break;
        entry.address.push_back(*at);
      }
    }
    entries.push_back(std::move(entry));
  }
  return entries;
}

std::string rfc822_get_address(const Rfc822Address& entry) { return printed(rfc822_print_address, entry); }

std::string rfc822_get_name(const Rfc822Address& entry) {
  std::string name = printed(rfc822_print_name, entry);
  std::erase(name, '"');
  return name;
}

void rfc822_print_token(const Rfc822Token& token, const Rfc822Printer& print) {
  if (token.type != Type::quoted) return printText(token.text, print);
  print('"');
  for (size_t i = 0; i < token.text.size(); ++i) {
    const bool escapes = token.text[i] == '\\' && i + 1 < token.text.size();
    if (token.text[i] == '"' || (token.text[i] == '\\' && !escapes)) print('\\');
    print(token.text[i]);
    if (escapes) print(token.text[++i]);
  }
  print('"');
}

void rfc822_print_tokens(const std::vector<Rfc822Token>& tokens, const Rfc822Printer& print) {
  bool afterWord = false;
  for (const Rfc822Token& token : tokens) {
    const bool word = token.type != Type::special;
    if (afterWord && word) print(' ');
    rfc822_print_token(token, print);
    afterWord = word;
  }
}

void rfc822_print_address(const Rfc822Address& entry, const Rfc822Printer& print) {
  if (entry.address.empty()) return;
  rfc822_print_tokens(entry.address, print);
  print('\n');
}

void rfc822_print_name(const Rfc822Address& entry, const Rfc822Printer& print) {
  if (entry.address.empty()) return;
  if (entry.name.size() == 1 && entry.name.front().type == Type::comment) {
    const std::string_view comment = entry.name.front().text;
    printText(comment.substr(1, comment.size() - 2), print);
  } else {
    rfc822_print_tokens(entry.name.empty() ? entry.address : entry.name, print);
  }
  print('\n');
}

}  // namespace Quellex
