// What the calls of the engine's kits come to.
#pragma once

namespace Quellex {

enum zendo_result : int {
  ZENDO_OK = 0,
  ZENDO_FAILED = 1,
  ZENDO_NO_MEMORY = 2,
  ZENDO_CANT_OPEN = 3,
  ZENDO_CANT_WRITE = 4,
  ZENDO_TRUNCATED_FILE = 5,
  ZENDO_BAD_FILE_FORMAT = 6,
  ZENDO_BAD_PARAMETER = 7,
  ZENDO_FILE_LOCKED = 8,
  ZENDO_EMPTY_FILE = 9,
  ZENDO_WRONG_SEQUENCE = 10,
  ZENDO_CANT_CLOSE = 11,
  ZENDO_TIMEOUT = 12,
  ZENDO_IO_FAILED = 13,
  ZENDO_NOTHING_TO_DO = 14,
  // Done, but the caller should treat the case differently (skipped, refused, busy).
  ZENDO_ALTERNATIVE = 15,
  ZENDO_NOT_MAIL = 16,
  ZENDO_BREAK = 17,
};

// The text of a result code, null for a number that is none.
const char* zendo_result_text(int code);
}  // namespace Quellex
