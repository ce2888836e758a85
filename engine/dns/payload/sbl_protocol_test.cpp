#include "engine/dns/payload/sbl_protocol.h"

#include <gtest/gtest.h>

#include "engine/base/blowfish_cbc.h"
#include "engine/dns/payload/sbl_names.h"

namespace Quellex {
namespace {

sblp_request sentAndRead(const sblp_request& request) {
  std::string name;
  sblp_request read;
  EXPECT_EQ(sblp_pack_request(name, request, 512), SBLP_OK);
  EXPECT_EQ(sblp_unpack_request(read, name), SBLP_OK);
  return read;
}

TEST(SblProtocol, RequestsArriveAsTheyWereSent) {
  std::string name;
  ASSERT_EQ(sblp_pack_request(name, {.type = SBLP_DNSBL8, .domain = "example.com"}), SBLP_OK);
  EXPECT_EQ(name, "020b6578616d706c652e636f6d");
  ASSERT_EQ(sblp_pack_request(name, {.type = SBLP_BL, .address = "1.2.3.4"}), SBLP_OK);
  EXPECT_EQ(name, "0107312e322e332e340000");

  const std::string digest(32, 'd');
  for (const sblp_request& request :
       std::vector<sblp_request>{{.type = SBLP_DNSBL8, .domain = std::string(123, 'x')},
                                 {.type = SBLP_BL, .address = "192.0.2.7", .list2 = std::string(60, 'b')},
                                 {.type = SBLP_MSGBL, .digests = {{0, digest}, {3, digest}, {1, digest}}}}) {
    EXPECT_EQ(sentAndRead(request), request);
  }
  EXPECT_EQ(sentAndRead({.type = SBLP_BL, .address = "192.0.2.7", .list1 = "<a@b>"}).list1, "a@b");
}

TEST(SblProtocol, TwoSendersShareTheRoom) {
  const std::array<size_t, 4> cases[] = {
      {200, 200, 53, 53}, {10, 200, 10, 96}, {200, 10, 96, 10}, {0, 200, 0, 106}, {200, 0, 106, 0}};
  for (const auto& [first, second, firstSent, secondSent] : cases) {
    const sblp_request read = sentAndRead({.type = SBLP_BL,
                                           .address = "192.168.100.200",
                                           .list1 = std::string(first, 'a'),
                                           .list2 = std::string(second, 'b')});
    EXPECT_EQ(read.list1.size(), firstSent);
    EXPECT_EQ(read.list2.size(), secondSent);
  }
}

TEST(SblProtocol, BadRequestsAreRefused) {
  std::string name;
  EXPECT_EQ(sblp_pack_request(name, {.type = 4}), SBLP_UNKNOWN_TYPE);
  EXPECT_EQ(sblp_pack_request(name, {.type = SBLP_MSGBL}), SBLP_BAD_PARAMETER);
  EXPECT_EQ(sblp_pack_request(name, {.type = SBLP_MSGBL, .digests = {{4, "d"}}}), SBLP_BAD_PARAMETER);
  EXPECT_EQ(sblp_pack_request(name, {.type = SBLP_DNSBL8, .domain = std::string(124, 'x')}), SBLP_TOO_LONG);
  EXPECT_EQ(sblp_pack_request(name, {.type = SBLP_BL, .address = std::string(28, '1')}, 64), SBLP_TOO_LONG);
  EXPECT_EQ(name, "");

  sblp_request request;
  for (const char* bad :
       {"", "020", "020361", "02016162", "030061", "0103312e320000", "0107312e322e332e3400"}) {
    EXPECT_EQ(sblp_unpack_request(request, bad), SBLP_MALFORMED) << bad;
  }
  EXPECT_EQ(sblp_unpack_request(request, "09"), SBLP_UNKNOWN_TYPE);
}

TEST(SblProtocol, EachKindHasItsFields) {
  const std::vector<uint32_t> records = {0x2a5b0c78, 0x40ab1122, 0xb56e3344, 0xd57f5566};
  const std::vector<sblp_answer> expected = {{0, {0, 21, 0, 0, 1, 1, 5, 1, 12, 120}},
                                             {1, {0, 0x11, 0, 85, 1, 0x22}},
                                             {2, {0, 1, 1, 0xab, 3, 0, 0x33, 0x44}},
                                             {3, {0, 0xab, 255, 1, 0x55, 0x66}}};
  std::vector<sblp_answer> answers;
  EXPECT_EQ(sblp_unpack_response(answers, records), SBLP_OK);
  EXPECT_EQ(answers, expected);
  std::vector<uint32_t> packed;
  EXPECT_EQ(sblp_pack_response(packed, expected), SBLP_OK);
  EXPECT_EQ(packed, records);
}

TEST(SblProtocol, AStatusEndsTheAnswers) {
  std::vector<uint32_t> records;
  ASSERT_EQ(sblp_pack_response(records, std::vector<sblp_answer>{{0}, {SBLP_KIND_STATUS_2}, {1}}), SBLP_OK);
  EXPECT_EQ(records[1], 0x7f0001ffu);
  std::vector<sblp_answer> answers;
  EXPECT_EQ(sblp_unpack_response(answers, records), 2);
  EXPECT_EQ(answers.size(), 1u);
  EXPECT_EQ(sblp_pack_response(records, std::vector<sblp_answer>{{SBLP_KIND_INVALID}}), SBLP_BAD_PARAMETER);
  EXPECT_EQ(sblp_pack_response(records, std::vector<sblp_answer>{{4}}), SBLP_UNKNOWN_TYPE);
}

TEST(SblNames, LabelsHoldSixtyDigits) {
  const std::string name = sblp_encode_hex(std::string(125, '\xab'));
  EXPECT_EQ(name.size(), 254u);
  EXPECT_EQ(name.find('.'), 60u);
  EXPECT_EQ(sblp_encode_hex("\xab\xcd", 59), "a.bcd");
  EXPECT_EQ(sblp_decode_hex("A.b.cd"), "\xab\xcd");
  EXPECT_FALSE(sblp_decode_hex("abc"));
  EXPECT_FALSE(sblp_decode_hex("ab."));
}

TEST(SblNames, EncipheredNamesNeedTheirKey) {
  const BlowfishCipher key = blowfish_set_key("0123456789abcdef");
  std::string name, text;
  EXPECT_EQ(sblp_encode_cipher(name, key, "", "hello world", 64, false), 32);
  EXPECT_EQ(name, "bc4fe2be84bd0955a28daa98529dd0e2");
  EXPECT_EQ(sblp_decode_cipher(text, blowfish_set_key("another"), name), SBLP_NAME_INVALID);

  ASSERT_GT(sblp_encode_cipher(name, key, "a.b", "hello world", 256, true), 0);
  EXPECT_EQ(sblp_decode_cipher(text, key, name), 14);
  EXPECT_EQ(text, "a.bhello world");
  EXPECT_EQ(sblp_encode_cipher(name, key, "", "x", 33, false), SBLP_NAME_NO_ROOM);
  EXPECT_EQ(sblp_encode_cipher(name, key, "nodot", "x", 64, false), SBLP_NAME_INVALID);
}

}  // namespace
}  // namespace Quellex
