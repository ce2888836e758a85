#include "platform/service.h"

#include <errno.h>
#include <fcntl.h>
#include <stdlib.h>
#include <string.h>
#include <unistd.h>

#include <algorithm>

#include "platform/settings_store.h"
#include "platform/user_folder.h"

// The command line is a setting, its words one a line. A service holds two claims: its message box
// from its start to its end, and a lock for as long as it takes orders.
namespace Quellex::platform {

namespace {

constexpr const char* kStartedAs = "QUELLEX_SERVICE";

SettingsKey records() { return SettingsKey("HKLM\\Services"); }

std::string boxOf(std::string_view name) { return "service " + std::string(name); }

std::string runningLockOf(std::string_view name) {
  const std::string folder = runtimeFolder();
  return folder.empty() ? folder : folder + "/" + fileNameFor(name) + ".running";
}

std::vector<std::string> splitLines(std::string_view text) {
  std::vector<std::string> lines;
  for (size_t start = 0; start < text.size();) {
    const size_t end = text.find('\n', start);
    lines.emplace_back(text.substr(start, end - start));
    start = end + 1;
  }
  return lines;
}

// What lies in a pipe, without a line end behind it.
std::string readWaiting(int pipe) {
  std::string text(65536, '\0');
  text.resize(static_cast<size_t>(std::max<ssize_t>(::read(pipe, text.data(), text.size()), 0)));
  while (text.ends_with('\n')) text.pop_back();
  return text;
}

}  // namespace

bool installService(std::string_view name, const std::vector<std::string>& commandLine) {
  std::string record;
  for (const std::string& word : commandLine) {
    if (word.find('\n') != std::string::npos) {
      errno = EINVAL;
      return false;
    }
    record += word + "\n";
  }
  return records().writeText(name, record);
}

bool removeService(std::string_view name) { return records().remove(name); }

ServiceState serviceState(std::string_view name) {
  if (FileLock::isHeld(runningLockOf(name))) return ServiceState::running;
  if (hasReceiver(boxOf(name))) return ServiceState::stopping;
  return records().readText(name) ? ServiceState::stopped : ServiceState::notInstalled;
}

bool startService(std::string_view name, Timeout patience, std::string* reason) {
  const auto fail = [reason](int error, const std::string& text) {
    if (reason != nullptr) *reason = text;
    errno = error;
    return false;
  };
  const auto record = records().readText(name);
  if (!record) return fail(ENOENT, "It is not installed.");
  if (serviceState(name) != ServiceState::stopped) return fail(EALREADY, "It runs already.");

  int ends[2];
  if (::pipe2(ends, O_CLOEXEC | O_NONBLOCK) != 0) return fail(errno, ::strerror(errno));
  const Descriptor words(ends[0]);
  Descriptor errorOutput(ends[1]);
  const std::vector<std::string> command = splitLines(*record);
  const auto process = startDetached({.words = command,
                                      .folder = "/",
                                      .environment = {std::string(kStartedAs) + "=" + std::string(name)},
                                      .errorOutput = errorOutput.get()});
  if (!process) return fail(errno, (command.empty() ? "" : command[0] + ": ") + ::strerror(errno));
  errorOutput.reset();

  const Deadline deadline(patience);
  while (serviceState(name) != ServiceState::running) {
    const bool ended = waitForEnd(*process, std::chrono::milliseconds(10));
    if (!ended && !deadline.passed()) continue;
    const std::string said = readWaiting(words.get());
    if (!ended) return fail(ETIMEDOUT, "It takes very long. " + said);
    return fail(ECHILD, said.empty() ? "It ended at once." : said);
  }
  return true;
}

bool stopService(std::string_view name) {
  if (serviceState(name) != ServiceState::running) {
    errno = ESRCH;
    return false;
  }
  return postMessage(boxOf(name), {.name = "stop"});
}

bool ServiceSession::startedAsService(std::string_view name) {
  const char* startedAs = ::getenv(kStartedAs);
  return startedAs != nullptr && name == startedAs;
}

std::unique_ptr<ServiceSession> ServiceSession::open(std::string_view name) {
  auto requests = MessageBox::open(boxOf(name));
  if (!requests) return nullptr;
  FileLock running = FileLock::tryAcquire(runningLockOf(name));
  if (!running) return nullptr;
  if (startedAsService(name)) {
    const Descriptor nothing(::open("/dev/null", O_WRONLY | O_CLOEXEC));
    ::dup2(nothing.get(), STDERR_FILENO);
  }
  return std::unique_ptr<ServiceSession>(new ServiceSession(std::move(requests), std::move(running)));
}

void ServiceSession::waitForStop() {
  requests_->run([this](const ProgramMessage& message) {
    if (message.name == "stop") requests_->quit();
    return 0;
  });
  running_.removeAndRelease();
}

}  // namespace Quellex::platform
