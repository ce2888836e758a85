#include "engine/dns/payload/tunnel.h"

#include <gtest/gtest.h>

#include "engine/dns/payload/flat_answer.h"

namespace Quellex {
namespace {

using namespace std::literals;

TEST(DnsTunnel, ARequestTakesFiftyQuestionsThatFit) {
  dnstunp_payload request{kDnstunpRequestSize};
  EXPECT_EQ(dnstunp_request_add_query(request, {DNS_A, "example.org"}), DNSTUNP_OK);
  EXPECT_EQ(request.bytes, "\1\0\0\0\x0b\0\0\0example.org"s);
  EXPECT_EQ(dnstunp_request_add_query(request, {DNS_A, std::string(513, 'x')}), DNSTUNP_MALFORMED);
  while (dnstunp_request_add_query(request, {DNS_A, std::string(512, 'x')}) == DNSTUNP_OK) continue;
  EXPECT_EQ(request.count, 16u);
  while (request.count < 50) ASSERT_EQ(dnstunp_request_add_query(request, {DNS_A, "x"}), DNSTUNP_OK);
  EXPECT_EQ(dnstunp_request_add_query(request, {DNS_A, "x"}), DNSTUNP_FULL);
}

TEST(DnsTunnel, AResponseIsReadUpToItsDamage) {
  dnstunp_payload response{kDnstunpResponseSize};
  EXPECT_EQ(dnstunp_response_add_packet(response, {DNS_MX, "a"}, "packet"), DNSTUNP_OK);
  EXPECT_EQ(dnstunp_response_add_packet(response, {DNS_MX, "a"}, std::string(4097, 'x')), DNSTUNP_NO_ROOM);
  const std::pair<std::string, int> ends[] = {{"", DNSTUNP_END},
                                              {response.bytes.substr(0, 15), DNSTUNP_TRUNCATED},
                                              {"\1\0\0\0\0\0\0\0\1\x10\0\0"s, DNSTUNP_NO_ROOM}};
  for (const auto& [end, result] : ends) {
    const std::string body = response.bytes + end;
    dns_bytes in(body);
    dnstunp_query query;
    std::string_view packet;
    ASSERT_EQ(dnstunp_iter_next(in, query, packet), DNSTUNP_OK);
    EXPECT_EQ(query, (dnstunp_query{DNS_MX, "a"}));
    EXPECT_EQ(packet, "packet");
    EXPECT_EQ(dnstunp_iter_next(in, query, packet), result);
  }
}

TEST(DnsFlatAnswer, BothFormsHaveTheirBytes) {
  const dns_answer answer{"c", "q", 7, {{"\x0a\0\0\1"s}}};
  std::string tunnel, stream;
  dns_answer_write(tunnel, BL_IP, answer);
  orvel_rr_write(stream, BL_IP, answer);
  EXPECT_EQ(tunnel, "\x24\0\0\0\x24\0\0\0\2\0\0\0q\0\2\0\0\0c\0\7\0\0\0\1\0\0\00010.0.0.1\0"s);
  EXPECT_EQ(stream, "\x24\0\0\0\1\0\0\0\7\0\0\0\x0a\0\0\1\2\0\0\0c\0\2\0\0\0q\0"s);

  tunnel[27] = '\x7f';  // a count that no payload holds
  dns_bytes in(tunnel);
  dns_answer read;
  EXPECT_EQ(dns_answer_read(in, BL_IP, read), DNSTUNP_MALFORMED);
}

TEST(DnsFlatAnswer, EveryKindComesBackAndNoPartOfItDoes) {
  const std::pair<int, dns_item> kinds[] = {
      {DNS_AAAA, {std::string(16, '\1')}}, {DNS_PTR, {"a.org"}}, {DNS_MX, {"a.org", {10}}},
      {BL_SRV, {"a.org", {1, 2, 3}}},      {DNS_TXT, {"a\0b"s}}, {DNS_ETXT, {""}}};
  for (const auto& [type, item] : kinds) {
    const orvel_answer given{type, ORVEL_OK, orvel_answer::cache, 2, {"c", "q", 7, {item, item}}, 33};
    dnstunp_payload response{1000};
    std::string stream;
    ASSERT_EQ(dnstunp_response_add_parsed(response, {type, "q"}, given), DNSTUNP_OK);
    ASSERT_EQ(orvel_rr_write(stream, type, given.answer), ORVEL_OK);
    dnstunp_query query;
    orvel_answer read;
    for (size_t size = 0; size <= response.bytes.size(); ++size) {
      dns_bytes in(std::string_view(response.bytes).substr(0, size));
      EXPECT_EQ(dnstunp_parsed_iter_next(in, query, read) == DNSTUNP_OK, size == response.bytes.size());
    }
    EXPECT_EQ(read, given);
    for (size_t size = 0; size <= stream.size(); ++size) {
      dns_bytes in(std::string_view(stream).substr(0, size));
      EXPECT_EQ(orvel_rr_read(in, type, read.answer), size == stream.size() ? ORVEL_OK : ORVEL_FILE_ERROR);
    }
    EXPECT_EQ(read, given);
  }
}

}  // namespace
}  // namespace Quellex
