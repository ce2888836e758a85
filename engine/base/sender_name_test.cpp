#include "engine/base/sender_name.h"

#include "gtest/gtest.h"

namespace Quellex {
namespace {

TEST(SenderName, AnEntryOfAListOfSendersMeansWhomItNames) {
  struct Case {
    std::string_view line, entry;
  };
  const Case cases[] = {
      {"", ""},
      {" # Ann <ann@x.example>", ""},
      {";ann@x.example", ""},
      {"; Ann Lee ann@x.example", ""},
      {"//ann@x.example <ann@x.example>", ""},
      {"/* ann@x.example */", ""},
      {"-- ann@x.example", ""},
      {";;;ann@x.example;", "ann@x.example"},  // of a table
      {";;\"Lee, Ann\";ann@x.example", "ann@x.example"},
      {"/c=de/s=lee/@x.example", "/c=de/s=lee/@x.example"},
      {"\";ann\"@x.example", "\";ann\"@x.example"},

      // An address or a domain, perhaps with a remark.
      {" ann@x.example\tmy sister \r", "ann@x.example"},
      {"shop", "shop"},
      {"@x.example", "x.example"},
      {".x.example remark", "x.example"},
      {".it", "it"},
      {"*.it", "*.it"},
      {"o'neil@x.example", "o'neil@x.example"},
      {"'ann@x.example' my sister", "ann@x.example"},
      {"MAILTO:ann@x.example", "ann@x.example"},
      {"ann@x.example(Ann)", "ann@x.example"},
      {"ann@x.example, bob@y.example", "ann@x.example"},
      {"ann@x.example;bob@y.example", "ann@x.example"},
      {"x.example, write to ann@y.example", "x.example"},
      {"bob@x.example the <lamp@shop>", "bob@x.example"},
      {"bob@x.example (by the <lamp@shop>)", "bob@x.example"},
      {"bob@x.example, <lamp@shop>", "bob@x.example"},
      {"bob@x.example [who warned ann@y.example]", "bob@x.example"},
      {"x.example <- ann@y.example knows them", "x.example"},
      {"\"Bob, Lee\"@x.example", "\"Bob, Lee\"@x.example"},

      // A sender as a mail program shows him.
      {"Info Desk <offers@shop.example>", "offers@shop.example"},
      {"no reply < no-reply@shop.example > since May", "no-reply@shop.example"},
      {"Ann<ann@x.example>", "ann@x.example"},
      {"<mailto:ann@x.example>", "ann@x.example"},
      {"Ann Lee [mailto:ann@x.example]", "ann@x.example"},
      {"\"Ann Lee <ann@x.example>\"", "ann@x.example"},
      {"Lee, Ann <ann@x.example>, Bob <bob@y.example>", "ann@x.example"},
      {"The <big> shop <@shop.example>", "shop.example"},
      {"I <3 you <ann@[192.0.2.1]>", "ann@[192.0.2.1]"},
      {"Ann Lee\tann@x.example since May", "ann@x.example"},
      {"Lee, Dr. Ann (ann@x.example)", "ann@x.example"},
      {"Dr. Ann \"Lee\" 'ann@x.example'", "ann@x.example"},
      {"Dipl.-Ing. Ann Lee ann@x.example", "ann@x.example"},
      {"\"Dr. Ann Lee\" ann@x.example.", "ann@x.example"},
      {"ann@x.example>", "ann@x.example"},
      {"(ann@x.example)", "ann@x.example"},
      {"Ann (ann@x.example)", "ann@x.example"},
      {"ann@x.example: my sister", "ann@x.example"},
      {"E-Mail:ann@x.example", "ann@x.example"},
      {">ann@x.example", "ann@x.example"},
      {"ann@[IPv6:2001:db8::1]", "ann@[IPv6:2001:db8::1]"},
      {"Shop @ Home <offers@shop.example>", "offers@shop.example"},

      // A line of a table.
      {"\"Lee\",\"ann@x.example\"", "ann@x.example"},
      {"\"ann@x.example\";\"Lee, Ann\"", "ann@x.example"},
      {"\"Ann Lee <ann@x.example>\",\"friends\"", "ann@x.example"},
      {"'1','ann.lee','ann@x.example'", "ann@x.example"},

      // His name is another's address.
      {"ann@x.example <spam@y.example>", "spam@y.example"},
      {"ann@x.example<spam@y.example", "spam@y.example"},
      {"x.example <spam@y.example>", "spam@y.example"},
      {"Ann ann@x.example <spam@y.example>", "spam@y.example"},
      {"ann@x.example (Ann (Lee)) <spam@y.example>", "spam@y.example"},
      {"ann@x.example [mailto:spam@y.example]", "spam@y.example"},
      {"Ann <ann@x.example> <spam@y.example>", "spam@y.example"},
      {"\"Lee, ann@x.example\" <spam@y.example>", "spam@y.example"},
      {"\"Lee <ann@x.example>, Ann\" <spam@y.example>", "spam@y.example"},
      {"\"ann@x.example <spam@y.example>", "spam@y.example"},
      {"'ann@x.example' via Shop <spam@y.example>", "spam@y.example"},
      {"\"ann@x.example\"@y.example", "\"ann@x.example\"@y.example"},

      // Senders have chosen these, and lists hold them as they are.
      {"x:@x.example", "x:@x.example"},
      {"eve>@x.example", "eve>@x.example"},

      // A name alone is nobody's, and no country.
      {"IT Support", ""},
      {"Mr. Lee", ""},
      {"\"No Reply\"", ""},
      {"\"IT\"", ""},
      {"De, Vries", ""},
      {"IT (Support)", ""},
      {"IT <Support>", ""},

      // Nor is the domain meant when a blank has torn an address.
      {"ann @x.example", ""},
      {"ann.lee\t@x.example, bob@y.example", ""},
      {"Ann Lee \"ann\" @x.example", ""},
      {"ann@ x.example", ""},
      {"ann-lee- @x.example", ""},
      {"willia,@x.example", ""},
      {"danie;@x.example", ""},
      {"Ann Lee ann(@x.example", ""},
      {"bob@y.example <ann @x.example>", ""},
      {"- @x.example", "x.example"},
      {"-> @x.example", "x.example"},
      {"All of: @x.example", "x.example"},
      {"bob@y.example @home", "bob@y.example"},
  };
  for (const auto& [line, entry] : cases) {
    EXPECT_EQ(senderEntry(line), entry) << line;
    // Programs write down what they have read.
    EXPECT_EQ(senderEntry(entry), entry) << line;
  }
}

TEST(SenderName, IsOneForAllSpellings) {
  const std::pair<std::string_view, std::string_view> cases[] = {
      {"Ann@X.example", "ann@x.example"},
      {"ann@x.example.", "ann@x.example"},
      {"Jörg@Mail.MÜLLER.example", "jörg@mail.xn--mller-kva.example"},
      {"m\xDCller.example", "xn--mller-kva.example"},
      {"ann@XN--mller-KVA.example", "ann@xn--mller-kva.example"},
      {"ann@m\xC3\x83\xC2\xBCller.example", "ann@xn--mller-kva.example"},  // UTF-8, read as Windows-1252
      {"ПОЧТА.example", "xn--80a1acny.example"},
      {"Почта@x.example", "xn--80a1acny@x.example"},
      // A list would read these as "ann@x.example".
      {"Eve\u00A0ann@x.example", "xn--eveann-rga@x.example"},
      {"eve\xA0"
       "ann@x.example",
       "xn--eveann-rga@x.example"},
      {"an\u00ADn@x.example", "xn--ann-hfa@x.example"},
      {"ann\u200B@x.example", "xn--ann-7m0a@x.example"},
  };
  for (const auto& [written, name] : cases) {
    EXPECT_EQ(senderName(written), name) << written;
    EXPECT_EQ(senderName(name), name) << written;
    EXPECT_EQ(listedSender(name), name) << written;
  }
  const std::string tooLong = "ü" + std::string(60, 'a') + ".example";
  EXPECT_EQ(senderName(tooLong), tooLong);
}

TEST(SenderName, APastedLineMeansTheSenderWhoIsSeenThere) {
  const std::string_view lines[] = {
      "ann@müller.example",
      "ann@m\xFCller.example\xA0",
      "\xA0"
      "ann@m\xFCller.example\xA0my friend",
      "\uFEFFAnn Lee\u202F<ann@mül\u00ADler.example>\u200B",
      "ann@Müller.example\u2028since May",
      "“李安”，“ann@müller.example”",
  };
  for (const std::string_view line : lines)
    EXPECT_EQ(listedSender(line), "ann@xn--mller-kva.example") << line;
  EXPECT_EQ(listedSender("\uFEFF@x.example"), "x.example");
  EXPECT_EQ(listedSender("\u00A0# Müller"), "");
  EXPECT_EQ(listedSender("\u00A0// ann@x.example"), "");
}

TEST(SenderName, WhatIsTypedIsNoComment) {
  const std::pair<std::string_view, std::string_view> cases[] = {
      {"; Bob@y.example", "Bob@y.example"},
      {"\t,;; bob@y.example my friend", "bob@y.example my friend"},
      {"# friends Ann Lee <ann@x.example>", "friends Ann Lee <ann@x.example>"},
      {"/* ann@x.example */", "ann@x.example */"},
      {"-- # ann@x.example", "ann@x.example"},
      {"(x.example)", "x.example)"},
      {"//x.example", "x.example"},
      {"; # @x.example", "@x.example"},
      // An address may begin like a comment.
      {"//eve@x.example", "@//eve@x.example"},
      {"; #eve@x.example the spammer", "@#eve@x.example the spammer"},
      {"--eve@x.example", "--eve@x.example"},
      {"#@x.example", "@#@x.example"},
      {"# *.x.example", "*.x.example"},  // which stands for nobody

      {"“ann@x.example”", "\"ann@x.example\""},
      {"‚ann@x.example‘", "'ann@x.example'"},
      {"; jörg@müller.example", "jörg@müller.example"},
      {"Почта <Почта@x.example>", "xn--80a1acny@x.example"},
      {"// почта.example", "xn--80a1acny.example"},
      {"邮箱：ann@x.example。", "ann@x.example"},
      {"「李」ａｎｎ＠ｘ．ｅｘａｍｐｌｅ、bob@y.example", "ann@x.example"},
      {"佐々木.example", "xn--u6jy55gilq.example"},

      // These name nobody.
      {"Ann Lee", "Ann Lee"},
      {"ann@ x.example", "ann@ x.example"},
      {" ;, ", ""},
      {"//", ""},
  };
  for (const auto& [typed, entry] : cases) {
    EXPECT_EQ(typedEntry(typed), entry) << typed;
    EXPECT_EQ(typedEntry(entry), entry) << typed;
  }
}

TEST(SenderName, OfPastedLinesTheFirstSenderStays) {
  const std::pair<std::string_view, std::string_view> cases[] = {
      {"From: Eve <eve@x.example>\nTo: Me <me@y.example>", "From: Eve <eve@x.example>"},
      {"> Von: eve@x.example\r\n> An: Me <me@y.example>\r\n", "> Von: eve@x.example"},
      {"Eve Lee\n\neve@x.example\n+49 30 1234", "Eve Lee\n\neve@x.example"},
      {"ann@x.example\n <eve@x.example>\nme@y.example", "ann@x.example\n <eve@x.example>"},
      // These name nobody.
      {"ann\n@x.example", "ann\n@x.example"},
      {"ann@\nx.example", "ann@"},
  };
  for (const auto& [lines, first] : cases) EXPECT_EQ(firstSenderOf(lines), first) << lines;
}

}  // namespace
}  // namespace Quellex
