#pragma once

#include <atomic>
#include <cstdint>
#include <span>

#include "platform/clock.h"
#include "platform/descriptor.h"

namespace Quellex::platform {

// Waits for any number of descriptors at a cost that does not grow with them. One thread waits;
// any thread may watch, and what it did before is seen by the one that gets the report. Closing a
// descriptor ends its watching.
class Poller {
 public:
  enum class For { reading, writing };

  Poller();

  // Reports the owner each time wait() finds the descriptor ready.
  bool watch(int descriptor, void* owner);
  // Reports the owner once, then not again before the next call: whoever gets the report has the
  // owner for itself. `again` says that the descriptor was watched before.
  bool watchOnce(int descriptor, For what, void* owner, bool again);
  void forget(int descriptor);

  // Fills in the owners that are ready, errors and hang-ups included, and gives their number.
  size_t wait(std::span<void*> owners, Timeout timeout = kForever);

 private:
  Descriptor poll_;
  std::atomic<uint32_t> handedOver_ = 0;  // orders the memory of the two threads, as the kernel does unseen
};

}  // namespace Quellex::platform
