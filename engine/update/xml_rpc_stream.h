#pragma once

#include <cstddef>
#include <string_view>
#include <vector>

#include "engine/base/rpc_value.h"

namespace Quellex {

// The first six are the scalar types of QXRpcValue, by their numbers.
enum class RpcTag {
  other,  // also text
  boolean,
  integer,
  real,
  string,
  dateTime,
  base64,
  array,
  data,
  record,  // "struct"
  member,
  name,
  value,
};

// Reads an XML-RPC value from a text that comes in pieces. Begin with no tags, the position 0 and
// a value without a kind as the only one of `values`; it is whole when `values` is empty.
//
// Reads as far as whole items reach and leaves the position before the first that is not: drop
// what lies before, append more and call again. While an array is the last of `values`, its
// elements may be taken out between two calls.
//
// False when the tags don't fit together, or hold more than kMostRpcLevels levels.
bool parseRpcValueStream(std::string_view text, size_t& position, std::vector<RpcTag>& tags,
                         std::vector<QXRpcValue*>& values);

}  // namespace Quellex
