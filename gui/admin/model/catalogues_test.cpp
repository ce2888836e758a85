#include "gui/admin/model/catalogues.h"

#include "gtest/gtest.h"

namespace Quellex::admin {
namespace {

TEST(Catalogues, TranslateBetweenNamesAndCodes) {
  EXPECT_EQ(countries().getAllNames().size(), 238u);
  EXPECT_EQ(languages().getAllNames().size(), 62u);  // Scots has a code of three letters
  EXPECT_EQ(charsets().getAllNames().size(), 21u);
  EXPECT_EQ(countries().GetCodeFromName("Germany"), "DE");
  EXPECT_EQ(countries().GetCodeFromName("germany"), "");
  for (const char* name : {"Cameroon", "Wallis and Futuna", "Cyprus", "Colombia", "Kenya"})
    EXPECT_NE(countries().GetCodeFromName(name), "") << name;
  std::string code = "de";
  EXPECT_EQ(languages().GetNameFromCode(code), "German");
  EXPECT_EQ(code, "DE");
}

}  // namespace
}  // namespace Quellex::admin
