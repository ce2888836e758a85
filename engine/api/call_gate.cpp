/*
 * Keeps count of the calls inside an engine and shuts them out while it is replaced. A Pass enters
 * its thread in passes_ and takes it out at its end; close waits until none is left, and the
 * Closure's end opens the gate again. Everything is decided under mutex_, and changed_ wakes those
 * who wait.
 */
#include "engine/api/call_gate.h"

namespace Quellex {

CallGate::Pass::Pass(CallGate& gate, When when) : gate_(gate) {
  std::unique_lock lock(gate.mutex_);
  // A thread that is inside already is what the closure waits for: holding it back helps nobody.
  auto mayPass = [&] {
    return gate.state_ == State::open || gate.state_ == State::lettingPass || gate.passes_.contains(thread_);
  };
  if (when == afterAnySwap) gate.changed_.wait(lock, mayPass);
  granted_ = gate.state_ != State::closed;
  if (granted_) ++gate.passes_[thread_];
}

CallGate::Pass::~Pass() {
  if (!granted_) return;
  const std::lock_guard lock(gate_.mutex_);
  const auto held = gate_.passes_.find(thread_);
  // Threads without a pass are erased, so an empty map means that nobody is inside.
  if (--held->second == 0) gate_.passes_.erase(held);
  if (gate_.passes_.empty() && gate_.state_ != State::open) gate_.changed_.notify_all();
}

CallGate::Closure::~Closure() {
  const std::lock_guard lock(gate_.mutex_);
  if (closed_) gate_.become(State::open);
}

bool CallGate::close(std::stop_token stop) {
  std::unique_lock lock(mutex_);
  if (passes_.contains(std::this_thread::get_id())) return false;
  if (!changed_.wait(lock, stop, [this] { return state_ == State::open; })) return false;

  become(State::draining);
  // False after a timeout and after a stop alike, hence the question below.
  while (!changed_.wait_for(lock, stop, patience_, [this] { return passes_.empty(); })) {
    if (stop.stop_requested()) {
      become(State::open);
      return false;
    }
    become(state_ == State::draining ? State::lettingPass : State::draining);
  }
  become(State::closed);
  return true;
}

void CallGate::become(State state) {
  state_ = state;
  changed_.notify_all();
}

}  // namespace Quellex
