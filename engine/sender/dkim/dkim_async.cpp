/*
 * Hands messages from callers to one worker thread through jobs_, guarded by mutex_. The worker
 * takes a job from queued through preparing to waiting, and to finished once its keys are there or
 * its deadline has passed. It lets go of the lock while it parses, verifies or sleeps, so callers
 * can go on. Callers sleep on changed_, while the worker sleeps on the resolver's nodes, one of
 * which, wakeUp_, is there for callers to signal. Collecting a job removes it and frees its place.
 */
#include "engine/sender/dkim/dkim_async.h"

#include <algorithm>
#include <map>

namespace Quellex {

// Until it is finished, only the worker touches what is private.
class dkim_async::Job {
 public:
  Job(const dkim_lib& lib, std::string message) : lib_(lib), message_(std::move(message)) {}

  // DKIM_OK when its keys are being asked for, DKIM_PENDING when there was no slot, else its result.
  dkim_status dkim_async_prepare(const dkim_resolver& resolver) {
    // A job without a slot comes back here later, so each attempt starts with a fresh verifier and
    // reads the message again.
    verifier_.emplace(lib_);
    dkim_status status = verifier_->feedWhole(message_);
    for (const dkim_sig& signature : verifier_->dkim_get_signatures()) {
      if (status == DKIM_OK && signature.body && !signature.ignored)
        status = resolver.dkim_key_query_start(signature, {}, queries_[&signature]);
    }
    // Queries already started are dropped on failure. Their keys are pointers into this verifier,
    // which the next attempt replaces.
    if (status != DKIM_OK) queries_.clear();
    return status;
  }

  std::vector<orvel_query_node*> unanswered(const dkim_resolver& resolver) const {
    std::vector<orvel_query_node*> nodes;
    for (const auto& [signature, query] : queries_) {
      // The empty deadline makes this a poll. Any result but a time-out counts as answered, errors
      // included, so a job on a closed service goes on to fail instead of waiting.
      if (orvel_wait_node(resolver.service(), query.get(), ORVEL_WAIT_ALL_ZONES, platform::Deadline({})) ==
          ORVEL_TIMED_OUT)
        nodes.push_back(query.get());
    }
    return nodes;
  }

  dkim_status dkim_async_finish(const dkim_resolver& resolver) {
    verifier_->setKeySource([&](const dkim_sig& signature, std::string& record) {
      const auto query = queries_.find(&signature);
      return query == queries_.end() ? DKIM_KEY_FAILED
                                     : resolver.dkim_key_query_answer(query->second, record);
    });
    const dkim_status status = verifier_->dkim_eom();
    // Not before dkim_eom, whose key source reads these queries.
    queries_.clear();
    return status;
  }

  State state = queued;
  // Empty until somebody waits, so a job that nobody collects has no time limit.
  std::optional<platform::Deadline> deadline;  // of the one who waits for it
  // Written without the lock, which works because callers read it only after they have seen
  // `finished` under the lock.
  dkim_status result = DKIM_OK;

