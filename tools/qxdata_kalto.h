#pragma once

#include <optional>
#include <string>
#include <vector>

namespace Quellex {

// The commands of qxdata for lexeme databases and hoster files. Tells whether the command succeeded;
// nothing when the words are none of these.
std::optional<bool> runKaltoCommand(const std::vector<std::string>& words);

}  // namespace Quellex
