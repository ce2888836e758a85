/*
 * Checks that different spellings of a character set lead to the same code page number.
 */
#include "engine/base/charset_names.h"

#include <gtest/gtest.h>

namespace Quellex {
namespace {

TEST(CharsetNames, OfOneCodePageGiveItsNumber) {
  // The last group must give 0: among others the one name that is excepted, starts without a
  // number behind them, and a number with too many digits.
  const std::pair<int, std::vector<const char*>> pages[] = {
      {936, {"cp-936", "GBK", "x-gbk", "gb2312", "GB2312_CHARSET", "euc-cn", "GB18030", "936", "54936"}},
      {932, {"shift_jis", "Shift-JIS", "x-sjis", "cp932", "Windows-31J"}},
      {949, {"ks_c_5601-1987", "EUC-KR", "windows-949"}},
      {950, {"big5", "cp-950", "x-x-big5"}},
      {874, {"tis-620", "windows-874", "iso-8859-11"}},
      {1251, {"windows-1251", "x-cp1251", "win-1251"}},
      {20866, {"koi8-r", "koi8"}},
      {28591, {"ISO_8859-1:1987", "latin1"}},
      {0, {"cp-932", "", "x-", "cp", "default", "iso-8859-99999999999"}},
  };
  for (const auto& [number, names] : pages) {
    for (const char* name : names) EXPECT_EQ(codePageOf(name), number) << name;
  }
}

}  // namespace
}  // namespace Quellex
