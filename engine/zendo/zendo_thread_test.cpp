/*
 * Runs six threads against a context that was set up with two scanners. Each thread repeatedly
 * starts a message, feeds it the same mail and ends it, while two shared atomics track how many
 * messages are being read now and the highest number seen. The token callback counts words into an
 * integer owned by the calling thread, so every message is checked on its own.
 */
#include <gtest/gtest.h>

#include <atomic>
#include <string>
#include <thread>
#include <vector>

#include "engine/zendo/zendo.h"

namespace Quellex {
namespace {

std::atomic<int> reading{0};
std::atomic<int> mostReading{0};

int countWords(scanninfo*, void* user, const zendo_token& token, zendo_action&) {
  if (token.code == ZENDO_LatinBasic || token.code == ZENDO_Latin) ++*static_cast<int*>(user);
  return 0;
}

// More threads than scanners: all messages are read, and never more at once than
// there are scanners.
TEST(ZendoThreads, ShareTheScanners) {
  constexpr int kScanners = 2;
  constexpr int kMessages = 200;
  zendo_context* kit = zendo_init(kScanners);
  zendo_set_default_no_words(kit, false);
  zendo_set_token_callback_ext(kit, countWords);
  ASSERT_EQ(zendo_prepare(kit), ZENDO_OK);
  const std::string mail =
      "Subject: one two\nContent-Type: text/plain; charset=iso-8859-1\n\nthree f\xfcnf six "
      "http://example.com/\n";
  std::vector<std::thread> threads;
  for (int i = 0; i < 6; ++i)
    threads.emplace_back([&] {
      for (int message = 0; message < kMessages; ++message) {
        int words = 0;
        scanninfo* scanner = zendo_start_process_message(kit, &words);
        int now = ++reading;
        // A failed exchange reloads most with the current maximum, so the loop ends once this
        // thread has stored its number or another has stored one at least as high.
        for (int most = mostReading; now > most && !mostReading.compare_exchange_weak(most, now);) {
        }
        zendo_process_chunk(scanner, mail);
        zendo_process_chunk(scanner, {});
        // Counted down while the scanner is still held. After the release another thread could
        // take the scanner and count itself first, which would show three readers for two
        // scanners.
        --reading;
        zendo_end_process_message(scanner, true);
        // The five are one and two from the subject, then three, f\xfcnf and six from the body.
        // Header names and the web address must not add to them.
        ASSERT_EQ(words, 5);
      }
    });
  for (std::thread& thread : threads) thread.join();
  EXPECT_LE(mostReading, kScanners);
  zendo_free(kit);
}

}  // namespace
}  // namespace Quellex
