#include "platform/named_signal.h"

#include <errno.h>
#include <fcntl.h>
#include <linux/futex.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <time.h>
#include <unistd.h>

#include <algorithm>
#include <limits>
#include <string>
#include <thread>

#include "platform/user_folder.h"

// The holder has a lock on a file, which the system lets go when the process dies. The file's
// first word says whether the signal was set; all programs map it and sleep on it in the kernel.
namespace Quellex::platform {

namespace {

using State = std::atomic<uint32_t>;
static_assert(sizeof(State) == sizeof(uint32_t) && State::is_always_lock_free);

std::string fileFor(std::string_view name) {
  const std::string folder = runtimeFolder();
  return folder.empty() ? folder : folder + "/" + fileNameFor(name) + ".signal";
}

// Opens the file anew, also for its holder: what a killed program had mapped goes away some time
// after the program itself, and until then its lock would seem held.
State* mapState(const std::string& path) {
  const Descriptor file(::open(path.c_str(), O_RDWR | O_CLOEXEC));
  struct stat status {};
  // A holder that is just starting may not have made room yet.
  if (!file || ::fstat(file.get(), &status) != 0 || status.st_size < off_t{sizeof(State)}) return nullptr;
  void* page = ::mmap(nullptr, sizeof(State), PROT_READ | PROT_WRITE, MAP_SHARED, file.get(), 0);
  return page != MAP_FAILED ? static_cast<State*>(page) : nullptr;
}

// Hands on the state of a signal that another program holds; false when none does.
template <typename Use>
bool withState(std::string_view name, Use use) {
  const std::string path = fileFor(name);
  if (path.empty() || !FileLock::isHeld(path)) return false;
  State* state = mapState(path);
  if (state == nullptr) return false;
  const bool result = use(*state);
  ::munmap(state, sizeof(State));
  return result;
}

}  // namespace

NamedSignal::Creation NamedSignal::create(std::string_view name, std::unique_ptr<NamedSignal>& signal) {
  const std::string path = fileFor(name);
  if (path.empty()) return Creation::failed;
  FileLock lock = FileLock::tryAcquire(path);
  if (!lock) return errno == EAGAIN ? Creation::held : Creation::failed;

  // On a full disk a mapped page without a block behind it would kill whoever touches it.
  errno = ::posix_fallocate(lock.descriptor(), 0, sizeof(State));
  if (errno != 0) return Creation::failed;
  State* state = mapState(path);
  if (state == nullptr) return Creation::failed;
  // What a killed holder left.
  state->store(0);
  signal.reset(new NamedSignal(std::move(lock), state));
  return Creation::created;
}

NamedSignal::~NamedSignal() {
  ::munmap(state_, sizeof(State));
  lock_.removeAndRelease();
}

bool NamedSignal::wait(Timeout timeout) {
  const Deadline deadline(timeout);
  while (state_->load() == 0) {
    const int64_t left = deadline.remaining().count();
    if (left == 0) return false;
    // A day at most, so that "forever" fits; the loop goes on after it.
    const int64_t microseconds = std::min<int64_t>(left, int64_t{86'400} * 1'000'000);
    const timespec limit{.tv_sec = microseconds / 1'000'000, .tv_nsec = microseconds % 1'000'000 * 1000};
    ::syscall(SYS_futex, state_, FUTEX_WAIT, 0, &limit, nullptr, 0);
  }
  return true;
}

bool NamedSignal::exists(std::string_view name) {
  const std::string path = fileFor(name);
  return !path.empty() && FileLock::isHeld(path);
}

bool NamedSignal::raise(State& state) {
  state.store(1);
  ::syscall(SYS_futex, &state, FUTEX_WAKE, std::numeric_limits<int>::max(), nullptr, nullptr, 0);
  return true;
}

bool NamedSignal::set(std::string_view name) {
  return withState(name, [](State& state) { return raise(state); });
}

bool NamedSignal::isSet(std::string_view name) {
  return withState(name, [](State& state) { return state.load() != 0; });
}

bool NamedSignal::waitUntilGone(std::string_view name, Timeout timeout) {
  const Deadline deadline(timeout);
  while (exists(name)) {
    if (deadline.passed()) return false;
    std::this_thread::sleep_for(std::chrono::milliseconds(10));
  }
  return true;
}

}  // namespace Quellex::platform
