#include "platform/process.h"

#include <errno.h>
#include <fcntl.h>
#include <malloc.h>
#include <signal.h>
#include <stdlib.h>
#include <string.h>
#include <sys/wait.h>
#include <unistd.h>

extern "C" {  // which this header leaves out
#include <sys/pidfd.h>
}

#include <algorithm>
#include <array>
#include <charconv>
#include <memory>

#include "platform/file.h"
#include "platform/socket.h"

namespace Quellex::platform {

namespace {

std::vector<char*> pointersTo(std::vector<std::string>& texts) {
  std::vector<char*> pointers;
  for (std::string& text : texts) pointers.push_back(text.data());
  pointers.push_back(nullptr);
  return pointers;
}

std::vector<std::string> environmentWith(const std::vector<std::string>& additions) {
  std::vector<std::string> result = additions;
  for (char** entry = environ; *entry != nullptr; ++entry) {
    const std::string_view present = *entry;
    const std::string_view name = present.substr(0, present.find('=') + 1);
    const bool replaced =
        std::any_of(additions.begin(), additions.end(),
                    [name](const std::string& addition) { return addition.starts_with(name); });
    if (!replaced) result.emplace_back(present);
  }
  return result;
}

// What the new process does before it becomes the program. Other threads of this one may have held
// any lock when it was copied, so system calls are all that is allowed here.
class Launch {
 public:
  Launch(const Command& command, bool detached)
      : words_(command.words),
        environment_(environmentWith(command.environment)),
        wordPointers_(pointersTo(words_)),
        environmentPointers_(pointersTo(environment_)),
        folder_(command.folder),
        errorOutput_(command.errorOutput),
        detached_(detached) {}

  [[noreturn]] void run(int report) {
    if (detached_) {
      // A child of a child that has ended belongs to the system, which cleans up after it.
      ::setsid();
      const pid_t program = ::fork();
      if (program < 0) {
        tell(report, 0);  // no id
        fail(report);
      }
      if (program > 0) ::_exit(0);
    }
    const int id = ::getpid();
    tell(report, id);

    sigset_t none;
    ::sigemptyset(&none);
    ::sigprocmask(SIG_SETMASK, &none, nullptr);
    ::signal(SIGPIPE, SIG_DFL);
    if (!folder_.empty() && ::chdir(folder_.c_str()) != 0) fail(report);
    if (detached_) {
      const int nothing = ::open("/dev/null", O_RDWR);
      ::dup2(errorOutput_ >= 0 ? errorOutput_ : nothing, STDERR_FILENO);
      for (const int stream : {STDIN_FILENO, STDOUT_FILENO}) ::dup2(nothing, stream);
      if (nothing > 2) ::close(nothing);
    }
    environ = environmentPointers_.data();
    ::execvp(wordPointers_[0], wordPointers_.data());
    fail(report);
  }

 private:
  static void tell(int report, int number) {
    [[maybe_unused]] const ssize_t written = ::write(report, &number, sizeof number);
  }
  [[noreturn]] static void fail(int report) {
    tell(report, errno);
    ::_exit(127);
  }

