#pragma once

#include <deque>
#include <memory>
#include <mutex>
#include <vector>

#include "engine/zendo/message_scanner.h"
#include "platform/sync.h"

namespace Quellex {

// The scanners of a context, lent for one message at a time. One is made when all
// others are lent, so that a high count costs nothing by itself.
class ScannerPool {
 public:
  ScannerPool(zendo_context& context, int count);

  // Waits while `count` of them are lent.
  scanninfo* lock();
  void unlock(scanninfo* scanner);
  // Of all messages whose scanners came back.
  zendo_timing timing() const;

 private:
  zendo_context& context_;
  platform::Semaphore available_;
  mutable std::mutex mutex_;
  zendo_timing timing_;
  std::vector<std::unique_ptr<scanninfo>> scanners_;
  std::deque<scanninfo*> free_;
};

}  // namespace Quellex
