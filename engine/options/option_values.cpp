/*
 * Converts option text into typed values, replacing or correcting text that doesn't fit. The
 * number and window parsers store the parsed value first and then pull it to a limit, so a clamped
 * target differs from its text. Rejected text ends in the caller's fallback, except for a window,
 * which has none and keeps what it held. Where a log is passed, the message is written before the
 * target is corrected, so it can still show the old value.
 */
#include "engine/options/option_values.h"

#include <string>

#include "engine/base/log.h"
#include "engine/base/result.h"
#include "engine/base/text.h"

namespace Quellex {

int parseBoolOption(bool& target, std::string_view name, std::string_view value, bool fallback, QXLog& log) {
  if (equalNoCase(value, "yes") || equalNoCase(value, "no")) {
    // Only the two accepted words get here, so the length tells them apart: three letters for
    // "yes", two for "no".
    target = value.size() == 3;
    return QX_OK;
  }
  std::string shown(value);
  toLower(shown);
  debugLog(log, 5,
           "Warning: Option \"%s\" has invalid value \"%s\".  Ignoring new value and leaving at \"%s\".\n",
           std::string(name).c_str(), shown.c_str(), fallback ? "yes" : "no");
  target = fallback;
  return QX_ERR_INVALID_VALUE;
}

int parseAccessOption(Access& target, std::string_view value, Access fallback) {
  if (equalNoCase(value, "no")) {
    target = Access::no;
  } else if (equalNoCase(value, "read-only")) {
    target = Access::readOnly;
  } else if (equalNoCase(value, "yes") || equalNoCase(value, "read-write")) {
    target = Access::readWrite;
  } else {
    target = fallback;
    return QX_ERR_INVALID_VALUE;
  }
  return QX_OK;
}

int parseIntOption(int32_t& target, std::string_view name, std::string_view value, int32_t fallback,
                   Limits limits, QXLog& log) {
  const std::string shownName(name);
  const std::string shown(value);
  // Empty text is the only text that yields the fallback. Text without a number, such as "abc",
  // goes on to leadingInt and becomes 0.
  if (value.empty()) {
    debugLog(log, 5,
             "Warning: Option \"%s\" has invalid value \"%s\".  Ignoring new value and leaving at \"%d\".\n",
             shownName.c_str(), shown.c_str(), fallback);
    target = fallback;
    return QX_ERR_INVALID_VALUE;
  }
  target = leadingInt(value);
  // With limits of 10 and 100, "5" and "-3" both become 10 with an error code, while "0" stays 0
  // and returns QX_OK.
  if (target < limits.low && target != 0) {
    debugLog(log, 5,
             "Warning: Option \"%s\" has value \"%s\" which is below valid range.  "
             "Setting new value to lower limit of \"%d\".\n",
             shownName.c_str(), shown.c_str(), limits.low);
    target = limits.low;
    return QX_ERR_INVALID_VALUE;
  }
  if (target > limits.high) {
    debugLog(log, 5,
             "Warning: Option \"%s\" has value \"%s\" which is above valid range.  "
             "Setting new value to upper limit of \"%d\".\n",
             shownName.c_str(), shown.c_str(), limits.high);
    target = limits.high;
    return QX_ERR_INVALID_VALUE;
  }
  return QX_OK;
}

int parseRangeOption(ScoreWindow& window, std::string_view name, std::string_view value, Limits limits,
                     QXLog& log) {
  const std::string shownName(name);
  const auto pieces = splitViews(value, ":");
  if (pieces.size() < 2) {
    debugLog(
        log, 5,
        "Warning: Option \"%s\" has invalid value \"%s\".  Ignoring new value and leaving at \"%d:%d\".\n",
        shownName.c_str(), std::string(value).c_str(), window.low, window.high);
    return QX_OK;
  }
  window = {leadingInt(pieces[0]), leadingInt(pieces[1])};
  // With limits of 1 and 99, "0:150" becomes 1:99, but "120:50" passes unchanged and makes a
  // window that holds no score.
  if (window.low < limits.low) {
    debugLog(log, 5,
             "Warning: Option \"%s\" has lower value \"%d\" which is below valid range.  "
             "Setting new value to lower limit of \"%d\".\n",
             shownName.c_str(), window.low, limits.low);
    window.low = limits.low;
  }
  if (window.high > limits.high) {
    debugLog(log, 5,
             "Warning: Option \"%s\" has upper value \"%d\" which is above valid range.  "
             "Setting new value to upper limit of \"%d\".\n",
             shownName.c_str(), window.high, limits.high);
    window.high = limits.high;
  }
  return QX_OK;
}

}  // namespace Quellex
