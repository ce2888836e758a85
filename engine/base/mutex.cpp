#include "engine/base/mutex.h"

namespace Quellex {

// A reader only waits for a writer to leave. A writer waits for the lock to be
// free, which every last one out announces; readers that come and go in between
// change the number without a wake-up, and need none.
void QXMutex::wait(Access access) {
  do {
    const int32_t holders = holders_.load();
    if (holders == kWriter || (access == Exclusive && holders != 0)) holders_.wait(holders);
  } while (!enter(access));
}

}  // namespace Quellex
