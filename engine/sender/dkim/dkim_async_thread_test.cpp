/*
 * Runs DKIM verification against a scripted name server on the local host, where words in the
 * domain name choose the reply. The tests cover a resolver used directly, its cache file across a
 * restart, and dkim_async with many callers, a closed service and a full queue. Tests of
 * dkim_async set delay_processing before they create it, as the class demands.
 */
#include "engine/sender/dkim/dkim_async.h"

#include <gmock/gmock.h>

#include <fstream>
#include <future>

#include "engine/base/test_folder.h"
#include "engine/dns/resolver/test_server.h"
#include "engine/sender/dkim/test_key.h"
#include "platform/test_support.h"

namespace Quellex {
namespace {

using namespace std::chrono_literals;

struct DkimKeys : testing::Test {
  void answer(ScriptedNameServer& self, const TestQuery& query) const {
    const std::string name = query.name();
    // No reply at all, so the query stays open until a time-out or until the service closes.
    if (name.find("silent") != name.npos) return;
    TestReply reply{{textRecord(name, key.record)}};
    if (name.find("two") != name.npos) reply = {{textRecord(name, key.record), textRecord(name, "p=")}};
    if (name.find("none") != name.npos) reply = {};
    self.reply(query, reply, 5);
  }

  std::string signedBy(const char* domain) const {
    return TestKey::sign(key.options(domain), "From: a@example.org\r\n\r\ntext\r\n");
  }

  std::unique_ptr<dkim_resolver> makeResolver(int port) const {
    return dkim_resolver::dkim_lib_init_resolver(
        {.server = "127.0.0.1", .port = port, .cache_size = 100'000, .cache_file = folder / "keys"});
  }

  const TestKey key{512};
  const TestFolder folder;
  ScriptedNameServer server{
      [this](ScriptedNameServer& self, const TestQuery& query) { answer(self, query); }};
  // Declared after the server and the folder because its initialiser needs the port of one and the
  // path of the other. It is also destroyed before them.
  std::unique_ptr<dkim_resolver> resolver = makeResolver(server.endpoint().port);
  dkim_lib lib;
};

TEST_F(DkimKeys, ComeFromTheNameSystemAndOutlastARestart) {
  const auto verify = [&](const char* domain, platform::Timeout timeout = 20s) {
    dkim_verifier verifier(lib);
    verifier.setKeySource(resolver->keySource(timeout));
    const dkim_status status = verifier.feedWhole(signedBy(domain));
    return status == DKIM_OK ? verifier.dkim_eom() : status;
  };
  ASSERT_TRUE(resolver);
  EXPECT_EQ(verify("good.test"), DKIM_OK);
  EXPECT_EQ(verify("none.test"), DKIM_NO_KEY);
  EXPECT_EQ(verify("two.test"), DKIM_CANT_VERIFY);
  EXPECT_EQ(verify("silent.test", 10ms), DKIM_RESOLVER_ERROR);
  // The old resolver has to go before the next one opens the same cache file.
  resolver.reset();
  // Port 9 is not where the scripted server listens, so the key for good.test has to come from the
  // file.
  resolver = makeResolver(9);
  EXPECT_EQ(verify("good.test"), DKIM_OK);

  resolver.reset();
  // The temporary stream closes at the end of the statement, so the damaged text is on disk before
  // the next resolver reads it.
  std::ofstream(folder / "keys") << "damaged";
  EXPECT_FALSE(makeResolver(9));
}

// Waits until the job has been read, as dkim_async_wait would otherwise return DKIM_NOT_READY. The
// job must not be null.
dkim_status collect(dkim_async& async, dkim_async::Job* job) {
  EXPECT_TRUE(platform::comesTrue([&] { return async.dkim_async_state(*job) >= dkim_async::waiting; }));
  return async.dkim_async_wait(*job);
}

TEST_F(DkimKeys, OfAServiceThatClosesFailTheirMessages) {
  lib.delay_processing = true;
  dkim_async async(lib, *resolver, 8, 20s);
  auto* early = async.dkim_begin_chunk_verify(signedBy("silent.test"));
  ASSERT_TRUE(platform::comesTrue([&] { return async.dkim_async_state(*early) == dkim_async::waiting; }));
  orvel_close(resolver->service());
  EXPECT_EQ(collect(async, early), DKIM_RESOLVER_ERROR);
  // This job arrives when the worker may already be sleeping on changed_, so it also checks that a
  // hand-in wakes it there.
  EXPECT_EQ(collect(async, async.dkim_begin_chunk_verify(signedBy("good.test"))), DKIM_RESOLVER_ERROR);
}

TEST_F(DkimKeys, AreAwaitedForManyMessagesAtOnce) {
  lib.delay_processing = true;
  {
    dkim_async async(lib, *resolver, 8, 20s);
    // Four callers with two jobs each make 8, the capacity, so no hand-in is turned away. The
    // futures block when destroyed, which happens before `async` goes.
    std::vector<std::future<void>> callers(4);
    for (auto& caller : callers) {
      caller = std::async(std::launch::async, [&] {
        for (int i = 0; i < 10; ++i) {
          auto* good = async.dkim_begin_chunk_verify(signedBy("good.test"));
          EXPECT_EQ(collect(async, async.dkim_begin_chunk_verify("From: a@b\r\n\r\n")), DKIM_NO_SIGNATURE);
          EXPECT_EQ(collect(async, good), DKIM_OK);
        }
      });
    }
  }
  dkim_async async(lib, *resolver, 2, 10ms);
  auto* silent = async.dkim_begin_chunk_verify(signedBy("silent.test"));
  // With capacity 2 just one job may wait for keys. This one stays queued behind the silent one
  // but still takes up the second place.
  auto* behind = async.dkim_begin_chunk_verify(signedBy("silent.test"));
  EXPECT_EQ(async.dkim_begin_chunk_verify("x"), nullptr);
  EXPECT_EQ(async.dkim_async_wait(*behind), DKIM_NOT_READY);
  // The 10 ms start with the wait inside collect, so the first job can't have timed out before
  // this.
  EXPECT_EQ(collect(async, silent), DKIM_PENDING);
}

}  // namespace
}  // namespace Quellex
