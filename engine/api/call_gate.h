#pragma once

#include <chrono>
#include <condition_variable>
#include <mutex>
#include <stop_token>
#include <thread>
#include <unordered_map>

namespace Quellex {

// Counts the calls that are inside an engine, so that it can be replaced when there are none.
class CallGate {
 public:
  // One call. It counts for the thread that made it, and may end on any.
  class Pass {
   public:
    enum When {
      afterAnySwap,
      // For what the engine itself calls: a swap waits for the engine's threads, so they must not
      // wait for the swap.
      nowOrNever,
    };
    explicit Pass(CallGate& gate, When when = afterAnySwap);
    ~Pass();
    Pass(const Pass&) = delete;
    Pass& operator=(const Pass&) = delete;

    explicit operator bool() const { return granted_; }

   private:
    CallGate& gate_;
    const std::thread::id thread_ = std::this_thread::get_id();
    bool granted_;
  };

  // While it exists, and is true, no call is inside and no other closure is.
  //
  // It holds new calls back and waits for the others. When these take longer than the gate's
  // patience, it lets calls pass for as long again, and so on. It is false when it was stopped
  // meanwhile, and on a thread that holds a pass, which would wait for itself.
  class Closure {
   public:
    explicit Closure(CallGate& gate, std::stop_token stop = {}) : gate_(gate), closed_(gate.close(stop)) {}
    ~Closure();
    Closure(const Closure&) = delete;
    Closure& operator=(const Closure&) = delete;

    explicit operator bool() const { return closed_; }

   private:
    CallGate& gate_;
    const bool closed_;
  };

  explicit CallGate(std::chrono::milliseconds patience = std::chrono::seconds(1)) : patience_(patience) {}

 private:
  enum class State { open, draining, lettingPass, closed };

  bool close(std::stop_token stop);
  void become(State state);

  const std::chrono::milliseconds patience_;
  std::mutex mutex_;
  std::condition_variable_any changed_;
  State state_ = State::open;
  std::unordered_map<std::thread::id, int> passes_;  // of the threads that hold any
};

}  // namespace Quellex
