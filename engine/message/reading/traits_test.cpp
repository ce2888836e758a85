/*
 * Checks the traits from end to end: raw mail goes through the reader of a test engine, and
 * traitsOf() works on the record that comes out. One test runs a table of mails, the other checks
 * which of two result fields counts.
 */
#include "engine/message/reading/traits.h"

#include <gmock/gmock.h>

#include "engine/message/test_engine.h"

namespace Quellex {
namespace {

TEST(Traits, TellWhatBearsOutTheSender) {
  const std::string from = "From: Book Barn <orders@mail.bookbarn.co.uk>\r\n";
  // This ends the headers, so what a case appends is an HTML body, where only anchors count as
  // links.
  const std::string html = from + "Content-Type: text/html\r\n\r\n";
  // Each case lists just the traits it is about. "Harbor Credit Union" at hcu.org, for example,
  // shares no word with its domain, but its initials "hcu" match the label, hence name_in_domain.
  const struct {
    std::string mail;
    std::vector<std::string> traits;
  } cases[] = {
      {from,
       {"ending_co.uk", "name_in_domain", "signer_none", "return_path_none", "reply_to_none", "links_none"}},
      {"Subject: no sender\r\n", {"ending_none", "name_none"}},
      {"From: <@>\r\nReply-To: @.\r\nMessage-ID: <@..>\r\n", {"ending_none", "message_id_none"}},
      {"From: \"Miller, Ann\" <ann1984@freemail.example>\r\n", {"name_in_mailbox", "ending_example"}},
      {"From: Harbor Credit Union <info@hcu.org>\r\n", {"name_in_domain"}},
      {"From: \"info@bank.com\" <x@bank.cheap.top>\r\n", {"name_foreign", "ending_top"}},
      {from + "Return-Path: <b@bookbarn-mail.com>\r\nReply-To: x@other.com\r\n",
       {"return_path_own", "reply_to_foreign"}},
      {from + "Reply-To: Orders <Orders@mail.bookbarn.co.uk>\r\n", {"reply_to_none"}},
      {from + "DKIM-Signature: v=1; d=service.net; b=x\r\n", {"signer_foreign"}},
      {from + "DKIM-Signature: d=service.net\r\nDKIM-Signature: v=1;\r\n\td = BookBarn.co.uk\r\n",
       {"signer_mixed"}},
      {from + "Authentication-Results: mx; spf=SoftFail (why) smtp.mailfrom=other.com;\r\n "
              "dkim=pass;dmarc=fail\r\n",
       {"spf_softfail", "dkim_pass", "dmarc_fail", "return_path_foreign"}},
      {from + "\r\nsee http://198.51.100.7/x and http://bookbarn.co.uk/\r\n",
       {"links_mixed", "link_ending_number"}},
      {html + "<a href='http://bookbarn.co.uk@evil.top/'>x</a>", {"links_foreign", "link_ending_top"}},
      {html + "<link href='http://fonts.example.net/'><img src='http://img.example.net/a'>"
              "<a href='http://www.bookbarn.co.uk/'>x</a>",
       {"links_own"}},
  };
  TestEngine engine;
  for (const auto& [mail, traits] : cases) {
    // Further traits don't fail a case, so the sender's line can be reused without listing all
    // that it yields.
    EXPECT_THAT(traitsOf(engine.reader->read({mail, {}, {}})), testing::IsSupersetOf(traits)) << mail;
  }
}

// The sender may have written all that stands below the provider's field.
TEST(Traits, BelieveOnlyTheTopmostResults) {
  TestEngine engine;
  const auto traits = traitsOf(engine.reader->read(
      {"Authentication-Results: mx; dmarc=fail\r\nAuthentication-Results: mx; dmarc=pass\r\n\r\n", {}, {}}));
  // Both halves are needed: a reader that took in both fields would still yield dmarc_fail, and
  // only the second half would notice.
  EXPECT_THAT(traits,
              testing::AllOf(testing::Contains("dmarc_fail"), testing::Not(testing::Contains("dmarc_pass"))));
}

}  // namespace
}  // namespace Quellex
