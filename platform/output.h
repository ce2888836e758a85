#pragma once

#include <cstdio>

namespace Quellex::platform {

// A tool's last step before it reports success. False, and told, when not all that it has printed could be
// written, as on a full disk.
inline bool finishOutput() {
  if (std::fflush(stdout) == 0 && !std::ferror(stdout)) return true;
  std::fputs("The output could not be written.\n", stderr);
  return false;
}

}  // namespace Quellex::platform
