#include "engine/base/sender_name.h"

#include "gtest/gtest.h"

namespace Quellex {
namespace {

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
      {"(ann@x.example)", "ann@x.example)"},
      {"//x.example", "x.example"},
      {"; # @x.example", "@x.example"},
      // An address may begin like a comment.
      {"//eve@x.example", "@//eve@x.example"},
      {"; #eve@x.example the spammer", "@#eve@x.example the spammer"},
      {"--eve@x.example", "--eve@x.example"},

      {"“ann@x.example”", "\"ann@x.example\""},
      {"‚ann@x.example‘", "'ann@x.example'"},
      {"; jörg@müller.example", "jörg@müller.example"},
      {"Почта <Почта@x.example>", "xn--80a1acny@x.example"},
      {"// почта.example", "xn--80a1acny.example"},

      // These name nobody.
      {"Ann Lee", "Ann Lee"},
      {" ;, ", ""},
      {"//", ""},
  };
  for (const auto& [typed, entry] : cases) {
    EXPECT_EQ(typedEntry(typed), entry) << typed;
    EXPECT_EQ(typedEntry(entry), entry) << typed;
  }
}

}  // namespace
}  // namespace Quellex
