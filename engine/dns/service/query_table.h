#pragma once

#include <condition_variable>
#include <list>
#include <mutex>
#include <optional>
#include <span>
#include <string>
#include <unordered_map>
#include <vector>

#include "engine/dns/wire/answer.h"
#include "platform/clock.h"
#include "platform/descriptor.h"
#include "platform/socket.h"

namespace Quellex {

enum orvel_node_state : int {
  ORVEL_NODE_UNSIGNALLED = 2,
  ORVEL_NODE_NEW = 3,
  ORVEL_NODE_SUBMITTED = 4,
  ORVEL_NODE_ASKING = 5,  // the cache had nothing for one of its zones
  ORVEL_NODE_PARTLY_ANSWERED = 7,
  ORVEL_NODE_ANSWERED = 8,
  ORVEL_NODE_SIGNALLED = 9,
  ORVEL_NODE_FAILED = 10,  // it could not be submitted, or the service closed
};

// Subscriptions with equal keys share a node.
struct orvel_key {
  int type;
  dns_name name;
  uint32_t flags = 0;
  std::vector<platform::Endpoint> servers = {};
};

class orvel_query_node {
 public:
  explicit orvel_query_node(orvel_key asked) : key(std::move(asked)) {}
  const orvel_key key;

 private:
  friend class orvel_query_table;
  struct Waiter;

  std::string identity_;  // empty once no new subscription may join it
  std::list<orvel_query_node>::iterator place_;
  orvel_node_state state_ = ORVEL_NODE_NEW;
  int subscriptions_ = 1;
  std::vector<std::pair<size_t, orvel_answer>> answers_;  // by their place in the order of zones
  std::vector<Waiter*> waiters_;
};

// One question of a batch, and what came of subscribing it.
struct orvel_subscription {
  orvel_key key;  // is used up
  int result = ORVEL_OK;
  orvel_query_node* node = nullptr;
};

// Where the threads that ask and the thread that serves them meet. A node has a slot for as long as
// somebody subscribes to it; the server holds one subscription until it is answered. Results are the
// codes of the look-up service.
class orvel_query_table {
 public:
  explicit orvel_query_table(size_t slots) : slots_(slots) {}

  // Until it is opened, and once it is closed, subscribing and waiting give ORVEL_SERVER_ERROR.
  void open();
  // Wakes all who wait, and takes no more. The server goes on with the nodes that it has.
  void turn_away();
  // The same for the server, which fails every node that is not answered.
  void close();
  bool is_open() const;
  size_t active() const;

  // Those that have not failed already. Waits for a slot when none is free. The server is woken once for all.
  void subscribe(std::span<orvel_subscription> batch, const platform::Deadline& deadline);
  void unsubscribe(orvel_query_node& node);
  // Until all nodes, or with `first` any of them, have come so far. A signal is used up by the wait that
  // it ends.
  int wait(std::span<orvel_query_node* const> nodes, int state, const platform::Deadline& deadline,
           orvel_query_node** first);
  int copy_answers(const orvel_query_node& node, std::vector<orvel_answer>& answers) const;
  void signal(orvel_query_node& node);

  // ---- For the server

  // Readable when there are new nodes.
  platform::WakeUp& bell() { return bell_; }
  std::vector<orvel_query_node*> take_new();
  void note_asking(orvel_query_node& node);
  // With the last answer, and with a failure, the server lets go of the node.
  void add_answer(orvel_query_node& node, size_t place, orvel_answer answer, bool last);
  void fail(orvel_query_node& node);

 private:
  void turnAwayLocked();
  int subscribe(orvel_subscription& one, std::unique_lock<std::mutex>& lock,
                const platform::Deadline& deadline);
  void countMotion();
  orvel_query_node& makeNode(orvel_key key, std::string identity);
  void changeState(orvel_query_node& node, orvel_node_state state);
  void failLocked(orvel_query_node& node);
  void forgetIdentity(orvel_query_node& node);
  void release(orvel_query_node& node);

  const size_t slots_;
  platform::WakeUp bell_;

  mutable std::mutex mutex_;  // for all that follows, and the private parts of the nodes
  std::condition_variable slotFreed_;
  bool open_ = false;
  std::list<orvel_query_node> nodes_;
  std::unordered_map<std::string_view, orvel_query_node*> byIdentity_;
  std::vector<orvel_query_node*> new_;
  uint64_t motion_ = 0, overflow_ = 0, reused_ = 0, dropped_ = 0, motionLogged_ = 0;
};

}  // namespace Quellex
