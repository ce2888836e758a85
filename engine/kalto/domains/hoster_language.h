// The text from which hosters and their rules are read; docs/rules.md describes it.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "engine/kalto/domains/kaltodom.h"

namespace Quellex {

struct kaltodom_error {
  int code = KALTODOM_OK;
  std::string message{};
  int line = -1;  // from 1, with KALTODOM_BAD_TEXT
};

// A context with what a file holds, or a text. Nothing at the first error.
std::optional<kaltodom> kaltodom_create(const std::string& path, kaltodom_error& error);
std::optional<kaltodom> kaltodom_create_from_text(std::string_view text, kaltodom_error& error);

// Adds one rule, in place of one with the same id. There are no variables here. KALTODOM_BAD_TEXT, and
// nothing changes, when pattern or template are no good.
int kaltodom_update_line(kaltodom& context, int rule, std::string_view pattern, std::string_view output);

}  // namespace Quellex
