// Takes a raw message apart for the built-in rules: its header fields, and the text of its parts without
// their transfer encoding. This is not how mail programs read a message, and nothing else may rely on it: the
// rules' ids and texts mean what this walk finds.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "engine/kalto/scanner/rule_table.h"

namespace Quellex {

// Hits that no rule makes.
enum kalto_walk_id : uint16_t {
  KALTO_UNDECODABLE_SUBJECT = 7,
  KALTO_CHARSET = 8,  // in capitals
  KALTO_UNDECODABLE_FROM = 61724,
};

void kalto_walk_message(std::string_view message, const kalto_on_match& found);

// The encoded words of a field's value, in their own character sets and without what stands between them;
// the value itself when it has none. Nothing for a word of an unknown encoding.
std::optional<std::string> kalto_rfc2047_decode_chunk(std::string_view value);

}  // namespace Quellex
