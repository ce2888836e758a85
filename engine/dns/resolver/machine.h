#pragma once

#include <map>
#include <memory>
#include <optional>
#include <unordered_map>
#include <vector>

#include "engine/dns/resolver/resolver.h"

// The inside of an open resolver, for the files of this folder.
namespace Quellex {

struct dns_query;
// By deadline; a query that waits for another has an infinite one.
using dns_queue = std::multimap<dns_time, std::unique_ptr<dns_query>>;

struct dns_query {
  struct Caller {
    dns_handle handle;
    int parser;
    dns_callback callback;
    void* user;
  };

  struct Server {
    platform::Endpoint address;
    bool failed = false;    // not asked again
    bool timedOut = false;  // asked again when no other is left
    bool noEdns = false;
  };

  // A datagram whose reply is awaited.
  struct Send {
    platform::Endpoint server;
    int socket;
    uint16_t id;
    bool edns;
    dns_time sent;
    dns_time overdue;  // the next server is asked then,
    dns_time expires;  // but a reply counts until then
  };

  struct Search {
    std::vector<dns_name> names;  // in the order in which they are asked
    size_t current = 0;
    size_t bare = 0;
    std::optional<size_t> existing;  // one that had no records of the type
    bool exhausted = false;
  };

  struct Iteration {
    dns_name asked;                    // before any alias
    dns_name zone;                     // for which the present servers speak
    std::vector<dns_record> aliases;   // that were followed
    std::vector<dns_name> unresolved;  // name servers of that zone without an address
    bool partlyCached = false;         // the cache had addresses for only some of them
    int steps, children;               // that are left
    dns_handle child = 0;
  };

  dns_question question;  // as it is sent now
  size_t zoneSize = 0;
  uint32_t flags = 0;
  // None in a query that has ended, and awaits its replies only for the statistics.
  std::vector<Caller> callers;
  bool isNew = true;
  bool lookInCache = false;
  bool probe = false;  // for a server's preferences: only records end it, and nothing is cached
  int round = 0;
  std::vector<Server> toTry, tried;
  std::vector<Send> sends;
  std::optional<Search> search;
  std::optional<Iteration> iteration;
  std::string mergeKey;
  dns_queue::iterator place;

  Server* server(platform::Endpoint address);
  void addServer(platform::Endpoint address);
};

// A function that takes a query may end it, unless it is const or its name says what else it does.
class dns_machine {
 public:
  explicit dns_machine(dns_ctx& ctx);

  dns_handle submit(dns_request request, dns_callback callback);
  int cancel(dns_handle handle);
  // What a query asks now, and its caller's callback. Without a type once it has ended.
  std::pair<dns_request, dns_callback> pending(dns_handle handle) const;
  void close();
  dns_time processTimeouts(dns_now now);
  void receive(int socket, dns_now now);
  size_t active() const { return queue_.size(); }
  dns_socket_pool& sockets() { return sockets_; }

 private:
  using Transactions = std::unordered_multimap<uint64_t, dns_query*>;
  struct Candidate;
  struct Datagram {
    std::string_view packet;
    platform::Endpoint peer;
    int32_t rtt = -1;

    dns_trace as(dns_trace_event event) const { return {event, packet, peer, rtt}; }
  };

  int32_t option(dns_option which) const { return ctx_.options[which]; }
  static uint64_t transaction(int socket, uint16_t id) { return static_cast<uint64_t>(socket) << 16 | id; }

  // queries.cpp
  dns_query& enqueue(std::unique_ptr<dns_query> query);
  dns_query& makeQuery(dns_request& request);
  dns_handle addCaller(dns_query& query, const dns_request& request, dns_callback callback);
  void schedule(dns_query& query, dns_time deadline);
  void scheduleBySends(dns_query& query);
  std::unique_ptr<dns_query> remove(dns_query& query);
  void step(dns_query& query);
  void fail(dns_query& query, int status);
  void notifyTimer();
  void trace(const dns_query* query, dns_trace event) const;

  // answers.cpp
  bool answerFromCache(dns_query& query);
  void settle(dns_query& query, dns_reply reply, bool fromCache);
  void finish(dns_query& query, dns_reply reply, bool fromCache);
  dns_outcome outcomeFor(int parser, const dns_query& query, const dns_reply& reply) const;
  dns_reply assembled(const dns_query& query, dns_reply reply) const;
  void cacheReply(const dns_query& query, const dns_reply& reply, bool denies);
  std::vector<dns_record> cachedRecords(const std::shared_ptr<dns_cache>& cache, std::string_view name,
                                        int type) const;

  // sending.cpp
  void useServers(dns_query& query, const std::vector<platform::Endpoint>& servers, size_t* rotation);
  void advance(dns_query& query);
  bool sendInRounds(dns_query& query);
  bool sendInOrder(dns_query& query);
  bool sendByStatistics(dns_query& query);
  std::optional<Candidate> rate(dns_query::Server& server);
  void probe(platform::Endpoint server, dns_pref_record& preference);
  bool sendTo(dns_query& query, platform::Endpoint server);
  void dropExpiredSends(dns_query& query);
  Transactions::iterator transactionOf(const dns_query& query, const dns_query::Send& send);
  void dropSend(dns_query& query, size_t index);
  void dropSends(dns_query& query);

  // receiving.cpp
  void takeDatagram(int socket, Datagram datagram);
  void takeReply(dns_query& query, const Datagram& datagram, const dns_header& header, bool sentEdns);
  void askWithoutEdns(dns_query& query, const Datagram& datagram);
  void accept(dns_query& query, dns_reply reply, const Datagram& datagram);
  void passOver(dns_query& query, const dns_trace& reason, bool serverFailed);

  // iterating.cpp
  void iterate(dns_query& query, dns_reply reply, const Datagram& datagram);
  bool followAliases(dns_query& query, std::span<const dns_record> aliases);
  void dropServers(dns_query& query);
  void useReferral(dns_query& query, const dns_reply& reply);
  void useCachedDelegation(dns_query& query);
  bool addCachedServer(dns_query& query, std::string_view name);
  bool findOtherServers(dns_query& query);
  void askForServer(dns_query& query, dns_name name);
  void addServer(dns_query& query, std::string_view address);

  dns_ctx& ctx_;
  dns_now now_ = {{}, 0};  // as it was handed in last
  bool closing_ = false;
  platform::RandomNumbers random_;
  dns_socket_pool sockets_;
  std::string received_;
  dns_queue queue_;
  std::unordered_map<dns_handle, dns_query*> byHandle_;
  std::unordered_map<std::string, dns_query*> byMergeKey_;
  Transactions byTransaction_;
  dns_handle lastHandle_ = 0;
  size_t nextServer_ = 0, nextRoot_ = 0;
  dns_time reportedDeadline_ = dns_time::infinite();
};

}  // namespace Quellex
