/*
 * Finds one line of /proc/meminfo and turns its number, which is in KiB, into bytes.
 */
#include "platform/memory.h"

#include <cstdlib>
#include <string>

#include "platform/file.h"

namespace Quellex::platform {

uint64_t availableMemory() {
  constexpr std::string_view kName = "MemAvailable:";
  std::string text;
  readFile("/proc/meminfo", text);
  const size_t line = text.find(kName);
  // strtoull() skips the blanks before the number and stops at the unit.
  return line == text.npos ? 0 : std::strtoull(text.c_str() + line + kName.size(), nullptr, 10) * 1024;
}

}  // namespace Quellex::platform
