#include <gmock/gmock.h>

#include "engine/base/log.h"
#include "engine/message/reading/mail_reader.h"

namespace Quellex {
namespace {

using testing::ElementsAre;
using testing::Pair;

MessageRecord read(const std::string& text, std::string_view envelope = {}, std::string_view client = {}) {
  static QXLog log;
  static const MailReader reader(1, log);
  return reader.read({text, envelope, client});
}

std::string addressesOf(const MessageRecord& record) {
  std::string list;
  for (const SendingHost& host : record.sendingHosts) list += host.address + ' ';
  return list;
}

TEST(Origin, SendingHostsComeFromTheTopWithoutPrivateOnes) {
  const std::string text =
      "Received: from in.example.net (in.example.net [10.0.0.5]) by store\n"
      "X-Received: from x ([203.0.113.1]) by y\n"
      "Received: from Out.Example.org (rdns.example.org [192.0.2.7]) by in.example.net\n"
      "Received: from pc ([IPv6:2001:db8::1]) by out.example.org\n"
      "Received: from again ([192.0.2.7]) by pc\n"
      "Subject: 203.0.113.2\n\nReceived: from x ([203.0.113.3]) by y\n";
  const MessageRecord record = read(text);
  EXPECT_EQ(addressesOf(record), "192.0.2.7 2001:0db8::0001 ");
  EXPECT_EQ(record.senderHost()->ipv4, 0xc0000207);
  EXPECT_EQ(record.sendingHosts.back().ipv4, 0u);
  EXPECT_EQ(record.heloName(), "out.example.org");

  EXPECT_EQ(addressesOf(read(text, {}, "198.51.100.1")), "198.51.100.1 192.0.2.7 2001:0db8::0001 ");
  EXPECT_EQ(addressesOf(read(text, {}, "127.0.0.1")), addressesOf(record));
  EXPECT_EQ(read(text, {}, "192.0.2.7").heloName(), "out.example.org");
}

TEST(Origin, NoGreetingPassesForTheSendingAddress) {
  const std::pair<const char*, const char*> kClauses[] = {
      {"x ([198.51.100.9] helo=[192.0.2.1])", ""},
      {"[198.51.100.9] (port=25 helo=192.0.2.1)", ""},
      {"[198.51.100.9] (HELO [192.0.2.1])", ""},
      {"unknown (HELO 192.0.2.1) (198.51.100.9)", ""},
      {"[192.0.2.1] (unknown [198.51.100.9])", ""},
      {"by (unknown [198.51.100.9])", ""},
      {"rdns.example.net ([198.51.100.9] helo=a.example.org ident=x@[192.0.2.1])", "a.example.org"},
      {"rdns.example.net (HELO a.example.org) (198.51.100.9)", "a.example.org"},
  };
  for (const auto& [clause, helo] : kClauses) {
    const MessageRecord record = read(std::string("Received: from ") + clause + " by mx\n\ntext\n");
    EXPECT_EQ(addressesOf(record), "198.51.100.9 ") << clause;
    EXPECT_EQ(record.heloName(), helo) << clause;
  }
}

TEST(Origin, EnvelopeWinsOverTheTopmostReturnPath) {
  const std::string text =
      "Return-Path: <a@example.org>\nReturn-Path: <b@example.org>\nFrom: c@example.org\n\nx\n";
  EXPECT_EQ(read(text).envelope.sender, "a@example.org");
  EXPECT_EQ(read("Return-Path: <>\n" + text).envelope.sender, "");
  EXPECT_EQ(read(text, "MAIL FROM:<>\r\nDATA\r\n").envelope.sender, "");

  const MessageRecord record = read(text,
                                    "HELO Mx.example.org\r\nMAIL FROM:<d@example.org>\r\nRCPT "
                                    "TO:<e@example.net>\r\nRCPT TO:<f@example.net>",
                                    "192.0.2.7");
  EXPECT_EQ(record.envelope.sender, "d@example.org");
  EXPECT_EQ(record.envelope.recipient, "e@example.net");
  EXPECT_EQ(record.heloName(), "mx.example.org");
  EXPECT_EQ(record.fromAddress(), "c@example.org");  // though the envelope lacks its DATA
}

TEST(Origin, LinksKeepTheirWholeHostAndAreCountedByDomain) {
  const MessageRecord record = read(
      "Subject: example.net\nContent-Type: text/html\n\n"
      "<a href='http://A.b.example.com/x'>see</a> Shop.example.com or http://192.0.2.9/\n"
      "<a href='http://b.test./'>see</a>\n");
  EXPECT_THAT(record.linkDomains(),
              ElementsAre(Pair("192.0.2.9", 1), Pair("b.test", 1), Pair("example.com", 2)));
  ASSERT_EQ(record.links.size(), 4u);
  EXPECT_EQ(record.links[0].host, "a.b.example.com");
  EXPECT_EQ(record.links[1].host, "shop.example.com");
}

}  // namespace
}  // namespace Quellex
