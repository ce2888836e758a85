/*
 * Writes time-stamped lines to a file or standard stream and passes alarms on to a listener.
 * debugLog filters by level and hands its arguments to write; alarm goes through debugLog and then
 * calls the listener. Alarms raised while there is no listener are kept, up to a limit, until
 * setAlarmListener delivers them.
 */
#include "engine/base/log.h"

#include <cstdio>
#include <ctime>

#include "engine/base/clock.h"
#include "engine/base/text.h"
#include "platform/file.h"
#include "platform/process.h"

namespace Quellex {
namespace {

constexpr size_t kMostUnheard = 10;  // a program may never listen

}  // namespace

void QXLog::setTarget(std::string directory, std::string target) {
  *target_.write() = {std::move(directory), std::move(target)};
}

int QXLog::write(const char* format, va_list arguments) {
  const auto target = target_.write();
  if (target->name.empty()) return 0;

  // The line goes out in one piece: other processes may append to the same file.
  std::string line = formatString("%s %08X ", timeText(std::time(nullptr)).c_str(), platform::ownThreadId());
  // Kept apart from the line because the result counts only the message, without time and thread
  // id. No line feed is added; the caller's format brings it.
  const std::string message = formatStringV(format, arguments);
  line += message;

  if (target->name == "stdout" || target->name == "stderr") {
    std::FILE* stream = target->name == "stdout" ? stdout : stderr;
    std::fwrite(line.data(), 1, line.size(), stream);
    std::fflush(stream);
  } else {
    // Opened anew for each line, so nothing stays open between calls.
    const platform::Descriptor file = platform::openFile(target->directory + pathSeparator() + target->name,
                                                         platform::Access::append, platform::kPrivateFile);
    if (!file || !platform::writeAll(file.get(), line)) return 0;
  }
  return static_cast<int>(message.size());
}

void QXLog::setAlarmListener(AlarmListener listener) {
  std::vector<std::string> unheard;
  {
    const auto alarms = alarms_.write();
    alarms->listener = listener;
    // Swapping empties the store, so each kept alarm is delivered once; a null listener leaves
    // them waiting.
    if (listener) unheard.swap(alarms->unheard);
  }
  // Called after the block has let go of alarms_, as in alarm below.
  for (const std::string& text : unheard) listener(text);
}

void QXLog::alarm(const std::string& text) {
  // The text goes in as an argument, so percent signs in it do no harm. A verbose level below 1
  // drops the line, but the listener is still called.
  debugLog(*this, 1, "%s\n", text.c_str());
  AlarmListener listener;
  {
    const auto alarms = alarms_.write();
    listener = alarms->listener;
    // The first ten are kept; an eleventh is not stored.
    if (!listener && alarms->unheard.size() < kMostUnheard) alarms->unheard.push_back(text);
  }
  if (listener) listener(text);
}

int debugLog(QXLog& log, int32_t level, const char* format, ...) {
  if (level > log.verboseLevel()) return 0;
  va_list arguments;
  va_start(arguments, format);
  const int written = log.write(format, arguments);
  va_end(arguments);
  return written;
}

}  // namespace Quellex
