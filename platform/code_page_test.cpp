#include "platform/code_page.h"

#include "gtest/gtest.h"

namespace Quellex::platform {
namespace {

TEST(CodePage, EveryByteComesBack) {
  std::string all;
  for (int byte = 0; byte < 256; ++byte) all += static_cast<char>(byte);
  EXPECT_EQ(windows1252FromUtf8(utf8FromWindows1252(all)), all);
  EXPECT_EQ(utf8FromWindows1252("\x80 \xE4 \x9F"), "\u20AC \u00E4 \u0178");
  EXPECT_EQ(windows1252FromUtf8("\u20AC \u0416"), "\x80 ?");
}

TEST(CodePage, WideTextAndBack) {
  const std::string text = "a\u00E4\u20AC\U0001F600";
  EXPECT_EQ(utf16FromUtf8(text), u"a\u00E4\u20AC\U0001F600");
  EXPECT_EQ(utf8FromUtf16(u"a\u00E4\u20AC\U0001F600"), text);
  EXPECT_EQ(utf8FromUtf16(std::u16string{0xD83D, u'a', 0xDE00}), "\uFFFDa\uFFFD") << "halves alone";
}

TEST(CodePage, NoTerminalObeysAPrintableText) {
  EXPECT_EQ(printableText("\x1B[31m\t\n\x7F \u0080\u009B31m\u009F \u00A0é€ \x9B"),
            "?[31m ?? ??31m? \u00A0é€ \uFFFD");
}

TEST(CodePage, BytesThatAreNoTextAreReplacedOneByOne) {
  const std::pair<const char*, std::u16string> cases[] = {
      {"\x80z", u"\uFFFDz"},                            // no beginning
      {"\xE2\x82", u"\uFFFD\uFFFD"},                    // cut
      {"\xE2z", u"\uFFFDz"},                            // broken off
      {"\xC0\xAF", u"\uFFFD\uFFFD"},                    // a longer form of "/"
      {"\xED\xA0\x80", u"\uFFFD\uFFFD\uFFFD"},          // half of a pair
      {"\xF4\x90\x80\x80", std::u16string(4, 0xFFFD)},  // beyond the last character
      {"\xFF", u"\uFFFD"},
  };
  for (const auto& [bytes, expected] : cases) EXPECT_EQ(utf16FromUtf8(bytes), expected);
}

}  // namespace
}  // namespace Quellex::platform
