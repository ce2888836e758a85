#include "apps/common/log_file.h"

#include <ctime>

#include "platform/file.h"

namespace Quellex {
namespace {

// As asctime writes it, without the line end.
std::string localTime() {
  const std::time_t now = std::time(nullptr);
  std::tm parts{};
  localtime_r(&now, &parts);
  char text[32];
  asctime_r(&parts, text);
  return std::string(text, 24);
}

}  // namespace

bool LogFile::write(std::string_view text) {
  std::string entry = localTime() + " : ";
  entry.append(text).append("\n");

  const std::lock_guard lock(mutex_);
  const auto status = platform::fileStatus(path_);
  // When the old generation can't be replaced, the file just goes on growing.
  if (status && status->size > sizeLimit_) platform::replaceFile(path_, olderPath_);
  const platform::Descriptor file = platform::openFile(path_, platform::Access::append);
  return file && platform::writeAll(file.get(), entry);
}

}  // namespace Quellex
