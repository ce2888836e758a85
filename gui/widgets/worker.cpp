/*
 * Runs each job on its own thread and reports its end through a queued call to the worker's
 * thread, where the job is taken off the list before its result is delivered.
 */
#include "gui/widgets/worker.h"

namespace Quellex {

Worker::~Worker() {
  // All are asked before the first is waited for.
  for (Job& job : jobs_) job.thread.request_stop();
  jobs_.clear();
}

void Worker::start(std::function<void(std::stop_token)> work, QObject* receiver, std::function<void()> done) {
  const auto job = jobs_.insert(jobs_.end(), Job{receiver, std::move(done), {}});
  job->thread = std::jthread([this, job, work = std::move(work)](std::stop_token stop) {
    work(stop);
    QMetaObject::invokeMethod(
        this, [this, job] { finish(job); }, Qt::QueuedConnection);
  });
}

void Worker::finish(std::list<Job>::iterator job) {
  Job finished = std::move(*job);
  jobs_.erase(job);
  // The job queued this call as its last act, so the join hardly waits.
  finished.thread.join();
  if (finished.receiver) finished.done();
}

}  // namespace Quellex
