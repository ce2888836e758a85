#include "engine/update/xml_rpc.h"

#include <gmock/gmock.h>

#include <ctime>
#include <future>

#include "engine/base/result.h"
#include "engine/base/test_folder.h"
#include "engine/update/bulk_asker.h"
#include "engine/update/engine_update.h"
#include "engine/update/http_transport.h"
#include "engine/update/report_queue.h"
#include "engine/update/test_rule_files.h"
#include "engine/update/test_rule_server.h"
#include "platform/sync.h"

namespace Quellex {
namespace {

using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using Call = TestRuleServer::Call;
using Rules = TestRuleServer;
using Web = platform::TestHttpServer;

const std::string kFull = "qx12.bin.full.2024.03.01.08.05.09";
const std::string kIncremental = "qx12.bin.incr.2024.03.02.00.00.00";

class XmlRpcTest : public testing::Test {
 protected:
  XmlRpcTest() {
    options_.server.sntimeout = 60;
    options_.server.low_speed_time = 60;
    options_.folders.confdir = folder_.path();
  }

  QXXmlRpc& clientOf(const std::string& host) {
    options_.server.snhost = options_.server.hostInUse = host;
    settings_.set(options_);
    return client_;
  }
  std::vector<std::string> filesHere() const { return *platform::listFolder(folder_.path()); }
  RuleFileWish wish(int number = 12) const { return {folder_.path(), number}; }

  static std::string dataFile(std::string_view lines, gzbf::Form form = {.cipher = true, .digest = true}) {
    const TestFolder scratch;
    gzbf file((SiteSettings()));
    EXPECT_TRUE(file.openWrite(scratch / "file", form) && file.write(lines) && file.close());
    return *readFile(scratch / "file");
  }

