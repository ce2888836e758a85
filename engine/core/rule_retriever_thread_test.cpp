/*
 * Runs whole engines against local servers that record their calls, and checks which rule files
 * are asked for, in what order, and which results, callbacks, options and files come of it. The
 * later tests use the same fixture for the bulk check, sender reports and bounces. engineOf writes
 * the configuration before it starts an engine, so site.conf and rule files that must count from
 * the start are written before that call. Retrievals that the engine starts by itself run beside
 * the test, which then polls for their effect.
 */
#include "engine/core/rule_retriever.h"

#include <gmock/gmock.h>

#include "engine/base/result.h"
#include "engine/base/test_folder.h"
#include "engine/core/engine.h"
#include "engine/message/message.h"
#include "engine/update/test_rule_files.h"
#include "engine/update/test_rule_server.h"
#include "platform/test_support.h"

namespace Quellex {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using Call = TestRuleServer::Call;
using Rules = TestRuleServer;

// Later expectations come from these lines: one link to a.com, two to b.com of which one has www
// in front, and the address 198.51.100.7.
constexpr std::string_view kMail =
    "Received: from mx.example.org ([198.51.100.7]) by mx.example.net; Mon, 14 Dec 2026 07:00:00 +0000\r\n"
    "From: Ann <ann@example.org>\r\nSubject: hello\r\n\r\n"
    "A message: http://www.b.com/1 http://a.com/ http://b.com/2\r\n";

class RuleRetrieverTest : public testing::Test {
 protected:
  // Unless the lines say otherwise it retrieves only when it is told to.
  std::unique_ptr<QXEngine> engineOf(const std::string& host, const std::string& lines = {}) {
    // Engines of one test share the folder: a later one gets its own configuration but finds the
    // rule files an earlier one left.
    writeStringToFile("snhost=" + host + "\nsntimeout=60\nlow_speed_time=60\n" + lines +
                          (lines.find("ruleupdate") == lines.npos ? "ruleupdate=0\n" : ""),
                      folder_ / "quellex.conf");
    auto engine = std::make_unique<QXEngine>(folder_.path());
    EXPECT_EQ(engine->initialize(), QX_OK);
    return engine;
  }
  int retrieve(QXEngine& engine, bool allFiles = true) {
    return engine.retrieveRules(folder_.path(), allFiles);
  }

  static std::vector<int> filesAsked(Rules& server) {
    std::vector<int> numbers;
    // Taking the calls empties the server's record, so a check sees only what came since the one
    // before.
    for (Call& call : server.takeCalls()) numbers.push_back(call.ruleFile());
    return numbers;
  }
  static QXRpcValue ruleText(int points) {
    // The points serve as the version too, so a file with 17 points is newer than one with 1.
    return Rules::inlineFile("qx1.bin.full." + ruleVersion(points),
                             makeChecksummedText(ruleLine(1, points), {}));
  }
  static QXRpcValue optionFile(const std::map<std::string, std::string>& forced) {
    std::string lines;
    for (const auto& [name, value] : forced) {
      lines += "+,opt," + name + ",function option_eval(a) return \"" + value + "\" end,1\n";
    }
    // writeRuleData writes to a path while the answer needs the bytes, hence the detour through a
    // scratch file.
    const TestFolder scratch;
    writeRuleData(scratch / "file", lines);
    return Rules::inlineFile("qx21.bin.full." + ruleVersion(1), *readFile(scratch / "file"));
  }
  // The result of a scoring, and its summary.
  static std::pair<int, std::string> judged(QXEngine& engine) {
    QXMessage message(engine);
    unsigned score = 0;
    const int result = message.computeScore(kMail.data(), kMail.size(), &score);
    return {result, summaryOf(message.verdict(), 900)};
  }

