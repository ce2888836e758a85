/*
 * Runs six threads over a pool of two scanners; each message holds a different number of hits, so
 * a mix-up between threads would show as a wrong count.
 */
#include <gtest/gtest.h>

#include <thread>

#include "engine/kalto/scanner/kalto.h"

namespace Quellex {
namespace {

TEST(KaltoPool, MoreThreadsThanScannersTakeTurns) {
  const auto context = kalto_init(2);
  // Declared after the context, so the threads are joined before it goes.
  std::vector<std::jthread> threads;
  for (int count = 1; count <= 6; ++count) {
    threads.emplace_back([&context, count] {
      // The first line break counts as a field, the second ends the header.
      std::string message = "\n\n";
      for (int i = 0; i < count; ++i) message += "$888";
      for (int round = 0; round < 300; ++round) {
        kalto_scanner& scanner = *kalto_start_process_message(*context, message);
        kalto_scan_message(scanner);
        EXPECT_EQ(kalto_hits(scanner).at(0)->count, count);
        kalto_end_process_message(scanner);
      }
    });
  }
}

TEST(KaltoPool, WithoutScannersNobodyWaits) {
  EXPECT_EQ(kalto_start_process_message(*kalto_init(0), "text"), nullptr);
}

}  // namespace
}  // namespace Quellex
