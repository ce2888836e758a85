#pragma once

#include <atomic>
#include <cstdarg>
#include <cstdint>
#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "engine/base/mutex.h"

namespace Quellex {

// Stands in an alarm when something learnt may get lost; other alarms tell of files that were mended.
inline constexpr std::string_view kLessonsNotSaved = "Lessons that are not saved";

// The debug log of one engine. Each line starts with the local time and the
// number of the thread that wrote it. Any thread may write; lines never mix.
//
// A fresh log has level 0 and no target, and drops every line.
class QXLog {
 public:
  // "stdout", "stderr" (exactly so), or the name of a file in the directory.
  // The file is opened for each line, so that it can be moved away between two.
  void setTarget(std::string directory, std::string target);

  // A message is written when its level is at most this.
  void setVerboseLevel(int32_t level) { verboseLevel_.store(level, std::memory_order_relaxed); }
  int32_t verboseLevel() const { return verboseLevel_.load(std::memory_order_relaxed); }

  // Writes one line whatever its level; see debugLog.
  int write(const char* format, va_list arguments);

  // For a failure that no caller would hear of and that the user must: it goes into the log and to
  // the listener, on the calling thread. The first listener also hears what came before it.
  using AlarmListener = std::function<void(const std::string& text)>;
  void setAlarmListener(AlarmListener listener);
  void alarm(const std::string& text);

 private:
  struct Target {
    std::string directory;
    std::string name;
  };

  struct Alarms {
    AlarmListener listener;
    std::vector<std::string> unheard;
  };

  std::atomic<int32_t> verboseLevel_{0};
  Guarded<Alarms> alarms_;
  Guarded<Target> target_;  // held while a line is written
};

// Writes a message unless its level is above the log's. Messages carry their own
// line end. Returns the number of characters of the message, 0 when it was
// filtered or the target could not be opened.
//
// Levels in use: 0 and 1 failures that always show, 3 summaries and maintenance,
// 5 the entry of public engine methods and warnings, 6 to 8 rule loading and
// single items, 9 and above traces.
int debugLog(QXLog& log, int32_t level, const char* format, ...) __attribute__((format(printf, 3, 4)));

}  // namespace Quellex
