#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <string_view>

#include "engine/sender/dkim/dkim_status.h"

namespace Quellex {

// The "tag=value; ..." of a signature, a key record or a policy record.
class dkim_set {
 public:
  enum Kind { signature, policy, key };
  using Tags = std::map<std::string, std::string, std::less<>>;

  // Reads the tags that the kind knows, without any white space, and adds those that have defaults.
  // DKIM_SYNTAX when the text is malformed or lacks a tag that its kind needs.
  dkim_status dkim_process_set(Kind kind, std::string_view text);

  // Null when the set doesn't have it.
  const std::string* find(std::string_view tag) const;
  // Empty then.
  std::string_view operator[](std::string_view tag) const;
  // Nothing as well when it is not made of digits, or too large.
  std::optional<uint64_t> number(std::string_view tag) const;
  // Whether it is among the items, with colons between them, of the tag's value. Case is ignored.
  bool lists(std::string_view tag, std::string_view item) const;

  const Tags& tags() const { return tags_; }

 private:
  dkim_status check(Kind kind);

  Tags tags_;
};

}  // namespace Quellex
