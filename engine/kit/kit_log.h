// The one logger of the engine's kits. Its sink starts closed, and while it is
// closed every line is dropped. Any thread may log; open, close and the setters
// are for the program's start and end.
#pragma once

#include <cerrno>
#include <cstdarg>

namespace Quellex {

enum zendo_log_level : int {
  ZENDO_LOG_ASSERTION = 1,
  ZENDO_LOG_LEVEL_ERROR = 2,
  ZENDO_LOG_LEVEL_WARNING = 3,
  ZENDO_LOG_LEVEL_INFO = 4,
  ZENDO_LOG_LEVEL_DEBUG = 5,
};

// Replace the system log as the sink; null keeps it for that step. open returns
// false when it failed.
using zendo_log_open_callback = bool (*)(const char* source);
using zendo_log_close_callback = int (*)();
using zendo_log_write_callback = void (*)(int level, const char* format, va_list arguments);
void zendo_log_set_callbacks(zendo_log_open_callback open, zendo_log_close_callback close,
                             zendo_log_write_callback write);

// Is offered the lines too, such as the statistics of a zendo context.
struct zendo_log_listener {
  void (*post)(void* data, const char* format, va_list arguments) = nullptr;
  void* data = nullptr;
};

// Opens the sink under a name, "Application" for null.
bool zendo_log_open(const char* source, zendo_log_listener listener = {});
int zendo_log_close();
// The listener with this data is about to go: offer it nothing more.
void zendo_log_detach(const void* data);

// Lines above the level are dropped. 2 at the start.
void zendo_log_set_level(int level);

[[gnu::format(printf, 2, 3)]] void zendo_log_print(int level, const char* format, ...);
// post: offer the line to the listener too.
void zendo_log_vprint_ext(int level, bool post, const char* format, va_list arguments);
inline void zendo_log_vprint(int level, const char* format, va_list arguments) {
  zendo_log_vprint_ext(level, true, format, arguments);
}

// Errors carry errno and the kit's own code, usually the one about to be
// returned. The second form can keep its line from the listener.
[[gnu::format(printf, 6, 7)]] void zendo_log_error(const char* file, const char* function, int line,
                                                   int error, int specific, const char* format, ...);
[[gnu::format(printf, 7, 8)]] void zendo_log_error_nostat(bool post, const char* file, const char* function,
                                                          int line, int error, int specific,
                                                          const char* format, ...);
[[gnu::format(printf, 4, 5)]] void zendo_log_warning(const char* file, const char* function, int line,
                                                     const char* format, ...);
[[gnu::format(printf, 4, 5)]] void zendo_log_info(const char* file, const char* function, int line,
                                                  const char* format, ...);
[[gnu::format(printf, 4, 5)]] void zendo_log_debug(const char* file, const char* function, int line,
                                                   const char* format, ...);

#define ZENDO_LOG_ERROR(specific, ...) \
  ::Quellex::zendo_log_error(__FILE__, __func__, __LINE__, errno, specific, __VA_ARGS__)
#define ZENDO_LOG_WARNING(...) ::Quellex::zendo_log_warning(__FILE__, __func__, __LINE__, __VA_ARGS__)
#define ZENDO_LOG_INFO(...) ::Quellex::zendo_log_info(__FILE__, __func__, __LINE__, __VA_ARGS__)
#define ZENDO_LOG_DEBUG(...) ::Quellex::zendo_log_debug(__FILE__, __func__, __LINE__, __VA_ARGS__)
// A broken invariant is logged, and the kit carries on.
#define ZENDO_ASSERT(condition)                                                                        \
  do {                                                                                                 \
    if (!(condition))                                                                                  \
      ::Quellex::zendo_log_print(::Quellex::ZENDO_LOG_ASSERTION, "[assertion at %s:%s():%d] for '%s'", \
                                 __FILE__, __func__, __LINE__, #condition);                            \
  } while (false)

}  // namespace Quellex
