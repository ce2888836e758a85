// How soon the real qxserve answers a request that is no work. Beside it, as a measure of what the
// system's sockets cost, a server that only sends back what it receives.
#include <algorithm>
#include <cstdio>
#include <numeric>
#include <string>
#include <thread>
#include <vector>

#include "apps/common/engine_protocol.h"
#include "bench/running_daemon.h"
#include "engine/base/files.h"
#include "engine/base/test_folder.h"
#include "platform/process.h"
#include "platform/socket.h"

namespace Quellex {
namespace {

using platform::Socket;

constexpr int64_t kMicroseconds = 3'000'000;  // of each measurement

struct Load {
  const char* name;
  uint16_t port;
  std::string request;
};

// Adds the time of each exchange.
void exchangeMany(const Load& load, int count, std::vector<int64_t>& times) {
  // Each reading of the clock ends one exchange and starts the next, so the times join without
  // gaps, and their sum is the time of the whole run.
  int64_t start = platform::monotonicMicroseconds();
  for (int i = 0; i < count; ++i) {
    exchange(load.port, load.request);
    const int64_t now = platform::monotonicMicroseconds();
    times.push_back(now - start);
    start = now;
  }
}

// Needs sorted values, at least one, and a percent below 100. Of 200 values, 99 percent gives the
// one at index 198.
int64_t quantile(const std::vector<int64_t>& sorted, size_t percent) {
  return sorted[sorted.size() * percent / 100];
}

// Gives the median in microseconds. `seconds` is how long all clients worked at it.
int64_t print(const Load& load, size_t clients, double seconds, std::vector<int64_t> times) {
  std::sort(times.begin(), times.end());
  std::printf("%-18s %zu clients %7.0f messages a second   p50 %5ld us   p99 %5ld us\n", load.name, clients,
              static_cast<double>(times.size()) / seconds, quantile(times, 50), quantile(times, 99));
  return quantile(times, 50);
}

void measure(const Load& load, size_t clients) {
  // A list for each client, so the threads need no lock. The outer vector has its full size from
  // the start, so the references to its elements stay valid.
  std::vector<std::vector<int64_t>> times(clients);
  {
    const int64_t end = platform::monotonicMicroseconds() + kMicroseconds;
    // The threads are joined where this block ends, so the lists are complete before they are put
    // together below.
    std::vector<std::jthread> threads;
    for (std::vector<int64_t>& own : times) {
      threads.emplace_back([&] {
        while (platform::monotonicMicroseconds() < end) exchangeMany(load, 10, own);
      });
    }
  }
  std::vector<int64_t> all;
  for (const std::vector<int64_t>& own : times) all.insert(all.end(), own.begin(), own.end());
  print(load, clients, kMicroseconds / 1e6, std::move(all));
}

// In turns, so that both meet the same machine.
void compare(const Load& load, const Load& standard) {
  std::vector<int64_t> times, standardTimes;
  // Twice the usual time, because two loads share it, a hundred exchanges of each by turns.
  const int64_t end = platform::monotonicMicroseconds() + 2 * kMicroseconds;
  while (platform::monotonicMicroseconds() < end) {
    exchangeMany(standard, 100, standardTimes);
    exchangeMany(load, 100, times);
  }
  // The wall clock covers both loads, so each rate is reckoned from the sum of its own times:
  // 60,000 exchanges of 50 µs make 3 seconds, which is 20,000 a second.
  const auto secondsOf = [](const std::vector<int64_t>& all) {
    return static_cast<double>(std::accumulate(all.begin(), all.end(), int64_t{0})) / 1e6;
  };
  const auto own = static_cast<double>(print(load, 1, secondsOf(times), times));
  const auto other = static_cast<double>(print(standard, 1, secondsOf(standardTimes), standardTimes));
  std::printf("%s takes %.2f times as long as %s\n", load.name, own / other, standard.name);
}

// Serves one connection after another until accept() gives an empty socket, which is how run()
// ends it. exchange() throws unless the reply is complete, so the request sent back has to pass
// for a complete reply.
void echo(Socket& listener) {
  std::string buffer(65'536, '\0');
  while (Socket socket = listener.accept()) {
    const ptrdiff_t count = socket.receive(buffer.data(), buffer.size());
    if (count > 0) socket.send({buffer.data(), static_cast<size_t>(count)});
    // Tells the client that nothing more comes, then reads until the client is done too. Closing a
    // TCP socket with unread input can reset the connection and lose the reply.
    socket.finishSending();
    while (socket.receive(buffer.data(), buffer.size()) > 0) continue;
  }
}

int run() {
  const TestFolder folder;
  // The configuration must be in place before the daemon starts.
  platform::createFolders(folder / "conf");
  writeStringToFile("ruleupdate = 0\nnetcheck = no\n", folder / "conf/quellex.conf");
  const RunningDaemon daemon(platform::ownProgramFolder() + "../bin", folder.path());

  Socket listener = Socket::tcp();
  // No port is named, so the system picks a free one; localEndpoint() tells which.
  listener.bind({.address = platform::kLoopbackAddress});
  listener.listen(1'000);
  std::thread echoServer([&] { echo(listener); });

  const std::string version = EngineRequest("qx_getruleversion").add("qx_rulefileindex", "1").text();
  const Load echoed{"echo", listener.localEndpoint().port, version};
  const Load answered{"qx_getruleversion", daemon.port(), version};
  compare(answered, echoed);
  measure(answered, 8);

  // Without this the thread would stay in accept() and the join would never end. It must be joined
  // before `listener` goes, as it works on that very socket.
  listener.interrupt();
  echoServer.join();
  return 0;
}

}  // namespace
}  // namespace Quellex

int main() { return Quellex::run(); }
