#pragma once

#include <atomic>
#include <cstdint>
#include <mutex>

#include "apps/common/log_file.h"
#include "platform/settings_store.h"

namespace Quellex {

// What the daemon tells other programs through the settings store: its port, the totals of its
// network checks and how far the engine is trained. Any thread may use it.
class ProductValues {
 public:
  explicit ProductValues(LogFile& log);

  // 0 while the daemon takes no requests.
  void WriteDaemonPort(uint16_t port);

  // Counters of the network checks. They stay in memory until they are added to the totals.
  void countRequest() { ++requests_; }
  void countFailure() { ++failures_; }
  void countSlow() { ++slow_; }

  // Adds the counters to the totals in the store. Those that can't be stored are kept.
  void UpdateNetcheckTotals();
  // The same, but at most once a second, since the store is much slower than a scoring.
  void updateNetcheckTotalsNowAndThen();

  // Copies the numbers of messages that the engine has learned, spam and wanted mail.
  void RefreshTrainingValues(void* engine);

 private:
  LogFile& log_;
  platform::SettingsKey key_;
  std::mutex totals_;
  std::atomic<uint32_t> requests_ = 0;
  std::atomic<uint32_t> failures_ = 0;
  std::atomic<uint32_t> slow_ = 0;
  std::atomic<int64_t> nextUpdate_ = 0;  // monotonic microseconds
};

}  // namespace Quellex
