/*
 * Plays a name server for tests, over real UDP sockets on the loopback interface. TestNameServer
 * receives and sends only when the test calls it. ScriptedNameServer wraps one in a thread that
 * passes each query to a callback and sends the queued replies when they are due. The script runs
 * on that thread, so whatever it shares with the test needs its own synchronization.
 */
#pragma once

#include <atomic>
#include <functional>
#include <map>
#include <optional>
#include <thread>

#include "engine/dns/wire/test_messages.h"
#include "engine/dns/wire/time.h"
#include "platform/socket.h"

// For tests: name servers on the loopback interface that do as they are told.
namespace Quellex {

struct TestQuery {
  std::string packet;
  platform::Endpoint from;
  dns_header header;
  dns_question question;

  std::string name() const { return dns_name_to_text(question.name); }
  std::string answered(const TestReply& reply) const { return reply.packet(question, header.id); }
  // The record bears the name that was asked for, so the reply fits the question.
  TestReply address(std::string_view dotted = "192.0.2.1", int32_t ttl = 60) const {
    return {{addressRecord(name(), dotted, ttl)}};
  }
};

// Driven by the test's own thread.
class TestNameServer {
 public:
  explicit TestNameServer(platform::Endpoint at = {platform::kLoopbackAddress}) {
    socket_.bind(at);
    // Read back after binding, so that the test learns the actual port.
    endpoint_ = socket_.localEndpoint();
  }

  platform::Endpoint endpoint() const { return endpoint_; }

  // Empty when nothing arrives in time.
  std::optional<TestQuery> take(platform::Timeout wait = std::chrono::seconds(20)) {
    platform::Watched watched{socket_.descriptor()};
    if (platform::waitForAny({&watched, 1}, wait) != 1) return std::nullopt;
    TestQuery query{std::string(512, 0), {}, {}, {}};
    query.packet.resize(socket_.receiveFrom(query.packet.data(), query.packet.size(), query.from));
    std::optional<dns_question> question;
    dns_parse_header(query.packet, query.header, question);
    // Throws if the packet holds no question.
    query.question = question.value();
    return query;
  }
  void send(std::string_view packet, platform::Endpoint to) { socket_.sendTo(packet, to); }
  void reply(const TestQuery& query, const TestReply& reply) { send(query.answered(reply), query.from); }

 private:
  platform::Socket socket_ = platform::Socket::udp();
  platform::Endpoint endpoint_;
};

// With a thread of its own, which hands each query to the script.
class ScriptedNameServer {
 public:
  using Script = std::function<void(ScriptedNameServer&, const TestQuery&)>;

  explicit ScriptedNameServer(Script script) : script_(std::move(script)) {}

  platform::Endpoint endpoint() const { return server_.endpoint(); }
  std::string text() const { return "127.0.0.1:" + intToString(endpoint().port); }
  int queries() const { return queries_; }

  // For the script.
  void send(const TestQuery& query, std::string packet, int afterMilliseconds = 0) {
    // Queued by due time, so replies can overtake each other; those due at the same moment keep
    // their order. The queue has no lock, so only the script may call this.
    due_.emplace(dns_time_now() + dns_time::fromMilliseconds(afterMilliseconds),
                 std::pair(std::move(packet), query.from));
  }
  void reply(const TestQuery& query, const TestReply& reply, int afterMilliseconds = 0) {
    send(query, query.answered(reply), afterMilliseconds);
  }

 private:
  void serve(const std::stop_token& stop) {
    while (!stop.stop_requested()) {
      // The short wait lets the loop notice due replies and a stop request even when no query
      // comes.
      if (const auto query = server_.take(std::chrono::milliseconds(1))) {
        // Counted before the script runs, so a test that has received the reply also sees its
        // query counted.
        ++queries_;
        script_(*this, *query);
      }
      for (; !due_.empty() && due_.begin()->first <= dns_time_now(); due_.erase(due_.begin())) {
        server_.send(due_.begin()->second.first, due_.begin()->second.second);
      }
    }
  }

  const Script script_;
  TestNameServer server_;
  std::multimap<dns_time, std::pair<std::string, platform::Endpoint>> due_;
  std::atomic<int> queries_ = 0;
  // Declared last: the thread starts when the other members exist, and is stopped and joined
  // before they are destroyed.
  std::jthread thread_{[this](const std::stop_token& stop) { serve(stop); }};
};

}  // namespace Quellex
