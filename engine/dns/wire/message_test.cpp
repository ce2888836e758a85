#include <gmock/gmock.h>

#include "engine/dns/wire/printer.h"
#include "engine/dns/wire/test_messages.h"

namespace Quellex {
namespace {

using namespace std::literals;
using testing::HasSubstr;

const dns_question kQuestion{wire("www.example.org"), DNS_A};

TEST(DnsReader, PointersLeadNeitherRoundNorOutside) {
  const std::string header(12, 0);
  // Pointers count from the start of the message, so the reader gets the whole of it besides a
  // cursor that begins behind the header, at offset 12.
  const auto read = [&](std::string bytes) {
    bytes.insert(0, header);
    dns_bytes in(std::string_view(bytes).substr(12));
    const dns_name name = dns_msg_get_name(bytes, in);
    return in.ok() ? dns_name_to_text(name) : "malformed";
  };
  // 0x10 is offset 16, just behind the pointer: a pointer that leads forward is followed.
  EXPECT_EQ(read("\1a\xc0\x10\1b\0"s), "a.b");
  // A length byte of 0x40 is followed as a pointer too.
  EXPECT_EQ(read("\1a\x40\x10\1b\0"s), "a.b");
  // In order: a pointer to itself, one back to its own label, one into the header, one past the
  // end, half a pointer, a label longer than the data, and a name without its zero byte. The one
  // into the header would find a zero byte there, which must not pass for the root.
  for (const std::string& bad :
       {"\xc0\x0c"s, "\1a\xc0\x0c"s, "\xc0\x00"s, "\xc0\x20"s, "\xc0"s, "\5ab"s, "\1a"s}) {
    EXPECT_EQ(read(bad), "malformed") << hexFromBytes(bad);
  }
}

TEST(DnsBuilder, CompressesAndKeepsTheOrder) {
  dns_msg_builder message(kQuestion, 7, 0);
  // A pointer for the owner (2), then type, class, TTL and length (10), then "host" with its
  // length byte and a pointer to example.org (7). The owner matches the question in spite of its
  // capitals.
  EXPECT_EQ(message.add_rr(DNS_ANSWER, nameRecord("WWW.example.org", DNS_CNAME, "host.example.org")),
            2 + 10 + 7);
  EXPECT_EQ(message.add_rr(DNS_ANSWER, addressRecord("host.example.org", "192.0.2.1")), 2 + 10 + 4);
  // The chain has led to host.example.org, so an alias of another owner is refused.
  EXPECT_EQ(message.add_rr(DNS_ANSWER, nameRecord("a", DNS_CNAME, "b")), DNS_E_PROTOCOL);
  EXPECT_EQ(message.add_rr(DNS_AUTHORITY, addressRecord("a", "192.0.2.1")), DNS_E_PROTOCOL);
  EXPECT_GT(message.add_rr(DNS_AUTHORITY, nameRecord("org", DNS_NS, "ns.test")), 0);
  EXPECT_EQ(message.add_rr(DNS_AUTHORITY, soaRecord("org")), DNS_E_PROTOCOL);
  // The counts 0002 and 0001 show that the three refused records left nothing behind. c02d is
  // offset 45, where "host" stands in the data of the first record.
  EXPECT_EQ(hexFromBytes(std::move(message).close()),
            "00078000000100020001000003777777076578616d706c65036f72670000010001"
            "c00c000500010000003c000704686f7374c010c02d000100010000003c0004c0000201"
            "c018000200010000003c0009026e73047465737400");
}

TEST(DnsBuilder, PointsNeitherAtAFailedRecordNorTooFar) {
  // A pointer has 14 bits for its offset. With 0x4000 bytes of filling, the later owners lie
  // beyond its reach, and the second kept.example.org can't point at the first.
  for (const size_t filling : {0, 0x4000}) {
    dns_msg_builder message({wire("example.org"), DNS_ANY}, 0, 0, filling + 120);
    message.add_rr(DNS_ANSWER, {wire("example.org"), 99, DNS_CLASS_IN, 0, std::string(filling, 'x')});
    // 200 bytes of text don't fit in the 120 that are left. The owner was new to the message, so a
    // place remembered for it would mislead the next record of that name.
    EXPECT_EQ(message.add_rr(DNS_ANSWER, textRecord("lost.example.org", std::string(200, 'x'))),
              DNS_E_NOBUFS);
    const dns_record records[] = {addressRecord("kept.example.org", "192.0.2.1"),
                                  addressRecord("lost.example.org", "192.0.2.2"),
                                  addressRecord("kept.example.org", "192.0.2.3")};
    for (const dns_record& record : records) message.add_rr(DNS_ADDITIONAL, record);

    const std::string packet = std::move(message).close();
    dns_msg_iter iter(packet);
    dns_parsed_rr read;
    for (const dns_record& record : records) {
      ASSERT_TRUE(iter.next(read, DNS_ADDITIONAL));
      // Expanding undoes the compression, so a wrong pointer shows up as a different owner.
      EXPECT_EQ(iter.expand(read), record);
    }
  }
}

TEST(DnsReply, IsJudgedByItsQuestion) {
  using enum dns_verdict;
  const auto alias = [](auto from, auto to) { return nameRecord(from, DNS_CNAME, to); };
  const dns_record own = addressRecord("www.example.org", "192.0.2.1"),
                   other = addressRecord("b.org", "192.0.2.2");
  const dns_record dname{wire("example.org"), 39, DNS_CLASS_IN, 60, wire("org")};
  const struct {
    TestReply reply;
    dns_verdict verdict;
    // How many records the reply holds after the check, for failed ones too. In the first case
    // b.org is no answer to the question, so one of two stays.
    size_t records = 0;
  } cases[] = {
      {{{own, other}}, sound, 1},
      {{{dname, alias("www.example.org", "b.org"), other}}, sound, 1},
      {{{alias("www.example.org", "b.net"), addressRecord("b.net", "192.0.2.2")}}, sound, 0},  // not its zone
      {{{alias("a.org", "b.org"), other}}, inconsistent},
      {{{alias("www.example.org", "b.org"), alias("b.org", "WWW.example.org")}}, alias_ring},
      {{{{own.owner, DNS_A, DNS_CLASS_IN, 60, "12345"}}}, malformed},
      {{{{own.owner, DNS_CNAME, DNS_CLASS_IN, 60, wire("a") + 'x'}}}, malformed_alias},
      {{{}, {other}}, inconsistent},
      {{{}, {soaRecord("org"), soaRecord("org")}}, inconsistent},
      {{{}, {nameRecord("org", DNS_NS, "a"), nameRecord("net", DNS_NS, "a")}}, inconsistent},
      {{.answer = {own}, .flags = DNS_NXDOMAIN}, inconsistent, 1},
  };
  for (const auto& [given, verdict, records] : cases) {
    dns_reply reply{kQuestion};
    EXPECT_EQ(dns_check_answer(given.packet(kQuestion), wire("org"), reply), verdict)
        << &given - &cases[0].reply;
    EXPECT_EQ(reply.records.size(), records);
  }
  // One record in each section, so that the cuts fall into every part of the message, from no
  // bytes at all to one byte short.
  const std::string whole = TestReply{{own}, {nameRecord("org", DNS_NS, "b.org")}, {other}}.packet(kQuestion);
  for (size_t size = 0; size < whole.size(); ++size) {
    dns_reply reply{kQuestion};
    EXPECT_EQ(dns_check_answer(whole.substr(0, size), kDnsRoot, reply), malformed) << size;
  }
}

TEST(DnsAnswer, HasTheItemsOfItsType) {
  // The TXT data is three strings, "ab", an empty one and "c".
  const std::string packet = TestReply{
      {nameRecord("www.example.org", DNS_CNAME, "m.org", 30),
       nameRecord("m.org", DNS_SRV, "s.org"),
       {wire("m.org"), DNS_TXT, DNS_CLASS_IN, 60, "\2ab\0\1c"s}},
      {soaRecord("org")}}.packet(kQuestion);
  dns_answer answer;
  ASSERT_EQ(dns_answer_parse(BL_SRV, kQuestion.name, packet, answer), DNS_OK);
  // The TTL is the alias's 30, lower than the 60 of the SRV record. Each 257 is 0x0101.
  EXPECT_EQ(answer, (dns_answer{"m.org", "www.example.org", 30, {{"s.org", {257, 257, 257}}}}));
  EXPECT_EQ(dns_answer_size(DNS_SRV, answer), 28u + 6 + 16 + 16 + 6);
  ASSERT_EQ(dns_answer_parse(DNS_ETXT, kQuestion.name, packet, answer), DNS_OK);
  EXPECT_EQ(answer.items[0].data, "\2ab\0\1c"s);
  // Plain TXT joins the strings and drops their length bytes.
  ASSERT_EQ(dns_answer_parse(DNS_TXT, kQuestion.name, packet, answer), DNS_OK);
  EXPECT_EQ(answer.items[0].data, "abc");
  // The SOA record comes from the authority section, and its owner becomes the name of the answer.
  ASSERT_EQ(dns_answer_parse(DNS_SOA, kQuestion.name, packet, answer), DNS_OK);
  EXPECT_EQ(answer.cname, "org");
  EXPECT_EQ(answer.items[0], (dns_item{"ns.test", {1, 2, 3, 4, 60}, "admin.test"}));
  EXPECT_EQ(dns_answer_parse(DNS_A, kQuestion.name, packet, answer), DNS_E_NODATA);
}

TEST(DnsAnswer, GoesBackIntoAPacket) {
  // A string in a TXT record holds at most 255 bytes: the first item just fits, the second must be
  // split and joined again.
  const dns_answer given{"a.org", "a.org", 9, {{std::string(255, 'x')}, {std::string(300, 'y')}}};
  dns_answer read;
  ASSERT_EQ(dns_answer_parse(DNS_TXT, wire("a.org"),
                             dns_answer_to_packet({DNS_TXT, ORVEL_OK, 0, 0, given}, "a.org").value(), read),
            DNS_OK);
  EXPECT_EQ(read, given);
  // A failed look-up still makes a packet, here one that says NXDOMAIN.
  EXPECT_EQ(dns_msg_iter(dns_answer_to_packet({DNS_A, ORVEL_TIMED_OUT}, "a.org").value()).header().rcode(),
            DNS_NXDOMAIN);
}

std::string printed(const TestReply& reply, int verbosity) {
  std::string text;
  dns_print_message(text, verbosity, reply.packet(kQuestion, 5));
  return text;
}

TEST(DnsPrinter, PrintsAWholeMessage) {
  dns_record edns;
  const std::string owner = *bytesFromHex("0007010203040506");
  ASSERT_EQ(
      dns_edns_finish({0, 1232, 1, kDnsEdnsDo, {{3, ""}, {2, "\0\0\0\x09"sv}, {4, owner}, {1, "x"}}}, edns),
      DNS_OK);
  const TestReply reply{{addressRecord("abcdef", "192.0.2.1"), textRecord("abcdefg", "a\"\7")},
                        {},
                        {edns},
                        int{DNS_FLAG_AA} | DNS_NXDOMAIN};
  EXPECT_EQ(
      printed(reply, 2),
      ";; ->>HEADER<<- opcode: QUERY, status: BADMODE (x), id: 5, size: 118\n"
      ";; flags: qr aa;; QUERY: 1, ANSWER: 2, AUTHORITY: 0, ADDITIONAL: 1\n"
      "\n;; QUERY section (1):\n;www.example.org.\t\tIN\tA\n"
      "\n;; ANSWER section (2):\nabcdef.\t\t\t60\tIN\tA\t192.0.2.1\nabcdefg.\t\t60\tIN\tTXT\t\"a\\\"\\07\"\n"
      "\n;; ADDITIONAL section (1):\n;; OPT PSEUDOSECTION:\n; EDNS: version: 0, UDP: 1232, flags: do; size: "
      "29\n"
      "; NSID\t<QUERY>\n; UL\t9\n; OWNER\t0 7 1:2:3:4:5:6\n; LLQ\t<parse error>\n\n");
  // At verbosity 0 the bare data comes out, without quotes or escapes.
  EXPECT_EQ(printed({reply.answer}, 0), "192.0.2.1\na\"\7\n");
  EXPECT_THAT(printed({{edns}}, 1), HasSubstr(";; OPT RR is in ANSWER section, skipped\n"));

  std::string text;
  // The first answer ends at byte 55, so a cut at 60 falls into the second: what was whole is
  // still printed.
  EXPECT_EQ(dns_print_message(text, 1, reply.packet(kQuestion).substr(0, 60)), DNS_E_PROTOCOL);
  EXPECT_EQ(text, "abcdef. A 192.0.2.1\n<<ERROR>>\n");
}

TEST(DnsPrinter, KnowsTheDataOfEachType) {
  const struct {
    int type;
    std::string hex, text;
  } cases[] = {
      {DNS_A, "0102030405", "<parse error>"},
      {DNS_WKS, "c00002010600000040", "192.0.2.1 6 25"},
      {DNS_HINFO, "01610162", "\"a\" \"b\""},
      {DNS_MINFO, "016100c010", "a. example.org. "},
      {DNS_TXT, "026162000163", "\"ab\" \"\" \"c\""},
      {DNS_RRSIG, "000108020000003c00015180000000000009016100616263",
       "1 8 2 60 19700102000000 19700101000000 9 a. YWJj"},
      {DNS_DNSKEY, "01000308", "256 3 8"},
      {DNS_AAAA, "20010db8000000000000000000000001", "2001:db8::1"},
      {DNS_NAPTR, "000100020175000000", "1 2 \"u\" \"\" \"\" ."},
      {DNS_DS, "00090802abcd", "9 8 2 abcd"},
      {DNS_NSEC, "016100000140010180", "a. A URI"},
      {DNS_NSEC3, "0101000a0003666f6f000140", "1 1 10 - CPNMU A"},
      {DNS_NSEC3, "0101000a0000", "<parse error>"},
      {65, "beef", "beef"},
  };
  // At verbosity 1 the question prints nothing, which leaves the line of the one record. It stands
  // behind the question, so c010 in the MINFO case finds example.org.
  for (const auto& [type, hex, text] : cases) {
    EXPECT_EQ(printed({{{wire("x"), type, DNS_CLASS_IN, 0, *bytesFromHex(hex)}}}, 1),
              "x. " + dns_type_name(type) + ' ' + text + '\n');
  }
}

}  // namespace
}  // namespace Quellex
