#include "engine/zendo/scanner_pool.h"

namespace Quellex {

ScannerPool::ScannerPool(zendo_context& context, int count) : context_(context), available_(count, count) {}

scanninfo* ScannerPool::lock() {
  available_.acquire();
  std::lock_guard guard(mutex_);
  if (!free_.empty()) {
    scanninfo* scanner = free_.front();
    free_.pop_front();
    return scanner;
  }
  try {
    return scanners_.emplace_back(std::make_unique<scanninfo>(context_)).get();
  } catch (...) {
    available_.release();
    throw;
  }
}

void ScannerPool::unlock(scanninfo* scanner) {
  {
    std::lock_guard guard(mutex_);
    free_.push_back(scanner);
  }
  available_.release();
}

}  // namespace Quellex
