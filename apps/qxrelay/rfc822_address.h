#pragma once

#include <cstddef>
#include <functional>
#include <string>
#include <string_view>
#include <vector>

// Reads the addresses of a mail header field, field name and all: "From: Ann <ann@example.org>"
// gives a group label "From:" without an address and then Ann's entry. Faults in the text never
// stop it; what makes no sense is dropped.
namespace Quellex {

struct Rfc822Token {
  enum class Type { atom, quoted, comment, special };

  Type type = Type::atom;
  // Views the source text: a quoted string without its quotes, a comment with its parentheses.
  std::string_view text;
};

struct Rfc822Address {
  std::vector<Rfc822Token> address;  // empty for a group's label and end
  std::vector<Rfc822Token> name;
};

// The callback hears the position of each character that is out of place.
using Rfc822ErrorCallback = std::function<void(size_t position)>;

// The results of both view `text`, which has to outlive them.
std::vector<Rfc822Token> rfc822_tokenize(std::string_view text, const Rfc822ErrorCallback& onError = {});
std::vector<Rfc822Address> rfc822_parse_addresses(const std::vector<Rfc822Token>& tokens);

// "ann@example.org"; empty for an entry without an address.
std::string rfc822_get_address(const Rfc822Address& entry);
// The display name without quotes, the address when there is none.
std::string rfc822_get_name(const Rfc822Address& entry);

// The same character by character, with quotes, and a line feed behind an address or a name.
using Rfc822Printer = std::function<void(char character)>;
void rfc822_print_token(const Rfc822Token& token, const Rfc822Printer& print);
void rfc822_print_tokens(const std::vector<Rfc822Token>& tokens, const Rfc822Printer& print);
void rfc822_print_address(const Rfc822Address& entry, const Rfc822Printer& print);
void rfc822_print_name(const Rfc822Address& entry, const Rfc822Printer& print);

}  // namespace Quellex
