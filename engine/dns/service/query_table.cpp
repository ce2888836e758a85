/*
 * Keeps the nodes that asking threads and the server thread share, all under one mutex. A
 * subscription joins a node with the same identity or makes a new one, which is queued and
 * announced by the bell; the server takes the queue and reports progress and answers. Each step of
 * progress goes through changeState, which wakes just those waits that it completes. A node lives
 * by its count of subscriptions, and its slot is free again when the last is released. Functions
 * that take the mutex must not call each other, since it isn't recursive; the private ones expect
 * it to be held.
 */
#include "engine/dns/service/query_table.h"

#include <algorithm>
#include <cinttypes>
#include <utility>

#include "engine/kit/kit_log.h"

namespace Quellex {

// Lives on the stack of one wait() call and is listed in each node that the call waits for. It
// must be taken off all of them before wait() returns.
struct orvel_query_node::Waiter {
  int state;
  ptrdiff_t missing = 0;  // nodes that must get there before it is worth waking
  std::condition_variable woken = {};
};

namespace {

// Two keys share a node when these bytes match: the name in lower case, type, flags and servers.
// The order of the servers counts, so the same two the other way round make another node.
std::string identityOf(const orvel_key& key) {
  std::string identity;
  identity.reserve(key.name.size() + 8);
  toLower(identity = key.name);
  dns_write_u32(identity, key.type);
  dns_write_u32(identity, key.flags);
  for (const platform::Endpoint server : key.servers) {
    dns_write_u32(identity, server.address);
    dns_write_u16(identity, server.port);
  }
  return identity;
}

// False when the deadline has passed.
bool waitOnce(std::condition_variable& condition, std::unique_lock<std::mutex>& lock,
              const platform::Deadline& deadline) {
  if (deadline.passed()) return false;
  // Long waits are cut into hours, as a huge duration could overflow when it is added to the
  // clock. True may thus mean that nothing has happened, and callers must test their condition
  // again.
  condition.wait_for(lock, std::min<platform::Timeout>(deadline.remaining(), std::chrono::hours(1)));
  return true;
}

}  // namespace

void orvel_query_table::open() {
  const std::lock_guard lock(mutex_);
  open_ = true;
}

void orvel_query_table::turn_away() {
  const std::lock_guard lock(mutex_);
  turnAwayLocked();
}

// Those woken look at open_ themselves, so it does no harm to wake a waiter once for each of its
// nodes.
void orvel_query_table::turnAwayLocked() {
  open_ = false;
  slotFreed_.notify_all();
  for (const orvel_query_node& node : nodes_) {
    for (orvel_query_node::Waiter* waiter : node.waiters_) waiter->woken.notify_one();
  }
}

void orvel_query_table::close() {
  const std::lock_guard lock(mutex_);
  turnAwayLocked();
  // Goes before the failing, which may destroy nodes that are still queued here.
  new_.clear();
  for (auto next = nodes_.begin(); next != nodes_.end();) {
    // Steps on first, since failing may erase this node from the list.
    orvel_query_node& node = *next++;
    // From 3 to 7 the server still holds its subscription. Answered and failed nodes have lost it
    // already, and sync nodes, at 2 or 9, never had one; releasing it there would take away a
    // caller's.
    if (node.state_ >= ORVEL_NODE_NEW && node.state_ < ORVEL_NODE_ANSWERED) failLocked(node);
  }
}

bool orvel_query_table::is_open() const {
  const std::lock_guard lock(mutex_);
  return open_;
}

size_t orvel_query_table::active() const {
  const std::lock_guard lock(mutex_);
  return nodes_.size();
}

void orvel_query_table::subscribe(std::span<orvel_subscription> batch, const platform::Deadline& deadline) {
  std::unique_lock lock(mutex_);
  for (orvel_subscription& one : batch) {
    if (one.result == ORVEL_OK) one.result = subscribe(one, lock, deadline);
  }
  const bool hasNews = !new_.empty();
  lock.unlock();
  // Rung without the lock, so that the server doesn't wake only to wait for the mutex.
  if (hasNews) bell_.wake();
}

int orvel_query_table::subscribe(orvel_subscription& one, std::unique_lock<std::mutex>& lock,
                                 const platform::Deadline& deadline) {
  std::string identity = identityOf(one.key);
  countMotion();
  // Each turn starts afresh, because while this thread slept another may have made the same node
  // or taken the slot. The deadline comes last: even when it has passed, a known node or a free
  // slot is still given.
  for (bool waited = false; open_; waited = true) {
    if (const auto known = byIdentity_.find(identity); known != byIdentity_.end()) {
      ++reused_;
      ++(one.node = known->second)->subscriptions_;
      return ORVEL_OK;
    }
    if (nodes_.size() < slots_) {
      one.node = &makeNode(std::move(one.key), std::move(identity));
      return ORVEL_OK;
    }
    if (!waited) ++overflow_;
    if (!new_.empty()) bell_.wake();  // those that have a slot shall not wait with this one
    if (!waitOnce(slotFreed_, lock, deadline)) {
      ++dropped_;
      return ORVEL_TIMED_OUT;
    }
  }
  ZENDO_LOG_WARNING("Attempt to subscribe query node when server is stopped");
  return ORVEL_SERVER_ERROR;
}

// Logs when more than 10 subscriptions and at least a tenth of the total at the last line have
// come since, or more than 500. The first lines come at 11, 22 and 33; after one at 2000 the next
// is at 2200, and from 5010 on the gap stays at 501.
void orvel_query_table::countMotion() {
  const uint64_t since = ++motion_ - motionLogged_;
  if (since <= 500 && (since <= 10 || since < motionLogged_ / 10)) return;
  motionLogged_ = motion_;
  ZENDO_LOG_INFO("ORVEL info: table stat: motion %" PRIu64 ", overflow %" PRIu64 ", reused %" PRIu64
                 ", dropped %" PRIu64,
                 motion_, overflow_, reused_, dropped_);
}

orvel_query_node& orvel_query_table::makeNode(orvel_key key, std::string identity) {
  // A list, so that the pointers handed out stay good while other nodes come and go.
  orvel_query_node& node = nodes_.emplace_front(std::move(key));
  node.place_ = nodes_.begin();
  // It gets no identity, so nobody can join it, and it isn't queued, so its one subscription is
  // the caller's.
  if (node.key.type == ORVEL_SYNC) {
    node.state_ = ORVEL_NODE_UNSIGNALLED;
    return node;
  }
  node.identity_ = std::move(identity);
  // The map's key is a view of the node's own string, which must be in place first and stay
  // unchanged while it is listed.
  byIdentity_[node.identity_] = &node;
  // The second subscription is the server's. It keeps the node alive when the caller leaves early,
  // until the last answer or a failure.
  ++node.subscriptions_;
  new_.push_back(&node);
  return node;
}

void orvel_query_table::unsubscribe(orvel_query_node& node) {
  const std::lock_guard lock(mutex_);
  release(node);
}

// May destroy the node, so callers do this last. An answered node that somebody still holds keeps
// its identity, and newcomers find its answers at once.
void orvel_query_table::release(orvel_query_node& node) {
  if (--node.subscriptions_ > 0) return;
  forgetIdentity(node);
  nodes_.erase(node.place_);
  slotFreed_.notify_all();  // the first to wake may find its key there, and leave the slot to the next
}

void orvel_query_table::forgetIdentity(orvel_query_node& node) {
  // Erased before the string is cleared, as the key looks into it. On a failed node the string is
  // empty by now, so a newer node with the same key stays listed.
  byIdentity_.erase(node.identity_);
  node.identity_.clear();
}

// The caller must hold a subscription to each node throughout. Nodes that are there already end
// the wait even after the deadline, but a closed table refuses first.
int orvel_query_table::wait(std::span<orvel_query_node* const> nodes, int state,
                            const platform::Deadline& deadline, orvel_query_node** first) {
  const auto arrived = [state](const orvel_query_node* node) { return node->state_ >= state; };
  orvel_query_node::Waiter waiter{state};
  std::unique_lock lock(mutex_);
  if (!open_) return ORVEL_SERVER_ERROR;

  for (orvel_query_node* node : nodes) node->waiters_.push_back(&waiter);
  do {
    // Counted anew after each waking: another wait may have used up a signal meanwhile, and then
    // this one goes on.
    waiter.missing = (first ? 1 : std::ssize(nodes)) - std::ranges::count_if(nodes, arrived);
  } while (waiter.missing > 0 && open_ && waitOnce(waiter.woken, lock, deadline));
  for (orvel_query_node* node : nodes) std::erase(node->waiters_, &waiter);
  if (waiter.missing > 0) return open_ ? ORVEL_TIMED_OUT : ORVEL_SERVER_ERROR;

  // Narrowed to the node that is reported, so that signals of the others are left for later waits.
  if (first) nodes = {std::ranges::find_if(nodes, arrived), 1};
  if (first) *first = nodes[0];
  for (orvel_query_node* node : nodes) {
    if (node->state_ == ORVEL_NODE_SIGNALLED) node->state_ = ORVEL_NODE_UNSIGNALLED;
  }
  return ORVEL_OK;
}

// Only crossing a waiter's state counts. For a waiter at 7, going from 5 to 7 takes one off
// `missing`, and going on from 7 to 8 takes nothing more.
void orvel_query_table::changeState(orvel_query_node& node, orvel_node_state state) {
  const int before = std::exchange(node.state_, state);
  for (orvel_query_node::Waiter* waiter : node.waiters_) {
    if (before < waiter->state && state >= waiter->state && --waiter->missing == 0)
      waiter->woken.notify_one();
  }
}

int orvel_query_table::copy_answers(const orvel_query_node& node, std::vector<orvel_answer>& answers) const {
  answers.clear();
  const std::lock_guard lock(mutex_);
  if (node.key.type == ORVEL_SYNC) return ORVEL_FAILED;
  if (node.state_ == ORVEL_NODE_FAILED) return ORVEL_SERVER_ERROR;
  for (const auto& [place, answer] : node.answers_) answers.push_back(answer);
  return answers.empty() ? ORVEL_NO_DATA : ORVEL_OK;
}

void orvel_query_table::signal(orvel_query_node& node) {
  const std::lock_guard lock(mutex_);
  changeState(node, ORVEL_NODE_SIGNALLED);
}

std::vector<orvel_query_node*> orvel_query_table::take_new() {
  const std::lock_guard lock(mutex_);
  // Waits for ORVEL_WAIT_SUBMITTED end here, before the server has passed anything to the
  // resolver.
  for (orvel_query_node* node : new_) changeState(*node, ORVEL_NODE_SUBMITTED);
  return std::exchange(new_, {});
}

void orvel_query_table::note_asking(orvel_query_node& node) {
  const std::lock_guard lock(mutex_);
  // One zone may miss the cache after another has answered; the state must not fall back from 7 to
  // 5.
  if (node.state_ < ORVEL_NODE_ASKING) changeState(node, ORVEL_NODE_ASKING);
}

void orvel_query_table::add_answer(orvel_query_node& node, size_t place, orvel_answer answer, bool last) {
  const std::lock_guard lock(mutex_);
  // Keeps the answers sorted by place, whatever order they come in: 1 goes between 0 and 2.
  const auto behind =
      std::ranges::find_if(node.answers_, [place](const auto& other) { return other.first > place; });
  node.answers_.emplace(behind, place, std::move(answer));
  changeState(node, last ? ORVEL_NODE_ANSWERED : ORVEL_NODE_PARTLY_ANSWERED);
  // Waiters are told first, since this may destroy the node.
  if (last) release(node);
}

void orvel_query_table::fail(orvel_query_node& node) {
  const std::lock_guard lock(mutex_);
  failLocked(node);
}

// Who asks the same later gets a node of its own.
void orvel_query_table::failLocked(orvel_query_node& node) {
  forgetIdentity(node);
  changeState(node, ORVEL_NODE_FAILED);
  release(node);
}

}  // namespace Quellex
