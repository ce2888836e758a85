#pragma once

#include <deque>
#include <memory>
#include <mutex>
#include <vector>

#include "engine/zendo/message_scanner.h"
#include "platform/sync.h"

namespace Quellex {

// The scanners of a context, lent for one message at a time. Those that have
// rested longest go first.
class ScannerPool {
 public:
  ScannerPool(zendo_context& context, int count);

  // Waits while all are lent.
  scanninfo* lock();
  void unlock(scanninfo* scanner);

 private:
  std::vector<std::unique_ptr<scanninfo>> scanners_;
  platform::Semaphore available_;
  std::mutex mutex_;
  std::deque<scanninfo*> free_;
};

}  // namespace Quellex
