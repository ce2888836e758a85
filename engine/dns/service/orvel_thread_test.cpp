/*
 * Runs the service against name servers inside the test, which answer a question when the test
 * tells them to. The fixture makes a context that points at server_. A test then subscribes
 * questions, takes them from the server, replies, waits on the node and copies its answers. As the
 * test decides when a reply comes, it can look at a node between two replies. Calls that block
 * until a reply run in std::async, so that the test's own thread is free to answer.
 */
#include <gmock/gmock.h>

#include <fstream>
#include <future>

#include "engine/base/files.h"
#include "engine/base/test_folder.h"
#include "engine/dns/cache/replies.h"
#include "engine/dns/resolver/test_server.h"
#include "engine/dns/service/queries.h"

namespace Quellex {
namespace {

using namespace std::chrono_literals;
using platform::Deadline;
using testing::ElementsAre;

class Orvel : public testing::Test {
 protected:
  void make(int slots = 8) {
    ASSERT_EQ(orvel_init(ctx_, slots, 100'000), ORVEL_OK);
    // Must come before orvel_set_dns_server below, whose port 0 takes this option.
    orvel_set_opt(*ctx_, ORVEL_DNS_PORT, server_.endpoint().port);
    orvel_set_opt(*ctx_, ORVEL_TIMEOUT, 60'000);  // no question comes twice, however late the test is
    // Lets tests end with unanswered questions: destroying the context doesn't wait for them.
    orvel_set_opt(*ctx_, ORVEL_CLOSE_FAST, 1);
    orvel_set_dns_server(*ctx_, "127.0.0.1", 0, true);
  }
  void open(int slots = 8) {
    make(slots);
    ASSERT_EQ(orvel_open(*ctx_), ORVEL_OK);
  }
  // Gives null when there is no node; the reason is then in result_. The 10 ms are for a slot to
  // become free in a full table.
  orvel_query_node* subscribe(std::string_view text, int type = DNS_A, uint32_t flags = 0) {
    orvel_query_node* node = nullptr;
    result_ = orvel_subscribe_node_text(*ctx_, type, text, flags, Deadline(10ms), node);
    return node;
  }
  int wait(orvel_query_node* node, int kind = ORVEL_WAIT_ALL_ZONES) {
    return orvel_wait_node(*ctx_, node, kind, Deadline(20s));
  }
  std::vector<orvel_answer> answersOf(orvel_query_node* node) {
    std::vector<orvel_answer> answers;
    result_ = orvel_copy_answer(*ctx_, *node, answers);
    return answers;
  }
  // Answers whichever question comes next and returns its name, so that callers can check the
  // order of the questions.
  std::string answerNext(std::string_view address = "192.0.2.1") {
    const TestQuery query = server_.take().value();
    server_.reply(query, query.address(address));
    return query.name();
  }

  // Members are destroyed from the last to the first, so the context closes before the server it
  // asks and the folder go away.
  TestFolder folder_;
  TestNameServer server_;
  std::unique_ptr<orvel_context> ctx_;
  int result_ = ORVEL_OK;
};

TEST_F(Orvel, OptionsHaveBoundsAndWaitForTheirCache) {
  EXPECT_EQ(orvel_init_ext(ctx_, 8, 0, 0, false), ORVEL_BAD_PARAMETER);
  ASSERT_EQ(orvel_init(ctx_, 8), ORVEL_OK);
  EXPECT_EQ(orvel_set_opt(*ctx_, ORVEL_MAX_PACKET, 511), ORVEL_BAD_PARAMETER);
  // No cache is attached yet, so the value is just recorded. Attaching one below must bring both
  // the 77 and the flag that keeps negative answers.
  EXPECT_EQ(orvel_set_opt(*ctx_, ORVEL_NEGATIVE_TTL, 77), ORVEL_OK);
  const auto cache = std::make_shared<dns_cache>(dns_store_shape{1000});
  orvel_set_ext_cache(*ctx_, DNS_ANSWER_CACHE, cache);
  EXPECT_EQ(dns_cache_get_option(*cache, DNS_CACHE_DEFAULT_TTL), 77);
  EXPECT_EQ(dns_cache_get_option(*cache, DNS_CACHE_FLAGS), int32_t{DNS_CACHE_KEEP_NEGATIVE});
  EXPECT_EQ(orvel_add_dns_server(*ctx_, "192.0.2.1", 65535), ORVEL_BAD_PARAMETER);

  subscribe("a");
  EXPECT_EQ(result_, ORVEL_SERVER_ERROR);
  orvel_open(*ctx_);
  EXPECT_EQ(orvel_set_opt(*ctx_, ORVEL_NTRIES, 1), ORVEL_SERVER_ERROR);
  // Three refusals: a list type without zones, a type without a parser, and a number beyond the 16
  // bits of a DNS type.
  for (const auto& [type, result] :
       {std::pair<int, int>{BL_IP, ORVEL_NO_ZONES}, {99, ORVEL_NO_PARSER}, {70'000, ORVEL_BAD_PARAMETER}}) {
    subscribe("192.0.2.1", type);
    EXPECT_EQ(result_, result);
  }
  EXPECT_EQ(orvel_type_name(51) + orvel_type_name(BL_A6) + orvel_type_name(65), "DNS_NSEC3PARAMBL_A6");
  EXPECT_EQ(orvel_type_by_name("dns_nsap_ptr"), 23);
}

TEST_F(Orvel, FindsItsServersByHostOrZoneWithinTheTime) {
  make();
  EXPECT_EQ(orvel_set_dns_server(*ctx_, "silent.test", 0, true, 10ms), ORVEL_TIMED_OUT);
  EXPECT_THAT(orvel_get_dns_servers(*ctx_), ElementsAre(server_.endpoint()));
  // Takes away the question for silent.test, which would otherwise be taken for the first one
  // about zone.test.
  server_.take();
  auto set = std::async([&] { return orvel_set_dns_server(*ctx_, "zone.test", 5353, false); });
  // Both hosts are then asked for one after the other, and their addresses go into the list in
  // that order with the given port 5353; 0xc0000201 is 192.0.2.1.
  server_.reply(server_.take().value(),
                {{nameRecord("zone.test", DNS_NS, "a.test"), nameRecord("zone.test", DNS_NS, "b.test")}});
  EXPECT_EQ(answerNext("192.0.2.1"), "a.test");
  EXPECT_EQ(answerNext("192.0.2.2"), "b.test");
  EXPECT_EQ(set.get(), ORVEL_OK);
  EXPECT_THAT(orvel_get_dns_servers(*ctx_),
              ElementsAre(platform::Endpoint{0xc0000201, 5353}, platform::Endpoint{0xc0000202, 5353}));
}

TEST_F(Orvel, GoesAlongWithTheSystemsServers) {
  const std::string file = folder_ / "resolv.conf";
  const auto name = [&](const char* server) { writeStringToFile(std::string("nameserver ") + server, file); };
  TestNameServer elsewhere({platform::kLoopbackAddress + 1, server_.endpoint().port});
  make();
  name("127.0.0.2");
  // make() chose a server and so cleared resolver_file, which leaves nothing to refresh from.
  EXPECT_FALSE(dns_ctx_refresh_servers(ctx_->resolver)) << "a server was chosen";

  name("127.0.0.1");
  // Gives the resolver a file again, so that from here on its servers follow what the file says.
  dns_ctx_init(ctx_->resolver, file);
  orvel_open(*ctx_);
  orvel_query_node* underWay = subscribe("a");
  ASSERT_TRUE(server_.take());
  name("127.0.0.2");
  const TestQuery again = elsewhere.take().value();
  elsewhere.reply(again, again.address());
  EXPECT_EQ(wait(underWay), ORVEL_OK);
  EXPECT_EQ(answersOf(underWay).size(), 1u);
  writeStringToFile("", file);
  subscribe("b");
  EXPECT_TRUE(elsewhere.take()) << "better than none";
}

TEST_F(Orvel, AsksAServerForItsPreferences) {
  make();
  orvel_set_opt(*ctx_, ORVEL_BSC_SIZE, 10);
  EXPECT_EQ(orvel_set_pref_zone(*ctx_, "a..b"), ORVEL_DNS_ERROR);
  EXPECT_EQ(orvel_set_pref_zone(*ctx_, "pref"), ORVEL_OK);
  EXPECT_EQ(orvel_add_pref_server(*ctx_, platform::kLoopbackAddress), ORVEL_OK);
  orvel_open(*ctx_);
  subscribe("a");
  EXPECT_EQ(server_.take().value().name(), "a");
  EXPECT_EQ(server_.take().value().name(), "1.0.0.127.pref");
}

TEST_F(Orvel, AListQuestionIsAskedUnderEachZone) {
  make();
  // Zones are numbered from 1 in the order they are added, so two.test is zone 2 below.
  for (const char* zone : {"one.test", "two.test"}) orvel_zonesmap_add(*ctx_, BL_IP, zone);
  orvel_open(*ctx_);
  orvel_query_node* node = subscribe("192.0.2.7", BL_IP);
  const TestQuery first = server_.take().value();
  EXPECT_EQ(first.name(), "7.2.0.192.one.test");
  EXPECT_EQ(wait(node, ORVEL_WAIT_ASKING), ORVEL_OK);
  answersOf(node);
  EXPECT_EQ(result_, ORVEL_NO_DATA);
  // The first question is held back, so this answers the one for two.test, and zone 2 is complete
  // before zone 1.
  answerNext();
  ASSERT_EQ(wait(node, ORVEL_WAIT_FIRST_ZONE), ORVEL_OK);
  EXPECT_EQ(answersOf(node).at(0).zone, 2);
  EXPECT_EQ(orvel_wait_node(*ctx_, node, ORVEL_WAIT_ALL_ZONES, Deadline(1ms)), ORVEL_TIMED_OUT);
  server_.reply(first, {.flags = DNS_NXDOMAIN});
  ASSERT_EQ(wait(node), ORVEL_OK);
  const auto answers = answersOf(node);
  EXPECT_EQ(std::pair(answers.at(0).status, answers.at(1).answer.cname),
            std::pair(int{ORVEL_NXDOMAIN}, std::string("7.2.0.192.two.test")));
}

TEST_F(Orvel, EqualQuestionsShareASlotAndEverySlotComesBack) {
  open(2);
  // Type 99 has no parser, which ORVEL_RAW_PACKET makes up for: the answer arrives as DNS_PKT.
  orvel_query_node *a = subscribe("a"), *b = subscribe("b", 99, ORVEL_RAW_PACKET);
  EXPECT_EQ(subscribe("A"), a);
  EXPECT_EQ(subscribe("c"), nullptr);
  EXPECT_EQ(result_, ORVEL_TIMED_OUT);
  for (orvel_query_node* node : {a, a}) orvel_unsubscribe_node(*ctx_, *node);
  EXPECT_EQ(orvel_nactive(*ctx_), 2u) << "the server still works on it";

  std::vector<orvel_answer> answers;
  // Both slots are taken, so c must wait. It gets the slot of a once that answer is in, as b is
  // still held; hence the order a, b, c.
  auto waitsForSlot = std::async([&] { return orvel_query(*ctx_, DNS_A, "c", answers, 20s); });
  for (const char* name : {"a", "b", "c"}) EXPECT_EQ(answerNext(), name);
  EXPECT_EQ(waitsForSlot.get(), ORVEL_OK);
  EXPECT_EQ(answersOf(b).at(0).type, DNS_PKT);
  orvel_unsubscribe_node(*ctx_, *b);
  EXPECT_EQ(orvel_query(*ctx_, DNS_A, "a", answers, 20s), ORVEL_OK);
  EXPECT_EQ(answers.at(0).source, orvel_answer::cache);
  EXPECT_EQ(orvel_nactive(*ctx_), 0u);
}

TEST_F(Orvel, AFailedNodeStaysWithItsHolder) {
  make();
  orvel_set_opt(*ctx_, ORVEL_TIMEOUT, 10);
  orvel_open(*ctx_);
  orvel_query_node* nodes[2] = {};
  for (orvel_query_node*& node : nodes) {
    ASSERT_EQ(orvel_subscribe_node_server(*ctx_, DNS_A, wire("a"), server_.endpoint(), 0, Deadline(0s), node),
              ORVEL_OK);
    // The wait succeeds because the node is done; that it failed shows when its answers are
    // copied.
    EXPECT_EQ(wait(node), ORVEL_OK);
  }
  for (orvel_query_node* node : nodes) {
    answersOf(node);
    EXPECT_EQ(result_, ORVEL_SERVER_ERROR);
    orvel_unsubscribe_node(*ctx_, *node);
  }
  EXPECT_EQ(orvel_nactive(*ctx_), 0u);
}

TEST_F(Orvel, AQuestionWithServersOfItsOwnHasItsOwnNode) {
  open();
  TestNameServer first, second;
  orvel_query_node *usual = subscribe("a"), *own = nullptr;
  ASSERT_EQ(orvel_subscribe_node_servers(*ctx_, DNS_A, wire("a"), {first.endpoint(), second.endpoint()},
                                         ORVEL_ITERATE, Deadline(0s), own),
            ORVEL_OK);
  const TestQuery refused = first.take().value();
  EXPECT_TRUE(refused.header.flags & DNS_FLAG_RD);
  // The given servers are tried in turn: a refusal by the first sends the question to the second.
  first.reply(refused, {.flags = DNS_REFUSED});
  const TestQuery query = second.take().value();
  second.reply(query, query.address("192.0.2.2"));
  wait(own);
  EXPECT_EQ(dns_read_u32(answersOf(own).at(0).answer.items.at(0).data), 0xc0000202);
  // The node with the usual servers has the same name and type but gets nothing of this answer.
  EXPECT_TRUE(answersOf(usual).empty());
}

TEST_F(Orvel, AnExpiredEntryAnswersEarly) {
  make();
  orvel_set_opt(*ctx_, ORVEL_CACHE_RETURN_EXPIRED, 1);
  // Put in at a time 100 back with a lifetime of 5, so it ran out long ago. The four bytes stand
  // for an A record's address.
  dns_cache_put_answer(*ctx_->resolver.answer_cache, DNS_A, "a", {{}, {}, 5, {{"old!"}}}, dns_clock() - 100);
  orvel_open(*ctx_);
  orvel_query_node* node = subscribe("a");
  ASSERT_EQ(wait(node, ORVEL_WAIT_FIRST_ZONE), ORVEL_OK);
  EXPECT_EQ(answersOf(node).at(0).source, orvel_answer::expired_cache);
  EXPECT_EQ(answersOf(node).at(0).answer.items.at(0).data, "old!");
  answerNext();
  wait(node);
  EXPECT_EQ(answersOf(node).at(0).source, orvel_answer::servers);
}

TEST_F(Orvel, ASignalEndsOneWait) {
  open();
  // Nobody answers a, so the signal alone can end the wait.
  orvel_query_node *nodes[2] = {subscribe("a")}, *first = nullptr;
  ASSERT_EQ(orvel_subscribe_syncnode(*ctx_, Deadline(0s), nodes[1]), ORVEL_OK);
  auto waiting = std::async([&] {
    return orvel_wait_multiple_nodes(*ctx_, nodes, ORVEL_WAIT_ALL_ZONES, Deadline(platform::kForever),
                                     &first);
  });
  orvel_signal_syncnode(*ctx_, *nodes[1]);
  EXPECT_EQ(waiting.get(), ORVEL_OK);
  EXPECT_EQ(first, nodes[1]);
  // The signal was used up by the wait above.
  EXPECT_EQ(orvel_wait_node(*ctx_, nodes[1], ORVEL_WAIT_ALL_ZONES, Deadline(1ms)), ORVEL_TIMED_OUT);
}

TEST_F(Orvel, AFastCloseWakesEverybody) {
  open(2);
  // These two fill the table, so the query for b finds no slot before the close.
  orvel_query_node *node = subscribe("a"), *sync = nullptr;
  orvel_subscribe_syncnode(*ctx_, Deadline(0s), sync);
  std::vector<orvel_answer> answers;
  std::future<int> waits[] = {std::async([&] { return wait(node); }), std::async([&] { return wait(sync); }),
                              std::async([&] { return orvel_query(*ctx_, DNS_A, "b", answers, 20s); })};
  server_.take();
  EXPECT_EQ(orvel_close(*ctx_), ORVEL_OK);
  // 15 s is less than the 20 s that the waits allow themselves, so one that merely ran out of time
  // fails here.
  for (auto& ended : waits) EXPECT_EQ(ended.wait_for(15s), std::future_status::ready);
  answersOf(node);
  EXPECT_EQ(result_, ORVEL_SERVER_ERROR);
  for (orvel_query_node* held : {node, sync}) orvel_unsubscribe_node(*ctx_, *held);
  EXPECT_EQ(orvel_nactive(*ctx_), 0u);
}

TEST_F(Orvel, ASlowCloseTakesTheLastAnswersIntoTheFile) {
  make();
  orvel_set_opt(*ctx_, ORVEL_CLOSE_FAST, 0);
  orvel_set_opt(*ctx_, ORVEL_DNSREC_CACHESIZE, 1000);
  orvel_open(*ctx_);
  subscribe("a");
  const TestQuery query = server_.take().value();
  auto closed = std::async([&] { return orvel_close(*ctx_); });
  EXPECT_EQ(closed.wait_for(20ms), std::future_status::timeout);
  // The NS record comes in a section of its own beside the answer, so that both caches get
  // something to save.
  server_.reply(query, {query.address().answer, {nameRecord("a", DNS_NS, "ns")}});
  EXPECT_EQ(closed.get(), ORVEL_OK);
  ASSERT_EQ(orvel_cachesave(*ctx_, folder_ / "cache"), ORVEL_OK);

  // Starts over with empty caches. The recursion cache must be made before the load, or its block
  // would be skipped.
  make();
  orvel_set_opt(*ctx_, ORVEL_DNSREC_CACHESIZE, 1000);
  ASSERT_EQ(orvel_cacheload(*ctx_, folder_ / "cache"), ORVEL_OK);
  EXPECT_EQ(dns_cache_contains_a4(*ctx_->resolver.answer_cache, "a"), ORVEL_OK);
  EXPECT_EQ(dns_cache_contains_a4(*ctx_->resolver.recursion_cache, "a"), ORVEL_NO_DATA);
  EXPECT_EQ(dns_cache_contains(*ctx_->resolver.recursion_cache, DNS_NS, "a"), ORVEL_OK);

  // The block of an older file, in which one cache had both roles.
  std::string file = readFile(folder_ / "cache").value();
  // Byte 47 belongs to the first block's mark. Should the layout change, the test stops here
  // instead of altering some other byte.
  ASSERT_EQ(file.at(47), DNS_ANSWER_CACHE);
  file[47] = DNS_ANSWER_CACHE | DNS_RECURSION_CACHE;
  std::ofstream(folder_ / "older") << file;
  make();
  EXPECT_EQ(orvel_cacheload(*ctx_, folder_ / "older"), ORVEL_OK);
  EXPECT_EQ(dns_cache_contains_a4(*ctx_->resolver.answer_cache, "a"), ORVEL_NO_DATA);

  EXPECT_EQ(orvel_cacheload(*ctx_, folder_ / "missing"), ORVEL_FILE_ERROR);
  std::ofstream(folder_ / "cache") << "some other file, of some length";
  EXPECT_EQ(orvel_cacheload(*ctx_, folder_ / "cache"), ORVEL_FAILED);
}

TEST_F(Orvel, ZonesComeFromTextAndBytes) {
  const auto read = [&](const char* text, orvel_zonesmap& map) {
    std::ofstream(folder_ / "zones") << text;
    return orvel_zonesmap_init_cfg(map, folder_ / "zones");
  };
  orvel_zonesmap map(2), copy(2);
  // A line such as #IP starts a list and an empty line ends it; text between lists is passed over.
  ASSERT_EQ(read("ignored\n#IP\na\nb\n\nignored\n#NS\na", map), ORVEL_OK);
  EXPECT_THAT(map.names, ElementsAre("GLOBAL LOOKUP", "a", "b"));
  // The NS list reuses number 1 of a, as a name is stored once for all lists.
  EXPECT_THAT(map.lists.back(), ElementsAre(1));
  // A zone already in the list takes no more room, while a third one is over the limit of 2.
  EXPECT_EQ(orvel_zonesmap_add_zone(map, BL_IP, "a"), ORVEL_OK);
  EXPECT_EQ(orvel_zonesmap_add_zone(map, BL_IP, "c"), ORVEL_NO_MEMORY);

  const std::string bytes = orvel_zonesmap_save_bin(map);
  EXPECT_EQ(orvel_zonesmap_init_bin(copy, bytes.substr(0, bytes.size() - 1)), ORVEL_FILE_ERROR);
  EXPECT_EQ(orvel_zonesmap_init_bin(copy, bytes), ORVEL_OK);
  ASSERT_EQ(orvel_zonesmap_save_cfg(copy, folder_ / "zones"), ORVEL_OK);
  ASSERT_EQ(orvel_zonesmap_init_cfg(copy, folder_ / "zones"), ORVEL_OK);
  EXPECT_EQ(std::pair(copy.names, copy.lists), std::pair(map.names, map.lists));

  // Both texts are refused: this one for its heading in lower case, the next for three zones with
  // a limit of 2.
  EXPECT_EQ(read("#ip\na\n", map), ORVEL_FILE_ERROR);
  EXPECT_EQ(read("#IP\na\nb\nc\n", map), ORVEL_FILE_ERROR);
  EXPECT_TRUE(map.zones_of(DNS_A).empty());
}

}  // namespace
}  // namespace Quellex
