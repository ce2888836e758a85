#pragma once

#include <signal.h>
#include <stdlib.h>
#include <sys/wait.h>
#include <unistd.h>

#include <filesystem>
#include <string>

#include "gtest/gtest.h"

namespace Quellex::platform {

// Gives each test a user folder of its own, removed afterwards.
class UserFolderTest : public testing::Test {
 protected:
  void SetUp() override {
    std::string pattern = testing::TempDir() + "quellexXXXXXX";
    ASSERT_NE(::mkdtemp(pattern.data()), nullptr);
    home_ = pattern;
    ::setenv("QUELLEX_HOME", home_.c_str(), 1);
  }
  void TearDown() override {
    ::unsetenv("QUELLEX_HOME");
    std::filesystem::remove_all(home_);
  }

  std::string pathOf(const std::string& name) const { return home_ + "/" + name; }

  std::string home_;
};

// Runs a function in a process of its own. Its result is the exit code.
class OtherProcess {
 public:
  template <typename Body>
  explicit OtherProcess(Body body) : id_(::fork()) {
    if (id_ == 0) ::_exit(body());
  }
  ~OtherProcess() {
    if (id_ > 0) kill();
  }
  int exitCode() {
    int status = 0;
    ::waitpid(std::exchange(id_, 0), &status, 0);
    return WIFEXITED(status) ? WEXITSTATUS(status) : -1;
  }
  void kill() {
    ::kill(id_, SIGKILL);
    exitCode();
  }

 private:
  pid_t id_;
};

// Waits for something that another process brings about, for a minute or more.
template <typename Condition>
bool comesTrue(Condition condition) {
  for (int i = 0; i < 12'000; ++i) {
    if (condition()) return true;
    ::usleep(5000);
  }
  return false;
}

}  // namespace Quellex::platform
