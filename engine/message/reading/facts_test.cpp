#include <gtest/gtest.h>

#include "engine/message/reading/message_facts.h"
#include "engine/message/test_engine.h"

namespace Quellex {
namespace {

TEST(MessageFacts, CountWhatStandsInTheMail) {
  const std::string mail =
      "Received: from host.example.net (host.example.net [192.0.2.9]) by mx.example.org;"
      " Sat, 26 Dec 2026 08:00:00 +0000\r\n"
      "From: ann@example.org\r\n"
      "Reply-To: offers@example.net\r\n"
      "To: bob@example.com, ann@example.org\r\n"
      "Subject: BUY now\r\n"
      "Date: Sun, 27 Dec 2026 10:00:00 +0000\r\n"
      "Content-Type: text/html\r\n\r\n"
      "<form action=\"http://198.51.100.7/pay\"><img src=\"http://shop.example.net/a.png\">"
      "<p>ALL For $100</p></form>\r\n";
  TestEngine engine;
  const MessageRecord record = engine.reader->read({mail, {}, {}});

  const auto number = [&](const char* name) { return messageNumber(record, name).value_or(-1); };
  EXPECT_EQ(number("subject_capitals"), 50);
  EXPECT_NEAR(number("text_capitals"), 67, 1);
  EXPECT_EQ(number("images"), 1);
  EXPECT_EQ(number("money"), 1);
  EXPECT_EQ(number("recipients"), 2);
  EXPECT_EQ(number("parts"), 1);
  EXPECT_EQ(number("hours_ahead"), 26);
  EXPECT_GE(number("links"), 1);
  EXPECT_EQ(number("nothing"), -1);

  for (const char* name : {"html_only", "html_form", "link_to_number", "reply_elsewhere"}) {
    EXPECT_TRUE(messageTest(record, name).value_or(false)) << name;
  }
  for (const char* name : {"html_script", "sent_to_sender", "nothing"}) {
    EXPECT_FALSE(messageTest(record, name).value_or(false)) << name;
  }
}

TEST(MessageFacts, HoursAheadKnowTheZones) {
  TestEngine engine;
  const auto hoursAhead = [&](const std::string& date, const std::string& arrival) {
    const std::string mail = "Received: from a.example ([192.0.2.9]) by b.example; " + arrival +
                             "\r\nDate: " + date + "\r\n\r\nHello\r\n";
    return messageNumber(engine.reader->read({mail, {}, {}}), "hours_ahead");
  };
  // Two seconds from Tokyo to New York
  EXPECT_NEAR(*hoursAhead("Sat, 26 Dec 2026 23:00:00 +0900", "Sat, 26 Dec 2026 09:00:02 -0500"), 0, 0.01);
  EXPECT_EQ(hoursAhead("Sun, 27 Dec 2026 15:00:00 -0500", "Sat, 26 Dec 2026 15:00:00 +0100"), 30);
  EXPECT_EQ(hoursAhead("Sun, 27 Dec 2026 15:00:00 UTC", "Sat, 26 Dec 2026 14:00:00 UTC"), 25);
}

TEST(MessageFacts, KnowDisguisedWords) {
  TestEngine engine;
  const auto share = [&](const std::string& text) {
    const std::string mail = "Content-Type: text/html; charset=utf-8\r\n\r\n" + text;
    return *messageNumber(engine.reader->read({mail, {}, {}}), "disguised_words");
  };
  const auto repeated = [](const std::string& text, int times) {
    std::string all;
    for (int i = 0; i < times; ++i) all += text;
    return all;
  };
  const std::pair<const char*, bool> words[] = {
      {"mon<i class=x>ok</i>ey", true},
      {"m<i class=x>OK</i>oney", true},
      {"mon<i class=x>x7k2</i>ey", true},
      {"<i class=x>ok</i>money", true},
      {"mon<img alt='.'>ey", true},
      {"mon\u200Bey", true},
      {"m\u034Foney", true},
      {"m\u200Ao\u200An\u200Aey", true},
      {"m\u0ED0ney", true},
      {"mo\u0436ney", true},
      {"\U0001D426\U0001D428\U0001D427\U0001D41E\U0001D432", true},
      {"<bdo dir=rtl>yenom</bdo>", true},
      {"<style>p, .x { unicode-bidi: bidi-override; direction: rtl }</style><i class='y x'>yenom</i>", true},
      {"m\u05B4oney", true},
      {"mone\u0650y", true},
      // Honest people write these
      {"<b>money</b>, caf\u00E9s, cafe\u0301s, di\u00ADrect, don\u2019t, <i>e</i>-mail", false},
      {"IT-\u043E\u0442\u0434\u0435\u043B, iPhone\u624B\u673A, j\u03C9t, PDF\u043E\u0432", false},
      {"CRM\u043A\u0430, Core\u2122i7, TGF\u03B2RII, \u0431i\u043Bi\u043Ci\u043Di\u04A3", false},
      // Greek in letters of text messages; Thai without blanks
      {"\u03A0POT\u0399MH\u03A3H, LINE\u0E2B\u0E23\u0E37\u0E2DFacebook, SMS\u03AC\u03BA\u03B9", false},
      {"<b>M</b>assachusetts, <u>s</u>elf <u>c</u>ontained", false},
      {"st<b>A</b>r", false},
      {"H<sub>2</sub>SO<sub>4</sub>, river<sup>12</sup>", false},
      {"<a>New in</a><a>For men</a><a>For women</a>", false},
      {"<style>p { unicode-bidi: bidi-override; direction: ltr }</style><p>money", false},
      {"<style>.x { unicode-bidi: bidi-override; direction: rtl }</style>money <i class=x>\u2605\u2605</i>",
       false},
  };
  for (const auto& [word, isDisguised] : words)
    EXPECT_EQ(share(repeated(std::string(word) + " and ", 12)) >= 10, isDisguised) << word;

  const std::string disguised = "mo\u200Bney ", plain = "and so on ";
  EXPECT_EQ(share(repeated(disguised, 4)), 0);
  EXPECT_LT(share(repeated(disguised + repeated(plain, 5), 8)), 10);
  // A long text behind disguised words may be hidden, and doesn't lower the share.
  EXPECT_EQ(share(repeated(disguised, 20) + repeated(plain, 1000)), 100);
}

TEST(MessageFacts, KnowWhatIsHiddenAndWhatHangsOn) {
  TestEngine engine;
  const std::string header = "From: a@example.org\r\nTo: ann.miller@example.com\r\n";
  const auto read = [&](const std::string& rest) { return engine.reader->read({header + rest, {}, {}}); };
  const std::string html = "Content-Type: text/html\r\n\r\n<p>Dear ann.miller, pay now</p>";
  const auto hide = [&](size_t letters) {
    return read(html + "<div style='display:none'>" + std::string(letters, 'x') + "</div>");
  };
  EXPECT_GE(messageNumber(hide(5000), "hidden_text"), 95);
  EXPECT_EQ(messageNumber(hide(2000), "hidden_text"), 0);  // as in many newsletters
  EXPECT_GE(messageNumber(read("X-Long: " + std::string(9000, 'x') + "\r\n" + html), "header_length"), 9000);

  EXPECT_TRUE(messageTest(read(html), "address_on_top").value());
  EXPECT_FALSE(messageTest(read("\r\nDear Ann Miller, pay now\r\n"), "address_on_top").value());

  const auto isCalledAsReader = [&](const std::string& from) {
    return messageTest(engine.reader->read({from + "\r\n" + header, {}, {}}), "called_as_reader").value();
  };
  EXPECT_TRUE(isCalledAsReader("From: \"Example.com support\" <x@example.net>"));
  EXPECT_FALSE(isCalledAsReader("From: \"Example.com support\" <x@example.com>"));
  EXPECT_FALSE(isCalledAsReader("From: Support <example.com@example.net>"));

  const auto attach = [&](const std::string& name) {
    return read("Content-Type: application/octet-stream\r\nContent-Disposition: attachment; filename=\"" +
                name + "\"\r\n\r\nMZ\r\n");
  };
  EXPECT_TRUE(messageTest(attach("order.pdf.EXE"), "program_attached").value());
  EXPECT_FALSE(messageTest(attach("exe.pdf"), "program_attached").value());
  EXPECT_TRUE(messageTest(attach("voice.htm"), "page_attached").value());
}

TEST(MessageFacts, DisguisedLinksNameAnotherPlace) {
  TestEngine engine;
  struct Case {
    const char* html;
    bool disguised;
  };
  for (const auto& [html, disguised] :
       {Case{"<a href='http://evil.example.net/x'>www.mybank.com</a>", true},
        Case{"<a href='http://198.51.100.7/x'>http://www.mybank.com/login</a>", true},
        Case{"<a href='http://login.mybank.com/x'>www.mybank.com</a>", false},
        Case{"<a href='http://evil.example.net/x'>Click here</a> www.mybank.com", false},
        Case{"<img src='http://img.example.net/x.gif'>www.mybank.com", false},
        Case{"<a href='http://example.net/'><b>bold</b></a>", false},
        Case{"<a href='http://example.net/'>", false}}) {
    const std::string mail =
        std::string("From: a@example.org\r\nContent-Type: text/html\r\n\r\n<p>") + html + "</p>";
    EXPECT_EQ(messageTest(engine.reader->read({mail, {}, {}}), "disguised_link"), disguised) << html;
  }
}

}  // namespace
}  // namespace Quellex
