#include "engine/zendo/tokens/word_lexer.h"

#include <gtest/gtest.h>

#include <ostream>
#include <string>
#include <vector>

namespace Quellex {
namespace {

using Tokens = std::vector<std::pair<int, std::string>>;

// Everything but single skipped characters.
Tokens tokensOf(const std::string& text, bool scripts = true) {
  WordLexer lexer;
  lexer.setScripts(scripts);
  lexer.setLogDates(true);
  lexer.setText(text.data(), text.data() + text.size(), true);
  Tokens tokens;
  while (!lexer.atEnd()) {
    int code = lexer.next();
    if (code != ZENDO_SKIPPED_BYTE && code != ZENDO_SKIPPED_CHAR)
      tokens.emplace_back(code, std::string(lexer.text()));
  }
  return tokens;
}

struct Case {
  std::string text;
  Tokens tokens;
};

TEST(WordLexer, TellsWhatStandsInText) {
  const Case cases[] = {
      {"Hello, world!", {{ZENDO_LatinBasic, "Hello"}, {ZENDO_LatinBasic, "world"}}},
      {"e-mail well-known don't",
       {{ZENDO_LatinBasic, "e-mail"}, {ZENDO_LatinBasic, "well-known"}, {ZENDO_LatinBasic, "don't"}}},
      {"I'm", {{ZENDO_LatinBasic, "I'm"}}},
      {"x1", {{ZENDO_LatinDigit, "x1"}}},
      {"mp3 R2D2", {{ZENDO_LatinDigit, "mp3"}, {ZENDO_LatinDigit, "R2D2"}}},
      {"U.S.A", {{ZENDO_LatinDigit, "U.S.A"}}},
      {"x-y-z v1.2 abc-123",
       {{ZENDO_LatinDigit, "x-y-z"}, {ZENDO_LatinDigit, "v1.2"}, {ZENDO_LatinDigit, "abc-123"}}},
      {"ab$ ab$cd 1$2", {{ZENDO_LatinNum, "ab$"}, {ZENDO_LatinNum, "ab$cd"}, {ZENDO_LatinNum, "1$2"}}},
      {"1a", {{ZENDO_NUMBER, "1a"}}},
      {"ff00ff", {{ZENDO_NUMBER, "ff00ff"}}},
      {"0x1F", {{ZENDO_NUMBER, "0x1F"}}},
      {"1,000.50", {{ZENDO_NUMBER, "1,000.50"}}},
      {"In 2008.", {{ZENDO_LatinBasic, "In"}, {ZENDO_NUMBER, "2008"}}},
      {"1.2.3", {{ZENDO_XNUMBER, "1.2.3"}}},
      {"at 1.2.3.4.", {{ZENDO_LatinBasic, "at"}, {ZENDO_IPTEXT, "1.2.3.4"}}},
      {"1.2.3.4abc", {{ZENDO_XNUMBER, "1.2.3.4"}, {ZENDO_LatinBasic, "abc"}}},
      {"$100 $1,000.00", {{ZENDO_MONEY, "$100"}, {ZENDO_MONEY, "$1,000.00"}}},
      {"10am 10:30PM", {{ZENDO_TIME, "10am"}, {ZENDO_TIME, "10:30PM"}}},
      {"0mm", {{ZENDO_XWORD, "0mm"}}},
      {"1st 800x600 0h 0s",
       {{ZENDO_XWORD, "1st"}, {ZENDO_XWORD, "800x600"}, {ZENDO_XWORD, "0h"}, {ZENDO_XWORD, "0s"}}},
      {"12:30", {{ZENDO_NumbersSeq, "12:30"}}},
      {"12/01/2008", {{ZENDO_PHONE, "12/01/2008"}}},
      {"call (555) 123-4567 now",
       {{ZENDO_LatinBasic, "call"}, {ZENDO_PHONE, "(555) 123-4567"}, {ZENDO_LatinBasic, "now"}}},
      {"+15551234567", {{ZENDO_PHONE, "+15551234567"}}},
      {"a 20 3rd", {{ZENDO_LatinBasic, "a"}, {ZENDO_NUMBER, "20"}, {ZENDO_XWORD, "3rd"}}},
      {"v i a g r a now", {{ZENDO_SUSPECT, "v i a g r a"}, {ZENDO_LatinBasic, "now"}}},
      {"Jan 5 12:30:00 2008", {{ZENDO_BODYCVSDATE, "Jan 5 12:30:00 2008"}}},
      {"Jan 5 we", {{ZENDO_LatinBasic, "Jan"}, {ZENDO_NUMBER, "5"}, {ZENDO_LatinBasic, "we"}}},

      {"www.example.com/x", {{ZENDO_DOMAIN, "www.example.com"}, {ZENDO_LatinBasic, "x"}}},
      {"163.com.", {{ZENDO_DOMAIN, "163.com"}}},
      {"example.com-great", {{ZENDO_DOMAIN, "example.com"}, {ZENDO_LatinBasic, "great"}}},
      {"joe.doe@example.com,", {{ZENDO_EMAIL, "joe.doe@example.com"}}},
      {"1joe@[10.0.0.1]", {{ZENDO_EMAIL, "1joe@[10.0.0.1]"}}},
      {"joe@1.2.3.4", {{ZENDO_EMAIL, "joe@1.2.3.4"}}},
      {"www.example.com@xx yy",
       {{ZENDO_DOMAIN, "www.example.com"}, {ZENDO_LatinBasic, "xx"}, {ZENDO_LatinBasic, "yy"}}},
      {"U.S.A. end.2 a.b.cc_d",
       {{ZENDO_LatinDigit, "U.S.A"},
        {ZENDO_LatinDigit, "end.2"},
        {ZENDO_LatinDigit, "a.b"},
        {ZENDO_LatinBasic, "cc"},
        {ZENDO_LatinBasic, "d"}}},
      {"joe@home", {{ZENDO_LatinBasic, "joe"}, {ZENDO_LatinBasic, "home"}}},
      {"(see http://a.example/b?c=d&e).",
       {{ZENDO_LatinBasic, "see"}, {ZENDO_RAW_LINK, "http://a.example/b?c=d&e"}}},
      {"http://a.example/w_(x)", {{ZENDO_RAW_LINK, "http://a.example/w_(x)"}}},
      {"mailto:joe@example.com", {{ZENDO_RAW_LINK, "mailto:joe@example.com"}}},
      {"Note: this", {{ZENDO_LatinBasic, "Note"}, {ZENDO_LatinBasic, "this"}}},

      {"café", {{ZENDO_Latin, "café"}}},
      {"the café’s—menu",
       {{ZENDO_LatinBasic, "the"},
        {ZENDO_Latin, "café"},
        {ZENDO_LatinBasic, "s"},
        {ZENDO_LatinBasic, "menu"}}},
      {"Łódź", {{ZENDO_LatinE, "Łódź"}}},
      {"привет мир", {{ZENDO_Cyrillic, "привет"}, {ZENDO_Cyrillic, "мир"}}},
      {"pассылка", {{ZENDO_CyrLat, "pассылка"}}},
      {"мп3 é1", {{ZENDO_CyrLatNum, "мп3"}, {ZENDO_LatinENum, "é1"}}},
      {"ελλάδα", {{ZENDO_Greek, "ελλάδα"}}},
      {"漢字かな", {{ZENDO_HanIdeograph, "漢字"}, {ZENDO_Hiragana, "かな"}}},
      {"100€", {{ZENDO_NUMBER, "100"}, {ZENDO_Currency, "€"}}},
      {"bücher.de", {{ZENDO_RAW_INTERNATIONAL_DOMAIN, "bücher.de"}}},
  };
  for (const Case& c : cases) EXPECT_EQ(tokensOf(c.text), c.tokens) << c.text;

  EXPECT_EQ(tokensOf("caf\xe9 \xe9t\xe9"
                     "1 x",
                     false),
            (Tokens{{ZENDO_WORD, "caf\xe9"},
                    {ZENDO_NoneSpNum,
                     "\xe9t\xe9"
                     "1"},
                    {ZENDO_LatinBasic, "x"}}));
}

TEST(WordLexer, TakesARefusedMatchApart) {
  const std::string text = "joe.doe@no.where-else now.then";
  WordLexer lexer;
  lexer.setText(text.data(), text.data() + text.size(), true);
  ASSERT_EQ(lexer.next(), ZENDO_EMAIL);
  lexer.split();
  std::vector<std::string> pieces;
  while (lexer.next()) pieces.emplace_back(lexer.text());
  EXPECT_EQ(pieces,
            (std::vector<std::string>{"joe", ".", "doe", "@", "no", ".", "where-else", " ", "now.then"}));
  // The next text may stand in the same place.
  lexer.setText(text.data(), text.data() + text.size(), true);
  EXPECT_EQ(lexer.next(), ZENDO_EMAIL);
}

// However the text is cut into pieces, the tokens are the same.
TEST(WordLexer, WaitsForTheRestOfAWord) {
  const std::string text =
      "call +1 (555) 123-4567 or v i a g r a at http://a.example/b, joe@example.com on Jan 5 12:30:00 2008 "
      "10:30pm 1.2.3.4 well-known привет мир 100€ 12/01/2008 ";
  const Tokens whole = tokensOf(text);
  for (size_t cut = 1; cut < text.size(); ++cut) {
    WordLexer lexer;
    lexer.setScripts(true);
    lexer.setLogDates(true);
    Tokens tokens;
    std::string start = text.substr(0, cut);
    lexer.setText(start.data(), start.data() + start.size(), false);
    auto collect = [&] {
      while (int code = lexer.next())
        if (code != ZENDO_SKIPPED_BYTE && code != ZENDO_SKIPPED_CHAR)
          tokens.emplace_back(code, std::string(lexer.text()));
    };
    collect();
    std::string rest = text.substr(static_cast<size_t>(lexer.position() - start.data()));
    lexer.setText(rest.data(), rest.data() + rest.size(), true);
    collect();
    ASSERT_EQ(tokens, whole) << "cut at " << cut;
  }
}

}  // namespace
}  // namespace Quellex
