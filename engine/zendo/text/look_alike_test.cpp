/*
 * Checks that words which mix Latin letters with look-alikes become the Latin words people read,
 * and that other text stays as written.
 */
#include "engine/zendo/text/look_alike.h"

#include <gtest/gtest.h>

namespace Quellex {
namespace {

TEST(LookAlike, ReadsMixedWordsAsLatinOnes) {
  const std::pair<std::string, std::string> cases[] = {
      {"“vіаgrа” now: dоn't wаit", "“viagra” now: don't wait"},  // Cyrillic
      {"Βuy νiagra, ΡILLS", "Buy viagra, PILLS"},                // Greek
      {"ցreat օffer", "great offer"},                            // Armenian
      {"а саѕе оf vіаgrа", "a case of viagra"},
      {"а саѕе оf vіаgrа для вас", "а саѕе of viagra для вас"},
      {"Купить виагру α β", "Купить виагру α β"},
      {"SMSжж cafés", "SMSжж cafés"},
      {"l໐an, fr℮℮ ꓢale", "loan, free Sale"},  // a Lao digit, a sign, Lisu
      {"ราคา ๑๐๐ vіagra", "ราคา ๑๐๐ viagra"},
      {"a mıllıon", "a million"},
      {"ılık bir yaz günü şarkı", "ılık bir yaz günü şarkı"},
  };
  for (const auto& [text, read] : cases) {
    // A copy, because the call changes its argument in place and the table is const.
    std::string unmixed = text;
    zendo_unmix_words(unmixed);
    EXPECT_EQ(unmixed, read);
  }
  // The Cyrillic letter takes two bytes in UTF-8, hence the minus 2: this word has exactly the
  // longest length, and one byte more gives 0.
  const std::string longest = "а" + std::string(ZENDO_LONGEST_MIXED_WORD - 2, 'a');
  EXPECT_EQ(zendo_mixed_word(longest), longest.size());
  EXPECT_EQ(zendo_mixed_word(longest + "a"), 0u);
}

}  // namespace
}  // namespace Quellex
