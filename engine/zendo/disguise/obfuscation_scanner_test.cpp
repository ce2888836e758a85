/*
 * Sends whole mail messages through the zendo interface and compares the disguised domains and
 * numbers that reach the token callback with their plain forms. found() joins them into one
 * string, and expectFound() checks that string for a text alone and within a sentence. The cases
 * cover disguised names, disguised numbers, plain text that must give nothing, and the scores.
 */
#include "engine/zendo/disguise/obfuscation_scanner.h"

#include <gtest/gtest.h>

#include "engine/base/text.h"
#include "engine/zendo/zendo.h"

namespace Quellex {
namespace {

// The disguised tokens of a body, with their scores on request.
std::string found(const std::string& body, bool withScores = false, size_t piece = 1 << 20) {
  // Reaches the callback as its user pointer, as the lambda captures nothing. It must outlive the
  // message.
  struct Heard {
    bool withScores;
    std::string text;
  } heard{withScores, {}};
  zendo_context* kit = zendo_init(1);
  zendo_set_token_callback_ext(kit, [](scanninfo*, void* user, const zendo_token& token, zendo_action&) {
    auto& [scores, text] = *static_cast<Heard*>(user);
    const zendo_disguise* index = token.disguise;
    // Tokens without a disguise are passed over, so an empty result says that nothing disguised
    // was posted, not that nothing was found.
    if (index) text.append(text.empty() ? "" : ",").append(token.text);
    if (index && scores)
      text +=
          formatString(" %d %d %d %d", index->kind, index->amount, index->plausibility, index->country_code);
    return 0;
  });
  zendo_prepare(kit);
  // The empty line ends the header. The charset matters for the Cyrillic letter in one of the
  // numbers.
  const std::string mail = "Content-Type: text/plain; charset=utf-8\n\n" + body;
  scanninfo* scanner = zendo_start_process_message(kit, &heard);
  // A piece of 1 hands the message over byte by byte, which splits a disguise at every place
  // inside it.
  for (size_t i = 0; i < mail.size(); i += piece)
    zendo_process_chunk(scanner, std::string_view(mail).substr(i, piece));
  // The body need not end in a line break, so that its last line is whole is known only here. Read
  // heard.text after this call.
  zendo_end_process_message(scanner, false);
  zendo_free(kit);
  return heard.text;
}

void expectFound(const std::string& written, const std::string& plain) {
  EXPECT_EQ(found(written), plain) << written;
  // The sentence must neither join the address nor hide it. Behind "www example com" the words
  // "for more" are read as further labels at first and have to be dropped again.
  EXPECT_EQ(found("Go now. Try " + written + " for more\nBye", false, 1), plain) << written;
}

// The results are cut to the registered domain, so "www", "mail" and the user of a mail address
// don't show in them.
TEST(Disguises, GiveTheirDomain) {
  for (const char* written : {"example dot com",
                              "example DOT com",
                              "example D0T com",
                              "example . com",
                              "example(dot)com",
                              "example [dot] com",
                              "example[.]com",
                              "www\"DOT\"example\"DOT\"com",
                              "exampleDOTcom",
                              "wwwDOTexampleDOTcom",
                              "johnATexampleD0Tcom",
                              "AnnATexampleDOTcom",
                              "example. com",
                              "e x a m p l e . c o m",
                              "www example com",
                              "WWW EXAMPLE COM",
                              "w w w.example.com",
                              "www. example. com",
                              "www!example!com",
                              "HTTP://example. com",
                              "joe at mail.example dot com"})
    expectFound(written, "example.com");
  expectFound("example. ru", "example.ru");
  // Here "www" is itself the registered name, and six characters are just enough.
  expectFound("w w w.ru", "www.ru");
  // "at" passes when it is glued on; "example dot at" must give nothing, as the list of plain
  // texts shows.
  expectFound("exampleDOTat", "example.at");
  expectFound("BigDealsDOTnet", "bigdeals.net");
  expectFound("example dot co dot uk", "example.co.uk");
  // The comma ends the first name, so two tokens come out.
  expectFound("one dot com, two dot net", "one.com,two.net");
}

TEST(Disguises, GiveTheirNumber) {
  for (const char* written : {"555.123.4567", "5_5_5_1_2_3_4_5_6_7", "555 l23 4567", "(555)123.4567",
                              "5 5 5 . 1 2 3 4 5 6 7", "555*123*4567", "SS5 12\u0417 4567", "555~123~4567"})
    expectFound(written, "5551234567");
  // Seven digits are the fewest that pass; the same with six is among the plain texts.
  expectFound("5.5.5.1.2.3.4", "5551234");
  // With "O" read as 0 the number begins with 0044, and comes out in the same form as one with
  // +44.
  expectFound("0O44 2079460958", "x442079460958");
  expectFound("+1.555.123.4567", "x15551234567");
  // The "(0)" is left out of the result, and the " 24" behind the number isn't part of it.
  expectFound("+44.(0)20.7946.0958 24", "x442079460958");
}

TEST(Disguises, AreNotSeenInPlainText) {
  // Many of these lie just beside a rule: "ab.cz" is one character too short, "Net" has a capital,
  // and "$555.123.4567" would be a number but for the sign in front.
  for (const char* written : {"example.com",
                              "example.co.uk",
                              "e-x-a-m-p-l-e.com",
                              "johnATexample.com",
                              "http://example.com/a.b. ru",
                              "example dot at",
                              "ab dot cz",
                              "the end. It is",
                              "the end. Net profits",
                              "all done. so what",
                              "the dot com years",
                              "ANECDOTES",
                              "Microsoft .NET",
                              "see www.example.com. net result",
                              "www.example.com de facto",
                              "wait for it. love you",
                              "555 123 4567",
                              "555-123-4567",
                              "+1 (555) 123 4567",
                              "555-1234",
                              "555=1234567",
                              "555*1234567",
                              "5.5.5.1.2.3",
                              "1.2.3",
                              "192.168.0.1",
                              "193.172.155.104",
                              "10:30",
                              "12/25/2008",
                              "25.12.2008",
                              "2008.12.25",
                              "Apr 1 10:30 2008",
                              "2008 04-01 +0000",
                              "10.30-12.45 14.00-16.30",
                              "3.14159265",
                              "1.000.000",
                              "12.50 13.75",
                              "2.4.18-3.1234",
                              "$555.123.4567",
                              "http://example.com/555.123.4567",
                              "1000s 2000s",
                              "+44.20.7946"})
    expectFound(written, "");
}

TEST(Disguises, AreRated) {
  // Behind the plain form stand kind, amount, plausibility and country code, the last being 0 when
  // the number has none. Changing a weight in Tally or Number shows up here, so work the new
  // values out by hand before replacing them.
  const std::pair<const char*, const char*> cases[] = {
      {"+44.20.7946.0958", "x442079460958 15 5 99 44"}, {"555 l23 4567", "5551234567 30 44 56 0"},
      {"5_5_5_1_2_3_4_5_6_7", "5551234567 55 98 53 0"}, {"(555)123.4567", "5551234567 15 5 70 0"},
      {"example dot com", "example.com 30 0 60 0"},     {"exampleD0Tcom", "example.com 70 40 100 0"},
      {"www example com", "example.com 70 100 50 0"},   {"e x a m p l e . r u", "example.ru 44 50 70 0"},
  };
  for (const auto& [written, rated] : cases) EXPECT_EQ(found(written, true), rated) << written;
}

}  // namespace
}  // namespace Quellex
