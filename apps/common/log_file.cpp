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

LogFile::LogFile(std::string path, std::string olderPath, uint64_t sizeLimit)
    : path_(std::move(path)), olderPath_(std::move(olderPath)), sizeLimit_(sizeLimit) {
  // Earlier versions left them open to all.
  platform::makePrivate(path_);
  platform::makePrivate(olderPath_);
}

bool LogFile::write(std::string_view text) {
  std::string entry = localTime() + " : ";
  entry.append(text).append("\n");

  const std::lock_guard lock(mutex_);
  const auto status = platform::fileStatus(path_);
  // When the old generation can't be replaced, the file just goes on growing.
  if (status && status->size > sizeLimit_) platform::replaceFile(path_, olderPath_);
  const platform::Descriptor file =
      platform::openFile(path_, platform::Access::append, platform::kPrivateFile);
  return file && platform::writeAll(file.get(), entry);
}

}  // namespace Quellex
