#pragma once

#include <cstdint>

namespace Quellex {

// What the engine's operations answer. The public header repeats these values
// for callers outside; the two lists must agree.
enum ResultCode : int32_t {
  QX_OK = 0,
  QX_ERR_NULL_HANDLE = 1001,       // null handle, missing argument, or engine not ready
  QX_ERR_BAD_ARGUMENT = 1002,      // unknown or empty name, missing length argument
  QX_ERR_INVALID_VALUE = 1003,     // option value kept or clamped; null buffer with a length
  QX_ERR_BUFFER_TOO_SMALL = 1004,  // the length argument receives the size needed
  QX_ERR_EXCEPTION = 1005,         // no message text or object, training not stored, guarded fault
  QX_ERR_DIRECTORY = 1008,         // configuration or rules folder missing or not usable
  QX_ERR_TOO_SHORT = 1009,         // message body below 4 bytes; not scored
  QX_ERR_NETWORK = 10016,          // a network request gave no answer; a score is valid all the same
  QX_WARN_RULE_FILES = 10017,      // rules reloaded, but a lock or merged file could not be written
  QX_UP_TO_DATE = 10018,           // nothing to do
  QX_NO_UPDATE = 10019,            // the engine-update list offers nothing for this engine
};

}  // namespace Quellex
