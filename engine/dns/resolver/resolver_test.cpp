#include "engine/dns/resolver/resolver.h"

#include <gmock/gmock.h>
#include <sys/resource.h>

#include <set>

#include "engine/dns/resolver/test_server.h"
#include "engine/dns/resolver/typed_calls.h"

namespace Quellex {
namespace {

using testing::ElementsAre;
using Script = std::function<std::optional<TestReply>(const TestQuery&)>;

std::optional<TestReply> answers(const TestQuery& query) { return query.address(); }
Script says(const TestReply& reply) {
  return [reply](const TestQuery&) { return reply; };
}

// Servers on 127.0.0.1 and the addresses behind it, all on one port. The clock is the test's own: it jumps
// to the next deadline whenever no datagram is under way.
class DnsResolver : public testing::Test {
 protected:
  static constexpr int64_t kStart = 1'000'000;

  DnsResolver() {
    while (servers_.size() < 3) {
      const uint16_t port = servers_.empty() ? 0 : servers_[0].endpoint().port;
      servers_.emplace_back(
          platform::Endpoint{platform::kLoopbackAddress + static_cast<uint32_t>(servers_.size()), port});
      if (servers_.back().endpoint().port == 0) servers_.clear();
    }
    ctx_.trace_callback = [this](const dns_trace& trace) {
      events_.insert(trace.event);
      if (trace.event != DNS_TRACE_SENT) return;
      // Each caller of a shared query is told of the same datagram. Two servers may get the same id.
      const size_t server = trace.peer.address % 256 - 1;
      if (sent_.empty() || sent_.back() != server || lastSent_ != trace.packet) sent_.push_back(server);
      lastSent_ = trace.packet;
    };
  }

