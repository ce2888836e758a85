/*
 * Turns the name of a mail character set into a code page number. The name is first reduced to
 * lower case without dashes, underscores and blanks, then looked up in a table of aliases, and
 * only then taken apart into a known start and a number. That number goes through the table once
 * more, since some numbers are aliases too.
 */
#include "engine/base/charset_names.h"

#include <algorithm>
#include <string>

#include "engine/base/text.h"

namespace Quellex {
namespace {

// Names are written here without "x-", dashes and underscores. Those that hold their number, such as
// "windows-1251" and "iso-8859-5", need no row.
constexpr struct {
  int number;
  // Each name has a blank on both sides, the first and the last as well, because the search
  // includes them.
  std::string_view names;
} kCodePages[] = {
    {874, " tis620 tis6202533 iso885911 28601 "},
    {932, " shiftjis sjis mskanji csshiftjis windows31j cswindows31j "},
    {936, " gbk gb2312 gb231280 gb18030 euccn chinese csgb2312 isoir58 csiso58gb231280 20936 51936 54936 "},
    {949, " euckr cseuckr ksc5601 ksc56011987 ksc56011989 csksc56011987 korean isoir149 uhc 51949 "},
    {950, " big5 big5hkscs cnbig5 csbig5 chinesebig5 "},
    {1200, " utf16 utf16le "},
    {1201, " utf16be "},
    {10000, " macintosh macroman "},
    {10001, " macjapanese "},
    {10002, " macchinesetrad "},
    {10003, " mackorean "},
    {10007, " maccyrillic "},
    {10008, " macchinesesimp "},
    {20127, " usascii ascii ansix3.41968 "},
    {20866, " koi8r koi8 koi cskoi8r "},
    {21866, " koi8u koi8ru "},
    {28591, " latin1 l1 "},
    {28592, " latin2 l2 "},
    {28595, " cyrillic "},
    {28596, " arabic "},
    {28597, " greek "},
    {28598, " hebrew iso88598i 38598 "},
    {28599, " latin5 l5 "},
    {28605, " latin9 "},
    {50220, " iso2022jp iso2022jp1 iso2022jp2 iso2022jp3 csiso2022jp 50221 50222 "},
    {50225, " iso2022kr csiso2022kr "},
    {50227, " iso2022cn iso2022cnext "},
    {51932, " eucjp eucjpms cseucpkdfmtjapanese 20932 "},
    {51950, " euctw cseuctw "},
    {52936, " hzgb2312 hz "},
    {65000, " utf7 unicode11utf7 "},
    {65001, " utf8 unicode11utf8 "},
};

std::string bareName(std::string_view name) {
  while (startsWithNoCase(name, "x-")) name.remove_prefix(2);
  std::string bare(name.substr(0, name.find(':')));  // a year may follow
  toLower(bare);
  std::erase_if(bare, [](char c) { return c == '-' || c == '_' || isSpace(c); });
  // "GB2312_CHARSET" has become "gb2312charset" by now and is cut to "gb2312".
  if (const size_t suffix = bare.find("charset"); suffix != bare.npos) bare.resize(suffix);
  return bare;
}

// The blanks keep "koi8" from matching inside "koi8ru". An empty name becomes two blanks, which
// stand nowhere in the table, and gives 0.
int findRow(const std::string& bare) {
  const std::string word = ' ' + bare + ' ';
  const auto* row = std::ranges::find_if(
      kCodePages, [&](const auto& page) { return page.names.find(word) != std::string_view::npos; });
  return row == std::end(kCodePages) ? 0 : row->number;
}

// What stands behind the start, if that is all digits.
int numberBehind(std::string_view start, std::string_view name) {
  if (!name.starts_with(start)) return 0;
  name.remove_prefix(start.size());
  // Five digits at most, so the number can't overflow and "iso-8859-99999999999" stays unknown.
  return name.size() <= 5 && std::ranges::all_of(name, isDigit) ? leadingInt(name) : 0;
}

}  // namespace

int codePageOf(std::string_view name) {
  // The options window lists this one among the Chinese sets, though 932 is Japanese.
  if (equalNoCase(name, "cp-932")) return 0;
  const std::string bare = bareName(name);
  if (const int page = findRow(bare)) return page;
  // "iso-8859-5" gives 28590 + 5 = 28595. The table has to be asked first: "iso-8859-11" is 874
  // there, but would come out as 28601 here.
  if (const int part = numberBehind("iso8859", bare)) return 28590 + part;
  // The empty start is for names that are a bare number.
  for (const std::string_view start : {"", "cp", "windows", "win", "ms", "ibm"}) {
    if (const int number = numberBehind(start, bare)) {
      // 54936 is listed in the row of 936 and gives that; 1251 has no row and stands for itself.
      const int page = findRow(intToString(number));
      return page ? page : number;
    }
  }
  return 0;
}

}  // namespace Quellex
