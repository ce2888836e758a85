#include "gui/common/console_log.h"

#include <atomic>
#include <mutex>

#include "apps/common/installation.h"
#include "gui/common/scan_time.h"
#include "platform/code_page.h"
#include "platform/file.h"

namespace Quellex {
namespace {

constexpr uint64_t kLargestLog = 50'000;

std::atomic<int> debugLevel = 0;
std::mutex logMutex;

}  // namespace

void WriteLog(std::string_view text) {
  const std::string line =
      dateTimeText(std::time(nullptr)) + " : " + platform::windows1252FromUtf8(text) + "\r\n";
  const std::string path = program_folder() + "console.txt";

  const std::lock_guard lock(logMutex);
  if (const auto status = platform::fileStatus(path); status && status->size > kLargestLog) {
    platform::removeFile(path);
  }
  const platform::Descriptor file = platform::openFile(path, platform::Access::append);
  if (file) platform::writeAll(file.get(), line);
}

void LogError(std::string_view procedure, const RaisedError& error) {
  WriteLog(std::string(procedure) + "() Error " + error.text());
}

void WriteTrace(std::string_view text) {
  if (debugLevel > 7) WriteLog(text);
}

void SetDebugLevel(int level) { debugLevel = level; }

}  // namespace Quellex
