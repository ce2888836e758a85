#include "engine/base/text.h"

#include <gmock/gmock.h>

#include <climits>
#include <clocale>
#include <cmath>

namespace Quellex {
namespace {

using testing::ElementsAre;
using namespace std::string_literals;

TEST(Text, TrimsBlanksButNotVerticalTabs) {
  const std::pair<std::string, std::string> cases[] = {
      {" \t\r\n", ""}, {"", ""}, {"\r\n a b\t", "a b"}, {"\v a \f", "\v a \f"}, {" \0 "s, "\0"s}};
  for (const auto& [text, expected] : cases) {
    std::string inPlace = text;
    trimWhitespace(inPlace);
    EXPECT_EQ(inPlace, expected);
    EXPECT_EQ(trimmed(text), expected);
  }
}

TEST(Text, FoldsAsciiOnly) {
  std::string text = "aZ09\xC4\xE4[`{@";
  toUpper(text);
  EXPECT_EQ(text, "AZ09\xC4\xE4[`{@");
  toLower(text);
  EXPECT_EQ(text, "az09\xC4\xE4[`{@");
  EXPECT_TRUE(isBlank(" \t\r\n\v\f"));
  EXPECT_TRUE(isBlank(""));
  EXPECT_FALSE(isBlank(" \0"s));
  EXPECT_FALSE(isBlank("\xA0"));
  removeSpacesAndTabs(text = " a\tb \n");
  EXPECT_EQ(text, "ab\n");
}

TEST(Text, AHeaderEndsAtTheFirstBlankLineOfEitherKind) {
  const std::pair<std::string_view, size_t> mails[] = {
      {"", 0}, {"A: b\r\n", 6}, {"A: b\r\n\r\nx\n\ny", 5}, {"A: b\n\nx\r\n\r\ny", 4}, {"A: b\n\rx", 7}};
  for (const auto& [mail, length] : mails) EXPECT_EQ(headerLength(mail), length) << mail;
}

TEST(Text, FindsWithoutRegardToCase) {
  const std::string report = "Action: failed\r\nSTATUS: 5.7.1 refused";
  EXPECT_EQ(findNoCase(report, "Status: 5.7.1"), report.find(" refused"));
  EXPECT_EQ(findNoCase(report, "refused!"), std::string::npos);
  EXPECT_EQ(findNoCase("aab", "AB"), 3u);
  EXPECT_EQ(findNoCase("x", ""), 0u);
  EXPECT_EQ(findNoCase("", ""), std::string::npos);
  EXPECT_TRUE(startsWithNoCase("Subject: x", "SUBJECT:"));
  EXPECT_FALSE(startsWithNoCase("Sub", "subject"));
}

TEST(Text, ReadsNumbersOf32Bits) {
  struct Case {
    std::string text;
    int result;
    int32_t number;
  };
  const Case cases[] = {
      {"42", 0, 42},
      {" \t-42", 0, -42},
      {"+7", 0, 7},
      {"007", 0, 7},
      {"42 ", 1, 42},
      {"4x", 1, 4},
      {"", 1, 0},
      {"-", 1, 0},
      {"x", 1, 0},
      {"42\0z"s, 2, 42},
      {"2147483647", 0, INT32_MAX},
      {"-2147483648", 0, INT32_MIN},
      {"2147483648", 1, INT32_MAX},
      {"-2147483649", 1, INT32_MIN},
      {std::string(400, '9'), 1, INT32_MAX},
  };
  for (const Case& c : cases) {
    int32_t number = -1;
    EXPECT_EQ(stringToLong(c.text, number), c.result) << c.text;
    EXPECT_EQ(number, c.number) << c.text;
    EXPECT_EQ(leadingInt(c.text), c.number) << c.text;
  }
  EXPECT_EQ(parseLong("0x1fz", 16).value, 31);
  EXPECT_EQ(parseLong("0x1fz", 16).end, 4u);
  EXPECT_EQ(parseLong("0xz", 16).end, 1u);
  EXPECT_EQ(parseLong("-FFffFFff", 16).value, INT32_MIN);
  EXPECT_EQ(intToString(INT32_MIN), "-2147483648");
}

TEST(Text, NumbersVersions) {
  const std::pair<std::string_view, int32_t> cases[] = {
      {"6.5.2", 6005002}, {"6.5", 6005000}, {"6", 6000000}, {"", 0}, {"1.2.3.4", 0}, {"7.1b.x", 7001000}};
  for (const auto& [text, number] : cases) EXPECT_EQ(versionToInt(text), number) << text;
}

TEST(Text, ReadsAndWritesFractionsWithAPointInEveryLocale) {
  struct Case {
    std::string_view text;
    double number;
    size_t end;
  };
  const Case cases[] = {{"1.5", 1.5, 3},  {" -2.25e1x", -22.5, 8}, {"3,5", 3, 1},
                        {"0x10", -1, 0},  {"-0X10", -1, 0},        {"", 0, 0},
                        {"abc", 0, 0},    {"nan", 0, 0},           {"1e999", HUGE_VAL, 5},
                        {"1e-999", 0, 6}, {".5.5", .5, 2},         {"+.5", .5, 3}};
  // The second round runs in a locale with a decimal comma, where the machine has one.
  for (const char* locale : {"C", "de_DE.UTF-8"}) {
    std::setlocale(LC_ALL, locale);
    for (const Case& c : cases) {
      size_t end = 99;
      EXPECT_EQ(parseDouble(c.text, &end), c.number) << c.text;
      EXPECT_EQ(end, c.end) << c.text;
    }
    EXPECT_EQ(formatDouble("%.3f", -1234.5), "-1234.500");
    EXPECT_EQ(formatDouble("%g", 0.1), "0.1");
    for (const char* refused : {"", "%", "x%f", "%d", "%'f", "%lf", "%f%f", "%*f", "%s"}) {
      EXPECT_EQ(formatDouble(refused, 1), "") << refused;
    }
  }
  std::setlocale(LC_ALL, "C");
}

TEST(Text, WritesHexadecimal) {
  EXPECT_EQ(byteToHex(0x0a), "0a");
  EXPECT_EQ(hexFromBytes("\xff\x00k"s), "ff006b");
  EXPECT_EQ(bytesFromHex("FF006b"), "\xff\x00k"s);
  EXPECT_EQ(bytesFromHex(""), "");
  for (const char* refused : {"f", "0g", "0x", " 1"}) EXPECT_FALSE(bytesFromHex(refused)) << refused;
}

TEST(Text, FormatsTextOfAnyLength) {
  const std::string longWord(5000, 'w');
  EXPECT_EQ(formatString("%s-%d", longWord.c_str(), 7), longWord + "-7");
  char buffer[5] = "xxxx";
  copyStringTruncate(buffer, sizeof buffer, "100%%");
  EXPECT_STREQ(buffer, "100%");
  copyStringTruncate(buffer, 0, "untouched");
  EXPECT_STREQ(buffer, "100%");
}

TEST(Text, SplitsAtEveryDelimiter) {
  EXPECT_THAT(splitString("", ","), ElementsAre(""));
  EXPECT_THAT(splitString("a,,b,", ","), ElementsAre("a", "", "b", ""));
  EXPECT_THAT(splitString("a,b;c", ""), ElementsAre("a,b;c"));
  EXPECT_THAT(splitString("a,b;c", ",;", true), ElementsAre("a,", "b;", "c"));
  EXPECT_THAT(splitString(" a , ,b, ", ",", false, true), ElementsAre("a", "b", " "));
  EXPECT_THAT(splitViews("a\0b"s, "\0"s), ElementsAre("a", "b"));
}

TEST(Text, SplitsEscapedFields) {
  struct Case {
    std::string_view text;
    std::string_view chars;
    char escape;
    bool onlyBeforeDelimiter;
    std::vector<std::string> fields;
  };
  const Case cases[] = {
      {R"(a\,b,c)", "\\,", '\\', false, {"a,b", "c"}},
      {R"(a\\,\x)", "\\,", '\\', false, {"a\\", "x"}},
      {R"(a\\b\,c\x)", "\\,", '\\', true, {R"(a\\b,c\x)"}},
      {R"(a\\,b)", "\\,", '\\', true, {R"(a\,b)"}},
      {R"(a,b\)", "\\,", '\\', false, {"a", "b"}},
      {R"(a,b\)", "\\,", '\\', true, {"a", "b"}},
      {"", "\\,", '\\', false, {""}},
      {"a,", "\\,", '\\', false, {"a", ""}},
      {"a  b", " ", '\0', false, {"a", "", "b"}},
  };
  std::vector<std::string> fields = {"left", "over", "from", "before"};
  for (const Case& c : cases) {
    EXPECT_TRUE(splitEscaped(fields, c.text, c.chars, c.escape, c.onlyBeforeDelimiter));
    EXPECT_EQ(fields, c.fields) << c.text;
  }
  EXPECT_FALSE(splitEscaped(fields, "a,b", "\\,\\", '\\'));
  EXPECT_TRUE(fields.empty());

  const std::string awkward = R"(\,a\\,,b\)";
  EXPECT_TRUE(splitEscaped(fields, escapeField(awkward) + ",next", "\\,", '\\'));
  EXPECT_THAT(fields, ElementsAre(awkward, "next"));
}

TEST(Text, JoinsAndReverses) {
  std::string out = ">";
  joinStrings(out, {"a", "", "b"}, ", ");
  EXPECT_EQ(out, ">a, , b");
  const std::pair<std::string_view, std::string_view> cases[] = {
      {"a.b.c", "c.b.a"}, {"a.b.", ".b.a"}, {"a", "a"}, {"", ""}};
  for (const auto& [name, reversed] : cases) {
    out.clear();
    reverseLabels(out, name);
    EXPECT_EQ(out, reversed);
  }
}

TEST(Text, DecodesHtmlEntitiesOnce) {
  const std::pair<std::string, std::string> cases[] = {
      {"&#x41;&#66;", "AB"},
      {"1 &LT; 2 &gt; 0 &quot;x&quot;&nbsp;y", "1 < 2 > 0 \"x\" y"},
      {"&amp;lt;", "&lt;"},
      {"&euro; &#256; &#xFFFF;", "&euro; &#256; &#xFFFF;"},
      {"&&lt;;", "&<;"},
      {"&;&a;&#;&gt", "&;&a;&#;&gt"},
      {"no reference;", "no reference;"},
  };
  for (auto [text, expected] : cases) {
    decodeHtmlEntities(text);
    EXPECT_EQ(text, expected);
  }
}

TEST(Text, DecodesPercentEscapesOnce) {
  const std::pair<std::string, std::string> cases[] = {
      {"%41%2542", "A%42"}, {"%zz%00%", "%zz%00%"}, {"100%4", "100%4"}, {"%4z", "\x04"}, {"%%41", "%A"}};
  for (auto [text, expected] : cases) {
    decodePercentEscapes(text);
    EXPECT_EQ(text, expected);
  }
}

TEST(Text, TakesUrlsApart) {
  const auto parts = [](std::string_view url) {
    const UrlParts p = parseUrl(url);
    return std::vector<std::string_view>{p.scheme, p.user, p.pass,  p.host,
                                         p.port,   p.path, p.query, p.fragment};
  };
  EXPECT_THAT(parts("HTTP://me:se:cret@Host.example:80/a/b?x=1?2#f#g"),
              ElementsAre("HTTP", "me", "se:cret", "Host.example", "80", "/a/b", "x=1?2", "f#g"));
  EXPECT_THAT(parts("http://host/p#f?q"), ElementsAre("http", "", "", "host", "", "/p", "", "f?q"));
  EXPECT_THAT(parts("http://host?q=1"), ElementsAre("http", "", "", "host?q=1", "", "", "", ""));
  EXPECT_THAT(parts("http://me@host/"), ElementsAre("http", "me", "", "host", "", "/", "", ""));
  EXPECT_THAT(parts("host/path"), ElementsAre("", "", "", "", "", "", "", ""));
  EXPECT_EQ(urlWithoutUser("http://me:se:cret@host:80/a@b"), "http://host:80/a@b");
  EXPECT_EQ(urlWithoutUser("http://@host"), "http://host");
  EXPECT_EQ(urlWithoutUser("me@host/path"), "me@host/path");
}

TEST(Text, KnowsAddresses) {
  const std::pair<std::string_view, uint32_t> cases[] = {
      {"1.2.3.4", 0x01020304}, {"256.0.0.1", 1}, {"1.2.3", 0},  {"1.2.3.4.5", 0},
      {"1.2.3.x", 0},          {"", 0},          {"1.2..4", 0}, {"255.255.255.255", 0xffffffff}};
  for (const auto& [text, ip] : cases) EXPECT_EQ(ipFromString(text), ip) << text;
  EXPECT_EQ(ipToString(0xff000a01), "255.0.10.1");

  for (const char* address : {"1.2.3.4", "[1.2.3.4]", "::1", "[2001:db8::1]"})
    EXPECT_TRUE(isIpAddress(address));
  for (const char* other : {"1.2.3.256", "[]", "", "host", "1.2.3.4:25"})
    EXPECT_FALSE(isIpAddress(other)) << other;
  EXPECT_EQ(stripBrackets("["), "[");
  EXPECT_EQ(stripBrackets("[x"), "x");
  EXPECT_EQ(stripBrackets("x]"), "x]");
}

TEST(Text, FindsTheRegisteredDomain) {
  const TextSet threeLabels = {"uk"};
  const TextSet countries = {"de", "uk"};
  const std::pair<std::string_view, std::string_view> cases[] = {
      {"www.mail.example.com", "example.com"},
      {"example.com", "example.com"},
      {"www.example.co.uk", "example.co.uk"},
      {"co.uk", "co.uk"},
      {"www.example.de", "example.de"},
      {"www.example.xx", ""},
      {"localhost", ""},
      {"1.2.3.4", "1.2.3.4"},
      {"WWW.EXAMPLE.COM", ""},
      {".com", ".com"},
  };
  for (const auto& [host, domain] : cases)
    EXPECT_EQ(registeredDomain(host, threeLabels, countries), domain) << host;
  EXPECT_EQ(registeredDomain("www.example.de"), "");
}

TEST(Text, ConvertsStoredText) {
  EXPECT_EQ(toWide("\x80uro\0x"s), u"\u20acuro");
  EXPECT_EQ(toNarrow(u"\u20acuro\0x"s), "\x80uro");
}

}  // namespace
}  // namespace Quellex
