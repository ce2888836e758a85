// dnsask FOLDER SECONDS [--cache-only|--tunnel]: asks as the engine of that folder does. Each line of
// the input is one batch of words TYPE:NAME, such as "1:example.org 16:example.org". For each word it
// prints the state (0 no answer, 1 answered, 2 failed), 1 when it came from the cache, and the answer.
//
// dnsask --raw [--iterate] OPTIONS TYPE NAME SERVER...: asks a bare resolver, with options such as
// "timeout:0.5 attempts:2", and prints the whole reply. A SERVER is an address, perhaps with ":port";
// with --iterate they are the roots. With "bsc_size" among the options it tells how each of them did.

#include <algorithm>
#include <cstdio>
#include <iostream>
#include <span>
#include <string>
#include <vector>

#include "engine/base/address_text.h"
#include "engine/base/text.h"
#include "engine/core/engine.h"
#include "engine/dns/resolver/typed_calls.h"
#include "engine/dns/wire/printer.h"
#include "platform/code_page.h"
#include "platform/output.h"

using namespace Quellex;

namespace {

using Arguments = std::span<const std::string>;

int usage() {
  std::fputs(
      "usage: dnsask FOLDER SECONDS [--cache-only|--tunnel]\n"
      "       dnsask --raw [--iterate] OPTIONS TYPE NAME SERVER...\n",
      stderr);
  return 2;
}

int complain(const char* problem, const std::string& what) {
  std::fprintf(stderr, "dnsask: %s: %s\n", problem, what.c_str());
  return 2;
}

std::vector<QXDnsQuery> questionsOf(std::string_view line) {
  std::vector<QXDnsQuery> queries;
  for (const std::string_view word : splitViews(line, " \t\r")) {
    if (!word.empty())
      queries.emplace_back(word.substr(word.find(':') + 1), "", QXDnsQuery::plain, leadingInt(word));
  }
  return queries;
}

int askEngine(Arguments arguments) {
  if (arguments.size() < 2 || arguments.size() > 3) return usage();
  size_t end = 0;
  const double seconds = parseDouble(arguments[1], &end);
  const std::string route = arguments.size() == 3 ? arguments[2] : "";
  if (end == 0 || !(seconds >= 0 && seconds < 1e6) ||
      (route != "" && route != "--cache-only" && route != "--tunnel"))
    return usage();

  QXEngine engine(arguments[0]);
  if (engine.initialize() != 0) return complain("the folder can't be used", arguments[0]);
  for (std::string line; std::getline(std::cin, line);) {
    std::vector<QXDnsQuery> queries = questionsOf(line);
    engine.dns().resolve(queries, platform::Timeout(static_cast<int64_t>(seconds * 1e6)),
                         route == "--cache-only", route == "--tunnel");
    for (const QXDnsQuery& query : queries)
      std::cout << query.state << '\t' << query.fromCache << '\t' << platform::printableText(query.answerText)
                << '\n';
    std::cout.flush();
  }
  return platform::finishOutput() ? 0 : 1;
}

void printStatistics(const dns_ctx& resolver, platform::Endpoint server) {
  if (!dns_ctx_stats_find(resolver, server)) return;
  std::cout << ";; " << ipToString(server.address) << ':' << server.port << ": sent "
            << dns_ctx_stats_sends(resolver, server).value_or(0) << ", answered "
            << dns_ctx_stats_answers(resolver, server).value_or(0) << ", timed out "
            << dns_ctx_stats_timeouts(resolver, server).value_or(0);
  if (const auto time = dns_ctx_stats_last_rtt(resolver, server)) std::cout << ", " << *time << " ms";
  std::cout << '\n';
}

int askResolver(Arguments arguments) {
  const bool iterate = !arguments.empty() && arguments[0] == "--iterate";
  arguments = arguments.subspan(iterate);
  if (arguments.size() < 3) return usage();

  dns_ctx resolver;
  dns_ctx_init(resolver);
  if (dns_ctx_parse_options(resolver, arguments[0]) != DNS_OK) return complain("bad options", arguments[0]);
  if (arguments.size() > 3) (iterate ? resolver.roots : resolver.servers).clear();
  for (const std::string& server : arguments.subspan(3)) {
    const auto pieces = splitViews(server, ":");
    const auto address = ipv4Number(pieces[0]);
    const int port = pieces.size() > 1 ? leadingInt(pieces[1]) : 0;
    if (!address || port < 0 || port > 65535) return complain("no address", server);
    const int added = (iterate ? dns_root_add_addr : dns_server_add_addr)(
        resolver, {*address, static_cast<uint16_t>(port)});
    if (added < 0) return complain(dns_error_text(added), server);
  }

  dns_outcome outcome{dns_ctx_open(resolver)};
  if (outcome.status == DNS_OK) {
    outcome = dns_lookup_packet(resolver, arguments[2], leadingInt(arguments[1]),
                                iterate ? uint32_t{DNS_ITERATE} : 0);
  }
  std::string text;
  for (const dns_item& packet : outcome.answer.items) dns_print_message(text, 2, packet.data);
  std::cout << text;
  for (const platform::Endpoint server : iterate ? resolver.roots : resolver.servers)
    printStatistics(resolver, server);
  std::cout << "result " << outcome.status << std::endl;
  return platform::finishOutput() ? 0 : 1;
}

}  // namespace

int main(int argc, char** argv) {
  const std::vector<std::string> arguments(argv + 1, argv + argc);
  if (!arguments.empty() && arguments[0] == "--raw") return askResolver(Arguments(arguments).subspan(1));
  return askEngine(arguments);
}
