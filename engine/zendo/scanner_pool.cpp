#include "engine/zendo/scanner_pool.h"

namespace Quellex {

ScannerPool::ScannerPool(zendo_context& context, int count) : available_(count, count) {
  for (int i = 0; i < count; ++i) {
    scanners_.push_back(std::make_unique<scanninfo>(context));
    free_.push_back(scanners_.back().get());
  }
}

scanninfo* ScannerPool::lock() {
  available_.acquire();
  std::lock_guard guard(mutex_);
  scanninfo* scanner = free_.front();
  free_.pop_front();
  return scanner;
}

void ScannerPool::unlock(scanninfo* scanner) {
  {
    std::lock_guard guard(mutex_);
    free_.push_back(scanner);
  }
  available_.release();
}

}  // namespace Quellex