 private:
  const dkim_lib& lib_;
  const std::string message_;
  std::optional<dkim_verifier> verifier_;
  std::map<const dkim_sig*, dkim_resolver::Query> queries_;
};

dkim_async::dkim_async(const dkim_lib& lib, const dkim_resolver& resolver, size_t capacity,
                       platform::Timeout timeout)
    : lib_(lib),
      resolver_(resolver),
      capacity_(capacity),
      timeout_(timeout > platform::Timeout() ? timeout : kDkimKeyTimeout) {
  const platform::Deadline soon(std::chrono::milliseconds(500));
  // Without the node no worker starts, and dkim_begin_chunk_verify then returns null for every
  // message.
  if (orvel_subscribe_syncnode(resolver.service(), soon, wakeUp_) == ORVEL_OK)
    worker_ = std::thread([this] { work(); });
}

dkim_async::~dkim_async() {
  if (!worker_.joinable()) return;
  {
    const std::lock_guard lock(mutex_);
    stopped_ = true;
  }
  wake();
  worker_.join();
  // Only after the join, since the worker may still be waiting on this node.
  orvel_unsubscribe_node(resolver_.service(), *wakeUp_);
}

// Both are needed: the worker normally waits on the node, but on changed_ once the service has
// closed.
void dkim_async::wake() {
  orvel_signal_syncnode(resolver_.service(), *wakeUp_);
  changed_.notify_all();
}

// ---- Callers

dkim_async::Job* dkim_async::dkim_begin_chunk_verify(std::string message) {
  const std::lock_guard lock(mutex_);
  // Finished jobs count too until they are collected.
  if (!worker_.joinable() || jobs_.size() >= capacity_) return nullptr;
  Job& job = jobs_.emplace_back(lib_, std::move(message));
  wake();
  return &job;
}

dkim_async::State dkim_async::dkim_async_state(const Job& job) const {
  const std::lock_guard lock(mutex_);
  return job.state;
}

dkim_status dkim_async::dkim_async_wait(Job& job) {
  std::unique_lock lock(mutex_);
  if (job.state < waiting) return DKIM_NOT_READY;
  // The time-out runs from this call, not from the hand-in. The worker must wake to shorten a
  // sleep that began without this deadline.
  job.deadline.emplace(timeout_);
  wake();
  changed_.wait(lock, [&] { return job.state == finished; });
  // Copied first, because the next line destroys the job.
  const dkim_status result = job.result;
  jobs_.remove_if([&](const Job& other) { return &other == &job; });
  return result;
}

// ---- The worker

void dkim_async::work() {
  for (std::unique_lock lock(mutex_); !stopped_;) {
    // Finishing comes first, as it makes room under the limit that nextToPrepare checks.
    finishAnswered(lock);
    if (Job* job = nextToPrepare()) {
      job->state = preparing;
      lock.unlock();
      job->result = job->dkim_async_prepare(resolver_);
      lock.lock();
      job->state = job->result == DKIM_OK ? waiting : job->result == DKIM_PENDING ? queued : finished;
      // After success or failure the next job is tried at once. One that found no slot goes to
      // sleep first, or the loop would spin.
      if (job->state != queued) continue;
    }
    sleep(lock);
  }
}

// A capacity of 8 lets 2 jobs wait for keys; a capacity of 2 would give 0 and is raised to 1. Jobs
// are taken in the order of hand-in.
dkim_async::Job* dkim_async::nextToPrepare() {
  if (static_cast<size_t>(std::ranges::count(jobs_, waiting, &Job::state)) >=
      std::max<size_t>(capacity_ / 3, 1))
    return nullptr;
  const auto next = std::ranges::find(jobs_, queued, &Job::state);
  return next == jobs_.end() ? nullptr : &*next;
}

void dkim_async::finishAnswered(std::unique_lock<std::mutex>& lock) {
  for (Job& job : jobs_) {
    if (job.state != waiting ||
        !((job.deadline && job.deadline->passed()) || job.unanswered(resolver_).empty()))
      continue;
    lock.unlock();  // nobody takes a job out before it is finished
    job.result = job.dkim_async_finish(resolver_);
    lock.lock();
    job.state = finished;
    changed_.notify_all();
  }
}

// Until an answer comes, a caller wants something, or it is time to try again.
void dkim_async::sleep(std::unique_lock<std::mutex>& lock) {
  std::vector<orvel_query_node*> nodes = {wakeUp_};
  platform::Timeout limit = platform::kForever;
  for (const Job& job : jobs_) {
    // No node announces a free slot, so a queued job limits the sleep to timeout_.
    if (job.state == queued) limit = std::min(limit, timeout_);
    if (job.state != waiting) continue;
    const auto open = job.unanswered(resolver_);
    // An answer came after finishAnswered had looked, so the worker goes round again without
    // sleeping.
    if (open.empty()) return;
    nodes.insert(nodes.end(), open.begin(), open.end());
    if (job.deadline) limit = std::min(limit, job.deadline->remaining());
  }
  if (stopped_) return;
  // The nodes stay valid without the lock, since the worker alone clears the queries of waiting
  // jobs.
  lock.unlock();
  orvel_query_node* first = nullptr;
  const int waited = orvel_wait_multiple_nodes(resolver_.service(), nodes, ORVEL_WAIT_ALL_ZONES,
                                               platform::Deadline(limit), &first);
  lock.lock();
  // A service that has closed lets nobody wait, and every job fails at once.
  const auto isOpen = [](const Job& job) { return job.state != finished; };
  if (waited == ORVEL_SERVER_ERROR)
    changed_.wait(lock, [&] { return stopped_ || std::ranges::any_of(jobs_, isOpen); });
}

}  // namespace Quellex
