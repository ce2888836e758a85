#include "apps/qxrelay/rfc822_address.h"

#include <gtest/gtest.h>

#include <string>
#include <vector>

namespace Quellex {
namespace {

// Each entry as "name|address".
std::vector<std::string> entries(const std::string& text) {
  std::vector<std::string> result;
  for (const Rfc822Address& entry : rfc822_parse_addresses(rfc822_tokenize(text))) {
    result.push_back(rfc822_get_name(entry) + "|" + rfc822_get_address(entry));
  }
  return result;
}

TEST(Rfc822Address, ReadsEntries) {
  const struct {
    std::string text;
    std::vector<std::string> entries;
  } cases[] = {
      {"From: Ann Smith <ann@example.org>\r\n", {"|", "Ann Smith|ann@example.org"}},
      {"ann@example.org, bob@example.org",
       {"ann@example.org|ann@example.org", "bob@example.org|bob@example.org"}},
      {"\"Smith, Ann\" <ann@example.org>", {"Smith, Ann|ann@example.org"}},
      {"Ann (at home) <ann@example.org>", {"Ann at home|ann@example.org"}},
      {"ann@example.org (Ann (Smith))", {"Ann (Smith)|ann@example.org"}},
      {"friends: ann@example.org, bob@example.org;",
       {"|", "ann@example.org|ann@example.org", "bob@example.org|bob@example.org", "|"}},
      {"ann bob@example.org", {"ann|ann", "bob@example.org|bob@example.org"}},
      {"\"a b\"@example.org", {"a b@example.org|\"a b\"@example.org"}},
      {"<>", {"|"}},
      {"ann) \\@example.org >", {"ann@example.org|ann@example.org"}},
      {"Ann <ann@example.org", {"Ann|ann@example.org"}},
      {"\"never closed <ann@example.org>",
       {"never closed <ann@example.org>|\"never closed <ann@example.org>\""}},
      {", ,", {}},
      {"", {}},
  };
  for (const auto& c : cases) EXPECT_EQ(entries(c.text), c.entries) << c.text;
}

TEST(Rfc822Address, PrintsOneCharacterAfterTheOther) {
  std::string printed;
  const Rfc822Printer print = [&printed](char c) { printed += c; };
  const std::string text =
      "friends: \"Smith, \\\"Ann\\\"\" <ann@example.org>, bob@example.org (Bob\r\n Jones);";
  for (const Rfc822Address& entry : rfc822_parse_addresses(rfc822_tokenize(text))) {
    rfc822_print_name(entry, print);
    rfc822_print_address(entry, print);
  }
  EXPECT_EQ(printed,
            "\"Smith, \\\"Ann\\\"\"\nann@example.org\n"
            "Bob\r\n Jones\nbob@example.org\n");
}

TEST(Rfc822Address, TellsWhatIsOutOfPlace) {
  std::vector<size_t> positions;
  rfc822_tokenize("a ) <b<c> \"open", [&](size_t position) { positions.push_back(position); });
  EXPECT_EQ(positions, (std::vector<size_t>{2, 6, 10}));
}

}  // namespace
}  // namespace Quellex
