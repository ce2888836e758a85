#include <gmock/gmock.h>

#include "engine/base/data_file.h"
#include "engine/base/files.h"
#include "engine/base/log.h"
#include "engine/base/test_folder.h"
#include "engine/sender/lists/auto_ignore.h"
#include "engine/sender/lists/country_table.h"
#include "engine/sender/lists/domain_list.h"
#include "engine/sender/lists/greylist.h"
#include "engine/sender/lists/host_lists.h"
#include "engine/sender/lists/pink_domain.h"
#include "engine/sender/lists/reputation.h"
#include "engine/sender/lists/spoof_check.h"

namespace Quellex {
namespace {

constexpr auto kNone = std::nullopt;
const auto ip = ipFromString;

TEST(DomainList, TheNearestListedParentAnswersUnlessItIsDotted) {
  using Numbers = QXDomainList::Numbers;
  QXDomainList list;
  list.add("C", -1, 0);
  list.add("b.c", 300, 7);
  list.add(".only.c", 5, 7);
  EXPECT_EQ(list.lookup("x.a.b.c"), (Numbers{300, 7}));
  EXPECT_EQ(list.lookup("x.c")->weight(), -1);
  EXPECT_EQ(list.lookup("only.c"), (Numbers{5, 7}));
  EXPECT_EQ(list.lookup("www.only.c"), kNone);
  EXPECT_TRUE(list.remove(".only.c"));
  EXPECT_FALSE(list.remove(".only.c"));
  EXPECT_EQ(list.lookup("www.only.c"), (Numbers{5, 7}));
}

TEST(PinkDomain, AUrlFallsUnderItsParentsAndFolders) {
  const std::pair<const char*, bool> kNames[] = {
      {"b.c/x", true},    {".h.b.c", true}, {"c", true},      {"h.b.c/x//y.html", true},
      {"b.c/x/y", false}, {".b.c", false},  {"b.c/x/", false}};
  for (const auto& [name, holds] : kNames) {
    EXPECT_EQ(QXPinkDomain::lookupUrl("https://ann:secret@H.B.C:8080/X//y.html?z", {name}), holds) << name;
  }
  EXPECT_TRUE(QXPinkDomain::lookupUrl("h.b.c", {"b.c"}));
}

TEST(Reputation, SendersAreKnownByAddressOrDomain) {
  QXSenderRep list;
  list.add("Example.org", -40);
  list.add("ann@example.org", 9);
  std::string found;
  EXPECT_EQ(list.lookupAddresses({"x@example.net", "Bob@Mail.example.org", "ann@example.org"}, found), 40);
  EXPECT_EQ(found, "Bob@Mail.example.org");
  EXPECT_EQ(list.lookup("ann@example.org"), 9);
  EXPECT_EQ(list.lookup("bob@example.org", true), kNone);
  EXPECT_EQ(list.lookup("mail.example.org"), kNone);
  EXPECT_EQ(list.lookupAddresses({"x@example.net"}, found), 0);
  EXPECT_EQ(found, "none");
}

TEST(Reputation, NarrowRangesAreExceptionsFromWideOnes) {
  QXSenderIPRep list;
  list.addRange(10, 20, 5);
  list.addRange(12, 14, 7);
  list.addRange(1, 10'000, 1);
  list.addRange(1000, 2000, 2);
  list.addRange(UINT32_MAX - 1, UINT32_MAX, 3);
  list.removeRange(20, 21);
  const std::pair<uint32_t, std::optional<int32_t>> kValues[] = {
      {9, 1},      {11, 5}, {12, 7},   {15, 5},   {20, kNone},
      {21, kNone}, {22, 1}, {2000, 2}, {2001, 1}, {UINT32_MAX, 3}};
  for (const auto& [address, value] : kValues) EXPECT_EQ(list.lookup(address), value) << address;
}

TEST(SpoofCheck, ASenderOutsideAllItsRangesGetsTheHighestOffset) {
  QXSpoofCheck check;
  check.setSpoofedSenderList(
      "Example.org:192.0.2.0/24:50, example.org:203.0.113.5/32:80,a@b.test:192.0.2.1,c.test:0.0.0.0,d.test");
  EXPECT_FALSE(check.checkSenders(ip("192.0.2.9"), {"x@mail.example.org"}));
  EXPECT_FALSE(check.checkSenders(ip("203.0.113.5"), {"x@example.org", "x@c.test", "x@d.test"}));
  EXPECT_EQ(check.checkSenders(ip("203.0.113.6"), {"x@mail.example.org"})->offset, 80);
  const auto both = check.checkSenders(ip("203.0.113.6"), {"x@example.org", "A@b.test"});
  EXPECT_EQ(both->sender, "x@example.org");
  EXPECT_EQ(both->offset, 100);

  check.addFrip("Example.org", "25", "192.0.2.0/24:198.51.100.7");
  EXPECT_EQ(check.checkFromIp(ip("198.51.100.7"), "news@example.org"), 25);
  EXPECT_EQ(check.checkFromIp(ip("198.51.100.8"), "news@example.org"), -1);
  EXPECT_EQ(check.checkFromIp(ip("198.51.100.7"), "news@example.net"), kNone);
}

TEST(HostLists, TakeRangesAndDomainsAsPeopleWriteThem) {
  const IpList addresses(
      "10.0.0.0/8, 10.1.0.0/16,192.0.2.5 - 192.0.2.9,300.1.1.1,abc,198.51.100.9-198.51.100.1,203.0.113.7/0,"
      "198.51.100.0/33,198.51.100.0/-1,198.51.100.0/255.255.255.0,192.0.2.99/32");
  for (const char* address : {"10.1.2.3", "10.255.255.255", "192.0.2.9", "192.0.2.99", "203.0.113.7"})
    EXPECT_TRUE(addresses.contains(ip(address))) << address;
  for (const char* address : {"192.0.2.4", "44.1.1.1", "198.51.100.0", "198.51.100.9", "203.0.113.8"})
    EXPECT_FALSE(addresses.contains(ip(address))) << address;

  const DomainSet domains("@Example.COM, org, m\xFCller.example");
  EXPECT_TRUE(domains.contains("www.xn--mller-kva.example"));
  EXPECT_TRUE(domains.contains("mail.example.com"));
  EXPECT_FALSE(domains.contains("badexample.com"));
  EXPECT_FALSE(domains.contains("example.org"));
}

TEST(Countries, ComeFromAGzipFileInAnyOrder) {
  TestFolder folder;
  gzbf file;
  ASSERT_TRUE(file.openWrite(folder / "table", {}) &&
              file.write("# 1,2,XX\n30,39,DE\r\n10,19,fr\n20,29,??\n50,40,IT\n60,4294967295,JP") &&
              file.close());
  QXCountryTable table;
  ASSERT_TRUE(table.load(folder / "table"));
  const std::pair<uint32_t, const char*> kCountries[] = {{1, ""},    {10, "fr"}, {20, ""},
                                                         {39, "de"}, {45, ""},   {UINT32_MAX, "jp"}};
  for (const auto& [address, country] : kCountries)
    EXPECT_EQ(table.findCountryForIp(address), country) << address;
  EXPECT_FALSE(table.load(folder / "missing"));

  QXLog log;
  CountryOffsets offsets;
  offsets.setCountryOffsets("CN, ru:20,uk:5,ss:-3", log);
  EXPECT_EQ(offsets.getCountryOffset("cn"), 100);
  EXPECT_EQ(offsets.getCountryOffset("RU"), 20);
  EXPECT_EQ(offsets.getCountryOffset("ss"), -3);
  EXPECT_EQ(offsets.getCountryOffset("uk"), kNone);
  EXPECT_EQ(countryForOctet(5), "fr");
  EXPECT_EQ(countryForOctet(249), "zw");
  EXPECT_EQ(countryForOctet(251), "");
}

TEST(AutoIgnore, AMapFromAClockThatWasAheadExpires) {
  QXLog log;
  QXAutoIgnore list(log);
  list.setEnabled(true);
  list.setMaxEntries(10);
  list.setTtl(100);
  list.note(ip("192.0.2.7"), "mail.example", 1'000'000);
  for (const int64_t now : {10, 110}) {
    list.updateIgnoreList(now);
    EXPECT_EQ(list.ignores(ip("192.0.2.8")), now == 10);
  }
}

struct Greylist : testing::Test {
  int ask(const char* sender, int64_t now) {
    return list.scoreTriplet("192.0.2.7", sender, "ann", settings, now);
  }

  EngineSettings::Greylisting settings{true, 3600, 14'400, 100'000, 2};
  qxGreylist list;
};

TEST_F(Greylist, ATripletPassesBetweenDelayAndExpiry) {
  EXPECT_EQ(ask("a", 0), 0);
  EXPECT_EQ(ask("a", 3600), 0);
  EXPECT_EQ(ask("a", 3601), 1);
  EXPECT_EQ(ask("a", 100'000), 1);
  EXPECT_EQ(ask("a", 199'999), 1);
  EXPECT_EQ(ask("a", 299'999), 0);
  EXPECT_EQ(ask("a", 299'999 + 14'400), 0);
}

TEST_F(Greylist, AClockThatWasAheadHoldsNobodyUp) {
  constexpr int64_t kAhead = 100'000'000;
  ask("a", kAhead);
  EXPECT_EQ(ask("a", 0), 0);
  EXPECT_EQ(ask("a", 3601), 1);
  ask("b", kAhead);
  EXPECT_EQ(ask("c", 3601), 0) << "b makes room";
}

TEST_F(Greylist, OnlyPassedAndExpiredTripletsMakeRoom) {
  ask("a", 0);
  ask("b", 0);
  EXPECT_EQ(ask("c", 1), 3);
  EXPECT_EQ(ask("a", 4000), 1);
  EXPECT_EQ(ask("c", 4000), 0);
  EXPECT_EQ(ask("a", 4000), 3);
  EXPECT_EQ(ask("a", 14'400), 0);
  settings.greylisting_max_entries = -1;
  EXPECT_EQ(ask("d", 14'400), 0);
}

TEST_F(Greylist, NoSenderWritesHisOwnLine) {
  TestFolder folder;
  ask("a", 0);
  ask("a", 4000);
  ask("b:ann,1,999999,1\n", 4000);
  ASSERT_TRUE(list.saveMap(folder / "list", 4000));
  EXPECT_EQ(readFile(folder / "list"), "192.0.2.7:a:ann,0,104000,1\n");

  writeStringToFile(*readFile(folder / "list") + "192.0.2.7:b:ann,1,999999,1,:ann,1,2,0\n", folder / "list");
  qxGreylist next;
  next.loadMap(folder / "list", 5000);
  EXPECT_EQ(next.scoreTriplet("192.0.2.7", "a", "ann", settings, 5000), 1);
  EXPECT_EQ(next.scoreTriplet("192.0.2.7", "b", "ann", settings, 5000), 0);
}

}  // namespace
}  // namespace Quellex
