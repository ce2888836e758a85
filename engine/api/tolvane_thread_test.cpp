#include "engine/api/tolvane.h"

#include <gmock/gmock.h>
#include <sys/stat.h>

#include <atomic>
#include <future>

#include "engine/api/engine_exports.h"
#include "engine/base/data_file.h"
#include "engine/base/files.h"
#include "engine/base/test_folder.h"
#include "engine/base/text.h"
#include "engine/update/test_rule_files.h"
#include "platform/sync.h"
#include "platform/test_http_server.h"
#include "platform/test_support.h"

namespace {

using namespace std::chrono_literals;
using Quellex::fileExists;
using Quellex::readFile;
using Quellex::writeStringToFile;
using Quellex::platform::comesTrue;
using Quellex::platform::Event;
using Web = Quellex::platform::TestHttpServer;

constexpr std::string_view kMail = "From: ann@example.org\r\nSubject: hello\r\n\r\nA message.\r\n";
constexpr unsigned kLibrarysScore = 77;

class TolvaneTest : public testing::Test {
 protected:
  TolvaneTest() {
    shell(
        "openssl genpkey -algorithm ed25519 -out key.pem && openssl pkey -in key.pem -pubout -outform DER "
        "-out key.der");
    const std::string key = readFile(work_ / "key.der").value();
    writeStringToFile("engine_public_key = " + Quellex::hexFromBytes(key.substr(key.size() - 32)),
                      folder_ / "site.conf");
    ::chmod((folder_ / "site.conf").c_str(), 0600);
    ::setenv("TEST_LIBRARY_TRACE", (work_ / "trace").c_str(), 1);
  }

  void shell(const std::string& command) {
    ASSERT_EQ(std::system(("cd " + work_.path() + " && " + command).c_str()), 0);
  }
  std::string signedLibrary(const std::string& path = TEST_LIBRARY) {
    shell("openssl pkeyutl -sign -rawin -inkey key.pem -out signature -in '" + path + "'");
    return readFile(path).value() + readFile(work_ / "signature").value();
  }
  bool libraryRan() const { return fileExists(work_ / "trace"); }

  // 0 when the scoring fails.
  static unsigned scoreBy(Tolvane& engine) {
    unsigned score = 0;
    return TolvaneMsg(&engine).computeScore(kMail.data(), kMail.size(), &score) == QX_OK ? score : 0;
  }
  static bool isBuiltIn(Tolvane& engine) {
    unsigned score = 0;
    return engine.computeScore(kMail.data(), kMail.size(), &score) == QX_OK;
  }
  static void updateEverySecond(Tolvane& engine, const Web& server) {
    engine.setOption("sdk_engine_repository", server.url("").c_str());
    engine.setOption("enable_auto_update_engine_thread", "yes");
    engine.setOption("engine_update_interval", "1");
    engine.setOption("sntimeout", "600");
  }
  static Web::Answer offering(std::string library) {
    return [library](const Web::Request& request) {
      const std::string port = std::to_string(request.connection->localEndpoint().port);
      return Web::reply(request.line() == "GET /e" ? library
                                                   : "win32\t6\t7\t7\thttp://127.0.0.1:" + port + "/e\n");
    };
  }

