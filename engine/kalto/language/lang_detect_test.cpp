/*
 * Checks language detection from end to end: sets of languages are filled by name or code, tokens
 * are fed to a session, and the scores and the percentage that come out are compared with worked
 * values. Without data the sets hold script groups in place of languages; a small database and a
 * test library then supply real ones. The n-gram profiles are tested on their own. Ids stand here
 * as bare numbers, so a row moved in the language tables shows up as a failure.
 */
#include "engine/kalto/language/lang_detect.h"

#include <gmock/gmock.h>

#include "engine/base/test_folder.h"
#include "engine/kalto/database/import.h"
#include "engine/kalto/language/ngram_profiles.h"
#include "engine/kalto/lexemes/value_pack.h"
#include "engine/zendo/text/feature_types.h"

namespace Quellex {
namespace {

using testing::ElementsAre;

TEST(LanguageDetector, SetsIntersectAndSubtract) {
  const auto detector = lang_init(3, "", "");
  lang_set_add(*detector, 0, "japanese");
  lang_set_add(*detector, 1, "korean");
  std::vector<lang_set>& sets = detector->sets;
  EXPECT_EQ(lang_set_intersect(sets[0], sets[1], sets[2]), 1);
  EXPECT_THAT(lang_set_list(*detector, 2), ElementsAre(lang_id_by_name("hanideographX")));
  // The second set is both an operand and the target, so the subtraction must cope with its result
  // lying over its input.
  EXPECT_EQ(lang_set_subtract(sets[0], sets[1], sets[1]), 2);
  EXPECT_THAT(lang_set_list(*detector, 1),
              ElementsAre(lang_id_by_name("hiraganaX"), lang_id_by_name("katakanaX")));
}

TEST(LanguageDetector, TellsScriptsWithoutData) {
  const auto detector = lang_init(1, "", "");
  ASSERT_EQ(lang_set_add(*detector, 0, "eng"), 0);
  // These are deseretX, latinX, latinbasicX, latineX and shavianX: the scripts of English, with
  // the two extra groups that "latin" brings along.
  EXPECT_THAT(lang_set_list(*detector, 0), ElementsAre(149, 167, 168, 169, 184));
  EXPECT_EQ(lang_set_count(*detector, 0), 5);
  EXPECT_EQ(lang_set_add(*detector, 0, "klingon"), LANG_UNKNOWN);
  EXPECT_EQ(lang_set_add(*detector, 1, "eng"), LANG_BAD_ARGUMENT);

  lang_session session(*detector);
  int best, second;
  EXPECT_EQ(lang_process_token(session, ZENDO_WORD, "word"), LANG_BAD_ARGUMENT);
  for (int i = 0; i < 2; ++i) EXPECT_EQ(lang_process_token(session, ZENDO_LatinBasic, "word"), 0);
  EXPECT_EQ(lang_get_result(lang_calculate(session), 50, best, second), 0);
  EXPECT_EQ(lang_name(best), "unknown");
  for (int i = 0; i < 6; ++i) EXPECT_EQ(lang_process_token(session, ZENDO_Greek, "word"), 1);

  const lang_result result = lang_calculate(session);
  EXPECT_EQ(lang_get_result(result, 99, best, second), 2);
  // Greek script has one candidate language, so its words count for language 38. Latin script has
  // many, so those words go to the group latinX, 167.
  EXPECT_EQ(std::pair(best, second), std::pair(38, 167));
  EXPECT_NEAR(result.score[38], 98.36, 0.005);
  EXPECT_NEAR(result.score[167], 1.64, 0.005);
  // Six of the eight accepted tokens returned 1, and 6 / 8 is 75 percent.
  EXPECT_EQ(result.percent, 75);
  EXPECT_THAT(result.set_scores, ElementsAre(1));
}

TEST(LanguageDetector, AsksItsDatabaseAndItsLibraries) {
  const TestFolder folder;
  EXPECT_EQ(lang_init(0, folder.path(), ""), nullptr);
  // Each pair is an id byte and a weight byte: "one" gives language 1 the weight 40, and "two"
  // gives 40 to 1 and 100 to 34.
  const auto import = lex_import_init_dir(folder.path(), {.temporary = folder.path()});
  // Ids above 136 are passed over.
  for (const auto& [word, pairs] : {std::pair{"one", "\x01\x28"}, {"two", "\x01\x28\x22\x64\xff\x64"}}) {
    lexpk_packer packer;
    ASSERT_EQ(lexpk_packer_add(packer, {}, LEXPK_LANGDETECT, pairs), 0);
    ASSERT_EQ(lex_import_add(*import, LEX_LEXEME, word, lexpk_packer_pack(packer)), 0);
  }
  ASSERT_EQ(lex_import_create_db(*import), 0);

  const auto detector = lang_init(1, folder.path(), BLOOM_FOLDER);
  ASSERT_EQ(lang_set_add(*detector, 0, "english"), 0);
  EXPECT_THAT(lang_set_list(*detector, 0), ElementsAre(1));
  lang_session session(*detector);
  for (const char* word : {"one", "two", "a"})
    EXPECT_EQ(lang_process_token(session, ZENDO_LatinBasic, word), 1) << word;
  EXPECT_EQ(lang_process_token(session, ZENDO_LatinBasic, "b"), 0);

  // English: 40 strong, and 40 weak that are raised by 1.9 * 40 / 285.
  const lang_result result = lang_calculate(session);
  // English comes to 40 + 40 * 1.267 = 90.67 where German and French have 100 each, the same ratio
  // as 30.67 to 33.82.
  EXPECT_NEAR(result.score[1], 30.67, 0.01);
  EXPECT_NEAR(result.score[2], 33.82, 0.01);
  EXPECT_NEAR(result.score[34], 33.82, 0.01);
  EXPECT_THAT(result.set_scores, ElementsAre(30));
}

TEST(LanguageDetector, HashesAsTheLibrariesExpect) {
  EXPECT_THAT(lang_word_hashes("W\u00f6rt"),
              ElementsAre(0x89e0e66b, 0x068f5104, 0xac593a1e, 0xe0166d0c, 0x07c1ea58, 0x06231cd0, 0x90a27e1e,
                          0xcb473307, 0x6903bc54, 0xf9a43efb, 0x31167e3d, 0xacf75373, 0xc046ca8f, 0x74e3a54b,
                          0x7960c0dd, 0x66cfc878, 0x99507d24, 0x79c02c98, 0x2e5b279e, 0x01786deb));
}

TEST(LanguageDetector, KnowsNamesAndCodes) {
  EXPECT_EQ(lang_id_by_name("tat"), 102);
  // "tat" is the name of one row and the code of the next, so the two look-ups must stay apart.
  EXPECT_EQ(lang_id_by_code("tat"), 103);
  EXPECT_EQ(lang_id_by_code("nno"), 76);
  EXPECT_EQ(lang_id_by_code(""), LANG_UNKNOWN);
  EXPECT_EQ(lang_code(10), "unknown");
  EXPECT_EQ(lang_code(197), "yiX");
  for (int language = 1; language < LANG_LANGUAGES; ++language)
    EXPECT_THAT(lang_script_groups(language), testing::Each(testing::Ge(LANG_LANGUAGES)));
}

// The weights of ranks 0, 1, 2 and 3 are 51, 49, 47 and 46.
TEST(NgramProfiles, AddUpEveryGramOfTheText) {
  const NgramProfiles profiles("# a\tnote\naa\t_\t_Ab\tb\tab_\r\nbb\tabc\tbc\t_c\tb_c\n");
  EXPECT_THAT(profiles.codes(), ElementsAre("aa", "bb"));
  EXPECT_THAT(profiles.score(U"ab "), ElementsAre(49 + 47 + 46, 0));
  // The blank inside "b_c" can't match, since the automaton starts afresh behind each word; "bb"
  // gets "abc", "bc" and "_c".
  EXPECT_THAT(profiles.score(U"xabc b c "), ElementsAre(47 + 47, 51 + 49 + 47));
  // The sum, 235000, is more than 16 bits hold, so this fails if partial sums aren't carried over
  // in time.
  EXPECT_THAT(profiles.score(std::u32string(5000, 'b')), ElementsAre(5000 * 47, 0));
  EXPECT_THAT(NgramProfiles("").score(U"ab "), ElementsAre());
}

}  // namespace
}  // namespace Quellex
