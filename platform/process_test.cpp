#include "platform/process.h"

#include <errno.h>
#include <signal.h>

#include "platform/file.h"
#include "platform/service.h"
#include "platform/test_support.h"

namespace Quellex::platform {
namespace {

using namespace std::chrono_literals;

class ProcessTest : public UserFolderTest {
 protected:
  std::string contentOf(const std::string& name) {
    std::string content;
    readFile(pathOf(name), content);
    return content;
  }
};

TEST_F(ProcessTest, PassesWordsFolderAndEnvironmentAsTheyAre) {
  auto child =
      ChildProcess::start({.words = {"sh", "-c", "printf '%s|%s|%s' \"$1\" \"$PWD\" \"$COLOUR\" >out; exit 7",
                                     "sh", "$(x) \"; a'b"},
                           .folder = home_,
                           .environment = {"COLOUR=blue"}});
  ASSERT_TRUE(child);
  EXPECT_EQ(child->wait(), 7);
  EXPECT_EQ(child->wait(0ms), 7);
  EXPECT_EQ(contentOf("out"), "$(x) \"; a'b|" + home_ + "|blue");
}

TEST_F(ProcessTest, SaysWhyAProgramCannotBeRun) {
  for (const bool detached : {false, true}) {
    const auto start = [&](const Command& command) {
      return detached ? startDetached(command).has_value() : ChildProcess::start(command).has_value();
    };
    EXPECT_FALSE(start({.words = {pathOf("missing")}}));
    EXPECT_EQ(errno, ENOENT);
    EXPECT_FALSE(start({.words = {"true"}, .folder = pathOf("missing")}));
    EXPECT_EQ(errno, ENOENT);
    EXPECT_FALSE(start({.words = {home_}}));
    EXPECT_EQ(errno, EACCES);
    EXPECT_FALSE(start({}));
  }
}

TEST_F(ProcessTest, WaitsKillsAndFinds) {
  // A name of its own, so that no other program of the machine is found, nor another run's.
  const std::string number = std::to_string(::getpid()), program = pathOf("Qx" + number + "Sleeper");
  ASSERT_TRUE(copyFile("/bin/sleep", program));
  auto child = ChildProcess::start({.words = {program, "60"}});
  ASSERT_TRUE(child);
  EXPECT_EQ(child->wait(1ms), std::nullopt);
  EXPECT_EQ(findPrograms("qx" + number + "sleep"), std::vector<int>{child->id()});
  EXPECT_EQ(findPrograms(program), std::vector<int>{child->id()});
  EXPECT_TRUE(findPrograms("/Qx" + number + "Sleeper").empty());
  child->kill();
  EXPECT_EQ(child->wait(), 128 + SIGKILL);
  EXPECT_EQ(endProgram(child->id(), 0ms), Ending::notFound);

  // It catches the signal: others are ended by it even while they are stopped.
  const auto detached = startDetached(
      {.words = {"sh", "-c", "trap exit TERM; echo >waits; while :; do :; done"}, .folder = home_});
  ASSERT_TRUE(detached);
  ASSERT_TRUE(comesTrue([&] { return contentOf("waits") == "\n"; }));
  EXPECT_FALSE(waitForEnd(*detached, 1ms));
  ::kill(*detached, SIGSTOP);
  EXPECT_EQ(endProgram(*detached, 10s), Ending::byItself);
  EXPECT_TRUE(waitForEnd(*detached));

  auto stubborn = ChildProcess::start(
      {.words = {"sh", "-c", "trap '' TERM; echo >ready; while :; do :; done"}, .folder = home_});
  ASSERT_TRUE(stubborn);
  ASSERT_TRUE(comesTrue([&] { return contentOf("ready") == "\n"; }));
  EXPECT_EQ(endProgram(stubborn->id(), 1ms), Ending::killed);
  stubborn->wait();
}

TEST_F(ProcessTest, KnowsItself) {
  EXPECT_NE(ownProgramPath().find("/qx_platform_test"), std::string::npos);
  EXPECT_EQ(ownProgramFolder().back(), '/');
  EXPECT_EQ(ownThreadId(), static_cast<uint32_t>(::getpid()));
}

// The service that ServiceTest starts: this test program once more, with only this in it.
constexpr const char* kService = "QuellexTest";

TEST(ServiceProgram, DISABLED_Run) {
  if (!ServiceSession::startedAsService(kService)) GTEST_SKIP();
  const auto session = ServiceSession::open(kService);
  ASSERT_TRUE(session);
  session->waitForStop();
  const std::string home = ::getenv("QUELLEX_HOME");
  comesTrue([&] { return fileStatus(home + "/end").has_value(); });
}

class ServiceTest : public ProcessTest {};

TEST_F(ServiceTest, IsInstalledStartedStoppedAndRemoved) {
  EXPECT_EQ(serviceState(kService), ServiceState::notInstalled);
  EXPECT_FALSE(startService(kService));
  EXPECT_FALSE(stopService(kService));
  EXPECT_FALSE(removeService(kService));

  ASSERT_TRUE(installService(
      kService, {ownProgramPath(), "--gtest_filter=ServiceProgram.*", "--gtest_also_run_disabled_tests"}));
  EXPECT_EQ(serviceState(kService), ServiceState::stopped);
  ASSERT_TRUE(startService(kService));
  EXPECT_EQ(serviceState(kService), ServiceState::running);
  EXPECT_FALSE(startService(kService));
  EXPECT_EQ(errno, EALREADY);
  EXPECT_EQ(ServiceSession::open(kService), nullptr);

  ASSERT_TRUE(stopService(kService));
  EXPECT_TRUE(comesTrue([] { return serviceState(kService) == ServiceState::stopping; }));
  ASSERT_TRUE(writeFile(pathOf("end"), ""));
  EXPECT_TRUE(comesTrue([] { return serviceState(kService) == ServiceState::stopped; }));
  EXPECT_TRUE(removeService(kService));
  EXPECT_EQ(serviceState(kService), ServiceState::notInstalled);
}

TEST_F(ServiceTest, ProgramThatEndsBeforeItReportsIsNoService) {
  const std::pair<std::vector<std::string>, std::string> services[] = {
      {{"/bin/true"}, "It ended at once."},
      {{"/bin/sh", "-c", "echo first >&2; echo 'The port is taken.' >&2"}, "first\nThe port is taken."},
  };
  for (const auto& [command, expected] : services) {
    std::string reason;
    ASSERT_TRUE(installService(kService, command));
    EXPECT_FALSE(startService(kService, std::chrono::minutes(1), &reason));
    EXPECT_EQ(errno, ECHILD);
    EXPECT_EQ(reason, expected);
  }
  EXPECT_FALSE(installService(kService, {"two\nlines"}));
}

}  // namespace
}  // namespace Quellex::platform
