/*
 * Runs small messages through a scanner and compares all hits, joined into one string, so their
 * order is tested too. Other tests ask the rule table and the decoder directly, or check how a
 * context lends its scanners and keeps its mail settings.
 */
#include "engine/kalto/scanner/kalto.h"

#include <gtest/gtest.h>

#include <set>

#include "engine/base/base_encoding.h"
#include "engine/base/text.h"

namespace Quellex {
namespace {

// "id text" for each hit, with "*count" where that is more than 1.
std::string hitsOf(std::string_view message) {
  // Shared by all calls, so hits left over from one message would show up in the next. With its
  // single scanner, a message that isn't ended would block the next call for good. One unit gives
  // the 1,024 hits that the test of the full table counts on.
  static const auto context = kalto_init(1, 1);
  kalto_scanner& scanner = *kalto_start_process_message(*context, message);
  kalto_scan_message(scanner);
  std::string hits;
  for (const kalto_hit* hit : kalto_hits(scanner)) {
    hits += std::to_string(hit->rule_id) + ' ' + hit->text +
            (hit->count > 1 ? '*' + std::to_string(hit->count) : "") + '|';
  }
  kalto_end_process_message(scanner);
  return hits;
}

void expectHits(std::initializer_list<std::pair<std::string, std::string>> cases) {
  for (const auto& [message, hits] : cases) EXPECT_EQ(hitsOf(message), hits) << message;
}

TEST(KaltoRules, HaveDistinctTextsByTheirIds) {
  const auto table = kalto_rule_table();
  // The set drops equal texts, so this size needs 1,721 different ones. Indexes start at 0, which
  // makes 1720 the last; ids without a place in the table give -1, though 7 and 61724 do occur as
  // hits.
  EXPECT_EQ(std::set(table.begin(), table.end()).size(), 1721u);
  const std::pair<int, int> indexes[] = {{18523, 1},    {19623, 1101}, {21595, 1524}, {33883, 1102},
                                         {12377, 1720}, {12378, -1},   {7, -1},       {61724, -1}};
  for (const auto& [id, index] : indexes) EXPECT_EQ(kalto_rule_index(id), index);
  EXPECT_EQ(kalto_rule_regexp(18524), "BODY:\\$888");
  EXPECT_EQ(kalto_rule_regexp(12290), "XMAILER:KMail");
}

TEST(KaltoScanner, TakesTheLongestMatchAndNoOverlap) {
  // In the first case the match that begins with the blank comes first and uses up "stock", so
  // "stock alert" is found only where no blank precedes it. In the last one the order is by count:
  // one "opt-in," before three "$888".
  expectHits({
      {"\n\na stock alert", "18657  stock |"},
      {"\n\nstock alert", "18527 stock alert|"},
      {"\n\n[stock] _stock- Stock ", "18657 _stock-|"},
      {"\n\n herbal viagra! herbal v.", "18526  herbal viagra!|18526  herbal v.|"},
      {"\n\nherbal viagra! viagra-viagra\r\nviagra", "18806 viagra!|18806 viagra\r\n|"},
      {"\n\n$888 $888 opt-in, $888", "18523 opt-in,|18524 $888*3|"},
  });
}

TEST(KaltoScanner, ReadsHeaderFields) {
  // X is neither of the encodings Q and B, and the text is longer than a hit may be. The subject's
  // hit includes the blank after the colon, which leaves 1,022 bytes of this text instead of
  // 1,023.
  const std::string unknown = "=?utf-8?X?abc?=" + std::string(1500, 'x');
  expectHits({
      {"From: MAILER-DAEMON\nPrecedence: Bulk\nContent-Class: calendarmessage\nX-MSMail-Priority:High\n", ""},
      {"from:MAILER-DAEMON\nPRECEDENCE: bulk", "21620 MAILER-DAEMON|12366 bulk|"},
      {"X-Mailer: blah\r\n KMail\r\nContent-Clas: calendarmessage\r\nTo: KMail $888\r\n",
       "12290 KMail|12375 calendarmessage|"},
      {"Subject: Microsoft, Adobe & Macromedia\n", "33883 Microsoft, Adobe & Macromedia|"},
      {"Subject:hello\n", ""},
      {"Subject: Re: =?utf-8?Q?hel?= x =?utf-8?B?bG8NCg==?= there\n", "34098 hello|"},
      {"Subject: =?utf-8?Q?=0APrecedence:_bulk?=\n", ""},
      {"Subject: " + unknown + "\nFrom:" + unknown,
       "7  " + unknown.substr(0, 1022) + "|61724 " + unknown.substr(0, 1023) + '|'},
      {"Content-Type: text/plain;\n\tcharset=\"utf-8\"; charset=x\n", "8 UTF-8|"},
  });
  // The underscore stands for a blank. Decoding stops at "=zz", which is no pair of hex digits, so
  // the "c" behind it is lost as well.
  EXPECT_EQ(kalto_rfc2047_decode_chunk("=?a?q?a_b=zzc?="), "a b");
  // Text that doesn't begin with an encoded word comes back unchanged.
  EXPECT_EQ(kalto_rfc2047_decode_chunk(" a=b =?a?q?word?="), " a=b =?a?q?word?=");
}

TEST(KaltoScanner, WalksThroughParts) {
  const std::string encoded = "\r\n\r\n" + base64Encode("PURE PROFIT");
  const auto multipart = [](const std::string& parameter, const std::string& line) {
    return "Content-Type: multipart/mixed; boundary=" + parameter + "\n\nopt-in.\n" + line +
           "\nContent-Type: image/gif; charset=no\n\nopt-in,\n" + line +
           "\nContent-Type: message/rfc822\n\nPrecedence: bulk\n\n$888\n" + line +
           "\nContent-Type: text/plain\n\nstock alert\n" + line + "--\n";
  };
  // The "opt-in," of the image part is missing here, although that text is a hit elsewhere: inside
  // a multipart an image is passed over, while the header and body of an enclosed message are
  // read.
  const std::string all = "12366 bulk|18524 $888|18527 stock alert|";
  // Base64 counts in any case and with a blank behind it, but not with a parameter or on a folded
  // line. In the quoted-printable text a "=" at the line end joins the halves of the word, and
  // "=54" is a T.
  expectHits({
      {"Content-Transfer-Encoding: Base64 " + encoded, "19623 PURE PROFIT|"},
      {"Content-Transfer-Encoding: base64; x" + encoded, ""},
      {"Content-Transfer-Encoding:\r\n base64" + encoded, ""},
      {"Content-Transfer-Encoding: quoted-printable\n\na=zz PU=\r\nRE_PROFI=54", "19623 PURE PROFIT|"},
      {"Content-Type: image/gif\n\n$888", "18524 $888|"},
      {multipart("\"abc\"", "--abc"), all},
      {multipart("\"a b\"", "--a b"), all},
      {multipart(std::string(1002, 'b'), "--" + std::string(1002, 'b')), ""},
  });
}

TEST(KaltoScanner, AFullTableForgetsWhatCameOnce) {
  std::string message = "Precedence: bulk bulk\nX-Mailer: KMail\n";
  // With "bulk" and "KMail" these make 1,025 different hits, one more than fit. "KMail" goes, as
  // the oldest of those that came once; "bulk" came twice and stays, last in the order.
  for (int i = 0; i < 1023; ++i) message += "Content-Type: charset=c" + std::to_string(i) + '\n';
  const std::string hits = hitsOf(message);
  EXPECT_TRUE(hits.starts_with("8 C0|"));
  EXPECT_TRUE(hits.ends_with("8 C1022|12366 bulk*2|"));
}

TEST(KaltoContext, OneCallGivesTheScannerBackWithoutHits) {
  const auto context = kalto_init(1);
  EXPECT_EQ(kalto_process_message(*context, "\n\n$888"), 0);
  ASSERT_EQ(context->idle.size(), 1u);
  EXPECT_TRUE(kalto_hits(*context->idle.front()).empty());
  // With no scanner the call must return 1 instead of waiting.
  EXPECT_EQ(kalto_process_message(*kalto_init(0), "\n\n$888"), 1);
}

TEST(KaltoContext, TakesAMailProgramOnlyWithASender) {
  // No scanner is needed, since only the mail settings are used.
  const auto context = kalto_init(0);
  kalto_set_sendmail(*context, std::string(2000, 'a').c_str(), "/bin/mail");
  EXPECT_EQ(context->sender.size(), 1023u);
  // The null sender empties the old one, and the new program is ignored.
  kalto_set_sendmail(*context, nullptr, "/bin/other");
  EXPECT_EQ(context->sender, "");
  EXPECT_EQ(context->sendmail, "/bin/mail");
}

}  // namespace
}  // namespace Quellex
