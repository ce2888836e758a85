/*
 * Stores numbers under the product's key for other programs: the daemon's port, the netcheck
 * totals and the training counts. Scoring threads add to atomic counters, which are moved to the
 * stored totals about once a second and when the daemon ends.
 */
#include "apps/qxserve/product_values.h"

#include <array>

#include "apps/common/installation.h"
#include "engine/api/qxcore.h"
#include "engine/base/text.h"
#include "platform/clock.h"

namespace Quellex {
namespace {

constexpr std::string_view kNoKey = "Error: Could not open Application Reg Key";

}  // namespace

ProductValues::ProductValues(LogFile& log) : log_(log), key_(kProductKey) {}

void ProductValues::WriteDaemonPort(uint16_t port) {
  // Clients find the daemon by this number alone.
  if (!key_.writeNumber("qxserve_port", port)) log_.write(kNoKey);
}

void ProductValues::UpdateNetcheckTotals() {
  const std::lock_guard lock(totals_);
  bool stored = true;
  const auto move = [&](std::atomic<uint32_t>& counter, const char* name) {
    // Taken and set to 0 in one step, so that no request counted meanwhile is lost. If storing
    // fails, the count is added back: 3 taken and 2 new ones make 5 for the next try.
    const uint32_t count = counter.exchange(0);
    if (key_.addToNumber(name, count)) return;
    counter += count;
    stored = false;
  };
  move(requests_, "netcheck_requests");
  move(failures_, "netcheck_failures");
  move(slow_, "netcheck_slow");
  if (!stored) log_.write(kNoKey);
}

void ProductValues::updateNetcheckTotalsNowAndThen() {
  const int64_t now = platform::monotonicMicroseconds();
  int64_t due = nextUpdate_;
  // When several threads find the update due, the exchange succeeds for one of them and the others
  // return.
  if (now < due || !nextUpdate_.compare_exchange_strong(due, now + 1'000'000)) return;
  UpdateNetcheckTotals();
}

void ProductValues::RefreshTrainingValues(void* engine) {
  if (engine == nullptr) return;
  struct Total {
    const char* option;
    const char* value;
  };
  for (const Total& total :
       {Total{"wordtraining_totalspam", "spam_training"}, Total{"wordtraining_totalham", "ham_training"}}) {
    std::array<char, 128> text{};
    unsigned length = text.size();
    const int result = QX_getOption(engine, total.option, text.data(), &length);
    if (result != QX_OK) {
      log_.write(formatString("RefreshTrainingValues Error %s: rc%d", total.option, result));
    }
    key_.writeNumber(total.value, static_cast<uint32_t>(leadingInt(text.data())));
  }
}

}  // namespace Quellex
