#include "platform/program_messages.h"

#include <errno.h>

#include <thread>

#include "platform/test_support.h"

namespace Quellex::platform {
namespace {

using namespace std::chrono_literals;

constexpr const char* kClass = "QXSERVE";

// Answers "add" with the sum of all numbers so far, ends at "close".
int receiveMessages() {
  const auto box = MessageBox::open(kClass);
  if (!box) return 100;
  int sum = 0;
  box->run([&](const ProgramMessage& message) {
    if (message.name == "close") box->quit();
    return sum += message.number;
  });
  return sum;
}

class ProgramMessagesTest : public UserFolderTest {};

TEST_F(ProgramMessagesTest, SendGivesTheAnswerAndPostKeepsTheOrder) {
  EXPECT_FALSE(sendMessage(kClass, {.name = "add"}));
  EXPECT_FALSE(postMessage(kClass, {.name = "add"}));

  OtherProcess receiver(receiveMessages);
  ASSERT_TRUE(comesTrue([] { return sendMessage(kClass, {.name = "add"}).has_value(); }));
  EXPECT_TRUE(hasReceiver(kClass));
  EXPECT_EQ(sendMessage(kClass, {.name = "add", .number = -70000}), -70000);
  EXPECT_TRUE(postMessage(kClass, {.name = "add", .number = 70003}));
  EXPECT_EQ(sendMessage(kClass, {.name = std::string(1000, 'x'), .number = 4}), 7);
  EXPECT_FALSE(sendMessage(kClass, {.name = std::string(1001, 'x')}));
  EXPECT_EQ(MessageBox::open(kClass), nullptr);
  EXPECT_EQ(errno, EADDRINUSE);
  EXPECT_EQ(sendMessage(kClass, {.name = "close", .number = 1}), 8) << "answered although it ends";
  EXPECT_EQ(receiver.exitCode(), 8);
  EXPECT_FALSE(hasReceiver(kClass));
}

TEST_F(ProgramMessagesTest, KilledReceiverIsReplacedAtOnce) {
  {
    OtherProcess receiver(receiveMessages);
    ASSERT_TRUE(comesTrue([] { return sendMessage(kClass, {.name = "add"}).has_value(); }));
  }
  EXPECT_FALSE(sendMessage(kClass, {.name = "add"}));
  EXPECT_NE(MessageBox::open(kClass), nullptr);
}

TEST_F(ProgramMessagesTest, SenderGivesUpOnSilentReceivers) {
  auto box = MessageBox::open(kClass);  // nobody runs it
  ASSERT_TRUE(box);
  EXPECT_FALSE(sendMessage(kClass, {.name = "add"}, 20ms));
  while (postMessage(kClass, {.name = "add"})) {
  }
  EXPECT_FALSE(sendMessage(kClass, {.name = "add"}, 20ms)) << "also when the queue is full";
  std::jthread sender([] { EXPECT_FALSE(sendMessage(kClass, {.name = "add"})); });
  std::this_thread::sleep_for(10ms);
  box.reset();
}

TEST_F(ProgramMessagesTest, WorksBelowLongPaths) {
  ::setenv("QUELLEX_HOME", (home_ + "/" + std::string(150, 'x')).c_str(), 1);
  OtherProcess receiver(receiveMessages);
  ASSERT_TRUE(comesTrue([] { return sendMessage(kClass, {.name = "close", .number = 5}) == 5; }));
  EXPECT_EQ(receiver.exitCode(), 5);
}

TEST_F(ProgramMessagesTest, QuitBeforeRunEndsIt) {
  const auto box = MessageBox::open(kClass);
  ASSERT_TRUE(box);
  box->quit();
  box->run([](const ProgramMessage&) { return 0; });
}

}  // namespace
}  // namespace Quellex::platform
