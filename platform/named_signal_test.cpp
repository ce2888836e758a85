/*
 * Checks NamedSignal between real processes. The test holds the signal in signal_ while an
 * OtherProcess plays the second start, the setter or a holder that gets killed, and hands back its
 * findings as an exit code.
 */
#include "platform/named_signal.h"

#include <thread>

#include "platform/test_support.h"

namespace Quellex::platform {
namespace {

using namespace std::chrono_literals;
using Creation = NamedSignal::Creation;

// Has characters that are awkward in a file name; fileNameFor() has to cope with them.
constexpr const char* kName = "Global\\{5BC2FCE5}";

class NamedSignalTest : public UserFolderTest {
 protected:
  std::unique_ptr<NamedSignal> signal_;
};

TEST_F(NamedSignalTest, IsThereAsLongAsItsHolder) {
  EXPECT_FALSE(NamedSignal::exists(kName));
  EXPECT_FALSE(NamedSignal::set(kName));
  ASSERT_EQ(NamedSignal::create(kName, signal_), Creation::created);
  EXPECT_TRUE(NamedSignal::exists(kName));
  OtherProcess secondStart([] {
    std::unique_ptr<NamedSignal> second;
    return NamedSignal::create(kName, second) == Creation::held && !second ? 0 : 1;
  });
  EXPECT_EQ(secondStart.exitCode(), 0);
  EXPECT_FALSE(NamedSignal::waitUntilGone(kName, 1ms));
  signal_.reset();
  // No time is needed: the name is free once the holder is destroyed, and waitUntilGone() looks
  // before it checks the deadline.
  EXPECT_TRUE(NamedSignal::waitUntilGone(kName, 0ms));
}

TEST_F(NamedSignalTest, OtherProcessSetsItForAllWhoWait) {
  ASSERT_EQ(NamedSignal::create(kName, signal_), Creation::created);
  EXPECT_FALSE(signal_->wait(1ms));
  EXPECT_FALSE(NamedSignal::isSet(kName));
  OtherProcess setter([] { return NamedSignal::set(kName) ? 0 : 1; });
  EXPECT_TRUE(signal_->wait(10s));
  // wait() looks at the state before the time, so 0 ms is enough for a signal that is set.
  EXPECT_TRUE(signal_->wait(0ms)) << "it stays set";
  EXPECT_TRUE(NamedSignal::isSet(kName));
  EXPECT_EQ(setter.exitCode(), 0);
}

TEST_F(NamedSignalTest, KilledHolderLeavesTheNameFreeAndNotSet) {
  OtherProcess holder([] {
    std::unique_ptr<NamedSignal> held;
    NamedSignal::create(kName, held);
    // The memory of a program with several threads goes away later than the program.
    for (int i = 0; i < 8; ++i) std::thread(::pause).detach();
    ::pause();
    return 0;
  });
  // set() fails until the child has the lock and its file has room for the state, so it is tried
  // again and again.
  ASSERT_TRUE(comesTrue([] { return NamedSignal::set(kName); }));
  EXPECT_EQ(NamedSignal::create(kName, signal_), Creation::held);
  holder.kill();
  EXPECT_FALSE(NamedSignal::exists(kName));
  ASSERT_EQ(NamedSignal::create(kName, signal_), Creation::created);
  // create() has to clear the state, or the signal set for the dead holder would count for the new
  // one.
  EXPECT_FALSE(signal_->wait(0ms));
}

TEST_F(NamedSignalTest, FolderOfAnotherUserIsRefused) {
  if (::geteuid() != 0) GTEST_SKIP() << "only root can give a folder away";
  std::filesystem::create_directory(pathOf("run"));
  // Any user but root, who runs the test, will do.
  ASSERT_EQ(::chown(pathOf("run").c_str(), 12345, 12345), 0);
  EXPECT_EQ(NamedSignal::create(kName, signal_), Creation::failed);
}

}  // namespace
}  // namespace Quellex::platform
