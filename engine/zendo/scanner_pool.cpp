#include "engine/zendo/scanner_pool.h"

#include <algorithm>

namespace Quellex {
namespace {

void add(zendo_timing& sum, const zendo_timing& timing) {
  sum.messages += timing.messages;
  sum.aborted += timing.aborted;
  sum.parts += timing.parts;
  sum.skipped_parts += timing.skipped_parts;
  sum.microseconds += timing.microseconds;
  if (timing.lowest_rate > 0 && (sum.lowest_rate == 0 || timing.lowest_rate < sum.lowest_rate))
    sum.lowest_rate = timing.lowest_rate;
  sum.highest_rate = std::max(sum.highest_rate, timing.highest_rate);
}

}  // namespace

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
    add(timing_, scanner->takeTiming());
  }
  available_.release();
}

zendo_timing ScannerPool::timing() const {
  std::lock_guard guard(mutex_);
  return timing_;
}

}  // namespace Quellex
