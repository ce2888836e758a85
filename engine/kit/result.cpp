/*
 * Turns the kits' result codes into fixed English texts by using the code as an index.
 */
#include "engine/kit/result.h"

#include <iterator>

namespace Quellex {
namespace {

// The order must follow the values of zendo_result, from 0 to 17: a new code needs its text at the
// same place, or all later codes get the wrong one.
constexpr const char* kResultTexts[] = {
    "ZENDO call is finished with success",
    "ZENDO call is failed with unspecified reason",
    "ZENDO failed because can't allocate enough memory",
    "ZENDO failed because can't open file",
    "ZENDO failed because can't write to file",
    "ZENDO failed because can't read file data. File is incomplete or truncated",
    "ZENDO failed because specified stat file isn't in ZENDO format",
    "ZENDO failed because one of parameters has not valid format",
    "ZENDO failed because one of the stat files is locked",
    "ZENDO failed because one of files has zero length",
    "ZENDO failed because one of sequence of calls is wrong",
    "ZENDO failed because can't close file for some reason",
    "ZENDO failed because timeout is exhausted",
    "ZENDO failed on waiting IO completion",
    "ZENDO stat file or table are empty",
    "ZENDO call is finished with success, but code is alternative for further treatment",
    "ZENDO failed because input data doesn't follow email format",
    "ZENDO failed and need to break current operation",
};

}  // namespace

const char* zendo_result_text(int code) {
  // Code 12 gives the timeout text; -1 and 18 give null, so callers must check before printing.
  // The text is constant and must not be freed.
  return code >= 0 && code < std::ssize(kResultTexts) ? kResultTexts[code] : nullptr;
}

}  // namespace Quellex
