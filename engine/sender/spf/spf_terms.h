#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

#include "engine/sender/spf/spf_result.h"

namespace Quellex {

// One word of an SPF record, read as leniently as records are written.
struct SpfTerm {
  enum Type { ignored, version, all, include, a, mx, ptr, ip4, exists, redirect, exp, malformed, unknown };

  Type type = ignored;
  SpfResult result = SpfResult::pass;           // when it matches
  std::optional<std::string_view> target = {};  // as written, without prefix lengths
  uint32_t prefixLength = 32;
};

SpfTerm parseSpfTerm(std::string_view word);

bool spf_ip4_in_range(uint32_t network, uint32_t prefixLength, uint32_t address);

}  // namespace Quellex
