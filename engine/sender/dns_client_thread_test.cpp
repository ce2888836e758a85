/*
 * Exercises the DNS client, and the inquiry built on it, against name servers and a tunnel whose
 * replies the tests script. A test sets up its server if it needs one, then a host that points at
 * it, takes the client from the host, and compares the state and answer text left in the
 * questions. Options changed before the first question shape the cache and the look-up service; a
 * few also count when changed later. Where a test needs a client with another site, it ends the
 * old one first.
 */
#include "engine/sender/dns_client.h"

#include <gmock/gmock.h>

#include <future>
#include <random>

#include "engine/dns/payload/tunnel.h"
#include "engine/dns/resolver/test_server.h"
#include "engine/sender/dns_inquiry.h"
#include "engine/sender/test_dns_host.h"
#include "platform/file.h"
#include "platform/test_support.h"

namespace Quellex {
namespace {

using namespace std::chrono_literals;
using platform::comesTrue;
using testing::ElementsAre;

std::vector<std::string> outcomes(const std::vector<QXDnsQuery>& queries) {
  std::vector<std::string> texts;
  for (const QXDnsQuery& query : queries) texts.push_back(intToString(query.state) + ' ' + query.answerText);
  return texts;
}

// A name that begins with an address has that address, with the TTL 30; one that begins with "silent" has no
// answer.
void echo(ScriptedNameServer& server, const TestQuery& query) {
  const std::string name = query.name();
  if (!name.starts_with("silent"))
    server.reply(query, query.address(name.substr(0, name.find_first_not_of("0123456789.") - 1), 30));
}

// Works on its own copy, which stays in place until resolve() has returned, so callers can pass
// temporaries and compare several results.
QXDnsQuery ask(TestDnsHost& host, QXDnsQuery query, platform::Timeout wait = 20s) {
  host.client().resolve({&query, 1}, wait);
  return query;
}

TEST(DnsClient, MakesNamesOfQuestions) {
  // Blanks and the line break are trimmed before the labels are reversed.
  EXPECT_EQ(QXDnsQuery(" 192.0.2.7\r\n", "z.test", QXDnsQuery::addressList).queryName, "7.2.0.192.z.test");
  // A txt question is wanted here, but list modes force type a, hence the 1 at the end of the
  // expected text.
  const QXDnsQuery domain("a.org", "z.test", QXDnsQuery::domainList, QXDnsQuery::txt);
  EXPECT_EQ(domain.queryName + intToString(domain.type), "a.org.z.test1");
}

TEST(DnsClient, TakesTextsAndNamesAsItsCallersNeedThem) {
  // Every question gets the same records, so the client has to pick those that fit the name and
  // type it asked for.
  ScriptedNameServer server([](ScriptedNameServer& self, const TestQuery& query) {
    self.reply(query, {{textRecord("two", "\"v=spf1 -all\""), textRecord("two", "SPF2.0/pra"),
                        textRecord("two", "x"), textRecord("old", "spf2.0/pra"),
                        nameRecord("two", DNS_MX, "Mail.Org"), addressRecord("two", "192.0.2.1"),
                        addressRecord("two", "208.67.222.123")}});
  });
  TestDnsHost host(server.text());
  host.spfList["listed"] = "v=spf1 +all";
  const auto txt = [&](const char* name) {
    return ask(host, QXDnsQuery(name, "", QXDnsQuery::plain, QXDnsQuery::txt));
  };
  // This one comes from the spf_list option, which is why the server has counted no query yet.
  EXPECT_THAT(txt("listed").txtStrings, ElementsAre("v=spf1 +all"));
  EXPECT_EQ(server.queries(), 0);
  // The quotes are gone and the SPF2.0 record is left out, while "x" stays although it is no SPF
  // record.
  EXPECT_THAT(txt("two").txtStrings, ElementsAre("v=spf1 -all", "x"));
  EXPECT_THAT(outcomes({txt("old"), ask(host, QXDnsQuery("two", "", QXDnsQuery::plain, QXDnsQuery::mx))}),
              ElementsAre("1 ", "1 mail.org"));
  const QXDnsQuery redirected = ask(host, QXDnsQuery("two"));
  EXPECT_TRUE(redirected.state == QXDnsQuery::failed && redirected.addresses.empty());
}

TEST(DnsClient, TheMakersListsMayAskForPatience) {
  ScriptedNameServer server(echo);
  TestDnsHost host(server.text());
  const auto list = [&](const char* answer, std::string zone) {
    return ask(host, QXDnsQuery(answer, zone + ".feed.test", QXDnsQuery::domainList));
  };
  // With the host's initial options this code settles the question at once. The same kind of code
  // is tried again below with retries at 3, under another address so that the cache can't answer.
  EXPECT_EQ(list("127.0.0.255", "lbl8").state, QXDnsQuery::answered);
  host.change([](EngineSettings& all) { all.dns.dns_server_retries = 3; });
  std::vector queries = {list("127.0.1.255", "lbl8"), list("62.0.0.201", "lbl8"),
                         list("127.0.0.100", "dnsbl7"), list("127.2.0.100", "dnsbl7"),
                         list("127.0.0.255", "other")};
  EXPECT_THAT(outcomes(queries), ElementsAre("0 127.0.1.255", "0 62.0.0.201", "0 127.0.0.100",
                                             "1 127.2.0.100", "1 127.0.0.255"));
  bool stillOpen = false;
  // echo() gives a TTL of 30. With 31 seconds left a new attempt after 30 still fits; with 30 left
  // it doesn't, so the provisional answers are accepted and nothing stays open.
  EXPECT_EQ(host.client().listRetryDelay(queries, 31, stillOpen), 30);
  EXPECT_TRUE(stillOpen);
  EXPECT_EQ(host.client().listRetryDelay(queries, 30, stillOpen), 0);
  EXPECT_FALSE(stillOpen);

  // Takes effect on the running client, but for the lbl8 zone alone: its question now misses the
  // scripted server and gets no text within 50 ms, while dnsbl7 is still answered there.
  host.change([](EngineSettings& all) { all.blockLists.lbl8server_ip = "127.0.83.1"; });
  EXPECT_EQ(ask(host, QXDnsQuery("1.1.1.1.lbl8.feed.test"), 50ms).answerText, "");
  EXPECT_EQ(list("1.1.1.1", "dnsbl7").answerText, "1.1.1.1");
}

QXDnsQuery inquire(TestDnsHost& host, QXDnsQuery query) {
  DnsInquiry(host.client(), host.settings.get()->dns, 20s).ask({&query, 1});
  return query;
}

TEST(DnsInquiry, AProvisionalAnswerCountsWhenNoAttemptIsLeft) {
  ScriptedNameServer server(echo);
  TestDnsHost host(server.text());
  // Retries of 1 and 2 both give one attempt, 3 gives two. Even then the first look settles it,
  // because the TTL of 30 outlasts the 20 seconds of the inquiry. Each turn uses a new address, so
  // no earlier answer can come from the cache.
  for (const int retries : {1, 2, 3}) {
    host.change([=](EngineSettings& all) { all.dns.dns_server_retries = retries; });
    const std::string answer = formatString("62.0.%d.201", retries);
    EXPECT_THAT(outcomes({inquire(host, QXDnsQuery(answer, "lbl8.feed.test", QXDnsQuery::domainList))}),
                ElementsAre("1 " + answer));
  }
}

TEST(DnsInquiry, AWishForTheTunnelCountsOnlyWhereThereIsOne) {
  ScriptedNameServer server(echo);
  TestDnsHost host(server.text());
  host.change([](EngineSettings& all) { all.dns.orvel_override = "yes"; });
  // An empty response answers nothing, so the question stays open although the name server would
  // have known the address.
  host.tunnel = [](std::string_view, const std::string&) { return ""; };
  EXPECT_EQ(inquire(host, QXDnsQuery("1.2.3.4.x")).state, QXDnsQuery::open);
  // The client has to end before the site changes, since it keeps the tunnel's host as a constant
  // member.
  host.endClient();
  host.site = {};
  EXPECT_EQ(inquire(host, QXDnsQuery("1.2.3.4.x")).answerText, "1.2.3.4");
}

TEST(DnsClient, ALateAnswerServesTheNextMessage) {
  TestNameServer server;
  TestDnsHost host("127.0.0.1:" + intToString(server.endpoint().port));
  EXPECT_EQ(ask(host, QXDnsQuery("late"), 10ms).state, QXDnsQuery::open);
  EXPECT_EQ(std::tuple(host.sent.load(), host.timedOut.load(), host.unanswered.load()),
            std::tuple(1u, 1u, 1u));
  // The query is taken only after the asker has given up, so the reply can reach nobody but the
  // cache.
  const TestQuery query = server.take().value();
  server.reply(query, query.address());
  QXDnsQuery again("late");
  // Looks into the cache alone, without waiting, and repeats that until the reply has been stored.
  EXPECT_TRUE(comesTrue([&] { return host.client().resolve({&again, 1}, 0s, true), again.fromCache; }));
  EXPECT_EQ(again.answerText, "192.0.2.1");
}

TEST(DnsClient, OtherRoundsRunWhileOneIsUnderWayAndAStopEndsIt) {
  ScriptedNameServer server(echo);
  TestDnsHost host(server.text());
  QXDnsQuery silent("silent");
  const auto round = host.client().send({&silent, 1}, 100s, false, false);
  EXPECT_EQ(ask(host, QXDnsQuery("1.2.3.4.x")).answerText, "1.2.3.4");
  // The future is destroyed before the round, and its destructor waits for the thread, so the
  // round can't vanish during wait(). The 20 seconds below are far less than the round's 100, so
  // only stop() can have ended it in time.
  auto waiting = std::async([&] { round->wait(); });
  host.client().stop();
  EXPECT_EQ(waiting.wait_for(20s), std::future_status::ready);
}

TEST(DnsClient, AFullTableFailsOnlyTheQuestionsWithoutASlot) {
  TestNameServer server;
  TestDnsHost host("127.0.0.1:" + intToString(server.endpoint().port));
  // Two slots for three questions: a and b get them, and c fails at once with state 2.
  host.change([](EngineSettings& all) { all.dns.dnscache_query_table_size = 2; });
  std::vector queries = {QXDnsQuery("a"), QXDnsQuery("b"), QXDnsQuery("c")};
  const auto round = host.client().send(queries, 10ms, false, false);
  const TestQuery first = server.take().value();
  server.reply(first, first.address());
  EXPECT_EQ(ask(host, QXDnsQuery("a")).answerText, "192.0.2.1");
  // The cache has it a moment before the node.
  const TestQuery second = server.take().value();
  server.reply(second, {.flags = DNS_NXDOMAIN});
  ask(host, QXDnsQuery("b"));
  // When b has been answered, a's slot has its reply too. That of b may lag behind the cache, so
  // only a and c are compared.
  round->wait();
  EXPECT_EQ(outcomes(queries)[0] + ", " + outcomes(queries)[2], "1 192.0.2.1, 2 ");
}

TEST(DnsClient, WithoutAServiceTheSystemAnswersInTime) {
  TestDnsHost host;
  // Without room for any query the service can't start, and the system's resolver has to answer.
  host.change([](EngineSettings& all) { all.dns.dnscache_query_table_size = 0; });
  const QXDnsQuery text("127.0.0.9", "", QXDnsQuery::plain, QXDnsQuery::txt);  // needs no name server
  EXPECT_THAT(outcomes({ask(host, text), ask(host, text, 0s)}), ElementsAre("1 127.0.0.9", "0 "));
}

TEST(DnsClient, TunnelAnswersReachOnlyTheirOwnQuestions) {
  TestDnsHost host;
  host.tunnel = [](std::string_view body, const std::string& url) {
    EXPECT_EQ(url, "http://tunnel.test:8080/resolve2");
    dnstunp_payload response{kDnstunpResponseSize};
    dnstunp_query query;
    for (dns_bytes in(body); dnstunp_request_next(in, query) == DNSTUNP_OK;) {
      const std::string name(query.name);
      TestReply reply{{addressRecord(name, "192.0.2." + name.substr(1))}};
      // Each of these names spoils its answer in one way: n1 is labelled as n2, n2 has the wrong
      // type, n3 is a server failure, and n5 holds a packet about n6. They stay open. Only n4, a
      // name that doesn't exist, counts as answered, without text.
      if (name == "n1") query.name = "n2";
      if (name == "n2") query.type = DNS_MX;
      if (name == "n3") reply = {.flags = DNS_SERVFAIL};
      if (name == "n4") reply = {.flags = DNS_NXDOMAIN};
      dnstunp_response_add_packet(response, query, reply.packet({wire(name == "n5" ? "n6" : name), DNS_A}));
    }
    // An answer that nobody asked for. It must not reach n51, which is among the caller's
    // questions.
    dnstunp_response_add_packet(response, {DNS_A, "n51"},
                                TestReply{{addressRecord("n51", "6.6.6.6")}}.packet({wire("n51"), DNS_A}));
    return response.bytes;
  };
  // No DNS name can be this long, so the question stays open, yet it must not hinder those behind
  // it. It also makes the index of each later text equal to the number in its name.
  std::vector queries = {QXDnsQuery(std::string(600, 'x'))};
  for (int i = 1; i <= 60; ++i) queries.emplace_back("n" + intToString(i));
  EXPECT_TRUE(host.client().useTunnel(queries));
  host.client().resolve(queries, 20s, false, true);
  const auto texts = outcomes(queries);
  EXPECT_THAT(std::vector(texts.begin(), texts.begin() + 7),
              ElementsAre("0 ", "0 ", "0 ", "0 ", "1 ", "0 ", "1 192.0.2.6"));
  EXPECT_EQ(texts[50] + texts[51], "1 192.0.2.500 ");
  EXPECT_TRUE(ask(host, QXDnsQuery("n4")).fromCache);

  // After one exchange these questions don't want the tunnel again, unless the option insists on
  // it.
  EXPECT_FALSE(host.client().useTunnel(queries));
  host.change([](EngineSettings& all) { all.dns.orvel_override = "yes"; });
  EXPECT_TRUE(host.client().useTunnel(queries));
  host.endClient();
  host.site = {};
  host.tunnel = nullptr;
  EXPECT_FALSE(host.client().useTunnel(queries));
  // Asks for the tunnel where there is none; the call has to return all the same.
  host.client().resolve(queries, 20s, false, true);
}

TEST(DnsClient, EightThreadsOutlastAServerThatDropsDelaysAndForges) {
  ScriptedNameServer server(
      [random = std::minstd_rand()](ScriptedNameServer& self, const TestQuery& query) mutable {
        const TestReply lie = query.address("6.6.6.6");
        // The first forgery has the right question under a wrong id, the second the right id with
        // another question. Neither may be taken for the answer.
        if (random() % 4 == 0) self.send(query, lie.packet(query.question, query.header.id ^ 0x100));
        if (random() % 4 == 0) self.send(query, lie.packet({wire("other"), DNS_A}, query.header.id));
        const std::string name = query.name();
        if (random() % 20 != 0)
          self.reply(query, query.address(name.substr(0, name.size() - 2)), random() % 8);
      });
  TestDnsHost host(server.text());
  // Kept tight on purpose: eight threads with 8 questions each can want 64 slots where there are
  // 48, and 500 names don't fit 100 cache entries.
  host.change([](EngineSettings& all) {
    all.dns.dnscache_query_table_size = 48;
    all.dns.dnscache_nsock = 16;
    all.dns.dnscache_max_entries = 100;
  });
  const auto descriptors = [] { return platform::listFolder("/proc/self/fd")->size(); };
  constexpr size_t kBellAndPoller = 2, kSocketsKept = 8;
  // Counted before the client is first used, so what it may keep open is added by hand.
  const size_t idle = descriptors() + kBellAndPoller + kSocketsKept;
  QXDnsClient& client = host.client();

  std::vector<std::jthread> threads;
  for (unsigned seed = 1; seed <= 8; ++seed) {
    threads.emplace_back([&, seed, random = std::minstd_rand(seed)]() mutable {
      for (int turn = 0; turn < 40; ++turn) {
        std::vector<QXDnsQuery> queries;
        while (queries.size() < 8) queries.emplace_back(ipToString(0x0a000000 + random() % 500) + ".x");
        // On a busy machine only the patient one is sure to hear an answer.
        const std::chrono::milliseconds patience(seed == 1 && turn == 1 ? 60'000 : random() % 40);
        const auto round = client.send(queries, patience, false, false);
        // Every fifth turn drops its round without waiting, while its queries are still under way.
        if (round && turn % 5 != 0) round->wait();
        for (const QXDnsQuery& query : queries)
          EXPECT_EQ(query.answerText + ".x", query.state == QXDnsQuery::answered ? query.name : ".x");
      }
    });
  }
  // Joins the threads, so nothing is asked any more when the counting starts.
  threads.clear();
  EXPECT_GT(host.answered, 0u);

  // What was dropped is awaited for up to three rounds.
  EXPECT_TRUE(comesTrue([&] { return descriptors() <= idle; })) << descriptors() - idle << " too many";
  // None gives its slot back before the last has one.
  std::vector<QXDnsQuery> everySlot;
  while (everySlot.size() < 48) everySlot.emplace_back(ipToString(0x0b000000 + everySlot.size()) + ".x");
  // These 48 names are new to the cache, so each needs a slot of its own; one that was never given
  // back would show as a failed question.
  EXPECT_TRUE(client.send(everySlot, 60s, false, false));
  EXPECT_EQ(std::ranges::count(everySlot, int{QXDnsQuery::failed}, &QXDnsQuery::state), 0);
}

}  // namespace
}  // namespace Quellex
