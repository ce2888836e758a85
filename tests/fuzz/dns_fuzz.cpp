// Random replies, cache files and tunnel bodies. What is taken from them must come out of a message, a
// cache and the flat forms as it went in.

#include <cstdint>
#include <cstdlib>
#include <sstream>

#include "engine/dns/cache/dump.h"
#include "engine/dns/cache/replies.h"
#include "engine/dns/payload/flat_answer.h"
#include "engine/dns/payload/sbl_protocol.h"
#include "engine/dns/payload/tunnel.h"
#include "engine/dns/resolver/server_stats.h"
#include "engine/dns/service/zones_map.h"
#include "engine/dns/wire/printer.h"
#include "engine/sender/test_dns_host.h"

namespace Quellex {
namespace {

constexpr int32_t kNow = 1000;

void require(bool holds) {
  if (!holds) std::abort();
}

bool sameRecords(const std::vector<dns_record>& a, const std::vector<dns_record>& b) {
  return std::ranges::equal(
      a, b, [](const dns_record& x, const dns_record& y) { return dns_rr_compare(x, y) == 0; });
}

void throughFlatForms(int type, const dns_answer& answer) {
  std::string bytes;
  require(dns_answer_write(bytes, type, answer) == DNSTUNP_OK &&
          orvel_rr_write(bytes, type, answer) == ORVEL_OK);
  dns_bytes in(bytes);
  dns_answer first, second;
  require(dns_answer_read(in, type, first) == DNSTUNP_OK && orvel_rr_read(in, type, second) == ORVEL_OK);
  require(first == answer && second == answer && in.usedUp());
}

void asReply(std::string_view packet) {
  std::string text;
  for (const int verbosity : {0, 1, 2}) dns_print_message(text, verbosity, packet);
  dns_header header;
  std::optional<dns_question> question;
  if (dns_parse_header(packet, header, question) != DNS_OK || !question) return;
  dns_reply reply{*question}, again{*question};
  if (dns_check_answer(packet, kDnsRoot, reply) != dns_verdict::sound) return;

  if (const auto rebuilt = dns_reply_packet(reply)) {
    require(dns_check_answer(*rebuilt, kDnsRoot, again) == dns_verdict::sound);
    require(sameRecords(reply.aliases, again.aliases) && sameRecords(reply.records, again.records));
  }
  if (dns_base_type(question->type) != 0)
    throughFlatForms(question->type, dns_answer_of(question->type, reply));

  dns_cache cache({.size = 2000});
  dns_cache_set_option(cache, DNS_CACHE_FLAGS, DNS_CACHE_KEEP_NEGATIVE);
  dns_cache_store_reply(cache, reply, reply.records.empty(), dns_name_next(question->name).size(), kNow);
  dns_cache_store_glue(cache, reply, kNow);
  dns_reply_packet(dns_cache_get(cache, *question, kNow).reply);
}

void asCacheFile(std::string_view bytes) {
  std::istringstream file(*bytesFromHex("68e4488e03000000") + std::string(bytes));
  std::vector<dns_dump_block> blocks;
  dns_dump_blocks(file, blocks);
  dns_cache cache({.size = 600, .bands = {{60, 1}, {3600, 2}}});
  for (const dns_dump_block& block : blocks) {
    dns_dump_load_cache(file, block, cache, kNow);
    dns_cache_entry entry;
    for (dns_dump_cursor cursor(file, block, kNow); cursor.next(entry) == 1;) {
      const dns_cached cached = dns_cache_get(cache, entry.key, kNow);
      if (dns_base_type(entry.key.type) != 0) dns_answer_of(entry.key.type, cached.reply);
      dns_reply_packet(cached.reply);
    }
  }
}

void asTunnelBody(std::string_view body) {
  static TestDnsHost host;
  host.change([](EngineSettings& all) { all.dns.enable_dnscache = false; });
  host.tunnel = [body](std::string_view, const std::string&) { return std::string(body); };
  std::vector<QXDnsQuery> queries;
  dns_bytes in(body);
  dnstunp_query item;
  for (std::string_view packet; dnstunp_iter_next(in, item, packet) == DNSTUNP_OK;) {
    queries.emplace_back(item.name, "", QXDnsQuery::plain,
                         item.type == DNS_AAAA ? int{QXDnsQuery::aaaa} : item.type);
  }
  host.client().resolve(queries, std::chrono::seconds(10), false, true);

  orvel_answer answer;
  for (dns_bytes parsed(body); dnstunp_parsed_iter_next(parsed, item, answer) == DNSTUNP_OK;)
    dns_answer_to_packet(answer, item.name);
}

void asOtherInput(std::string_view bytes) {
  if (const auto name = dns_text_to_name(bytes))
    require(dns_name_valid(*name) && dns_text_to_name(dns_name_to_text(*name)) == name);
  sblp_request request;
  sblp_unpack_request(request, bytes);
  dns_pref_record preference;
  dns_pref_parse_txt(bytes, 60, preference, kNow);
  orvel_zonesmap zones;
  orvel_zonesmap_init_bin(zones, bytes);
  dns_answer answer;
  dns_bytes in(bytes);
  orvel_rr_read(in, in.u8(), answer);
}

}  // namespace
}  // namespace Quellex

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  using namespace Quellex;
  constexpr void (*kReaders[])(std::string_view) = {asReply, asCacheFile, asTunnelBody, asOtherInput};
  if (size > 0) kReaders[data[0] % std::size(kReaders)]({reinterpret_cast<const char*>(data) + 1, size - 1});
  return 0;
}