  void open(std::string_view options, std::vector<Script> scripts) {
    scripts_ = std::move(scripts);
    ASSERT_EQ(dns_ctx_parse_options(ctx_, options), DNS_OK);
    dns_ctx_set_option(ctx_, DNS_OPT_PORT, servers_[0].endpoint().port);
    for (size_t i = 0; i < scripts_.size(); ++i) dns_server_add_addr(ctx_, {servers_[i].endpoint().address});
    ASSERT_EQ(dns_ctx_open(ctx_), DNS_OK);
  }
  void attachCache() {
    for (const dns_cache_role role : {DNS_ANSWER_CACHE, DNS_RECURSION_CACHE})
      dns_ctx_set_cache(ctx_, role, std::make_shared<dns_cache>(dns_store_shape{100'000}));
    dns_cache_set_option(*ctx_.answer_cache, DNS_CACHE_FLAGS, DNS_CACHE_KEEP_NEGATIVE);
  }

  dns_now now() const {
    return {dns_time::fromMilliseconds(kStart + elapsed_), static_cast<int32_t>(1000 + elapsed_ / 1000)};
  }
  void deliver(TestNameServer& from, std::string_view packet, platform::Endpoint to) {
    from.send(packet, to);
    for (const int socket : dns_ctx_wait(ctx_, std::chrono::seconds(20)))
      dns_process_reply(ctx_, socket, now());
  }

  // Notes each query as "milliseconds server name".
  void runUntil(const std::function<bool()>& done) {
    while (true) {
      const dns_time due = dns_process_timeouts(ctx_, now());
      if (sent_.empty() && (done() || due.isInfinite())) return;
      if (sent_.empty()) elapsed_ += due.roundedMilliseconds();
      for (const size_t server : std::exchange(sent_, {})) {
        const TestQuery query = servers_[server].take().value();
        asked_.push_back(formatString("%ld %zu %s", elapsed_, server + 1, query.name().c_str()));
        const auto reply = scripts_[server] ? scripts_[server](query) : std::nullopt;
        if (reply) deliver(servers_[server], query.answered(*reply), query.from);
      }
    }
  }
  dns_outcome ask(const dns_request& request) {
    asked_.clear();
    std::optional<dns_outcome> outcome;
    if (!dns_submit(ctx_, request, [&](dns_outcome ended) { outcome = std::move(ended); }))
      return {ctx_.last_error};
    runUntil([&] { return outcome.has_value(); });
    return outcome.value();
  }
  dns_outcome ask(std::string_view name, uint32_t flags = 0) {
    return ask(dns_text_request(name, DNS_A, flags));
  }

  std::vector<TestNameServer> servers_;
  std::vector<Script> scripts_;
  std::vector<size_t> sent_;
  std::string lastSent_;
  std::vector<std::string> asked_;
  std::multiset<int> events_;
  int64_t elapsed_ = 0;
  dns_ctx ctx_;
};

TEST(DnsOptions, AreReadFromTextAndKeptInBounds) {
  const struct {
    const char* text;
    int option, value, result = DNS_OK;
  } cases[] = {
      {"ndots:2 timeout:1.5 bogus:3\tattempts=4x", DNS_OPT_ROUNDS, 4},
      {"timeout:1.0025", DNS_OPT_TIMEOUT, 1003},
      {"timeout:0", DNS_OPT_TIMEOUT, 1},
      {"retrans:99999999999999", DNS_OPT_TIMEOUT, 300'000},
      {"udpbuf:100 ndots:x udpbuf:600", DNS_OPT_UDPBUF, 512, DNS_E_FORMAT},
      {"ports:1", DNS_OPT_PORT, 53, DNS_E_FORMAT},
      {"bsc_size:25 bsc_size:262145", DNS_OPT_BSC_SIZE, 30},
  };
  for (const auto& [text, option, value, result] : cases) {
    dns_ctx ctx;
    EXPECT_EQ(dns_ctx_parse_options(ctx, text), result) << text;
    EXPECT_EQ(ctx.options[option], value) << text;
  }
  dns_ctx ctx;
  dns_ctx_set_option(ctx, DNS_OPT_NDOTS, -1);
  EXPECT_EQ(ctx.options[DNS_OPT_NDOTS], 1000);
  EXPECT_EQ(dns_ctx_set_option(ctx, DNS_OPT_MIN_TTL, 10), DNS_E_UNSUPPORTED);
  EXPECT_EQ(dns_ctx_set_option(ctx, DNS_OPT_MAX_TTL, 9), DNS_E_BADQUERY);
  dns_ctx_init(ctx, "/dev/null");
  for (const int length : {14, 15, 16, int{DNS_E_TOOMANY}})
    EXPECT_EQ(dns_root_add_text(ctx, "192.0.2.1"), length);
  dns_ctx_open(ctx);
  EXPECT_THAT(ctx.servers, ElementsAre(platform::Endpoint{platform::kLoopbackAddress, 53}));
}

TEST_F(DnsResolver, ASilentServerIsAskedInThreeRounds) {
  std::string packet;
  open("timeout:0.1", {[&](const TestQuery& query) { return packet = query.packet, std::nullopt; }});
  EXPECT_EQ(ask("example.org").status, DNS_E_TEMPFAIL);
  EXPECT_EQ(hexFromBytes(packet.substr(2)),
            "01000001000000000001076578616d706c65036f726700000100010000291000000000000000");
  EXPECT_THAT(asked_, ElementsAre("0 1 example.org", "100 1 example.org", "300 1 example.org"));
  EXPECT_EQ(elapsed_, 700);
}

TEST_F(DnsResolver, TwoSilentServersTakeTurns) {
  open("", {nullptr, nullptr});
  ask("a");
  EXPECT_THAT(asked_, ElementsAre("0 1 a", "4000 2 a", "8000 1 a", "16000 2 a", "24000 1 a", "40000 2 a"));
  EXPECT_EQ(elapsed_, 56'000);
}

TEST_F(DnsResolver, AServerThatFailsIsNotAskedAgain) {
  open("attempts:2", {nullptr, nullptr});
  const dns_record own = addressRecord("a", "192.0.2.1");
  for (const TestReply& bad : std::vector<TestReply>{{{own}, {}, {}, DNS_FLAG_TC},
                                                     {{own}, {}, {}, DNS_FLAG_QR},
                                                     {{own}, {own}},
                                                     {.flags = DNS_SERVFAIL},
                                                     {.flags = DNS_REFUSED}}) {
    scripts_[0] = says(bad);
    elapsed_ = 0;
    EXPECT_EQ(ask("a").status, DNS_E_TEMPFAIL);
    EXPECT_THAT(asked_, ElementsAre("0 1 a", "0 2 a", "4000 2 a"));
  }
}

TEST_F(DnsResolver, AServerThatDislikesEdnsIsAskedWithoutAndRemembered) {
  open("bsc_size:10", {[](const TestQuery& query) {
         return query.header.counts[DNS_ADDITIONAL] > 0 ? TestReply{.flags = DNS_FORMERR} : query.address();
       }});
  EXPECT_EQ(ask("a").status, DNS_OK);
  EXPECT_EQ(asked_.size(), 2u);
  ask("b");
  EXPECT_EQ(asked_.size(), 1u);
}

TEST_F(DnsResolver, StrangersChangeNothing) {
  attachCache();
  TestNameServer stranger;
  open("", {[&](const TestQuery& query) {
         const TestReply lie = query.address("6.6.6.6");
         const std::string packet = query.answered(lie);
         deliver(stranger, packet, query.from);
         deliver(servers_[1], packet, query.from);
         for (const std::string& forged :
              {lie.packet(query.question, query.header.id + 1),
               lie.packet({wire("b"), DNS_A}, query.header.id),
               lie.packet({wire("a"), DNS_MX}, query.header.id), query.answered({.flags = 0x2000}),
               packet.substr(0, 14), std::string()}) {
           deliver(servers_[0], forged, query.from);
         }
         EXPECT_EQ(dns_cache_count(*ctx_.answer_cache), 0u);
         return query.address();
       }});
  EXPECT_EQ(dns_read_u32(ask("a").answer.items.at(0).data), 0xc0000201);
  EXPECT_THAT(asked_, ElementsAre("0 1 a"));
}

TEST_F(DnsResolver, OnlyInABurstDoQueriesShareSockets) {
  std::set<int> ports, ids;
  size_t mostSockets = 0;
  open("nsock:16", {[&](const TestQuery& query) {
         ports.insert(query.from.port);
         ids.insert(query.header.id);
         mostSockets = std::max(mostSockets, dns_ctx_sockets(ctx_).size());
         return query.address();
       }});
  int answered = 0;
  for (int i = 0; i < 40; ++i)
    dns_ask_addr4(ctx_, intToString(i), 0,
                  [&](const dns_outcome& ended) { answered += ended.status == DNS_OK; });
  runUntil([&] { return answered == 40; });
  EXPECT_EQ(answered, 40);
  EXPECT_EQ(ports.size(), mostSockets);
  EXPECT_TRUE(mostSockets > 8 && mostSockets <= 16) << mostSockets;
  EXPECT_GT(ids.size(), 35u);
  EXPECT_TRUE(dns_ctx_sockets(ctx_).empty());
  EXPECT_EQ(events_.count(DNS_TRACE_SOCKET_OPENED), mostSockets);
  EXPECT_EQ(events_.count(DNS_TRACE_SOCKET_CLOSED), 8u);

  for (size_t closed = 9; closed < 30; ++closed) {
    ask("alone");
    EXPECT_EQ(events_.count(DNS_TRACE_SOCKET_CLOSED), closed);
  }
}

TEST(DnsSocketPool, OfOneKeepsItsSocketOnceItCanBeOpened) {
  const dns_socket_callback nobody;
  int opened = 0;
  dns_socket_pool pool(1, nobody, [&](bool isNew, int) { opened += isNew; });
  rlimit usual;
  getrlimit(RLIMIT_NOFILE, &usual);
  const rlimit none{0, usual.rlim_max};
  setrlimit(RLIMIT_NOFILE, &none);
  const platform::Socket* withoutDescriptors = pool.pick();
  setrlimit(RLIMIT_NOFILE, &usual);
  EXPECT_FALSE(withoutDescriptors);

  for (int turn = 0; turn < 3; ++turn) {
    const platform::Socket* socket = pool.pick();
    ASSERT_TRUE(socket);
    pool.release(socket->descriptor());
    pool.close_spares();
  }
  EXPECT_EQ(opened, 1);

  pool.give_up(pool.pick()->descriptor());
  EXPECT_TRUE(pool.pick() && opened == 2);
}

TEST_F(DnsResolver, EachTypedCallAsksItsOwnQuestion) {
  std::vector<std::string> questions;
  open("", {[&](const TestQuery& query) {
         questions.push_back(dns_type_name(query.question.type) + ' ' + query.name().substr(0, 8));
         return TestReply{{textRecord("text", "ab")}};
       }});
  std::vector<std::string> texts;
  const auto done = [&](const dns_outcome& ended) {
    for (const dns_item& item : ended.answer.items) texts.push_back(item.data);
  };
  const uint8_t loopback[16] = {0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 1};
  for (const auto call : {dns_ask_addr6, dns_ask_ns, dns_ask_cname, dns_ask_mx}) call(ctx_, "a", 0, done);
  for (const auto call : {dns_ask_txt, dns_ask_rawtxt}) call(ctx_, "text", DNS_CLASS_IN, 0, done);
  dns_ask_packet(ctx_, "a", DNS_NAPTR, 0, nullptr);
  dns_ask_srv(ctx_, "x", "y", "a", 0, done);
  dns_ask_rev6(ctx_, loopback, done);
  runUntil([] { return false; });
  EXPECT_THAT(questions, ElementsAre("AAAA a", "NS a", "CNAME a", "MX a", "TXT text", "TXT text", "NAPTR a",
                                     "SRV _x._y.a", "PTR 1.0.0.0."));
  EXPECT_THAT(texts, ElementsAre("ab", "\002ab"));
}

TEST_F(DnsResolver, TheStatisticsPassOverADeadServer) {
  open("bsc_size:10", {nullptr, answers});
  ask("a");
  EXPECT_THAT(asked_, ElementsAre("0 1 a", "4000 2 a"));
  ask("b");
  EXPECT_THAT(asked_, ElementsAre("4000 2 b"));

  std::swap(scripts_[0], scripts_[1]);  // now the other is only awaited as long as it used to take
  ask("c");
  EXPECT_THAT(asked_, ElementsAre("4000 2 c", "4012 1 c"));
  EXPECT_EQ(dns_active(ctx_), 1u);
  runUntil([] { return false; });
  EXPECT_EQ(ctx_.stats.find(servers_[1].endpoint())->timeouts, 1u);
}

TEST_F(DnsResolver, TellsWhatItKnowsOfEachServer) {
  open("bsc_size:10",
       {nullptr, [this](const TestQuery& query) { return elapsed_ += 30, query.address(); }, nullptr});
  ask("a");
  const auto figures = [this](size_t server) {
    std::string text;
    for (const auto get : {dns_ctx_stats_sends, dns_ctx_stats_answers, dns_ctx_stats_timeouts,
                           dns_ctx_stats_rtt, dns_ctx_stats_last_rtt}) {
      const auto figure = get(ctx_, servers_[server].endpoint());
      text += figure ? std::to_string(*figure) + ' ' : "- ";
    }
    return text;
  };
  EXPECT_EQ(figures(0), "1 - 1 - - ");
  EXPECT_EQ(figures(1), "1 1 - 30 30 ");
  EXPECT_EQ(figures(2), "- - - - - ");
  EXPECT_EQ(dns_ctx_stats_last_time(ctx_, servers_[1].endpoint()), now().time);
  EXPECT_FALSE(dns_ctx_stats_find(ctx_, servers_[2].endpoint())) << "it was rated, but never asked";
}

TEST_F(DnsResolver, ACopyHasTheSettingsAndNothingThatWasLearnt) {
  attachCache();
  dns_search_add(ctx_, "one");
  EXPECT_EQ(dns_pref_server_add_text(ctx_, "192.0.2"), DNS_E_INVALID);
  EXPECT_EQ(dns_pref_server_add_text(ctx_, "192.0.2.1"), 1);
  open("bsc_size:10", {answers});
  ask("a");

  const auto copy = dns_ctx_new(ctx_);
  EXPECT_FALSE(copy->answer_cache || copy->machine || dns_ctx_stats_find(*copy, servers_[0].endpoint()));
  EXPECT_EQ(copy->preferences.size(), 1u);
  ASSERT_EQ(dns_ctx_open(*copy), DNS_OK);
  dns_ask_addr4(*copy, "b", 0, nullptr);
  dns_process_timeouts(*copy, now());
  EXPECT_EQ(servers_[0].take().value().name(), "b.one");
  EXPECT_THAT(sent_, ElementsAre(0)) << "the trace goes on";
  dns_ctx_close(*copy);
}

TEST_F(DnsResolver, ServersThatAreDueAreMeasuredOnTheSide) {
  open("bsc_size:10 bsc_updtime:1", {nullptr, answers});
  ask("a");
  EXPECT_THAT(asked_, ElementsAre("0 1 a", "0 2 a"));
  ask("b");
  EXPECT_THAT(asked_, ElementsAre("0 2 b"));
}

TEST_F(DnsResolver, ServersAreWeighedAsTheyWish) {
  const auto wishing = [](const char* wish) -> Script {
    return [wish](const TestQuery& query) {
      return query.question.type == DNS_TXT ? TestReply{{textRecord(query.name(), wish)}} : query.address();
    };
  };
  dns_pref_zone_set(ctx_, "pref");
  for (const TestNameServer& server : servers_) dns_pref_server_add_addr(ctx_, {server.endpoint().address});
  open("bsc_size:10", {wishing("bsc2 1 60000"), wishing("bsc2 1 0"), wishing("bsc2 1 0")});
  ask("a");
  EXPECT_THAT(asked_, ElementsAre("0 1 a", "0 1 1.0.0.127.pref", "0 2 2.0.0.127.pref", "0 3 3.0.0.127.pref"));
  ask("b");
  EXPECT_THAT(asked_, ElementsAre("0 2 b"));
}

TEST_F(DnsResolver, RotatesItsServers) {
  open("", {answers, answers, answers});
  for (const char* expected : {"0 1 a", "0 2 a", "0 3 a", "0 1 a"}) {
    ask("a", DNS_ROTATE);
    EXPECT_THAT(asked_, ElementsAre(expected));
  }
}

TEST_F(DnsResolver, WalksTheSearchListAndPrefersANameThatExists) {
  attachCache();
  dns_search_add(ctx_, "one");
  dns_search_add(ctx_, "two");
  open("", {[](const TestQuery& query) {
         return TestReply{.flags = query.name() == "h.two" ? DNS_NOERROR : DNS_NXDOMAIN};
       }});
  EXPECT_EQ(ask("x.y").status, DNS_E_NXDOMAIN);
  EXPECT_THAT(asked_, ElementsAre("0 1 x.y", "0 1 x.y.one", "0 1 x.y.two"));
  EXPECT_EQ(ask("h").status, DNS_E_NODATA);
  EXPECT_THAT(asked_, ElementsAre("0 1 h.one", "0 1 h.two", "0 1 h"));
  EXPECT_EQ(ask("h").status, DNS_E_NODATA);
  EXPECT_THAT(asked_, ElementsAre());
  ask("g.");
  EXPECT_THAT(asked_, ElementsAre("0 1 g"));
}

TEST_F(DnsResolver, EqualQuestionsShareAQueryButNotAcrossZones) {
  open("shsize:8", {answers});
  std::vector<std::string> owners;
  const auto submit = [&](const char* zone) {
    return dns_submit(ctx_, {{wire("1"), DNS_A}, DNS_A, 0, wire(zone)},
                      [&](const dns_outcome& ended) { owners.push_back(ended.answer.cname); });
  };
  const dns_handle cancelled = submit("a");
  for (const char* zone : {"A", "a", "b"}) submit(zone);
  EXPECT_EQ(dns_query_cancel(ctx_, cancelled), DNS_OK);
  EXPECT_EQ(dns_query_cancel(ctx_, submit("c")), DNS_OK);
  runUntil([] { return false; });
  EXPECT_THAT(asked_, ElementsAre("0 1 1.a", "0 1 1.b"));
  EXPECT_THAT(owners, ElementsAre("1.a", "1.a", "1.b"));
}

TEST_F(DnsResolver, TellsWhatAQueryAsksAndForWhomUntilItEnds) {
  open("shsize:8", {answers});
  int calls = 0;
  std::vector<dns_handle> handles;
  for (const int parser : {DNS_PKT, DNS_A}) {
    handles.push_back(dns_submit(
        ctx_, {{wire("a"), DNS_A, DNS_CLASS_IN}, parser, DNS_NO_RECURSION, wire("zone"), {}, &handles},
        [&](const dns_outcome&) { ++calls; }));
    const dns_handle handle = handles.back();
    EXPECT_EQ(dns_query_name(ctx_, handle), wire("a.zone"));
    EXPECT_EQ(dns_query_type(ctx_, handle), DNS_A);
    EXPECT_EQ(dns_query_class(ctx_, handle), DNS_CLASS_IN);
    EXPECT_EQ(dns_query_flags(ctx_, handle), DNS_NO_RECURSION);
    EXPECT_EQ(dns_query_parser(ctx_, handle), parser);
    EXPECT_EQ(dns_query_user_data(ctx_, handle), &handles);
  }
  dns_query_callback(ctx_, handles[0])({});
  EXPECT_EQ(calls, 1);
  runUntil([] { return false; });
  EXPECT_EQ(calls, 3);
  EXPECT_EQ(dns_query_type(ctx_, handles[0]), 0);
  EXPECT_FALSE(dns_query_callback(ctx_, handles[0]));
}

TEST_F(DnsResolver, AnswersFromItsCacheUntilThatExpires) {
  attachCache();
  dns_cache_set_option(*ctx_.answer_cache, DNS_CACHE_FLAGS, INT32_MIN);
  open("", {says({{nameRecord("a", DNS_CNAME, "b"), addressRecord("b", "192.0.2.1", 30)}})});
  EXPECT_EQ(ask("a", DNS_CACHE_ONLY).status, DNS_E_TEMPFAIL);
  const dns_outcome first = ask("a"), second = ask("a");
  EXPECT_TRUE(second.from_cache && !first.from_cache && first.answer == second.answer);
  EXPECT_FALSE(ask("a", DNS_SKIP_CACHE).from_cache);
  elapsed_ += 31'000;
  EXPECT_TRUE(ask("a", DNS_CACHE_ONLY).from_cache);
  EXPECT_FALSE(ask("a").from_cache);
}

TEST_F(DnsResolver, RefusesWhatCannotBeAskedAndEndsTheRestAtTheClose) {
  std::vector<int64_t> delays;
  ctx_.timer_callback = [&](dns_time delay) { delays.push_back(delay.roundedMilliseconds()); };
  open("", {nullptr});
  EXPECT_EQ(ask("a..b").status, DNS_E_BADQUERY);
  EXPECT_EQ(ask("a", DNS_SINGLE_SERVER).status, DNS_E_UNSUPPORTED);
  EXPECT_EQ(dns_lookup_srv(ctx_, "a.b", "tcp", "org").status, DNS_E_BADQUERY);
  EXPECT_EQ(dns_srv_request("ldap", "tcp", "org.", 0).question.name, wire("_ldap._tcp.org"));
  int status = DNS_OK;
  dns_ask_rev4(ctx_, 0xc0000201, [&](const dns_outcome& ended) { status = ended.status; });
  runUntil([] { return true; });
  EXPECT_THAT(asked_, ElementsAre("0 1 1.2.0.192.in-addr.arpa"));
  dns_ctx_close(ctx_);
  EXPECT_EQ(status, DNS_E_TEMPFAIL);
  EXPECT_THAT(delays, ElementsAre(0, 4000, INT32_MAX));
}

// ---- From the roots down; the first server is the root

TestReply referral(const char* zone, const char* server, const char* glue = nullptr) {
  TestReply reply{{}, {nameRecord(zone, DNS_NS, server)}};
  if (glue) reply.additional = {addressRecord(server, glue)};
  return reply;
}

TEST_F(DnsResolver, FollowsDelegationsAndRemembersThem) {
  attachCache();
  open("", {says(referral("org", "ns.org", "127.0.0.2")), says(referral("b.org", "ns.b.org", "127.0.0.3")),
            answers});
  EXPECT_EQ(ask("a.b.org", DNS_ITERATE).status, DNS_OK);
  EXPECT_THAT(asked_, ElementsAre("0 1 a.b.org", "0 2 a.b.org", "0 3 a.b.org"));
  const dns_outcome whole = ask(dns_packet_request("c.b.org", DNS_A, DNS_ITERATE));
  EXPECT_THAT(asked_, ElementsAre("0 3 c.b.org"));
  EXPECT_THAT(dns_msg_iter(whole.answer.items.at(0).data).header().counts, ElementsAre(1, 1, 1, 1));
}

TEST_F(DnsResolver, NothingThatIsSaidUnaskedAnswersAQuestion) {
  attachCache();
  open("", {[](const TestQuery& query) {
         TestReply reply = query.address();
         reply.authority = {nameRecord("org", DNS_NS, "2.0.0.127.bl.org")};
         reply.additional = {addressRecord("2.0.0.127.bl.org", "127.0.0.2"),
                             addressRecord("bank.org", "127.0.0.2")};
         return reply;
       }});
  for (const char* name : {"a.org", "2.0.0.127.bl.org", "bank.org"}) {
    EXPECT_EQ(ipToString(dns_read_u32(ask(name).answer.items.at(0).data)), "192.0.2.1") << name;
    EXPECT_EQ(asked_.size(), 1u);
  }
  EXPECT_EQ(ask(dns_text_request("org", DNS_NS)).status, DNS_E_NODATA);
  const auto leadsToServers = [this](const char* name) {
    return dns_cache_lookup(*ctx_.recursion_cache, wire(name), DNS_A, now().clock).has_value();
  };
  EXPECT_TRUE(leadsToServers("2.0.0.127.bl.org"));
  EXPECT_FALSE(leadsToServers("bank.org"));
}

TEST_F(DnsResolver, BelievesAServerOnlyAboutItsOwnZone) {
  attachCache();
  const auto root = [](const TestQuery& query) {
    return query.name().ends_with("org") ? referral("org", "ns.org", "127.0.0.2")
                                         : query.address("127.0.0.3");
  };
  open("", {root, says(referral("b.org", "ns.net", "127.0.0.2")), answers});
  EXPECT_EQ(ask("a.b.org", DNS_ITERATE).status, DNS_OK);
  EXPECT_THAT(asked_, ElementsAre("0 1 a.b.org", "0 2 a.b.org", "0 1 ns.net", "0 3 a.b.org"));

  scripts_[1] = says({{nameRecord("c.org", DNS_CNAME, "bank.net"), addressRecord("bank.net", "6.6.6.6")}});
  const dns_answer answer = ask("c.org", DNS_ITERATE).answer;
  EXPECT_EQ(answer.qname + ' ' + answer.cname + ' ' + ipToString(dns_read_u32(answer.items.at(0).data)),
            "c.org bank.net 127.0.0.3");

  for (const TestReply& lame :
       {referral("org", "ns.org"), referral("net", "ns.org"), TestReply{{}, {soaRecord("net")}}}) {
    scripts_[1] = says(lame);
    EXPECT_EQ(ask("d.org", DNS_ITERATE).status, DNS_E_TEMPFAIL);
    EXPECT_THAT(asked_, ElementsAre("0 2 d.org"));
  }
  EXPECT_TRUE(events_.contains(DNS_TRACE_LAME) && events_.contains(DNS_TRACE_FOREIGN_SOA));
}

TEST_F(DnsResolver, GivesUpOnEndlessAliasesAndDelegations) {
  open("maxalias:5 maxchild:2", {[](const TestQuery& query) {
         return TestReply{{nameRecord(query.name(), DNS_CNAME, query.name() + 'x')}};
       }});
  EXPECT_EQ(ask("a", DNS_ITERATE).status, DNS_E_TEMPFAIL);
  EXPECT_EQ(asked_.size(), 6u);
  scripts_[0] = says(referral("org", "ns.org"));
  EXPECT_EQ(ask("a.org", DNS_ITERATE).status, DNS_E_TEMPFAIL);
  EXPECT_THAT(asked_, ElementsAre("0 1 a.org", "0 1 ns.org", "0 1 ns.org"));
}

}  // namespace
}  // namespace Quellex
