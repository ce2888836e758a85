/*
 * Lends scorings a shared pointer to a constant rule copy and swaps that pointer under a mutex.
 * Whoever swaps a copy out waits for its use count to fall back to one, the waiter's own. A null
 * pointer means vacated and makes get() block until publish() wakes it.
 */
#include "engine/core/active_rules.h"

#include <thread>
#include <utility>

namespace Quellex {
namespace {

using namespace std::chrono_literals;

// Nobody can take the copy any more; true once nobody else holds it either.
bool waitForReaders(const RuleSnapshot& copy, std::chrono::milliseconds timeout) {
  const auto end = std::chrono::steady_clock::now() + timeout;
  while (copy.use_count() > 1) {
    if (std::chrono::steady_clock::now() >= end) return false;
    std::this_thread::sleep_for(1ms);
  }
  return true;
}

}  // namespace

ActiveRules::ActiveRules() : active_(std::make_shared<const RuleCopy>()) {}

RuleSnapshot ActiveRules::get() const {
  std::unique_lock lock(mutex_);
  published_.wait(lock, [this] { return active_ != nullptr; });
  return active_;
}

void ActiveRules::publish(RuleSnapshot next, std::chrono::milliseconds timeout) {
  {
    const std::lock_guard lock(mutex_);
    active_.swap(next);
  }
  published_.notify_all();
  if (next) waitForReaders(next, timeout);
}

bool ActiveRules::vacate(std::chrono::milliseconds timeout) {
  RuleSnapshot old;
  {
    const std::lock_guard lock(mutex_);
    old.swap(active_);
  }
  if (!old || waitForReaders(old, timeout)) return true;
  // The slot is null here, so the swap hands back null and there is no second wait.
  publish(std::move(old), 0ms);
  return false;
}

}  // namespace Quellex
