// The header fields whose values give tokens, and what they give.
#pragma once

#include <string_view>

namespace Quellex {

enum class FieldValue {
  ignored,
  text,       // Subject
  mailboxes,  // names and addresses
  address,    // an address alone
  links,      // addresses and URLs between angle brackets
  listId,
  ipAddress,
  messageId,
  received,
  contentType,
  disposition,
  encoding,
  date,
};

struct KnownField {
  std::string_view name;  // lower case
  FieldValue value = FieldValue::ignored;
  int code = 0;     // of the address, the IP address or the list id
  int urlCode = 0;  // of the URLs, where links may stand
};

// Finds a field by its name, in any letter case. For all others it gives one whose value is ignored.
const KnownField& zendo_find_field(std::string_view name);

// The tokens that follow an address or a URL: its user and its domain.
struct FollowUps {
  int code;
  int user;
  int domain;
  int ip;
  int ip6;
};
// Null for tokens that nothing follows.
const FollowUps* zendo_find_follow_ups(int code);

}  // namespace Quellex
