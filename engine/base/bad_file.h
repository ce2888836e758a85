#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "platform/file.h"

namespace Quellex {

// Whether the file is as it was `before`, after a second's wait: one that is still being copied looks
// damaged.
bool isAtRest(const std::string& path, const std::optional<platform::FileStatus>& before);

// Keeps a file that is no good out of the way, under its name with this ending, and a number when there is
// one already. Gives the new path, empty on failure.
std::string putAside(const std::string& path);
inline constexpr std::string_view kPutAside = ".damaged";

}  // namespace Quellex