  Quellex::TestFolder folder_, work_;
  const char* const conf_ = folder_.path().c_str();
  const std::string inUse_ = folder_ / "winquellex.dll", candidate_ = inUse_ + ".new";
};

TEST_F(TolvaneTest, ALibraryIsFetchedAndSwappedInWhileEightThreadsScore) {
  const Web server(offering(signedLibrary()));
  Tolvane engine(conf_);
  updateEverySecond(engine, server);
  engine.setOption("sntimeout", "500");
  ASSERT_EQ(engine.initialize(), QX_OK);

  std::vector<std::future<void>> threads;
  for (int i = 0; i < 8; ++i) {
    threads.push_back(std::async(std::launch::async, [&] {
      for (unsigned score = 1; score != kLibrarysScore;) ASSERT_NE(score = scoreBy(engine), 0u);
      // Swaps take turns, and the old engine never comes back.
      EXPECT_EQ(engine.reloadEngineUpdate(), QX_OK);
      for (int more = 0; more < 100; ++more) ASSERT_EQ(scoreBy(engine), kLibrarysScore);
    }));
  }
  threads.clear();

  char log[200];
  unsigned length = sizeof log;
  EXPECT_EQ(engine.getOption("log", log, &length), QX_OK);
  EXPECT_THAT(log, testing::EndsWith("=yes engine_update_interval=1 sntimeout=600 sntimeout=500 "));
  EXPECT_EQ(engine.saveScoreOffsets(), QX_ERR_NULL_HANDLE);  // it has no such export
  EXPECT_FALSE(isBuiltIn(engine));
  EXPECT_FALSE(fileExists(candidate_));
  EXPECT_TRUE(libraryRan());
}

TEST_F(TolvaneTest, NoCodeRunsThatIsNotSigned) {
  const std::string good = signedLibrary();
  std::vector<std::string> bad = {good, good, good.substr(0, good.size() - 64), ""};
  bad[0][good.size() / 2] ^= 1;
  bad[1].back() ^= 1;
  for (const std::string& library : bad) {
    writeStringToFile(library, inUse_);
    writeStringToFile(library, candidate_);
    Tolvane engine(conf_);
    EXPECT_TRUE(isBuiltIn(engine));
    EXPECT_FALSE(fileExists(candidate_));
  }

  // The update thread leaves the engine alone: a new one would have forgotten its callback.
  const Web server(offering(bad[0]));
  std::atomic<int> updates = 0;
  Tolvane engine(conf_);
  updateEverySecond(engine, server);
  engine.setOption("ruleupdate", "0");
  engine.initialize();
  engine.setRuleUpdateCallback([](void* count) { ++*static_cast<std::atomic<int>*>(count); }, &updates);
  ASSERT_TRUE(comesTrue([&] { return server.requests().size() > 2; }));
  engine.retrieveRules(conf_);
  EXPECT_EQ(updates, 1);

  const Quellex::TestFolder withoutKey;
  writeStringToFile(good, withoutKey / "winquellex.dll");
  Tolvane other(withoutKey.path().c_str());
  EXPECT_TRUE(isBuiltIn(other));
  EXPECT_FALSE(libraryRan());
}

TEST_F(TolvaneTest, EachSwapRunsTheBestOfTheFolder) {
  Tolvane engine(conf_);
  auto offer = [&](const std::string& library) {
    writeStringToFile(library, candidate_);
    EXPECT_EQ(engine.reloadEngineUpdate(), QX_OK);
  };
  // The engine's own library can take its place.
  offer(signedLibrary(ENGINE_LIBRARY));
  EXPECT_FALSE(isBuiltIn(engine));
  EXPECT_THAT(scoreBy(engine), testing::AllOf(testing::Ne(0u), testing::Ne(kLibrarysScore)));
  offer(signedLibrary());
  EXPECT_EQ(scoreBy(engine), kLibrarysScore);
  offer("unsigned");
  EXPECT_EQ(scoreBy(engine), kLibrarysScore);
  offer(signedLibrary(INCOMPLETE_TEST_LIBRARY));
  EXPECT_TRUE(isBuiltIn(engine));
}

TEST_F(TolvaneTest, ASwapWaitsForAMessageButStarvesNobody) {
  Tolvane engine(conf_);
  engine.initialize();
  auto message = std::make_unique<TolvaneMsg>(&engine);
  EXPECT_EQ(engine.reloadEngineUpdate(), QX_ERR_NULL_HANDLE);
  writeStringToFile(signedLibrary(), candidate_);
  auto swap = std::async(std::launch::async, [&] { return engine.reloadEngineUpdate(); });
  EXPECT_EQ(swap.wait_for(200ms), std::future_status::timeout);
  EXPECT_TRUE(isBuiltIn(engine));
  EXPECT_TRUE(std::async(std::launch::async, [&] { return isBuiltIn(engine); }).get());
  message.reset();
  EXPECT_EQ(swap.get(), QX_OK);
  EXPECT_EQ(scoreBy(engine), kLibrarysScore);
}

TEST_F(TolvaneTest, ACallbackMayCallTheEngineWhileASwapIsWaiting) {
  struct Shared {
    Tolvane engine;
    Event called{}, swapAsked{};
  } shared{Tolvane(conf_)};
  auto callback = [](void* data) {
    auto& [engine, called, swapAsked] = *static_cast<Shared*>(data);
    called.set();
    swapAsked.wait();
    EXPECT_EQ(engine.reloadEngineUpdate(), QX_ERR_NULL_HANDLE);
    EXPECT_TRUE(isBuiltIn(engine));
  };
  shared.engine.setRuleUpdateCallback(callback, &shared);
  shared.engine.initialize();  // its first retrieval ends in the callback
  shared.called.wait();
  auto swap = std::async(std::launch::async, [&] { return shared.engine.reloadEngineUpdate(); });
  EXPECT_EQ(swap.wait_for(200ms), std::future_status::timeout);
  shared.swapAsked.set();
  EXPECT_EQ(swap.get(), QX_OK);
}

TEST_F(TolvaneTest, ItsEndDoesNotWaitForASilentServer) {
  const Web silent([](const auto&) { return std::string(); });
  Tolvane engine(conf_);
  updateEverySecond(engine, silent);
  engine.initialize();
  ASSERT_TRUE(comesTrue([&] { return !silent.requests().empty(); }));
  engine.setOption("enable_auto_update_engine_thread", "no");
  EXPECT_EQ(engine.reloadOptions(), QX_OK);
}

TEST_F(TolvaneTest, WithoutAnEngineCallsAreRefusedOrIgnored) {
  Tolvane none(nullptr);
  TolvaneMsg orphan(nullptr), ofNone(&none);
  unsigned score = 0;
  EXPECT_EQ(none.initialize(), QX_ERR_NULL_HANDLE);
  EXPECT_EQ(none.addMessage(200, "text", 4, 0), QX_OK);
  EXPECT_EQ(orphan.greylistCheck(), QX_ERR_NULL_HANDLE);
  EXPECT_EQ(ofNone.computeScore("text", 4, &score), QX_ERR_NULL_HANDLE);
}

TEST_F(TolvaneTest, ScoresAHeaderAndABody) {
  Tolvane engine(conf_);
  engine.initialize();
  const unsigned whole = scoreBy(engine);
  EXPECT_GT(whole, 0u);
  TolvaneMsg message(&engine);
  unsigned score = 0;
  EXPECT_EQ(message.computeScore("From: ann@example.org\r\nSubject: hello", "A message.\r\n", 12, &score),
            QX_OK);
  EXPECT_EQ(score, whole);
  EXPECT_EQ(message.computeScore("From: ann@example.org", "Hi", 2, &score), QX_ERR_TOO_SHORT);
  EXPECT_EQ(message.computeScore("From: ann@example.org", nullptr, 5, &score), QX_ERR_NULL_HANDLE);
}

TEST_F(TolvaneTest, RuleFilesCanBeChecked) {
  Tolvane engine(conf_);
  const std::tuple<const char*, int, int> cases[] = {
      {"QX5.BIN", QX_OK, 1}, {"qx1.bin", QX_OK, 0}, {"qx9.bin", QX_OK, 0}, {"other", QX_ERR_NULL_HANDLE, 0}};
  for (const auto& [name, result, expected] : cases) {
    std::string path = work_ / name;
    int valid = -1;
    EXPECT_EQ(engine.verifyRuleFileFormat(path.data(), &valid), QX_ERR_NULL_HANDLE);
    writeStringToFile("anything", path);
    EXPECT_EQ(engine.verifyRuleFileFormat(path.data(), &valid), result) << name;
    EXPECT_EQ(valid, expected) << name;
  }
}

TEST_F(TolvaneTest, QuestionsAboutASenderAreAnswered) {
  const std::pair<std::string, const char*> files[] = {
      {"qx11", "+,sip,-2,3221225991,3221225991\n"},  // 192.0.2.7
      {"qx12", "+,dom,3,shop.test\n"},
      {"qx13", "+,frip,25,example.org,192.0.2.0/24\n"}};
  for (const auto& [set, lines] : files) {
    Quellex::writeRuleData(folder_ / (set + ".bin.full." + Quellex::ruleVersion(1)), lines);
  }
  Tolvane engine(conf_);
  for (const char* store : {"extended_rules", "enable_domain_cache", "enable_newslettercheck_cache"}) {
    engine.setOption(store, "yes");
  }
  engine.setOption("greylisting_initial_delay", "0");
  unsigned ofAddress = 0, ofDomain = 0;
  EXPECT_EQ(engine.getReputeIP("192.0.2.7", &ofAddress), QX_ERR_NULL_HANDLE);
  ASSERT_EQ(engine.initialize(), QX_OK);
  EXPECT_EQ(engine.getReputeIP("192.0.2.7", &ofAddress), QX_OK);
  EXPECT_EQ(ofAddress, 58u);
  EXPECT_EQ(engine.getReputeDomain("http://shop.test/a", &ofDomain), QX_OK);
  EXPECT_EQ(ofDomain, 75u);

  for (const auto& [host, expected] : {std::pair("192.0.2.7", 25), std::pair("198.51.100.7", -1)}) {
    TolvaneMsg message(&engine);
    message.setSmtpIPaddr(host);
    message.setSmtpEnvelope("MAIL FROM:<ann@example.org>\r\nRCPT TO:<bob@example.net>\r\n");
    int offset = 0;
    EXPECT_EQ(message.newsletterCheck(kMail.data(), kMail.size(), &offset), QX_OK);
    EXPECT_EQ(offset, expected);
    EXPECT_EQ(message.greylistCheck(), 0);
    EXPECT_TRUE(comesTrue([&] { return message.greylistCheck() == 1; }));
  }
}

// No method of the classes leads to this slot.
TEST_F(TolvaneTest, TheExportedMessageSigns) {
  shell("openssl genrsa -out rsa.pem 1024");
  const std::string key = readFile(work_ / "rsa.pem").value();
  void* const engine = Tolvanew_constructor(conf_);
  void* const message = TolvaneMsgw_constructor(engine);
  char field[1000] = "";
  int size = sizeof field;
  EXPECT_EQ(TolvaneMsgw_dkimSign(message, kMail.data(), kMail.size(), key.c_str(), "s1", "example.org", 1, 0,
                                 1, -1, field, &size),
            QX_OK);
  EXPECT_THAT(field, testing::HasSubstr("a=rsa-sha256; c=relaxed/simple; d=example.org; s=s1;"));
  TolvaneMsgw_destructor(message);
  Tolvanew_destructor(engine);
}

TEST_F(TolvaneTest, TheGuardReportsFaultsAndEveryCallIsCounted) {
  {
    Tolvane engine(conf_);
    engine.setOption("enable_assert_file_upload_thread", "no");
    unsigned length = 0;
    EXPECT_EQ(engine.getOption("netcheck", nullptr, &length), QX_ERR_BUFFER_TOO_SMALL);
    EXPECT_EQ(engine.getOption("netcheck", nullptr, &length), QX_ERR_NULL_HANDLE);
    TolvaneMsg earlier(&engine);
    EXPECT_EQ(engine.setOption("enable_test_exceptions", "yes"), QX_ERR_EXCEPTION);
    EXPECT_EQ(earlier.setSmtpIPaddr("192.0.2.1"), QX_OK);
    EXPECT_EQ(TolvaneMsg(&engine).setSmtpIPaddr("192.0.2.1"), QX_ERR_EXCEPTION);
    EXPECT_EQ(engine.setOption("enable_exception_catching", "no"), QX_OK);
    EXPECT_EQ(engine.setOption("unknown", "1"), QX_ERR_BAD_ARGUMENT);
  }
  std::string statistics;
  for (const auto& file : std::filesystem::directory_iterator(folder_.path())) {
    if (file.path().filename().native().starts_with("error"))
      statistics += Quellex::gzbfReadFile(file.path()).value();
  }
  for (const char* key : {"APIENGGETOPTION_", "APIENGSETOPTION_", "APIMSGSETSMTPIPADDR_"}) {
    EXPECT_THAT(statistics, testing::HasSubstr(key));
  }
}

}  // namespace
