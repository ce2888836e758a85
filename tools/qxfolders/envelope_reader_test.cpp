#include "tools/qxfolders/envelope_reader.h"

#include <gtest/gtest.h>

namespace Quellex {
namespace {

TEST(EnvelopeReader, GivesOneSenderHoweverManyAreNamed) {
  const std::pair<const char*, const char*> cases[] = {
      {"From: Eve <Eve@Spam.test>, boss@bank.test", "eve@spam.test"},
      {"From: \"Eve, the\n boss@bank.test\"\n\t<eve@spam.test>,\n boss@bank.test", "eve@spam.test"},
      {"From: (boss@bank.test) eve@spam.test (boss@bank.test)", "eve@spam.test"},
      {"From: boss@bank.test <eve@spam.test>", "eve@spam.test"},
      {"From: Boss <boss@bank.test> <eve@spam.test>, boss@bank.test", "eve@spam.test"},
      {"From: =?utf-8?q?Boss=2C_boss=40bank.test=2C?= <eve@spam.test>", "eve@spam.test"},
      {"From: <boss@bank.test,eve@spam.test>, eve@spam.test", "boss@bank.test,eve@spam.test"},
      {"From: Team: eve@spam.test, boss@bank.test;", "eve@spam.test"},
      {"From: Lee, Eve <eve@spam.test>", "eve@spam.test"},
      {"From: Eve\nFrom: eve@spam.test\nFrom: boss@bank.test", "eve@spam.test"},
      {"Reply-To: boss@bank.test\nSender: boss@bank.test\nFROM: eve@spam.test", "eve@spam.test"},
      {"From boss@bank.test Sat Dec 26 19:31:01 2026\nFrom: eve@spam.test", "eve@spam.test"},
      {"From: eve@почта.test", "eve@xn--80a1acny.test"},
      {"From: \"a;boss@bank.test;b\"@spam.test", ""},
      {"Subject: none\n\nFrom: boss@bank.test", ""}};
  const EnvelopeReader reader;
  for (const auto& [header, sender] : cases)
    EXPECT_EQ(reader.read(std::string(header) + "\n\ntext\n", 0).senders, sender) << header;
}

}  // namespace
}  // namespace Quellex
