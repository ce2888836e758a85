/*
 * Runs the thread that carries questions from the table to the resolver and answers back. Each new
 * node becomes a Job with one ZoneQuery for each zone of its type; the resolver's callback reports
 * each outcome, and the last one ends the job. Jobs and resolver are worked on by this thread
 * alone once it runs, while other threads reach it through order_, the table and its bell. The
 * resolver keeps pointers to the queries, so a job must stay in place until they are completed or
 * cancelled.
 */
#include "engine/dns/service/server.h"

#include <exception>

#include "engine/kit/kit_log.h"

namespace Quellex {
namespace {

// So often it looks whether the name servers have changed, while something is asked.
constexpr dns_time kLookEvery = dns_time::fromMilliseconds(500);

// The type that the answer is parsed as, which may differ from the type that is asked.
int answerType(const orvel_key& key) { return key.flags & ORVEL_RAW_PACKET ? DNS_PKT : key.type; }

// ORVEL_RAW_PACKET has no counterpart here, as answerType deals with it.
uint32_t queryFlags(uint32_t flags) {
  uint32_t query = 0;
  if (flags & ORVEL_ITERATE) query |= DNS_ITERATE;
  if (flags & ORVEL_SKIP_CACHE) query |= DNS_SKIP_CACHE;
  if (flags & ORVEL_SINGLE_SERVER) query |= DNS_SINGLE_SERVER;
  return query;
}

}  // namespace

// Record types are asked as they are, the service's own types as their base type. The result is 0
// for a type without one, which check() refuses.
int orvel_convert_type(int queryType) {
  return queryType > 0 && queryType <= DNS_LAST_TYPE ? queryType : dns_base_type(queryType);
}

orvel_server::orvel_server(dns_ctx& resolver, orvel_query_table& table, const orvel_zonesmap& zones)
    : resolver_(resolver), table_(table), zones_(zones) {
  // Opened before the thread starts, or the close() at the end of a short run() could come first
  // and leave the table open without a server.
  table_.open();
  try {
    thread_ = std::thread([this] { run(); });
  } catch (...) {
    // Without a thread nobody would serve the subscribers, so they are turned away again.
    table_.close();
    throw;
  }
}

bool orvel_server::stop(bool drain) {
  // Set before the bell rings, so that the woken loop finds it. When draining, the jobs at hand
  // are finished, but nodes still queued are failed by the close() in run().
  order_ = drain ? Order::drain : Order::stop;
  table_.bell().wake();
  if (thread_.joinable()) thread_.join();
  // Read after the join, when the thread can no longer change it. False means that an exception
  // ended the thread.
  return !failed_;
}

void orvel_server::run() {
  resolver_.trace_callback = [this](const dns_trace& trace) { noteCache(trace); };
  try {
    serve();
  } catch (const std::exception& failure) {
    ZENDO_LOG_ERROR(ORVEL_SERVER_ERROR, "The server thread ends: %s", failure.what());
    failed_ = true;
  }
  // Jobs refer to nodes that close() may destroy, so their queries are cancelled before it.
  for (const Job& job : jobs_) cancel(job);
  resolver_.trace_callback = nullptr;
  table_.close();
}

void orvel_server::serve() {
  while (true) {
    // Read once a turn, so that both tests below act on the same order.
    const Order order = order_;
    if (order == Order::stop) return;
    if (order == Order::run) {
      followNetwork();
      for (orvel_query_node* node : table_.take_new()) submit(*node);
    }
    // Comes before the test for draining, since a query that times out here may end the last job.
    const dns_time due = dns_process_timeouts(resolver_, {});
    if (order == Order::drain && jobs_.empty()) return;

    // With nothing asked it can sleep until the resolver or the bell needs it. Otherwise it wakes
    // within 500 ms to look at the name servers.
    const dns_time wait = jobs_.empty() ? due : std::min(due, kLookEvery);
    const std::vector<int> ready = dns_ctx_wait(resolver_, wait.timeout());
    const dns_now now;
    for (const int descriptor : ready) {
      // Cleared before take_new runs in the next turn. A node queued after that rings again, so
      // none is left lying.
      if (descriptor == table_.bell().descriptor()) table_.bell().clear();
      dns_process_reply(resolver_, descriptor, now);
    }
  }
}

void orvel_server::followNetwork() {
  const dns_time now = dns_time_now();
  // The loop may turn far more often than this, with each reply, but the servers are looked up at
  // most once per kLookEvery.
  if (now < nextLook_) return;
  nextLook_ = now + kLookEvery;
  if (!dns_ctx_refresh_servers(resolver_)) return;
  ZENDO_LOG_INFO("The name servers have changed");
  for (Job& job : jobs_) {
    for (ZoneQuery& query : job.queries)  // those under way would wait for the old ones
      if (dns_query_cancel(resolver_, query.handle) == DNS_OK) submit(query);
  }
}

void orvel_server::submit(orvel_query_node& node) {
  Job& job = jobs_.emplace_front(Job{node, dns_time_now()});
  job.place = jobs_.begin();
  // Numbers the queries and counts them in one go: three zones get places 0, 1 and 2 and leave
  // `running` at 3. All are added before the first is submitted, because the resolver gets their
  // addresses and a growing vector would move them.
  for (const int zone : zones_.zones_of(node.key.type)) job.queries.push_back({&job, job.running++, zone});
  for (ZoneQuery& query : job.queries) {
    if (submit(query)) continue;
    // One zone that can't be asked fails the whole node. The zones already submitted are cancelled
    // and the job dropped before fail(), which may destroy the node that the job refers to.
    cancel(job);
    jobs_.pop_front();
    return table_.fail(node);
  }
}

bool orvel_server::submit(ZoneQuery& query) {
  const orvel_key& key = query.job->node.key;
  // Zone 0 stands for no zone at all; other numbers are places in `names`.
  const auto zone = query.zone == 0 ? dns_name() : dns_text_to_name(zones_.names[query.zone]);
  if (!zone) {
    ZENDO_LOG_ERROR(ORVEL_BAD_PARAMETER, "Unable to convert zone to DN");
    return false;
  }
  // The query goes along twice: as user data, by which noteCache finds it, and in the callback for
  // its outcome.
  query.handle = dns_submit(resolver_,
                            {{key.name, orvel_convert_type(key.type)},
                             answerType(key),
                             queryFlags(key.flags),
                             *zone,
                             key.servers,
                             &query},
                            [this, &query](dns_outcome outcome) { complete(query, std::move(outcome)); });
  if (query.handle == 0)
    ZENDO_LOG_WARNING("Unable to submit query, error %d", orvel_dns_error(resolver_.last_error));
  return query.handle != 0;
}

// Leaves jobs_ alone, so that run() can call it while going through the list.
void orvel_server::cancel(const Job& job) {
  for (const ZoneQuery& query : job.queries) dns_query_cancel(resolver_, query.handle);
}

orvel_answer orvel_server::answerOf(const ZoneQuery& query, dns_outcome outcome, int source) const {
  // The time counts from when the job was made, the same start for all its zones, and asking again
  // after a change of servers doesn't reset it.
  return {answerType(query.job->node.key),
          orvel_dns_error(outcome.status),
          source,
          query.zone,
          std::move(outcome.answer),
          dns_time_diff_ms(dns_time_now(), query.job->submitted)};
}

void orvel_server::complete(const ZoneQuery& query, dns_outcome outcome) {
  Job& job = *query.job;
  // Noted before the outcome is moved away.
  const int source = outcome.from_cache ? orvel_answer::cache : orvel_answer::servers;
  // With three zones `running` goes to 2, 1 and 0, and only 0 marks the last answer. After that
  // the node may be gone, so only the job is looked at.
  table_.add_answer(job.node, query.place, answerOf(query, std::move(outcome), source), --job.running == 0);
  if (job.running == 0) jobs_.erase(job.place);
}

// An expired entry is better than nothing while the servers are asked.
void orvel_server::noteCache(const dns_trace& trace) {
  if (!trace.user || !trace.cached) return;
  const ZoneQuery& query = *static_cast<const ZoneQuery*>(trace.user);
  orvel_query_node& node = query.job->node;
  if (trace.event == DNS_TRACE_CACHE_MISS) return table_.note_asking(node);

  const dns_reply& reply = trace.cached->reply;
  // Only expired entries without aliases go on from here; ttl 0 doesn't count as expired.
  if (trace.event != DNS_TRACE_CACHE_HIT || trace.cached->ttl >= 0 || !reply.aliases.empty()) return;
  dns_outcome outcome{reply.status()};
  dns_answer_parse(answerType(node.key), reply.question.name, dns_reply_packet(reply).value_or(""),
                   outcome.answer);
  // Adding zones_per_type sorts it behind the regular answers: if that were 8, place 1 would
  // become 9. It is never the last and `running` stays as it is, since the query itself is still
  // to be completed. Still, it ends a wait for the first zone.
  table_.add_answer(node, zones_.zones_per_type + query.place,
                    answerOf(query, std::move(outcome), orvel_answer::expired_cache), false);
}

}  // namespace Quellex
