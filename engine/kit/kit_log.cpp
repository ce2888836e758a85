/*
 * Sends the kits' log lines to one sink, either callbacks or the system log, and offers them to a
 * listener. The functions for errors, warnings, information and debugging first format the
 * caller's text, then put it behind a prefix with the source position. All lines end up in
 * zendo_log_vprint_ext, which drops, writes and forwards them. The settings live in one global
 * logger without a lock, and callbacks must be set before the sink is opened, because opening
 * already uses them.
 */
#include "engine/kit/kit_log.h"

#include <cstddef>
#include <cstdio>
#include <cstring>

#include "platform/system_log.h"

namespace Quellex {
namespace {

// Counts the terminating zero, so longer texts are cut to 8191 characters. In the system log the
// prefix counts towards that too.
constexpr size_t kLongestText = 8192;

struct Logger {
  int level = ZENDO_LOG_LEVEL_ERROR;
  bool open = false;
  zendo_log_open_callback openCallback = nullptr;
  zendo_log_close_callback closeCallback = nullptr;
  zendo_log_write_callback writeCallback = nullptr;
  zendo_log_listener listener;
};
Logger logger;

[[gnu::format(printf, 2, 0)]] void writeToSystemLog(int level, const char* format, va_list arguments) {
  char text[kLongestText];
  std::vsnprintf(text, sizeof text, format, arguments);
  // Assertions rank below errors in number and are written as errors; debug lines go out as
  // information.
  platform::writeSystemLog(level <= ZENDO_LOG_LEVEL_ERROR     ? platform::SystemLogLevel::error
                           : level == ZENDO_LOG_LEVEL_WARNING ? platform::SystemLogLevel::warning
                                                              : platform::SystemLogLevel::information,
                           text);
}

// Lines name the source without its folders.
const char* nameOf(const char* file) {
  const char* slash = std::strrchr(file, '/');
  return slash ? slash + 1 : file;
}

// While the sink is closed not even errors pass. At level 2, assertions (1) and errors (2) are
// written and warnings (3) are not.
bool isWritten(int level) { return logger.open && level <= logger.level; }

// Turns its arguments into the va_list that zendo_log_vprint_ext takes, so that the error
// functions can pass on their choice of post.
[[gnu::format(printf, 3, 4)]] void printExt(int level, bool post, const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  zendo_log_vprint_ext(level, post, format, arguments);
  va_end(arguments);
}

}  // namespace

// Sets all three at once: a null argument removes the callback that was there before.
void zendo_log_set_callbacks(zendo_log_open_callback open, zendo_log_close_callback close,
                             zendo_log_write_callback write) {
  logger.openCallback = open;
  logger.closeCallback = close;
  logger.writeCallback = write;
}

bool zendo_log_open(const char* source, zendo_log_listener listener) {
  // Replaced at each opening, even one that fails; opening without a listener removes the former
  // one.
  logger.listener = listener;
  const char* name = source ? source : "Application";
  if (logger.openCallback) {
    // A callback that returns false leaves the sink closed, and lines are dropped.
    logger.open = logger.openCallback(name);
  } else {
    platform::openSystemLog(name);
    logger.open = true;
  }
  return logger.open;
}

int zendo_log_close() {
  // Closed before the callback runs, so lines logged from within it are dropped.
  logger.open = false;
  return logger.closeCallback ? logger.closeCallback() : 0;
}

void zendo_log_detach(const void* data) {
  // Compares first, so that an owner that goes does not remove a listener that has since been set
  // by another.
  if (logger.listener.data == data) logger.listener = {};
}

void zendo_log_set_level(int level) { logger.level = level; }

void zendo_log_print(int level, const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  zendo_log_vprint(level, format, arguments);
  va_end(arguments);
}

// A line that is dropped here does not reach the listener either. The caller's list is only
// copied, and the caller still has to end it.
void zendo_log_vprint_ext(int level, bool post, const char* format, va_list arguments) {
  if (!isWritten(level)) return;
  // Each use walks the list to its end, so each gets its own.
  va_list copy;
  va_copy(copy, arguments);
  if (logger.writeCallback)
    logger.writeCallback(level, format, copy);
  else
    writeToSystemLog(level, format, copy);
  va_end(copy);
  if (!post || !logger.listener.post) return;
  va_copy(copy, arguments);
  logger.listener.post(logger.listener.data, format, copy);
  va_end(copy);
}

// For use in a variadic function whose last named parameter is called format. It declares the
// buffer and the list in that function's scope, so it fits only once there.
#define ZENDO_FORMAT_TEXT(text)                         \
  char text[kLongestText];                              \
  va_list arguments;                                    \
  va_start(arguments, format);                          \
  std::vsnprintf(text, sizeof text, format, arguments); \
  va_end(arguments)

void zendo_log_error(const char* file, const char* function, int line, int error, int specific,
                     const char* format, ...) {
  // Tested before formatting, which spares dropped lines the work.
  if (!isWritten(ZENDO_LOG_LEVEL_ERROR)) return;
  ZENDO_FORMAT_TEXT(text);
  // The finished text goes in as an argument for "%s", so a "%" in it is not read as a format
  // again. A source "a/b.cpp" appears as "b.cpp".
  printExt(ZENDO_LOG_LEVEL_ERROR, true, "[error (errno %d, specific err %d) at %s:%s():%d] %s", error,
           specific, nameOf(file), function, line, text);
}

void zendo_log_error_nostat(bool post, const char* file, const char* function, int line, int error,
                            int specific, const char* format, ...) {
  if (!isWritten(ZENDO_LOG_LEVEL_ERROR)) return;
  ZENDO_FORMAT_TEXT(text);
  printExt(ZENDO_LOG_LEVEL_ERROR, post, "[error (errno %d, specific err %d) at %s:%s():%d] %s", error,
           specific, nameOf(file), function, line, text);
}

void zendo_log_warning(const char* file, const char* function, int line, const char* format, ...) {
  if (!isWritten(ZENDO_LOG_LEVEL_WARNING)) return;
  ZENDO_FORMAT_TEXT(text);
  // Goes through zendo_log_print, so the listener is offered the line as well.
  zendo_log_print(ZENDO_LOG_LEVEL_WARNING, "[warning at %s:%s():%d] %s", nameOf(file), function, line, text);
}

void zendo_log_info(const char* file, const char* function, int line, const char* format, ...) {
  if (!isWritten(ZENDO_LOG_LEVEL_INFO)) return;
  ZENDO_FORMAT_TEXT(text);
  zendo_log_print(ZENDO_LOG_LEVEL_INFO, "[info at %s:%s():%d] %s", nameOf(file), function, line, text);
}

void zendo_log_debug(const char* file, const char* function, int line, const char* format, ...) {
  if (!isWritten(ZENDO_LOG_LEVEL_DEBUG)) return;
  ZENDO_FORMAT_TEXT(text);
  zendo_log_print(ZENDO_LOG_LEVEL_DEBUG, "[debug at %s:%s():%d] %s", nameOf(file), function, line, text);
}

}  // namespace Quellex
