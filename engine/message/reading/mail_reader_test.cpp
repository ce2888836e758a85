#include "engine/message/reading/mail_reader.h"

#include <gtest/gtest.h>

#include "engine/base/log.h"

namespace Quellex {
namespace {

TEST(MailReader, KeepsTheStructureBetweenTheTokens) {
  QXLog log;
  const MessageRecord record = MailReader(1, log).read(
      {"Subject: hello\nContent-Type: multipart/mixed; boundary=x\n\n--x\n\nfirst\n--x\n"
       "Content-Type: message/rfc822\n\nSubject: inner\n\nsecond\n--x--\n",
       {},
       {}});
  std::string stream;
  record.replay([&](const MessageRecord::Token& token) {
    stream += (token.length ? std::string(record.text(token)) : std::to_string(token.code)) + ' ';
  });
  EXPECT_EQ(
      stream,
      "3003 hello 3004 3007 3001 3008 3001 first 3002 3023 3003 inner 3004 3001 second 3002 3024 3002 3000 ");
}

}  // namespace
}  // namespace Quellex
