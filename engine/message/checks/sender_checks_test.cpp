// Who sent a message, from its text to its explanation.
#include <gmock/gmock.h>

#include "engine/base/data_file.h"
#include "engine/base/result.h"
#include "engine/message/message.h"
#include "engine/message/test_engine.h"
#include "engine/sender/dkim/test_key.h"

namespace Quellex {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::UnorderedElementsAre;

constexpr int kA = QXDnsQuery::a;
constexpr int kTxt = QXDnsQuery::txt;

std::string received(const std::string& address) {
  return "Received: from mx.example.net (x [" + address + "]) by in\r\n";
}

const std::string kLetter =
    "From: ann@mail.example.org\r\nSubject: hello\r\n\r\n.first\r\nsee http://www.example.com/\r\n";
const std::string kTrace =
    "Return-Path: <bounce@example.net>\r\n" + received("192.0.2.7") + received("198.51.100.1");

struct Sender : testing::Test {
  Sender() {
    lists.livefeed = "no";
    lists.rbl_max_ips = 1;
    engine.siteSettings.liveFeed = "feed.test";
  }

  // The reasons between the start and any cut.
  std::string judge(const std::string& text = kTrace + kLetter) {
    engine.senderServices.configure(*engine.options);
    engine.names.rounds.clear();
    message.emplace(engine);
    result = message->computeScore(text.data(), static_cast<unsigned>(text.size()), &score);
    Verdict verdict = message->verdict();
    std::erase_if(verdict.reasons,
                  [](const Evidence& reason) { return reason.source == "start" || reason.source == "cut"; });
    return summaryOf(verdict, 10'000, false);
  }

  std::string info(const char* name) const {
    char buffer[4000];
    unsigned length = sizeof buffer;
    return message->getExtraInfo(name, buffer, &length) == QX_OK ? buffer : "?";
  }

  std::string packed(const sblp_request& request) const {
    std::string name;
    sblp_pack_request(name, request);
    return name + ".lbl8.feed.test";
  }

  TestEngine engine;
  EngineSettings::BlockLists& lists = engine.options->blockLists;
  EngineSettings::Sender& sender = engine.options->sender;
  TestDns& dns = engine.names;
  std::optional<QXMessage> message;
  unsigned score = 0;
  int result = 0;
};

// ---- Without the network

TEST_F(Sender, AFreshEngineAsksNobody) {
  lists = EngineSettings().blockLists;
  EXPECT_EQ(judge(), "");
  EXPECT_THAT(dns.rounds, IsEmpty());
  for (const char* item :
       {"spf_status", "dkim_info", "rbl_summary", "countries", "dns_info", "msbl", "msgbl"})
    EXPECT_EQ(info(item), "") << item;
}

TEST_F(Sender, OnlyHisOwnAddressApprovesASender) {
  lists.rbl_list = "z.test";
  lists.approved_ip_list = "198.51.100.1";
  EXPECT_EQ(judge(), "");
  lists.ignored_ip_list = "192.0.2.0/24";
  EXPECT_EQ(judge(), "+0 list");
  EXPECT_THAT(dns.rounds, IsEmpty());
  lists.ignored_ip_list = "";
  engine.copy->ipRanges.addRange(ipFromString("192.0.2.7"), ipFromString("192.0.2.7"), 1);
  EXPECT_EQ(judge(), "+0 list");
  EXPECT_EQ(judge(received("IPv6:2001:db8::1") + kTrace + kLetter), "");
  EXPECT_THAT(dns.rounds, IsEmpty());

  lists.blocked_ip_list = "198.51.100.1";
  EXPECT_EQ(judge(received("203.0.113.1") + kTrace + kLetter), "+100 list");
  lists.blocked_ip_list = "";
  EXPECT_EQ(judge(received("203.0.113.1") + kTrace + kLetter), "");
}

TEST_F(Sender, LinksAreLookedUpByTheirWholeHost) {
  lists.dnsbl_list = "d.test";
  lists.approved_domain_list = "WWW.example.com";
  lists.ignored_domain_list = "example.net";
  EXPECT_EQ(judge(), "-100 link");
  EXPECT_EQ(judge(kLetter + "http://a.example.net/\r\n"), "");
  EXPECT_THAT(dns.rounds, IsEmpty());
  lists.blocked_domain_list = "bad.example.com";
  EXPECT_EQ(judge(kLetter + "http://x.bad.example.com/\r\n"), "+100 link x.bad.example.com");
  EXPECT_EQ(judge("Subject: no links\r\n\r\ntext\r\n"), "");
}

TEST_F(Sender, ListsOfTheRuleFilesAndSpoofingGivePoints) {
  auto reputation = std::make_shared<Reputation>();
  reputation->senders.add("example.org", -7);
  reputation->addresses.addRange(ipFromString("192.0.2.0"), ipFromString("192.0.2.255"), -3);
  reputation->addresses.addRange(ipFromString("198.51.100.1"), ipFromString("198.51.100.1"), 100);
  auto domains = std::make_shared<QXDomainList>();
  domains->add("example.com", -9, 0);
  domains->add("example.net", -2, 0);
  engine.copy->senders.reputation = reputation;
  engine.copy->senders.domains = domains;
  sender.spoofed_sender_list = "example.org:198.51.100.1:11";
  EXPECT_EQ(judge(kTrace + kLetter + "www.example.net\r\n"),
            "+11 spoofed ann@mail.example.org, +7 reputation ann@mail.example.org, +3 reputation 192.0.2.7, "
            "-2 reputation www.example.net");
  EXPECT_EQ(engine.copy->senders.getReputeIP("192.0.2.1"), 65u);
  EXPECT_EQ(engine.copy->senders.getReputeIP("nonsense"), 50u);
  EXPECT_EQ(engine.copy->senders.getReputeDomain("http://WWW.example.com/x"), 5u);
}

TEST_F(Sender, LowerCountriesCanOnlyAddPoints) {
  gzbf file;
  ASSERT_TRUE(file.openWrite(engine.folder / "qx5", {}) &&
              file.write("3221225984,3221226239,DE\n3325256704,3325256959,CN\n") && file.close());
  engine.senderServices.loadCountries(engine.folder / "qx5");
  engine.options->analysis.homeCountries = {"us", "fr"};
  const std::pair<const char*, const char*> kCases[] = {{"", "+5 country de"},
                                                        {"cn:-20", "+5 country de"},
                                                        {"cn:2", "+5 country de"},
                                                        {"de:-4", "-4 country de"},
                                                        {"de:8,cn:30", "+30 country cn"}};
  for (const auto& [list, reasons] : kCases) {
    engine.options->analysis.blocked_country_list = list;
    EXPECT_EQ(judge(), reasons) << list;
  }
  EXPECT_EQ(info("countries"), "de,cn");
}

TEST_F(Sender, TheCapIsForTheContentAndTheNetworkTeachesNothing) {
  engine.addRules({"1\tbody\tfirst\t45\ti"});
  engine.options->analysis.max_content_score = 60;
  lists.rbl_list = "z.test:*:30";
  dns.add(kA, "7.2.0.192.z.test", "127.0.0.2");
  judge();
  EXPECT_EQ(score, 90u);
  EXPECT_EQ(scoreOf(std::vector(message->verdict().reasons.begin() + 1, message->verdict().reasons.end() - 1),
                    {.content = 60}, Origin::sender),
            60);

  dns.rounds.clear();
  const std::string text = kTrace + kLetter;
  message->computeScoreForTraining(text.data(), static_cast<unsigned>(text.size()), &score, false);
  EXPECT_EQ(score, 60u);
  EXPECT_THAT(dns.rounds, IsEmpty());
}

TEST_F(Sender, OnlyTheHostThatHandedItOverIsTheSender) {
  lists.rbl_list = "z.test";
  for (const std::string above : {
           "by 2002:a05:6a10:1234:b0:4f1:aaaa:bbbb with SMTP id x",
           "by 203.0.113.5 with SMTP id x",
           "from in.local ([10.0.0.1]) by store.example.com ([203.0.113.5]) with LMTP",
           "from in.local (in.local [10.0.0.1]) by store.example.com (203.0.113.5) id 15.20.7.9",
           "from [203.0.113.5] (localhost [127.0.0.1]) by store.example.com",
           "from x ([192.0.2.7] helo=[203.0.113.5]) by in",
           "from unknown (HELO 203.0.113.5) (192.0.2.7) by in",
           "from [203.0.113.5] (unknown [192.0.2.7]) by in",
           "from 203.0.113.5 (192.0.2.7) by in",
           "from [192.0.2.7] (helo=203.0.113.5) by in",
           "from x (x [::ffff:192.0.2.7]) by in",
           "from x (x [IPv6:::1]) by in",
           "(qmail 1 invoked by uid 89); 1 Jan 2026 00:00:00 -0000",
       }) {
    judge("Received: " + above + "\r\n" + kTrace + kLetter);
    EXPECT_THAT(dns.rounds, ElementsAre(ElementsAre("7.2.0.192.z.test"))) << above;
  }
}

TEST_F(Sender, TheLogTellsWhatWasFound) {
  engine.logger.setTarget(engine.folder.path(), "log");
  engine.logger.setVerboseLevel(8);
  lists.ignored_ip_list = "198.51.100.0/24";
  lists.approved_domain_list = "example.net";
  lists.dnsbl_list = "d.test";
  sender.spf_list = "example.net::v=spf1 exp=why.%{d} ?all";
  dns.add(kA, "example.com.d.test", "127.0.0.2");
  dns.add(kA, "example.com.d.test", "127.0.0.3");
  sender.spoofed_sender_list = "bank.test:0.0.1.0/24:30";
  lists.livefeed = "feed.test";
  lists.sbl_mode = 0;
  dns.add(kA, packed({SBLP_BL, "192.0.2.7"}), "0.75.5.100");
  judge(kTrace + kLetter + "www.example.net\r\n");
  const std::string log = readFile(engine.folder / "log").value_or("");
  for (const char* line :
       {"FOUND ip :198.51.100.1: in list type 2, start 3325256704, end 3325256959\n",
        "FOUND domain :www.example.net: in list type 1\n",
        "dnsbl response doesn not have 1-A record. response.size=2\n", "DNSBL Response 1 = 2130706435\n",
        "as permitted sender) why.example.net\n", "policy result: (neutral) from rule (?all)\n",
        "Spoofed Sender: --bank.test--\n", "\tIPRange 256-511, offset --30--\n",
        "lbl tells: authentication 4, verdict flag 1, list flag 1, countries (fr)\n"})
    EXPECT_THAT(log, HasSubstr(line));
}

// ---- Block lists

TEST_F(Sender, AListsAnswerGivesItsOffset) {
  lists.rbl_list = "z.test:127.0.0.2:30";
  EXPECT_EQ(judge(), "");
  EXPECT_EQ(info("rbl_summary"), "none");
  dns.add(kA, "7.2.0.192.z.test", "127.0.0.2");
  EXPECT_EQ(judge(), "+30 rbl 192.0.2.7-z.test-127.0.0.2");
  EXPECT_EQ(result, QX_OK);
  EXPECT_EQ(info("rbl_summary"), "192.0.2.7-z.test-127.0.0.2");
  EXPECT_EQ(info("dns_info"), "A 7.2.0.192.z.test: 127.0.0.2");

  dns.add(kA, "7.2.0.192.z.test", "127.0.0.4");
  lists.rbl_list += ",Z.test:127.0.0.4:40";
  EXPECT_EQ(judge(), "+40 rbl 192.0.2.7-z.test-127.0.0.4");
  lists.enable_rbl_check = false;
  EXPECT_EQ(judge(), "");
}

TEST_F(Sender, ARefusalIsNoAnswer) {
  for (const std::string answer : {"127.255.255.254", "127.0.0.1", "127.0.1.255", "203.0.113.9"}) {
    lists.rbl_list = answer + ".test";
    dns.add(kA, "7.2.0.192." + lists.rbl_list, answer);
    EXPECT_EQ(judge(), "+0 rbl " + lists.rbl_list);
    EXPECT_EQ(result, QX_ERR_NETWORK);
    EXPECT_EQ(info("rbl_summary"), "error");
  }
}

TEST_F(Sender, AForgedFieldHidesNoHit) {
  lists.rbl_max_ips = 2;
  lists.rbl_list = "white.test:*:-40,mild.test:*:2,z.test:*:30,other.test:*:5";
  for (const char* name :
       {"1.100.51.198.white.test", "1.100.51.198.mild.test", "7.2.0.192.z.test", "7.2.0.192.other.test"})
    dns.add(kA, name, "127.0.0.2");
  EXPECT_EQ(judge(), "+30 rbl 192.0.2.7-z.test-127.0.0.2");
  lists.rbl_multihit = true;
  judge();
  EXPECT_EQ(score, 87u);
}

TEST_F(Sender, OfSeveralListedLinksTheWorstCountsOrAll) {
  lists.dnsbl_list = "d.test:127.0.0.2:-5,d.test:127.0.0.3:20";
  dns.add(kA, "example.com.d.test", "127.0.0.2");
  dns.add(kA, "example.org.d.test", "127.0.0.3");
  const std::string text = kLetter + "www.example.org\r\n";
  EXPECT_EQ(judge(text), "+20 dnsbl example.org-d.test-127.0.0.3");
  lists.dnsbl_multihit = true;
  judge(text);
  EXPECT_EQ(score, 65u);
}

TEST_F(Sender, TheHistoryCarriesNoNetworkPointsIntoTraining) {
  engine.options->learning.use_score_history = true;
  engine.offsets = std::make_shared<QXScoreOffsets>(engine.folder.path(), engine.logger);
  judge();
  lists.rbl_list = "z.test:*:40";
  dns.add(kA, "7.2.0.192.z.test", "127.0.0.2");
  ASSERT_THAT(judge(), HasSubstr("-10 address"));
  const auto& reasons = message->verdict().reasons;
  EXPECT_EQ(scoreOf({reasons.begin() + 1, reasons.end()}, {}, Origin::sender), 50);
}

TEST_F(Sender, WindowsAndLimitsSpareQuestions) {
  lists.rbl_list = "z.test,white.test:*:-5";
  lists.dnsbl_list = "d.test";
  lists.dnsbl_max_domains = 2;
  sender.enable_all_spf = true;
  dns.add(kA, "9.2.0.192.d.test", "127.0.1.140");
  const std::string text = kTrace + kLetter + "http://192.0.2.9/ a.example.com www.example.org\r\n";
  EXPECT_EQ(judge(text), "+12 dnsbl 9.2.0.192-d.test-127.0.1.140, +0 spf none");
  EXPECT_THAT(dns.rounds,
              ElementsAre(ElementsAre("7.2.0.192.z.test", "example.com.d.test", "9.2.0.192.d.test"),
                          ElementsAre("example.net")));
  lists.rbl_threshold = {1, 50};
  lists.dnsbl_threshold = {51, 99};
  engine.options->analysis.netcheck_threshold = {1, 49};
  judge(text);
  EXPECT_THAT(dns.rounds, IsEmpty());
}

TEST_F(Sender, ASilentListRestsAndTheOthersCount) {
  lists.rbl_list = "dead.test,z.test:*:30";
  dns.silent = {"7.2.0.192.dead.test"};
  dns.add(kA, "7.2.0.192.z.test", "127.0.0.2");
  for (const size_t asked : {2u, 2u, 2u, 1u}) {
    EXPECT_EQ(judge(), "+30 rbl 192.0.2.7-z.test-127.0.0.2, +0 rbl dead.test");
    EXPECT_EQ(result, QX_ERR_NETWORK);
    EXPECT_EQ(dns.rounds.at(0).size(), asked);
  }
  QXDnsQuery later("192.0.2.7", "dead.test", QXDnsQuery::addressList);
  engine.senderServices.silentLists().holdBack({&later, 1},
                                               std::chrono::steady_clock::now() + std::chrono::minutes(1));
  EXPECT_EQ(later.state, QXDnsQuery::open);

  lists.rbl_list = "slow.test";
  dns.silent = {"7.2.0.192.slow.test"};
  engine.options->dns.dns_server_retries = 3;
  judge();
  EXPECT_EQ(dns.rounds.size(), 2u);
}

TEST_F(Sender, AnOwnListOfSendersHits) {
  lists.lbl_list = "l.test:*:15";
  lists.rbl_list = "z.test";
  dns.add(kA, "7.2.0.192.l.test", "127.0.0.2");
  EXPECT_EQ(judge(), "+15 lbl 192.0.2.7-l.test-127.0.0.2");
  EXPECT_EQ(result, QX_OK);
  EXPECT_EQ(info("msbl"), "192.0.2.7-l.test-127.0.0.2");
  lists.lbl_skip_list = "192.0.2.7";
  EXPECT_EQ(judge(), "");
}

TEST_F(Sender, ASenderWhoLoggedInMaySitAnywhere) {
  engine.addRules({"1\tsmtp_auth\tby in\t-1"});
  engine.copy->ruleSet.smtpAuthRules = {engine.copy->ruleSet.rules.find(1)};
  lists.lbl_list = "l.test:*:15";
  dns.add(kA, "7.2.0.192.l.test", "127.0.0.2");
  const std::string login = "Received: from home (x [192.0.2.7]) by in with ESMTPSA\r\n";
  EXPECT_EQ(judge(login + kLetter), "-1 rule 1");
  EXPECT_EQ(judge(kTrace + login + kLetter), "+15 lbl 192.0.2.7-l.test-127.0.0.2");
}

TEST_F(Sender, TheLiveFeedTellsOfSenderCountryAndText) {
  lists.livefeed = "feed.test";
  lists.sbl_mode = 1 | 2 << 2;
  lists.msgbl_digest_func = "((filter_subject;filter_body)|md5)";
  engine.options->analysis.blocked_country_list = "fr:6";
  const std::string question = packed({SBLP_BL, "192.0.2.7", "@example.net", "ann@mail.example.org"});
  dns.add(kA, question, "0.32.5.110");    // wants digests; France; +10
  dns.add(kA, question, "64.0.102.103");  // +2, +3
  std::string text = kTrace + kLetter;
  for (int i = 0; i < 200; ++i) text += formatString("word%c%c and ", 'a' + i % 26, 'a' + i / 26);
  judge(text);
  EXPECT_EQ(score, 71u);
  EXPECT_EQ(info("countries"), "fr");
  EXPECT_EQ(info("msbl"),
            "192.0.2.7:@example.net:ann@mail.example.org.lbl8.feed.test-0.32.5.110 64.0.102.103");
  ASSERT_THAT(dns.rounds, ElementsAre(ElementsAre(question, "example.com.dnsbl7.feed.test"),
                                      ElementsAre(testing::StartsWith("03"))));

  dns.add(kA, dns.rounds[1][0], "192.0.255.108");
  judge(text);
  EXPECT_EQ(score, 79u);
  EXPECT_EQ(info("msgbl"), "8");

  // Of four digests, that of the tags stays behind.
  lists.msgbl_digest_mask = 0b1111;
  engine.options->kits.zendo_quality_threshold = 1;
  judge("Content-Type: text/html\r\n" + text + "<p><b>end</b>");
  EXPECT_THAT(info("blueprint"), testing::MatchesRegex("0:" + info("msgbl_type_zero") +
                                                       ",1:.{32},2:.{32},3:" + info("msgbl_type_three")));

  sender.enable_livefeed_sender_repute = false;
  judge(text);
  EXPECT_EQ(dns.rounds.at(0).at(0), packed({SBLP_BL, "192.0.2.7"}));
}

TEST_F(Sender, PinkLinksCapTheScoreAndNewDomainsCountForAWhile) {
  lists.livefeed = "feed.test";
  engine.addRules({"1\tbody\tfirst\t45\ti"});
  engine.options->analysis.spam_threshold = 90;
  dns.add(kA, "example.com.dnsbl7.feed.test", "127.1.255.100");
  judge();
  EXPECT_EQ(score, 89u);

  engine.options->unknownDomains = {true, 3, 1800, 100'000};
  dns.add(kA, "example.org.dnsbl7.feed.test", "127.2.255.100");
  dns.add(kA, "example.net.dnsbl7.feed.test", "127.2.255.100");
  EXPECT_EQ(judge(kLetter + "www.example.org www.example.net\r\n"), "+45 rule 1, +3 dnsbl example.net");
  EXPECT_EQ(score, 98u);
  engine.options->unknownDomains.unknowndomain_delay = 0;
  EXPECT_EQ(judge(kLetter + "www.example.org\r\n"), "+45 rule 1");
}

TEST_F(Sender, AScoringForWhoMayNotTeachLeavesNoTrace) {
  lists.livefeed = "feed.test";
  lists.dnsbl_list = "feed";
  engine.options->unknownDomains = {true, 3, 2, 100'000};
  engine.options->learning.use_score_history = true;
  engine.offsets = std::make_shared<QXScoreOffsets>(engine.folder.path(), engine.logger);
  dns.add(kA, "example.com.dnsbl7.feed.test", "127.2.255.100");
  engine.senderServices.configure(*engine.options);
  for (int i = 0; i < 51; ++i) {
    QXMessage stranger(engine);
    stranger.computeScore(kLetter.data(), static_cast<unsigned>(kLetter.size()), &score, false);
  }
  EXPECT_FALSE(engine.senderServices.unknownDomains().firstSeen("example.com"));
  EXPECT_EQ(engine.offsets->addresses().lookup("ann@mail.example.org", 99), 99);

  judge(kLetter);
  EXPECT_TRUE(engine.senderServices.unknownDomains().firstSeen("example.com"));
  EXPECT_LT(engine.offsets->addresses().lookup("ann@mail.example.org", 99), 99);
}

// ---- SPF and DKIM

TEST_F(Sender, TheOptionsChooseWhichSpfRecordCounts) {
  dns.add(kTxt, "example.net", "v=spf1 ~all");
  dns.add(kTxt, "mx.example.net", "v=spf1 -all");
  dns.add(kTxt, "mail.example.org", "v=spf1 +all");
  EXPECT_EQ(judge(), "");
  sender.enable_all_spf = true;
  EXPECT_EQ(judge(), "+5 spf softfail");
  EXPECT_EQ(info("spf_status"), "softfail");
  sender.spfHeloWeights.fail = 17;
  EXPECT_EQ(judge("Return-Path: <>\r\n" + kTrace + kLetter), "+17 spf fail");

  sender.enable_all_spf = false;
  auto store = std::make_shared<QXSpfStore>();
  store->add("example.net", 4, "v=spf1 -all", "fs=8");
  engine.copy->senders.spf = store;
  EXPECT_EQ(judge(), "+10 spf fail");
  sender.enable_realtime_spf = true;
  EXPECT_EQ(judge(), "+8 spf softfail");
  sender.spf_list = "example.net:fp=-20:v=spf1 ip4:192.0.2.7";
  EXPECT_EQ(judge(), "-20 spf pass");
  EXPECT_THAT(dns.rounds, IsEmpty());

  sender.spf_list = "example.net::v=spf1 mx -all";
  dns.silent = {"example.net"};
  EXPECT_EQ(judge(), "+0 spf temperror, +0 spf example.net");
  EXPECT_EQ(result, QX_ERR_NETWORK);
  sender.enable_spf = false;
  EXPECT_EQ(judge(), "");
}

struct Signed : Sender {
  Signed() {
    sender.enable_dkim = true;
    dns.add(kTxt, "s1._domainkey.example.org", key.record);
    dns.add(kTxt, "s1._domainkey.list.example", listKey.record);
  }

  const TestKey key{512}, listKey{512};
  const std::string letter = TestKey::sign(key.options(), kLetter);
};

TEST_F(Signed, ForwardedMailAndMailingListsAreNotMarked) {
  sender.spf_list = "example.net::v=spf1 -all";
  EXPECT_EQ(judge(kTrace + letter), "+10 spf fail, -10 dkim dp example.org");
  EXPECT_EQ(judge(kTrace + TestKey::sign(listKey.options("list.example"), kLetter)),
            "+10 spf fail, +0 dkim dp list.example");
  EXPECT_EQ(judge(letter), "+0 dkim dp example.org");
  EXPECT_EQ(judge(letter + "footer\r\n"), "+5 dkim sb example.org");
  EXPECT_EQ(judge(TestKey::sign(listKey.options("list.example"), letter + "footer\r\n")),
            "+0 dkim dp list.example, +0 dkim sb example.org");
  EXPECT_EQ(info("dkim_info"), "dp list.example,sb example.org");
  EXPECT_THAT(dns.rounds,
              ElementsAre(UnorderedElementsAre("s1._domainkey.example.org", "s1._domainkey.list.example")));
}

TEST_F(Signed, EachOfTheFirstFourSignaturesHasItsOwnKey) {
  judge(kLetter);
  EXPECT_EQ(info("dkim_info"), "sn");
  judge("DKIM-Signature: d=bad.test\r\n" + kLetter);
  EXPECT_EQ(info("dkim_info"), "ms bad.test");
  judge("DKIM-Signature: d=bad.test\r\nSender: x\r\n" + letter);
  EXPECT_EQ(info("dkim_info"), "dp example.org");

  std::string text = letter;
  for (const char* domain : {"file.test", "two.test", "silent.test", "none.test"})
    text = TestKey::sign(key.options(domain), text);
  dns.silent = {"s1._domainkey.silent.test"};
  dns.add(kTxt, "s1._domainkey.two.test", key.record);
  dns.add(kTxt, "s1._domainkey.two.test", key.record);
  sender.dkim_public_keys = engine.folder / "keys";
  writeStringToFile("\xEF\xBB\xBFS1._domainkey.file.test v=DKIM1; " + key.record, sender.dkim_public_keys);
  judge(text);
  EXPECT_EQ(info("dkim_info"), "kn none.test,kf silent.test,nm two.test,dp file.test");
  EXPECT_EQ(result, QX_ERR_NETWORK);
  EXPECT_EQ(dns.rounds.at(0).size(), 3u);
}

TEST_F(Signed, TheRawTextIsReadAsItTravelled) {
  const auto throughProxy = [](std::string text) {
    return text.replace(text.find("\r\n\r\n."), 5, "\r\n\r\n\r\n\r\n..");
  };
  const std::string longLetter = TestKey::sign(key.options(), kLetter + std::string(30'000, 'x') + "\r\n");
  std::string bare = letter;
  std::erase(bare, '\r');
  const std::pair<std::string, const char*> kCases[] = {
      {throughProxy(letter), "dp"},
      {bare, "dp"},
      {TestKey::sign(key.options(), "From: a@example.org\r\n\r\n\r\n\r\n..as it is\r\n"), "dp"},
      {longLetter, "dp"},
      {throughProxy(longLetter).substr(0, 19'999), "kc"},
      {letter + std::string(102'400 - letter.size(), 'x'), "kc"},
  };
  for (const auto& [text, tag] : kCases)
    EXPECT_EQ(judge(text), "+0 dkim " + std::string(tag) + " example.org") << text.size();
}

TEST_F(Signed, AMessageSigns) {
  sender.dkim_fixed_time = "1234";
  QXMessage signer(engine);
  char field[1000];
  int size = 10;
  const auto sign = [&](unsigned relaxed, const char* pem) {
    return signer.dkimSign(kLetter.data(), static_cast<unsigned>(kLetter.size()), pem, "s1", "example.org",
                           relaxed, 0, 1, -1, field, &size);
  };
  EXPECT_EQ(sign(2, key.pem.c_str()), 2);
  EXPECT_EQ(sign(1, "no key"), 1);
  EXPECT_EQ(sign(1, key.pem.c_str()), QX_ERR_BUFFER_TOO_SMALL);
  ASSERT_EQ(sign(1, key.pem.c_str()), QX_OK);
  EXPECT_THAT(field, HasSubstr("c=relaxed/simple; d=example.org; s=s1;\r\n\tt=1234;"));
  EXPECT_EQ(judge(field + ("\r\n" + kLetter)), "+0 dkim dp example.org");
}

// ---- Beside the score

TEST_F(Sender, GreylistAndNewslettersAnswerOnTheirOwn) {
  QXMessage asked(engine);
  EXPECT_EQ(asked.greylistCheck(), QX_ERR_NULL_HANDLE);
  asked.setSmtpIPaddr("192.0.2.7");
  asked.setSmtpEnvelope("MAIL FROM:<a@example.org>\r\nRCPT TO:<b@example.org>\r\n");
  engine.options->greylisting.greylisting_initial_delay = -1;
  EXPECT_EQ(asked.greylistCheck(), 0);
  EXPECT_EQ(asked.greylistCheck(), 1);
  asked.setSmtpEnvelope("MAIL FROM:<a@example.org>\r\nRCPT TO:<c@example.org>\r\n");
  EXPECT_EQ(asked.greylistCheck(), 0);
  engine.options->greylisting.enable_greylisting = false;
  EXPECT_EQ(QXMessage(engine).greylistCheck(), 1);

  int offset = 1;
  EXPECT_EQ(asked.newsletterCheck(kLetter.data(), static_cast<unsigned>(kLetter.size()), &offset), QX_OK);
  EXPECT_EQ(offset, 0);
  auto newsletters = std::make_shared<QXSpoofCheck>();
  newsletters->addFrip("example.org", "25", "192.0.2.0/24");
  engine.copy->senders.newsletters = newsletters;
  asked.newsletterCheck(kLetter.data(), static_cast<unsigned>(kLetter.size()), &offset);
  EXPECT_EQ(offset, 25);
}

}  // namespace
}  // namespace Quellex
