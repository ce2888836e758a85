#pragma once

#include <QObject>
#include <QPointer>
#include <functional>
#include <list>
#include <memory>
#include <optional>
#include <stop_token>
#include <thread>
#include <type_traits>

namespace Quellex {

// Does what may take time beside the windows' thread. Each job has a thread of its own, so that a silent
// web host holds up nothing else. Destroying the worker asks all jobs to stop, waits for them and drops
// their results: destroy it before what they use.
class Worker : public QObject {
 public:
  ~Worker() override;

  // Calls `work(std::stop_token)`, which must not throw. Then calls `done` with its result, if it has
  // one, on the windows' thread, unless `receiver` is gone by then.
  template <class Work, class Done>
  void run(Work work, QObject* receiver, Done done) {
    using Result = std::invoke_result_t<Work, std::stop_token>;
    if constexpr (std::is_void_v<Result>) {
      start(std::move(work), receiver, std::move(done));
    } else {
      const auto result = std::make_shared<std::optional<Result>>();
      start([work = std::move(work), result](std::stop_token stop) mutable { result->emplace(work(stop)); },
            receiver, [done = std::move(done), result]() mutable { done(std::move(**result)); });
    }
  }

  // For work whose end nobody waits for.
  void run(std::function<void(std::stop_token)> work) { start(std::move(work), nullptr, {}); }

 private:
  struct Job {
    QPointer<QObject> receiver;
    std::function<void()> done;
    std::jthread thread;
  };

  void start(std::function<void(std::stop_token)> work, QObject* receiver, std::function<void()> done);
  void finish(std::list<Job>::iterator job);

  std::list<Job> jobs_;
};

}  // namespace Quellex
