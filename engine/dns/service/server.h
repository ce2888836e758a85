#pragma once

#include <atomic>
#include <list>
#include <thread>

#include "engine/dns/resolver/resolver.h"
#include "engine/dns/service/query_table.h"
#include "engine/dns/service/zones_map.h"

namespace Quellex {

enum orvel_flag : uint32_t {
  ORVEL_ITERATE = 1,     // from the root servers
  ORVEL_RAW_PACKET = 2,  // answers of type DNS_PKT
  ORVEL_SKIP_CACHE = 4,
  ORVEL_SINGLE_SERVER = 0x10000,  // the resolver refuses it, so such a node fails
};

// The record type that is asked for a query type; 0 when there is none.
int orvel_convert_type(int queryType);

// The thread that hands new nodes to an open resolver, and its answers to the nodes. While it runs the
// resolver is its alone; it never calls it under the table's lock. The table is open for just as long.
class orvel_server {
 public:
  // Throws std::system_error when there is no thread to be had.
  orvel_server(dns_ctx& resolver, orvel_query_table& table, const orvel_zonesmap& zones);
  ~orvel_server() { stop(false); }

  // With `drain` the running queries end first. False when the thread had given up before.
  bool stop(bool drain);

 private:
  enum class Order { run, drain, stop };
  struct Job;
  struct ZoneQuery {
    Job* job;
    size_t place;
    int zone;
    dns_handle handle = 0;
  };
  struct Job {
    orvel_query_node& node;
    dns_time submitted;
    std::vector<ZoneQuery> queries = {};
    size_t running = 0;
    std::list<Job>::iterator place = {};
  };

  void run();
  void serve();
  void followNetwork();
  void submit(orvel_query_node& node);
  bool submit(ZoneQuery& query);
  void complete(const ZoneQuery& query, dns_outcome outcome);
  void noteCache(const dns_trace& trace);
  orvel_answer answerOf(const ZoneQuery& query, dns_outcome outcome, int source) const;
  void cancel(const Job& job);

  dns_ctx& resolver_;
  orvel_query_table& table_;
  const orvel_zonesmap& zones_;
  std::list<Job> jobs_;
  dns_time nextLook_;
  std::atomic<Order> order_ = Order::run;
  bool failed_ = false;
  std::thread thread_;
};

}  // namespace Quellex
