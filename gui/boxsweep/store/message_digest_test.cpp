/*
 * Checks which changes to a message leave its digest alone and which don't, and pins two digests
 * to fixed values.
 */
#include "gui/boxsweep/store/message_digest.h"

#include <gtest/gtest.h>

namespace Quellex {
namespace {

std::string mail(const std::string& fields, const std::string& text = "Text") {
  return "From: a@b.test\n" + fields + "\n" + text + "\n";
}

std::string digest(const std::string& message) { return messageDigests(message).current; }

TEST(MessageDigest, WhatIsWrittenIntoTheHeaderLaterMakesNoOtherMessage) {
  const std::string plain = digest(mail("Subject: offer\n"));
  // In the last of these the mark goes in two steps: "[quellex]" leaves " phishoffer", and "
  // phish" then leaves "offer".
  for (const char* fields :
       {"Subject: offer\nStatus: RO\nLines: 3\nContent-Length: 5\n",
        "X-TUID: 1\nX-Evolution-Source: pop\nSubject: offer\n",
        "Subject: [quellex] offer\nX-Quellex-Flag: Yes\nX-Quellex-Summary: one\n two\nExtra-info-a: b\n",
        "Subject: [quellex] phishoffer\r\n"}) {
    EXPECT_EQ(digest(mail(fields)), plain) << fields;
  }
  // A subject with nothing but the mark counts as no subject at all.
  EXPECT_EQ(digest(mail("Subject: [quellex] \n")), digest(mail("")));
  for (const std::string& other :
       {mail("Subject: offers\n"), mail("Subject: offer\n", "Other"), mail("Subject: offer\nTo: c\n")})
    EXPECT_NE(digest(other), plain) << other;
}

// The learning stores and the list of ids hold such digests, so the same mail must always give the same ones.
TEST(MessageDigest, StoredOnesKeepTheirMeaning) {
  EXPECT_EQ(messageDigests(mail("Subject: offer\nLines: 3\nStatus: RO\n")).older,
            "aa4cdab4652392e5c3d60030d032f933");
  // With both an id and a date the other fields play no part, so neither "Lines:" nor the order of
  // the fields matters here.
  EXPECT_EQ(digest(mail("Date: today\nLines: 3\nMessage-ID: <1@b.test>\n")),
            "a0868c87447cf92ef1f215de13e09014");
}

}  // namespace
}  // namespace Quellex