  TestFolder folder_;
};

TEST_F(RuleRetrieverTest, AsksForWhatTheOptionsNeed) {
  const std::string few =
      "extended_rules=no\nextended_rules2=no\nenable_fingerprint_cache=no\nenable_domain_cache=no\n"
      "enable_legitrepute_cache=no\nenable_newslettercheck_cache=no\nenable_pseudodomain=no\n"
      "enable_phrase_engine=no\nenable_disk_mode=no\n";
  const std::string countries = few + "blocked_country_list=de\nenable_spf=yes\n";
  // A list is asked for in ascending order, and 22 is left out of it. Without a list, 21 comes
  // first because its options help to choose the rest, and once more in its turn because the
  // server had nothing to give. Countries and SPF add 5 and 15, unless livefeed names a host.
  const std::pair<std::string, std::vector<int>> cases[] = {
      {"retrieverules_list=0\n", {}},
      {"retrieverules_list=18, 3,22\n", {3, 18}},
      {few + "enable_spf=no\n", {21, 1, 2, 21}},
      {countries + "livefeed=feed.test\n", {21, 1, 2, 21}},
      {countries + "livefeed=no\n", {21, 1, 2, 5, 15, 21}},
      {countries, {21, 1, 2, 5, 15, 21}},
  };
  for (const auto& [lines, files] : cases) {
    Rules server;
    // An answer without files is no failure; it means that nothing newer exists.
    EXPECT_EQ(retrieve(*engineOf(server.host(), lines)), QX_UP_TO_DATE);
    EXPECT_EQ(filesAsked(server), files) << lines;
  }
}

TEST_F(RuleRetrieverTest, TheFirstRetrievalComesByItselfAndIsPutInForce) {
  Rules server(
      [](Call& call) { return call.ruleFile() == 1 ? Rules::files({ruleText(17)}) : Rules::files(); });
  // An older file is on hand from the start, so the score shows +17 only after the download has
  // been loaded.
  writeRuleText(folder_ / "qx1.bin.full." + ruleVersion(1), ruleLine(1, 1));
  const auto engine = engineOf(server.host(), "ruleupdate=7200\n");
  EXPECT_TRUE(
      platform::comesTrue([&] { return judged(*engine).second.find("+17 rule") != std::string::npos; }));
  // Not polled: the old file must already be gone by the time the new score shows.
  EXPECT_FALSE(fileExists(folder_ / "qx1.bin.full." + ruleVersion(1)));
}

TEST_F(RuleRetrieverTest, ResultsAndCallbacks) {
  // File 1 gets a good answer; for others the value is empty, which counts as a failure. So the
  // list 1,2 ends in an error although file 1 could be had.
  Rules server([](Call& call) { return call.ruleFile() == 1 ? Rules::files({ruleText(1)}) : QXRpcValue(); });
  const std::tuple<std::string, std::string, int> cases[] = {
      {server.host(), "retrieverules_list=1\n", QX_OK},
      {server.host(), "retrieverules_list=1,2\n", QX_ERR_NETWORK},
      {"rules.invalid", "retrieverules_list=2\n", QX_ERR_NETWORK},
      {"rules.invalid", "retrieverules_list=2\nenable_winsock_error_code=yes\n", 12006},
  };
  for (const auto& [host, lines, result] : cases) {
    const auto engine = engineOf(host, lines);
    int updates = 0;
    engine->setRuleUpdateCallback([](void* counter) { ++*static_cast<int*>(counter); }, &updates);
    EXPECT_EQ(retrieve(*engine), result) << lines;
    // The engine turns a missing folder away before a retrieval starts. So the count stays at 1,
    // from the call above, which calls back even when it failed.
    EXPECT_EQ(engine->retrieveRules(folder_ / "missing", true), QX_ERR_DIRECTORY);
    EXPECT_EQ(updates, 1);
  }

  const auto engine = engineOf(server.host(), "retrieverules_list=2,3\n");
  std::set<int> told;
  auto stop = [](void* files, int file, int, int, int, int) {
    // The 1 after the comma is the return value and asks for a stop.
    return static_cast<std::set<int>*>(files)->insert(file), 1;
  };
  engine->setRetrieveRuleProgressCallback(stop, &told);
  // The stop at file 2 ends the loop before 3 is reached, and without an error the run counts as a
  // success.
  EXPECT_EQ(retrieve(*engine), QX_OK);
  EXPECT_THAT(told, ElementsAre(2));
}

TEST_F(RuleRetrieverTest, TheFirstTwoAloneAreAskedForOnceAnInterval) {
  Rules server;
  // The list of 0 leaves a full retrieval nothing to ask for; the first two are asked for all the
  // same, since that path doesn't read the list.
  const auto engine = engineOf(server.host(), "ruleupdate=7200\nretrieverules_list=0\n");
  EXPECT_EQ(retrieve(*engine, false), QX_UP_TO_DATE);
  // Falls within the 7200 seconds since the stamp was written, so it adds no calls to the two
  // expected below.
  EXPECT_EQ(retrieve(*engine, false), QX_UP_TO_DATE);
  EXPECT_THAT(filesAsked(server), ElementsAre(1, 2));
  // A last retrieval in the future was noted by a wrong clock, and the next one doesn't wait for that time.
  std::filesystem::last_write_time(folder_ / "qx1.bin.tmp",
                                   std::filesystem::file_time_type::clock::now() + std::chrono::years(4));
  EXPECT_EQ(retrieve(*engine, false), QX_UP_TO_DATE);
  EXPECT_THAT(filesAsked(server), ElementsAre(1, 2));
}

TEST_F(RuleRetrieverTest, OnlyAGoodFullFileThatDiffersReplacesThePlainOne) {
  // With an empty choice of files nothing is downloaded and only the refresh of the plain files
  // acts. Clean-up is off so that the damaged file is still there when the refresh looks at it.
  const auto engine = engineOf("rules.invalid", "retrieverules_list=0\nenable_filecleanup_on_retrieve=no\n");
  const std::string plain = folder_ / "qx1.bin", full = plain + ".full." + ruleVersion(1);
  writeRuleText(plain, "mine");
  writeStringToFile("damaged", full);
  retrieve(*engine);
  // The damaged file differs from the plain one but fails verification, so the user's text stays.
  EXPECT_EQ(readFile(plain), makeChecksummedText("mine", {}));
  writeRuleText(full, "theirs");
  retrieve(*engine);
  EXPECT_EQ(readFile(plain), readFile(full));
  const auto copied = platform::fileStatus(plain);
  // Both files are equal now, so this run must not write; a rewrite would show in the file status.
  retrieve(*engine);
  EXPECT_EQ(platform::fileStatus(plain), copied);
}

TEST_F(RuleRetrieverTest, DownloadedOptionsCountAtOnceButNameNoProxyAndOverruleNoRefusal) {
  // The first option must change the run that downloads it; the others test which settings a
  // download may touch.
  const QXRpcValue options = optionFile({{"retrieverules_list", "7"},
                                         {"proxy_host", "evil.invalid"},
                                         {"enable_stat_file", "yes"},
                                         {"enable_stat_file_upload_thread", "yes"},
                                         {"enable_assert_file_upload_thread", "no"}});
  Rules server([&](Call& call) { return call.ruleFile() == 21 ? Rules::files({options}) : Rules::files(); });
  // The first two are refused here, and the download's yes must not turn them on. The third is
  // allowed here, and the download may turn it off.
  const auto engine = engineOf(
      server.host(),
      "enable_stat_file=no\nenable_stat_file_upload_thread=No\nenable_assert_file_upload_thread=yes\n");
  retrieve(*engine);
  // Without a second look at the settings after file 21 the run would go on with the files wanted
  // before, not with 7.
  EXPECT_THAT(filesAsked(server), ElementsAre(21, 7));
  const auto settings = engine->settings();
  EXPECT_EQ(settings->server.proxy_host, "");
  EXPECT_FALSE(settings->statistics.enable_stat_file);
  EXPECT_FALSE(settings->statistics.enable_stat_file_upload_thread);
  EXPECT_FALSE(settings->statistics.enable_assert_file_upload_thread);
}

TEST_F(RuleRetrieverTest, WithoutSnhostTheFastestListedServerIsAsked) {
  Rules mirror;
  // Atomic, because the server reads it on its own thread while the test changes it.
  std::atomic<bool> lists = true;
  Rules main([&](Call&) {
    QXRpcValue list;
    if (lists) list.member("servers").element(0) = mirror.host();
    return list;
  });
  // Written before the engine starts, so that the main server is known when no snhost is given.
  writeStringToFile("rule_server = " + main.host(), folder_ / "site.conf");
  const auto engine = engineOf("", "retrieverules_list=1,2\n");
  retrieve(*engine);
  EXPECT_THAT(filesAsked(main), ElementsAre(0));
  // A call that names no rule file shows as 0. The mirror gets just one of them for two files,
  // because the choice of server is kept for the whole run.
  EXPECT_THAT(filesAsked(mirror), ElementsAre(0, 1, 2));
  lists = false;
  retrieve(*engine);
  // Without a list the main server is asked for the files itself. Its empty answer is a failure,
  // and a file is tried three times before the next one's turn.
  EXPECT_THAT(filesAsked(main), ElementsAre(0, 1, 1, 1, 2, 2, 2));
  // A given snhost is used directly, with no call for a list or a choice first.
  retrieve(*engineOf(mirror.host(), "retrieverules_list=1\n"));
  EXPECT_THAT(filesAsked(mirror), ElementsAre(1));
  EXPECT_THAT(filesAsked(main), IsEmpty());
}

TEST_F(RuleRetrieverTest, ASilentServerHoldsUpNeitherMailNorTheFolderNorTheEnd) {
  platform::TestHttpServer silent([](const auto&) { return std::string(); });
  // Gives the statistics upload something to send, so that it too can meet the silent server.
  writeStringToFile("x", folder_ / "mstat00000000.gz");
  // Under these limits a wait for the server outlasts the test.
  const auto engine = engineOf(
      silent.host(), "ruleupdate=7200\nzendo_stat_interval=1\nstat_file_upload_url=" + silent.url() + "\n");
  // The rules are written only after a request has arrived and hangs, so the scoring below has to
  // work beside it.
  ASSERT_TRUE(platform::comesTrue([&] { return !silent.requests().empty(); }));
  writeRuleText(folder_ / "qx1.bin", ruleLine(1, 9));
  // The engine is declared after the server and so ends first, with the request still open; its
  // destructor must not wait for the answer.
  EXPECT_TRUE(
      platform::comesTrue([&] { return judged(*engine).second.find("+9 rule") != std::string::npos; }));
}

TEST_F(RuleRetrieverTest, ReportsBouncesAndTheBulkCheckTellOfAMessage) {
  Rules server([](Call&) {
    QXRpcValue answer;
    answer.element(0).member("bulk") = 1;
    return answer;
  });
  writeRuleText(folder_ / "qx1.bin", ruleLine(1, 9));
  const auto engine = engineOf(server.host(), "netcheck=yes\n");
  EXPECT_THAT(judged(*engine), testing::Pair(QX_OK, HasSubstr("+20 bulk")));
  // A refused sender must leave no trace in the calls counted below.
  EXPECT_EQ(engine->addReportSender(2, "ann@example.org", kMail.data(), kMail.size()), QX_ERR_NULL_HANDLE);
  EXPECT_EQ(engine->addReportSender(1, "ann@example.org", kMail.data(), kMail.size()), QX_OK);
  EXPECT_EQ(engine->reportSenders(), QX_OK);
  EXPECT_TRUE(engine->bounce("a@b.test", "X: y"));

  // In order, the bulk check made while scoring, the report and the bounce.
  auto calls = server.takeCalls();
  ASSERT_EQ(calls.size(), 3u);
  QXRpcValue& bulk = calls[0].parameter.member("messagedata").element(0);
  EXPECT_EQ(bulk.member("sender").asString(), "ann@example.org");
  // The 9 is what the one rule in the folder gives, so the check is told the score of the rules
  // before its own +20 is added.
  EXPECT_EQ(bulk.member("regex").asDouble(), 9);
  EXPECT_EQ(bulk.member("bayesprob").asDouble(), 0.5);
  EXPECT_EQ(bulk.member("qxfprint").asString().size(), 32u);
  // The fingerprint is taken over the domains without www, sorted, each once and joined by a
  // comma.
  EXPECT_EQ(bulk.member("qxfprint2").asString(), md5Hex("a.com,b.com"));
  EXPECT_EQ(toXml(bulk.member("domain")), toXml(Rules::files({"a.com:1", "b.com:2"})));
  EXPECT_EQ(toXml(bulk.member("ipaddr")), toXml(Rules::files({"198.51.100.7"})));
  QXRpcValue& report = calls[1].parameter.member("senderdata");
  for (const auto& [ofReport, ofBulk] : {std::pair{"qxfprints", "qxfprint"},
                                         {"qxfprints2", "qxfprint2"},
                                         {"domains", "domain"},
                                         {"ips", "ipaddr"}}) {
    // A report has lists with one entry for a message, and the entry must equal what the bulk
    // check sent for the same mail.
    EXPECT_EQ(toXml(report.member(ofReport).element(0)), toXml(bulk.member(ofBulk)));
  }
  EXPECT_EQ(calls[2].parameter.member("senderdata").member("bounceAddress").asString(), "a@b.test");
}

TEST_F(RuleRetrieverTest, TheBulkCheckKnowsNearCopiesByTheirFuzzyFingerprint) {
  Rules server;
  const auto engine = engineOf(server.host(), "netcheck=yes\n");
  const auto sentFor = [&](const std::string& mail, const char* member) {
    unsigned score = 0;
    EXPECT_EQ(engine->computeScore(mail.data(), static_cast<unsigned>(mail.size()), &score), QX_OK);
    // Fails the test by an exception when the scoring sent no call.
    return server.takeCalls().at(0).parameter.member("messagedata").element(0).member(member).asString();
  };
  // Long enough to have a fuzzy fingerprint, with the number at the end as the only part that
  // varies.
  const std::string offer =
      "Subject: garden furniture\r\n\r\nOur warehouse closes this winter, and every wooden table, folding "
      "chair, parasol and hammock must leave before spring arrives. Visit the showroom near the harbour, "
      "bring "
      "your neighbours, compare prices, choose colours, and remember that delivery within town costs "
      "nothing. "
      "Your number is ";
  EXPECT_NE(sentFor(offer + "1234", "fshprint"), "");
  EXPECT_EQ(sentFor(offer + "1234", "fshprint"), sentFor(offer + "9876", "fshprint"));
  // The exact fingerprint does change with the number, so the equality above isn't due to equal
  // mails.
  EXPECT_NE(sentFor(offer + "1234", "qxfprint"), sentFor(offer + "9876", "qxfprint"));
  // A few digits are too little text for a fuzzy fingerprint, and an empty one is sent.
  EXPECT_EQ(sentFor("Subject: 1\r\n\r\n2345", "fshprint"), "");
}

TEST_F(RuleRetrieverTest, TheBulkCheckIsAskedOnlyWhereItCanHelpAndOnceOfADeadServer) {
  platform::TestHttpServer silent([](const auto&) { return std::string(); });
  EXPECT_EQ(judged(*engineOf(silent.host())).first, QX_OK);
  EXPECT_EQ(judged(*engineOf("rules.invalid", "netcheck=yes\n")).first, QX_OK);
  // The mail's score lies outside the range from 98 to 99, so the answer isn't asked for.
  EXPECT_EQ(judged(*engineOf(silent.host(), "netcheck=yes\nnetcheck_threshold=98:99\n")).first, QX_OK);
  const auto engine = engineOf(silent.host(), "netcheck=yes\n");
  // Adding a message doesn't ask the server either, although the check is on.
  engine->addMessage(200, kMail.data(), kMail.size(), 0);
  EXPECT_EQ(silent.connections(), 0);

  const auto asking = engineOf(silent.host(), "netcheck=yes\nnetcheck_threshold=0:100\n");
  // All three scorings fail, but only the first connects; after that the server is taken for dead.
  for (int i = 0; i < 3; ++i) EXPECT_EQ(judged(*asking).first, QX_ERR_NETWORK);
  EXPECT_TRUE(platform::comesTrue([&] { return silent.connections() == 1; }));
}

}  // namespace
}  // namespace Quellex