  std::vector<std::string> words_;
  std::vector<std::string> environment_;
  std::vector<char*> wordPointers_;
  std::vector<char*> environmentPointers_;
  std::string folder_;
  int errorOutput_;
  bool detached_;
};

bool readNumber(int file, int& number) {
  ssize_t count = -1;
  do {
    count = ::read(file, &number, sizeof number);
  } while (count < 0 && errno == EINTR);
  return count == sizeof number;
}

int waitForChild(int id) {
  int status = 0;
  while (::waitpid(id, &status, 0) < 0 && errno == EINTR) {
  }
  return WIFSIGNALED(status) ? 128 + WTERMSIG(status) : WEXITSTATUS(status);
}

std::optional<int> launch(const Command& command, bool detached) {
  int ends[2];
  if (command.words.empty() || ::pipe2(ends, O_CLOEXEC) != 0) {
    if (command.words.empty()) errno = EINVAL;
    return std::nullopt;
  }
  const Descriptor reading(ends[0]);
  Descriptor report(ends[1]);

  Launch program(command, detached);
  const pid_t child = ::fork();
  if (child == 0) program.run(report.get());
  if (child < 0) return std::nullopt;

  // First comes the program's id; then the pipe closes when the program has begun, or brings the
  // reason why it has not.
  report.reset();
  int id = 0;
  int reason = 0;
  const bool begun = readNumber(reading.get(), id) && !readNumber(reading.get(), reason);
  if (detached || !begun) waitForChild(child);
  if (begun) return id;
  errno = reason != 0 ? reason : EAGAIN;
  return std::nullopt;
}

// A process descriptor becomes readable when the process ends.
bool hasEnded(const Descriptor& process, Timeout timeout) {
  std::array watched{Watched{.descriptor = process.get()}};
  return waitForAny(watched, timeout) > 0;
}

std::string lowerCase(std::string_view text) {
  std::string lower(text);
  for (char& letter : lower) {
    if (letter >= 'A' && letter <= 'Z') letter = static_cast<char>(letter - 'A' + 'a');
  }
  return lower;
}

// The system names a running program by the file itself, whatever link it was started through.
std::string withoutLinks(const std::string& path) {
  const std::unique_ptr<char, void (*)(void*)> resolved(::realpath(path.c_str(), nullptr), ::free);
  return resolved ? resolved.get() : path;
}

// Empty for what runs inside the system itself and for programs of others that may not be looked at.
std::string linkOf(const std::string& process, const char* name) {
  std::array<char, 4096> path;
  const ssize_t size = ::readlink(("/proc/" + process + "/" + name).c_str(), path.data(), path.size());
  std::string_view found(path.data(), size > 0 ? static_cast<size_t>(size) : 0);
  // The system says so when the file was replaced by a newer one since.
  constexpr std::string_view kDeleted = " (deleted)";
  if (found.ends_with(kDeleted)) found.remove_suffix(kDeleted.size());
  return std::string(found);
}

}  // namespace

std::optional<ChildProcess> ChildProcess::start(const Command& command) {
  const auto id = launch(command, false);
  return id ? std::optional(ChildProcess(*id)) : std::nullopt;
}

std::optional<int> ChildProcess::wait(Timeout timeout) {
  if (exitCode_) return exitCode_;
  if (!waitForEnd(id_, timeout)) return std::nullopt;
  exitCode_ = waitForChild(id_);
  return exitCode_;
}

void ChildProcess::kill() {
  // After the end the number may belong to another program.
  if (!exitCode_) ::kill(id_, SIGKILL);
}

std::optional<int> startDetached(const Command& command) { return launch(command, true); }

std::vector<int> findPrograms(std::string_view text) {
  const bool wholePath = text.find('/') != std::string_view::npos;
  const std::string wanted = wholePath ? withoutLinks(std::string(text)) : lowerCase(text);
  std::vector<int> found;
  for (const std::string& entry : listFolder("/proc").value_or(std::vector<std::string>())) {
    int id = 0;
    if (std::from_chars(entry.data(), entry.data() + entry.size(), id).ptr != entry.data() + entry.size()) {
      continue;
    }
    const std::string path = linkOf(entry, "exe");
    if (path.empty()) continue;
    const bool matches = wholePath
                             ? path == wanted
                             : lowerCase(path.substr(path.rfind('/') + 1)).find(wanted) != std::string::npos;
    if (matches) found.push_back(id);
  }
  std::sort(found.begin(), found.end());
  return found;
}

std::string programOf(int processId) { return linkOf(std::to_string(processId), "exe"); }

Command commandOf(int processId) {
  const std::string process = std::to_string(processId);
  Command command{.words = {}, .folder = linkOf(process, "cwd")};
  std::string line;
  readFile("/proc/" + process + "/cmdline", line);
  for (size_t at = 0; at < line.size(); at += command.words.back().size() + 1) {
    command.words.emplace_back(line.c_str() + at);
  }
  return command;
}

bool waitForEnd(int processId, Timeout timeout) {
  const Descriptor process(::pidfd_open(processId, 0));
  return !process || hasEnded(process, timeout);
}

void resumeProgram(int processId) { ::kill(processId, SIGCONT); }

Ending endProgram(int processId, Timeout patience) {
  // Unlike the number, the descriptor never comes to mean another program.
  const Descriptor process(::pidfd_open(processId, 0));
  if (!process) return Ending::notFound;
  if (::pidfd_send_signal(process.get(), SIGTERM, nullptr, 0) != 0) {
    return errno == ESRCH ? Ending::notFound : Ending::refused;
  }
  ::pidfd_send_signal(process.get(), SIGCONT, nullptr, 0);  // or a stopped one would not hear it
  if (hasEnded(process, patience)) return Ending::byItself;
  ::pidfd_send_signal(process.get(), SIGKILL, nullptr, 0);
  hasEnded(process, kForever);
  return Ending::killed;
}

void returnFreedMemory() {
  // A fixed limit; the C library would raise its own with every block that is freed.
  constexpr int kLargeBlock = 256 << 10;
  mallopt(M_MMAP_THRESHOLD, kLargeBlock);
  // That fixes this limit too, and so low that what each message needs would be given back and fetched again.
  constexpr int kKeptFree = 384 << 10;
  mallopt(M_TRIM_THRESHOLD, kKeptFree);
}

void releaseFreeMemory() { malloc_trim(0); }

std::string ownProgramPath() { return linkOf("self", "exe"); }

std::string ownProgramFolder() {
  const std::string path = ownProgramPath();
  return path.substr(0, path.rfind('/') + 1);
}

uint32_t ownThreadId() { return static_cast<uint32_t>(::gettid()); }

}  // namespace Quellex::platform
