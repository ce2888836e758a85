#include "engine/base/bad_file.h"

#include <chrono>
#include <thread>

#include "engine/base/text.h"

namespace Quellex {

bool isAtRest(const std::string& path, const std::optional<platform::FileStatus>& before) {
  std::this_thread::sleep_for(std::chrono::seconds(1));
  return platform::fileStatus(path) == before;
}

std::string putAside(const std::string& path) {
  const std::string name = path + std::string(kPutAside);
  std::string kept = name;
  for (int32_t number = 2; platform::fileStatus(kept); ++number) kept = name + intToString(number);
  return platform::replaceFile(path, kept) ? kept : std::string();
}

}  // namespace Quellex