  TestFolder folder_;
  EngineSettings options_;
  SiteSettings site_;
  QXLog log_;
  Published<EngineSettings> settings_;
  QXXmlRpc client_{settings_, site_, log_};
};

// ---- Rule files

TEST_F(XmlRpcTest, TellsWhoAsksAndWhatItHasAndStoresWhatComes) {
  const std::string content = dataFile("+,dom,a\n");
  Web mirror([&](const auto& request) {
    return request.line() == "GET /good" ? Web::reply(content)
                                         : Web::reply(content, request.line() == "GET /gone" ? 404 : 500);
  });
  Rules server([&](Call&) {
    QXRpcValue byUrl;
    byUrl.member("fname") = kIncremental;
    byUrl.member("urls").asArray() = {"file:///etc/passwd", mirror.url("/gone"), mirror.url("/good"),
                                      mirror.url("/more")};
    return Rules::files({Rules::inlineFile(kFull, content), "passed over", byUrl});
  });
  options_.server.productid = "id";
  options_.server.client_product = "App";
  EXPECT_EQ(clientOf(server.host()).getCacheFile(wish()), QX_OK);
  EXPECT_THAT(filesHere(), ElementsAre(kFull, kIncremental));
  EXPECT_EQ(readFile(folder_ / kIncremental), content);
  EXPECT_EQ(mirror.requests().size(), 2u);
  EXPECT_THAT(server.http().requests()[0].head, testing::AllOf(HasSubstr("POST /rpc.html?e=bl "),
                                                               HasSubstr("User-Agent: VARAV;App-6.5.2\r\n")));

  client_.getCacheFile({folder_.path(), 12, true, "small", true});
  QXRpcValue expected;
  expected.member("control").asStruct() = {
      {"productid", "id"}, {"pname", "VARAV;App"}, {"pver", "6.5.2"}, {"skipUpdate", 1}};
  expected.member("indexdata").asStruct() = {{"index", 11},   {"full", ""},   {"incr", ""},
                                             {"onlyincr", 0}, {"useurls", 0}, {"optimalsize", 1}};
  const auto calls = server.takeCalls();
  EXPECT_EQ(toXml(calls.at(0).parameter), toXml(expected));
  expected.member("indexdata").asStruct() = {{"index", 11},   {"full", kFull}, {"incr", kIncremental},
                                             {"onlyincr", 1}, {"useurls", 1},  {"size", "small"}};
  EXPECT_EQ(toXml(calls.at(1).parameter), toXml(expected));
}

TEST_F(XmlRpcTest, ABadEntryIsNotStoredAndEndsTheReply) {
  const std::string good = dataFile("+,dom,a\n");
  std::string flipped = good;
  flipped[20] ^= 1;
  QXRpcValue wrongSum = Rules::inlineFile(kFull, good);
  wrongSum.member("checksum") = md5Hex("other");
  const std::pair<int, QXRpcValue> cases[] = {
      {12, wrongSum},
      {12, Rules::inlineFile(kFull, flipped)},
      {12, Rules::inlineFile(kFull, good.substr(0, good.size() / 16 * 8))},
      {1, Rules::inlineFile("qx1.bin.full.2024.03.01.08.05.09", good)},
      // Set 5 takes any content.
      {5, Rules::inlineFile("quellex.conf", good)},
      {5, Rules::inlineFile(kFull, good)},
      {5, Rules::inlineFile("qx5.bin", good)},
      {5, Rules::inlineFile("qx5.bin.full./../../../../../abc", good)},
      {5, Rules::inlineFile("qx5.bin.full.2024.03.01.08.05.0x", good)},
  };
  for (const auto& [number, entry] : cases) {
    const std::string next = "qx" + intToString(number) + ".bin.incr.2024.03.02.00.00.00";
    Rules server([&](Call&) { return Rules::files({entry, Rules::inlineFile(next, good)}); });
    EXPECT_EQ(clientOf(server.host()).getCacheFile(wish(number)), QX_OK);
    EXPECT_THAT(filesHere(), IsEmpty()) << toXml(entry);
  }
}

TEST_F(XmlRpcTest, AFileFromDaysAheadIsNeitherStoredNorToldOf) {
  const std::string good = dataFile("+,dom,a\n"), ahead = "qx12.bin.full.9999.01.01.00.00.00";
  Web mirror([&](const auto&) { return Web::reply(good); });
  QXRpcValue byUrl;
  byUrl.member("fname") = ahead;
  byUrl.member("urls").asArray() = {mirror.url("/good")};
  const QXRpcValue change = Rules::inlineFile("qx12.bin.incr.2106.02.08.00.00.00", good);
  for (const QXRpcValue& entry : {byUrl, Rules::inlineFile(ahead, good), change}) {
    Rules server([&](Call&) { return Rules::files({entry}); });
    EXPECT_EQ(clientOf(server.host()).getCacheFile(wish()), QX_OK);
    EXPECT_THAT(filesHere(), IsEmpty()) << toXml(entry);
  }

  const std::string changeAhead = "qx12.bin.incr.9999.01.02.00.00.00";
  for (const std::string& name : {ahead, changeAhead})
    writeRuleData(folder_ / name, "");  // by an older release
  Rules server([&](Call&) { return Rules::files({Rules::inlineFile(kFull, good)}); });
  RuleFileWish published = wish();
  published.publishedVersion = ipFromString("101.225.140.54");
  EXPECT_EQ(clientOf(server.host()).getCacheFile(published), QX_OK);
  QXRpcValue told = server.takeCalls().at(0).parameter.member("indexdata");
  EXPECT_EQ(told.member("full").asString() + told.member("incr").asString(), "");
  EXPECT_THAT(filesHere(), ElementsAre(kFull, ahead, changeAhead));
}

TEST_F(XmlRpcTest, ThePublishedVersionSavesARequest) {
  Rules server;
  writeRuleData(folder_ / kFull, "");
  for (const auto& [address, requests] :
       {std::pair{"101.225.140.54", 0u}, {"101.225.140.55", 1u}, {"255.255.255.255", 1u}}) {
    RuleFileWish published = wish();
    published.publishedVersion = ipFromString(address);
    EXPECT_EQ(clientOf(server.host()).getCacheFile(published), QX_UP_TO_DATE);
    EXPECT_EQ(server.takeCalls().size(), requests) << address;
  }
}

TEST_F(XmlRpcTest, AFailingServerIsTriedThreeTimesAndForgivenForAWeek) {
  Rules broken([](Call&) { return QXRpcValue(); });
  EXPECT_EQ(clientOf(broken.host()).getCacheFile(wish()), QX_ERR_NETWORK);
  EXPECT_EQ(broken.takeCalls().size(), 3u);
  EXPECT_EQ(clientOf("rules.invalid").getCacheFile(wish()), 12006);

  char version[20];
  const std::time_t then = std::time(nullptr) - 3 * 86400;
  std::tm time;
  std::strftime(version, sizeof version, "%Y.%m.%d.%H.%M.%S", gmtime_r(&then, &time));
  writeRuleData(folder_ / "qx12.bin.full." + version, "");
  EXPECT_EQ(clientOf("rules.invalid").getCacheFile(wish()), QX_UP_TO_DATE);
  options_.server.proxy_host = broken.host();
  EXPECT_EQ(clientOf("rules.test").getCacheFile(wish()), QX_ERR_NETWORK);
}

TEST_F(XmlRpcTest, ATransferThatTheCallbackStopsIsNotTriedAgain) {
  Rules server([](Call&) { return Rules::files({Rules::inlineFile(kFull, dataFile("x"))}); });
  std::array<int, 5> told{};
  auto stopAtTheReply = [](void* out, int file, int expected, int received, int toSend, int sent) {
    *static_cast<std::array<int, 5>*>(out) = {file, expected, received, toSend, sent};
    return received;
  };
  client_.setProgressCallback({stopAtTheReply, &told});
  EXPECT_EQ(clientOf(server.host()).getCacheFile(wish()), kRetrievalStopped);
  const auto requests = server.http().requests();
  ASSERT_EQ(requests.size(), 1u);
  const auto size = static_cast<int>(requests[0].body.size());
  EXPECT_THAT(told, ElementsAre(12, testing::Gt(100), testing::Gt(0), size, size));
  EXPECT_THAT(filesHere(), IsEmpty());
}

// ---- Servers and proxies

TEST_F(XmlRpcTest, TheFastestOfTheFirstTenServersThatAnswerIsFound) {
  EXPECT_EQ(elapsedValue(400'000, 25'000), 160u);
  Rules slow([](Call&) { return std::this_thread::sleep_for(500ms), 1; });
  Rules fast([](Call&) { return std::string(9000, 'x'); });
  Rules eleventh;
  QXRpcValue::Elements names = {"", slow.host(), fast.host()};
  names.resize(11, "dead.invalid");
  names.push_back(eleventh.host());
  Rules main([&](Call&) {
    QXRpcValue list;
    list.member("servers").asArray() = names;
    return list;
  });
  EXPECT_EQ(clientOf(main.host()).findFastestServer(), fast.host());
  EXPECT_THAT(eleventh.takeCalls(), IsEmpty());
  EXPECT_EQ(clientOf(eleventh.host()).findFastestServer(), "");
}

TEST_F(XmlRpcTest, ProxySchemesAreTriedInOrderAsFarAsTheyAreNamed) {
  const std::pair<const char*, std::vector<std::string>> cases[] = {{"basic, Digest", {"Digest", "Basic"}},
                                                                    {"basic", {"Basic"}},
                                                                    {"auto", {"NTLM", "Digest", "Basic"}},
                                                                    {"", {"NTLM", "Digest", "Basic"}}};
  for (const auto& [named, expected] : cases) {
    Web proxy([](const auto&) {
      return Web::reply("no", 407,
                        "Proxy-Authenticate: Basic realm=\"r\"\r\nProxy-Authenticate: NTLM\r\n"
                        "Proxy-Authenticate: Digest realm=\"r\", nonce=\"1\"\r\n");
    });
    options_.server.proxy_host = proxy.host();
    options_.server.proxy_userpwd = "ann:se:cret";
    options_.server.proxy_authtype = named;
    std::string response;
    EXPECT_EQ(clientOf("").httpGet(response, "", "http://web.test/"), QX_ERR_NETWORK);

    std::vector<std::string> tried;
    for (const auto& request : proxy.requests()) {
      const size_t start = findNoCase(request.head, "Proxy-Authorization: ");
      if (start != std::string::npos)
        tried.push_back(request.head.substr(start, request.head.find(' ', start) - start));
    }
    tried.erase(std::unique(tried.begin(), tried.end()), tried.end());
    EXPECT_EQ(tried, expected) << named;
    EXPECT_THAT(proxy.requests().front().head, testing::Not(HasSubstr("Authorization")));
    EXPECT_THAT(proxy.requests().back().head, HasSubstr("Basic YW5uOnNlOmNyZXQ="));
  }
}

TEST_F(XmlRpcTest, MessagesAndFilesHaveTheirOwnLimits) {
  Web large([](const auto&) { return Web::reply(std::string((1 << 20) + 1, 'x')); });
  std::string response;
  EXPECT_EQ(clientOf("").httpGet(response, "", large.url()), 12063);
  EXPECT_EQ(client_.httpGet(response, folder_ / "file", large.url()), QX_OK);
  EXPECT_THAT(response, IsEmpty());
  EXPECT_EQ(client_.httpGet(response, folder_ / "no/folder", large.url()), QX_ERR_NETWORK);

  Web late([](const auto&) { return std::this_thread::sleep_for(1500ms), Web::reply("late"); });
  Web silent([](const auto&) { return std::string(); });
  options_.server.sntimeout = options_.server.low_speed_time = 3600;  // would outlast the test
  EXPECT_EQ(clientOf("").httpPost("x", silent.url(), response, 10ms), 12028);
  options_.server.sntimeout = 1;
  EXPECT_EQ(clientOf("").httpGet(response, "", silent.url()), 12028);
  EXPECT_EQ(client_.download(response, late.url()), QX_OK);

  options_.server.low_speed_time = 1;
  EXPECT_EQ(clientOf("").download(response, silent.url()), 12028);
}

TEST_F(XmlRpcTest, AnAnswerWithoutTextIsOfNoUse) {
  Web server([](const auto&) { return Web::reply(""); });
  std::string response;
  EXPECT_EQ(clientOf(server.host()).httpGet(response, "", server.url()), QX_ERR_NETWORK);
  EXPECT_EQ(client_.httpPost("x", server.url(), response, 1min), QX_ERR_NETWORK);
  EXPECT_EQ(client_.getCacheFile(wish()), QX_ERR_NETWORK);
}

TEST_F(XmlRpcTest, OnlyStatisticsFilesAreUploadedAndRefusedOnesStayForADay) {
  Web server([](const auto& request) {
    if (request.body == "moved") return Web::reply("", 302, "Location: /page\r\n");
    return Web::reply("", request.body == "refused" ? 500 : 200);
  });
  for (const auto& [name, content] : {std::pair{"errorTaken000.gz", "taken"},
                                      {"errorRefused0.gz", "refused"},
                                      {"errorMoved000.gz", "moved"},
                                      {"errorOld00000.gz", "refused"},
                                      {"errorEmpty000.gz", ""},
                                      {"error.log", "taken"},
                                      {"mstatOther000.gz", "taken"}}) {
    writeStringToFile(content, folder_ / name);
  }
  std::filesystem::last_write_time(folder_ / "errorOld00000.gz",
                                   std::filesystem::file_time_type::clock::now() - 24h);
  clientOf("").uploadFiles(folder_.path(), server.url(), "error");
  EXPECT_THAT(filesHere(), ElementsAre("error.log", "errorEmpty000.gz", "errorMoved000.gz",
                                       "errorRefused0.gz", "mstatOther000.gz"));
}

// ---- Messages

TEST_F(XmlRpcTest, ReportsKeepTheirPlacesAndAreQueuedWhileOthersAreSent) {
  platform::Event asked, mayAnswer;
  Rules server([&](Call&) { return asked.set(), mayAnswer.wait(), QXRpcValue(); });
  QXReportQueue queue(clientOf(server.host()));
  queue.push(1, {"first@a.test"});
  queue.push(2, {"second@a.test", "f", "u", {{"b.test", 2}, {"a.test", 1}}, {"", "192.0.2.1"}});
  queue.push(0, {"other@a.test"});
  auto sending = std::async([&] { queue.flush(5); });
  asked.wait();
  queue.push(1, {"later@a.test"});
  mayAnswer.set();
  sending.get();
  for (int action : {1, 1, 0}) queue.flush(action);

  auto list = Rules::files;
  QXRpcValue expected;
  expected.asStruct() = {{"action", 5},
                         {"senders", list({"first@a.test", "second@a.test"})},
                         {"qxfprints", list({"", "f"})},
                         {"qxfprints2", list({"", "u"})},
                         {"domains", list({list({}), list({"a.test:1", "b.test:2"})})},
                         {"ips", list({list({}), list({"192.0.2.1"})})}};
  auto calls = server.takeCalls();
  ASSERT_EQ(calls.size(), 3u);
  EXPECT_EQ(toXml(calls[0].parameter.member("senderdata")), toXml(expected));
  EXPECT_EQ(toXml(calls[1].parameter.member("senderdata").member("senders")), toXml(list({"later@a.test"})));
  EXPECT_EQ(toXml(calls[2].parameter.member("senderdata").member("senders")), toXml(list({"other@a.test"})));
}

TEST_F(XmlRpcTest, AfterABulkAnswerOfNoUseNobodyIsAskedForAWhile) {
  Rules server([](Call& call) {
    QXRpcValue answer;
    answer.element(0).member("bulk") = 3;
    if (call.parameter.member("messagedata").element(0).member("seq").asInt() == 1)
      answer.element(0).member("qxscore") = "many";
    return answer;
  });
  for (const auto& [pause, calls] : {std::pair{1h, 2u}, {0h, 3u}}) {
    const BulkAsker asker(clientOf(server.host()), pause);
    EXPECT_EQ(asker.ask({}, platform::kForever).value().bulk, 3);
    EXPECT_FALSE(asker.ask({}, platform::kForever));
    EXPECT_EQ(asker.ask({}, platform::kForever).has_value(), pause == 0h);
    EXPECT_EQ(server.takeCalls().size(), calls);
  }
}

// ---- Newer engines

TEST_F(XmlRpcTest, AnEngineCountsAsFetchedOnlyWhenItWasStored) {
  const std::string packed = dataFile("packed", {});
  std::string damaged = packed;
  damaged[12] ^= 1;
  Published<std::string> list;
  Web server([&](const auto& request) {
    const std::map<std::string, std::string> pages = {
        {"GET /control.txt?id=VqYdSE1GP/toziWHZoJwdijN6UlRt5seKo4RiRyIbZE=", *list.get()},
        {"GET /e.gz", packed},
        {"GET /damaged.gz", damaged},
        {"GET /e/..x", "plain"}};
    return pages.contains(request.line()) ? Web::reply(pages.at(request.line())) : Web::reply("gone", 404);
  });
  site_.requestIdKey = site_.dataFileKey;
  options_.updates.sdk_engine_repository = server.url("");
  auto line = [&](const std::string& path, const char* range = "WIN32\t6.5.2\t6.5.2") {
    return range + ("\t7\t" + server.url(path)) + "\r\n";
  };
  const std::tuple<std::string, int, std::string> cases[] = {
      {line("/e.gz"), QX_OK, "packed"},
      {line("/e.gz") + "\n" + line("/e/..x"), QX_OK, "plain"},
      {line("/damaged.gz"), QX_ERR_NETWORK, ""},
      {line("/gone") + line("/e.gz"), QX_ERR_NETWORK, "packed"},
      {"", QX_ERR_NETWORK, ""},
      {line("/e.gz", "win32\t6\t6.5.10") + line("/e.gz", "win32\t6.6\t7") + line("/e.gz", "other\t6\t7") +
           line("/e.gz", "win32\t6") + line("/" + std::string(127, 'e')),
       QX_NO_UPDATE, ""},
  };
  for (const auto& [offer, result, stored] : cases) {
    list.set(offer);
    EXPECT_EQ(retrieveEngineUpdate(clientOf(""), options_, "00112233445566778899aabbccddeeff", site_, log_),
              result)
        << offer;
    EXPECT_EQ(readFile(folder_ / kNewEngineLibrary).value_or(""), stored) << offer;
    platform::removeFile(folder_ / kNewEngineLibrary);
    EXPECT_THAT(filesHere(), IsEmpty());
  }
}

}  // namespace
}  // namespace Quellex
