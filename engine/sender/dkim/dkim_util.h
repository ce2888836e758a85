#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace Quellex {

// Up to the first "="; what is not of the alphabet is skipped. Nothing when one character is left over.
std::optional<std::string> dkim_base64_decode(std::string_view text);

// "=3D" gives "="; nothing when two hexadecimal digits in upper case don't follow a "=".
std::optional<std::string> dkim_qp_decode(std::string_view text);

struct rfc2822_address {
  std::string local_part;
  std::string domain;  // empty without "@"
};
// The first address of a header value. Nothing when a comment, quoted string or literal is left open.
std::optional<rfc2822_address> rfc2822_split_address(std::string_view text);

}  // namespace Quellex
