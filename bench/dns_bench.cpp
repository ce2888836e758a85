// dns_bench PORT: the engine's DNS client beside a bare loop of socket, send, receive and close. The server
// on that port of 127.0.0.1 has an address for every name under "yes.test" and knows none under "no.test";
// dns_bench.py starts one. The two take turns, and the medians count.

#include <algorithm>
#include <cstdio>
#include <fstream>
#include <functional>

#include "engine/base/test_folder.h"
#include "engine/core/engine.h"
#include "engine/dns/wire/builder.h"
#include "platform/file.h"
#include "platform/socket.h"

using namespace Quellex;

namespace {

constexpr auto kWait = std::chrono::seconds(5);

// The counter runs through the whole process and is never reset, so no name comes twice and no
// cache can know the answer. The first is "1.2.0.192.yes.test".
std::string freshName(const char* zone = "yes.test") {
  static int number = 0;
  return formatString("%d.2.0.192.%s", ++number, zone);
}

double microseconds(const std::function<void()>& work) {
  const auto start = std::chrono::steady_clock::now();
  work();
  return std::chrono::duration<double, std::micro>(std::chrono::steady_clock::now() - start).count();
}

// Sorts its own copy. An even number of values gives the upper of the middle two: of 300, the one
// at index 150. There must be at least one value.
double median(std::vector<double> values) {
  std::ranges::sort(values);
  return values[values.size() / 2];
}

double bare(platform::Endpoint server, size_t count) {
  std::vector<std::string> packets;
  dns_record edns;
  dns_edns_finish({.payload_size = 4096}, edns);
  // The packets are finished before the clock starts, so that the yardstick holds nothing but the
  // work with sockets.
  while (packets.size() < count) {
    dns_msg_builder query({*dns_text_to_name(freshName()), DNS_A}, 1, DNS_FLAG_RD);
    query.add_rr(DNS_ADDITIONAL, edns);
    packets.push_back(std::move(query).close());
  }
  return microseconds([&] {
    // Declared inside the timed work, so that closing the sockets counts too. Every question is
    // sent before the first reply is read, so the waits for the server overlap.
    std::vector<platform::Socket> sockets;
    for (const std::string& packet : packets)
      sockets.emplace_back(platform::Socket::udp()).sendTo(packet, server);
    char reply[4096];
    for (platform::Socket& socket : sockets) socket.receive(reply, sizeof reply);
  });
}

double resolved(QXEngine& engine, std::vector<QXDnsQuery> queries) {
  // The questions are a copy of this function's own, and resolve() leaves each one's state in it.
  // The check of the states comes after the clock has stopped.
  const double time = microseconds([&] { engine.dns().resolve(queries, kWait); });
  if (std::ranges::count(queries, int{QXDnsQuery::answered}, &QXDnsQuery::state) != std::ssize(queries)) {
    std::puts("a question was not answered");
  }
  return time;
}

std::vector<QXDnsQuery> freshQuestions(size_t count) {
  std::vector<QXDnsQuery> queries;
  while (queries.size() < count) queries.emplace_back(freshName());
  return queries;
}

// The time of the bare loop.
double compare(const char* title, QXEngine& engine, platform::Endpoint server, size_t count, int turns) {
  // Ten runs of one side, then ten of the other: 500 turns give 5000 values for each, spread over
  // the same stretch of time.
  constexpr int kInARow = 10;
  std::vector<double> yardstick, ours;
  for (int turn = 0; turn < turns; ++turn) {
    for (int i = 0; i < kInARow; ++i) yardstick.push_back(bare(server, count));
    for (int i = 0; i < kInARow; ++i) ours.push_back(resolved(engine, freshQuestions(count)));
  }
  std::printf("%-16s %8.1f µs, bare %8.1f µs: %.2f times\n", title, median(ours), median(yardstick),
              median(ours) / median(yardstick));
  // What a busy machine disturbs least.
  const double best = std::ranges::min(ours), bestBare = std::ranges::min(yardstick);
  std::printf("%-16s %8.1f µs, bare %8.1f µs: %.2f times\n", "  at best", best, bestBare, best / bestBare);
  return median(yardstick);
}

void cached(const char* title, QXEngine& engine, const char* zone, double bareName) {
  std::vector<QXDnsQuery> queries;
  while (queries.size() < 1000) queries.emplace_back(freshName(zone));
  // Asks for all names once to fill the cache. This time is dropped.
  resolved(engine, queries);
  std::vector<double> times;
  for (int turn = 0; turn < 100; ++turn) {
    // Copied outside the clock, because resolve() changes the questions and each turn needs them
    // unasked.
    std::vector<QXDnsQuery> again = queries;
    // One call for each name, not one for all, and the sum divided by the 1000 names: the time of
    // a single lookup.
    times.push_back(microseconds([&] {
                      for (QXDnsQuery& query : again) engine.dns().resolve({&query, 1}, kWait);
                    }) /
                    static_cast<double>(again.size()));
  }
  // With 30 µs for a bare name and 0.5 µs here, it prints "1/60".
  std::printf("%-16s %8.2f µs: 1/%.0f of a bare name\n", title, median(times), bareName / median(times));
}

// The second number in statm is the resident pages, taken as 4096 bytes each: 25,000 pages give
// 102.4 MB.
double residentMegabytes() {
  size_t all = 0, resident = 0;
  std::ifstream("/proc/self/statm") >> all >> resident;
  return static_cast<double>(resident) * 4096 / 1e6;
}

}  // namespace

int main(int argc, char** argv) {
  if (argc != 2) return std::puts("usage: dns_bench PORT"), 2;
  const platform::Endpoint server{platform::kLoopbackAddress, static_cast<uint16_t>(leadingInt(argv[1]))};
  const TestFolder folder;
  // Has to be there before an engine is made on the folder, for it sends the engine's questions to
  // the given port.
  platform::writeFile(folder / "quellex.conf",
                      formatString("dnscache_dns_server = 127.0.0.1:%d\n", server.port));
  {
    QXEngine engine(folder.path());
    engine.initialize();
    const double bareName = compare("one name", engine, server, 1, 500);
    compare("100 names", engine, server, 100, 30);
    cached("cached", engine, "yes.test", bareName);
    cached("cached negative", engine, "no.test", bareName);
    // Puts 100,000 more names into the cache. The engine is destroyed at the end of this block,
    // before the next one opens the same folder.
    for (int i = 0; i < 1000; ++i) resolved(engine, freshQuestions(100));
  }

  QXEngine engine(folder.path());
  engine.initialize();
  // Taken after initialize(), as is the start of the clock, so both figures show only what the
  // first question sets off. The time includes that question's own trip to the server.
  const double before = residentMegabytes();
  const double time = resolved(engine, freshQuestions(1));
  std::printf("a full cache     %8.1f ms to load, %.1f MB of memory, %.1f MB of file\n", time / 1000,
              residentMegabytes() - before,
              static_cast<double>(platform::fileStatus(folder / "qxdns.bin")->size) / 1e6);
}
