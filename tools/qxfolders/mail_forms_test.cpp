#include "tools/qxfolders/mail_forms.h"

#include <gtest/gtest.h>

namespace Quellex {
namespace {

TEST(MailForms, AnMboxOfSeveralIsNoSingleMessage) {
  const std::string first = "From eve@a.test Sat Dec 26 19:31:01 2026\nSubject: one\n\ntext\n\n";
  EXPECT_TRUE(holdsSeveralMessages(first + first));
  EXPECT_TRUE(holdsSeveralMessages(
      first + "From - Sat Dec 26 19:31:01 2026\r\nX-Mozilla-Status: 0001\r\nX-A: b\r\n\tc\r\nfrom: a\r\n"));
  for (const std::string text :
       {"", "From here on I'll write\n\nmore.\n", "From the desk of Ann\nPhone: 1\n\nSubject: none\n",
        ">From eve@a.test\nSubject: quoted\n"}) {
    EXPECT_FALSE(holdsSeveralMessages(first + text)) << text;
  }
  EXPECT_FALSE(holdsSeveralMessages("Subject: a forwarded one\n\n" + first));
}

}  // namespace
}  // namespace Quellex
