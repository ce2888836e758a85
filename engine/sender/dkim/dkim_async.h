#pragma once

#include <condition_variable>
#include <list>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <thread>

#include "engine/sender/dkim/dkim_resolv.h"

namespace Quellex {

// Verifies many messages at once: a thread of its own reads them and waits for all their keys together. Any
// thread may hand in and collect.
class dkim_async {
 public:
  enum State { queued, preparing, waiting, finished };
  class Job;

  // At most `capacity` jobs exist until they are collected, and a third of them wait for keys at a time. The
  // library must delay its processing; it and the resolver outlive this object. A time-out of 0 is the usual
  // one.
  dkim_async(const dkim_lib& lib, const dkim_resolver& resolver, size_t capacity, platform::Timeout timeout);
  ~dkim_async();

  // Null when all places are taken.
  Job* dkim_begin_chunk_verify(std::string message);
  State dkim_async_state(const Job& job) const;
  // The job's result, after which it is gone: DKIM_PENDING when its keys don't come within the time-out.
  // DKIM_NOT_READY, and the job stays, while it has not been read.
  dkim_status dkim_async_wait(Job& job);

 private:
  void work();
  Job* nextToPrepare();
  void finishAnswered(std::unique_lock<std::mutex>& lock);
  void sleep(std::unique_lock<std::mutex>& lock);
  void wake();

  const dkim_lib& lib_;
  const dkim_resolver& resolver_;
  const size_t capacity_;
  const platform::Timeout timeout_;
  orvel_query_node* wakeUp_ = nullptr;

  mutable std::mutex mutex_;  // for the list, each job's state and deadline, and stopped_
  std::condition_variable changed_;
  std::list<Job> jobs_;
  bool stopped_ = false;
  std::thread worker_;
};

}  // namespace Quellex
