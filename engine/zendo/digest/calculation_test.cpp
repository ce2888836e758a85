/*
 * Checks the digests from outside. A helper plays a token list through init, start, process and
 * finish, and the tests compare digests, qualities and masks with values worked out from the token
 * texts. The helper feeds an unfinished message first, so its users also show that a start leaves
 * nothing over. Error texts, print mode and the counting functions are tested without it.
 */
#include "engine/zendo/digest/calculation.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "engine/base/checksummed_text.h"
#include "engine/zendo/text/token.h"

namespace Quellex {
namespace {

struct Token {
  int code;
  std::string text = {};
  int kind = FL_SCANNER_TOKEN;
};
using Tokens = std::vector<Token>;

// Mask 15 turns on all four metrics, and "md5" lets each token through. The whole calculation is
// returned so that a test can change thresholds or finish it again.
fl_calculation calculate(const Tokens& tokens, std::string_view expression = "md5", uint32_t mask = 15) {
  fl_calculation calculation;
  EXPECT_EQ(fl_calculation_init(calculation, expression), FL_OK) << expression;
  // What an earlier message leaves open is forgotten.
  fl_start_calculation(calculation, mask);
  for (const int code : {3003, 3007, 3001, 4115, 3041}) fl_process_token(calculation, code, "old");
  fl_start_calculation(calculation, mask);
  for (const Token& token : tokens) fl_process_zendo_token(calculation, token.code, token.text, token.kind);
  EXPECT_EQ(fl_finish_calculation(calculation), FL_OK);
  return calculation;
}

Token word(std::string text) { return {ZENDO_LatinBasic, std::move(text)}; }

TEST(Digests, HashWordsInLowerCase) {
  fl_calculation calculation = calculate({{3001}, word("Hello"), word("WORLD"), {3002}});
  const fl_results& results = fl_get_multi_results(calculation);
  EXPECT_EQ(results[0].digest, "fc5e038d38a57032085441e7fe7010b0");
  EXPECT_EQ(results[1].digest, results[0].digest);
  EXPECT_EQ(results[2].digest + results[3].digest, "");
  // Ten letters give metrics 0 and 1 a quality of 10, below their default thresholds of 30 and 50.
  EXPECT_EQ(fl_get_mask_for_verified_results(calculation), 0u);
  // Metric 0 misses 11 by one, metric 1 just reaches 10 and index 4 changes nothing, so bit 1
  // alone is set, which is 2.
  fl_set_content_quality_threshold(calculation, 0, 11);
  fl_set_content_quality_threshold(calculation, 1, 10);
  fl_set_content_quality_threshold(calculation, 4, 10);
  EXPECT_EQ(fl_get_mask_for_verified_results(calculation), 2u);
  EXPECT_EQ(fl_finish_calculation(calculation), FL_WRONG_STATE);
}

TEST(Digests, TakeTheirOwnKindsOfTokens) {
  const Tokens tokens = {{ZENDO_FROMEMAIL, "a@b.example"},
                         {ZENDO_SENDER_TIME, "1234abcd"},
                         {3001},
                         {0, "/B", FL_HTML_TAG},
                         word("buy"),
                         {ZENDO_NUMBER, "17"},
                         {ZENDO_DOMAIN, "c.example"},
                         {ZENDO_LIMIT_REACHED},
                         word("late"),
                         {0, "i", FL_HTML_TAG}};
  const fl_results results = calculate(tokens, "filter_body").message.results;
  // The sender's tokens stand before the body and get in as service tokens, the time cut to four
  // bytes. The number is left out, and so is what follows the limit.
  EXPECT_EQ(results[0].digest, md5Hex("a@b.example1234buyc.example"));
  EXPECT_EQ(results[0].quality, 10u + 10 + 3 + 6);
  EXPECT_EQ(results[1].digest, md5Hex("buy"));
  EXPECT_EQ(results[2].digest, md5Hex("/b"));
  EXPECT_EQ(calculate(tokens, "md5", 2).message.results[0].digest, "");
  // Seven letters are counted, but without a body or service token the quality is 0.
  EXPECT_EQ(calculate({{3003}, word("subject"), {3004}}).message.results[1].quality, 0u);
}

TEST(Digests, ChooseAWindowOfTheBody) {
  // longer is the index of the word that gets an x, or -1 for none; first and last are the ends of
  // the expected window, both included.
  const struct {
    int words, longer, first, last;
  } cases[] = {{6, -1, 0, -1},    {7, -1, 2, 5},     {100, -1, 20, 39}, {100, 40, 30, 49},
               {100, 25, 25, 44}, {100, 75, 56, 75}, {100, 80, 20, 39}};
  // Of 100 words, 20 to 79 are searched. Without a longer word, ties move the choice to 30, and
  // the window is 20 to 39. A longest word at 25 is near the front and opens the window, one at 75
  // is near the end and closes it, and one at 80 lies outside the search.
  for (const auto& [words, longer, first, last] : cases) {
    Tokens tokens = {{3001}};
    std::string window;
    for (int i = 0; i < words; ++i) {
      // Numbers from 100 to 199 are all three bytes long, so the x alone makes a word longer.
      tokens.push_back(word(std::to_string(100 + i) + (i == longer ? "x" : "")));
      if (i >= first && i <= last) window += tokens.back().text;
    }
    EXPECT_EQ(calculate(tokens).message.results[3].digest, window.empty() ? "" : md5Hex(window))
        << words << " " << longer;
  }
}

TEST(Digests, FilterByExpression) {
  // h is in the header, s in the subject, p in the preamble of a multipart and b in the body
  // behind it.
  const Tokens tokens = {word("h"), {3003}, word("s"), {3004},    {3007}, {3001},
                         word("p"), {3008}, {3001},    word("b"), {3002}};
  const std::pair<const char*, const char*> cases[] = {
      {"((filter_subject;filter_body)|md5)", "sb"},
      {"(md5)", "hspb"},
      {"~ ~ filter_body", "b"},
      {"~filter_subject && ~filter_body", "hp"},
      {"~(filter_subject||filter_body)", "hp"},
      // An operand that is not asked misses the start of the subject.
      {"filter_body || filter_subject && filter_subject | md5", "b"},
      {"(filter_subject);(filter_body)", "sb"},
  };
  for (const auto& [expression, passed] : cases)
    EXPECT_EQ(calculate(tokens, expression).message.results[1].digest, md5Hex(passed)) << expression;
}

TEST(Digests, SayWhatIsWrongWithAnExpression) {
  // "()" keeps its brackets, as a pair is stripped only from more than two signs, and so the
  // parser meets an empty fold. The last case goes over the limit of 1000 signs and fails before
  // any parsing.
  const std::pair<std::string, const char*> cases[] = {{"", "empty string\n"},
                                                       {"  ", "error syntax\n"},
                                                       {"()", "(empty fold)\n"},
                                                       {"( filter_body", "error syntax\n"},
                                                       {"filter_body )", "logical error\n"},
                                                       {"filter_body x", "lexical error\n"},
                                                       {"md5 | filter_body", "(md5)\n"},
                                                       {"filter_body ~", "(no operand)\n"},
                                                       {"filter_body ; md5", "error syntax\n"},
                                                       {"filter_body &&", "error syntax\n"},
                                                       {std::string(100'000, '('), "lexical error\n"}};
  for (const auto& [expression, ending] : cases) {
    fl_calculation calculation;
    std::string error;
    EXPECT_EQ(fl_calculation_init(calculation, expression, &error), FL_BAD_EXPRESSION);
    EXPECT_THAT(error, testing::EndsWith(ending)) << expression.substr(0, 50);
  }
}

TEST(Digests, AreNotMadeInPrintMode) {
  fl_calculation calculation;
  // An init after this line would set print_to back to null.
  calculation.print_to = stdout;
  testing::internal::CaptureStdout();
  fl_start_calculation(calculation, 15);
  for (const Token& token : Tokens{{3001}, {0, "b", FL_HTML_TAG}, word("Hello")})
    fl_process_zendo_token(calculation, token.code, token.text, token.kind);
  EXPECT_EQ(fl_finish_calculation(calculation), FL_OK);
  // The start code has no class and the tag is no scanner token, so one line comes out, with 3 for
  // the body.
  EXPECT_EQ(testing::internal::GetCapturedStdout(),
            "Token: type=4115 3 LatinBasic           len= 5 val: <hello>\n");
  for (const fl_metric_result& result : fl_get_multi_results(calculation)) EXPECT_EQ(result.digest, "");
}

TEST(Digests, ShowWhatTheyCounted) {
  std::vector<fl_stat_entry> entries;
  fl_stat stat;
  for (const char* text : {"ab", "b", "a", "b"}) {
    const fl_token token{FL_BODY, FL_SCANNER_TOKEN, ZENDO_WORD, text, 2};
    fl_add_to_stat(entries, token);
    fl_addToStatistic(stat, token);
  }
  fl_sort_stat(entries);
  ASSERT_EQ(entries.size(), 3u);
  // The order is now a, ab, b, and the two tokens with the text b share the last entry.
  EXPECT_EQ(entries[0].text + "," + entries[1].text, "a,ab");
  EXPECT_EQ(entries[2].in_body, 2u);

  testing::internal::CaptureStdout();
  fl_print_token({FL_SUBJECT, FL_SCANNER_TOKEN, ZENDO_WORD, "hi"});
  fl_printTokenStats(stdout, stat);
  const std::string printed = testing::internal::GetCapturedStdout();
  // Part 1 is the subject. Four tokens of weight 2 make the quality 8.
  EXPECT_THAT(printed, testing::StartsWith(
                           "Token: type=4103 1 WORD                 len= 2 val: <hi>\n"
                           "Counters (Total:Header:Subject:Preamble:Body):\n\tdictWord :\t4:0:0:0:4\n"));
  EXPECT_THAT(printed, testing::EndsWith("\thtml_attr :\t0:0:0:0:0\nQuality: 8:0:0:0:0:0\n"));
}

}  // namespace
}  // namespace Quellex
