/*
 * Checks how charset names are resolved, how text becomes UTF-8, what the lists refuse and how
 * converters are lent and returned. Each test locks a handle to a charset and then decodes with it
 * or looks at its name. The charsets are declared before the handles, so that they are destroyed
 * after them: a handle gives its converter back to their cache when it ends.
 */
#include "engine/zendo/mime/charset.h"

#include <gtest/gtest.h>

namespace Quellex {
namespace {

// The output has room for 100 bytes; a longer result would end in FULL and fail the check. The
// text is copied because the buffer ends with the call.
std::string convert(zendo_converter_handle& handle, std::string_view text, int expected = ZENDO_DECODE_OK) {
  char place[100];
  TextRoom output(place, sizeof place);
  size_t consumed = 0;
  EXPECT_EQ(zendo_iconv_decode(handle, text, consumed, output), expected);
  return std::string(output.text());
}

TEST(Charset, KnowsTheNamesThatMailUses) {
  // "windows-1252x" becomes CP1252 because only the digit after "WINDOWS-125" counts. "x-sjis" has
  // an alias, which is tried before the plain removal of "X-".
  const std::pair<std::string, std::string> cases[] = {
      {"windows-1251", "CP1251"},  {"GB2312_CHARSET", "GB2312"},
      {"ks_c_5601-1987", "CP949"}, {"utf-7o", "UTF-7"},
      {"us-ascii", "ISO-8859-1"},  {"utf-8", "UTF-8"},
      {"ChineseBig5", "BIG5"},     {"windows-1252x", "CP1252"},
      {"koi8-r", "KOI8-R"},        {"iso-8859-8-i", "ISO-8859-8"},
      {"x-sjis", "CP932"},         {"x-gbk", "GBK"},
      {"x-cp1251", "CP1251"},
  };
  zendo_charsets charsets;
  zendo_converter_handle handle;
  for (const auto& [name, known] : cases) {
    EXPECT_EQ(zendo_iconv_lock_utf8(charsets, name, handle), ZENDO_DECODE_OK) << name;
    EXPECT_EQ(handle.charset(), known);
  }
  // The digit 9 is outside the range that is rewritten to a CP name, and 64 letters are one more
  // than the usual limit of 63.
  const std::pair<std::string, int> refused[] = {
      {"", ZENDO_DECODE_NEED_INPUT},
      {"nosuch", ZENDO_DECODE_BAD_CHARSET},
      {"WINDOWS-1259", ZENDO_DECODE_BAD_CHARSET},
      {"UTF-16//IGNORE", ZENDO_DECODE_BAD_CHARSET},
      {std::string(64, 'a'), ZENDO_DECODE_BAD_ARGUMENT},
  };
  for (const auto& [name, result] : refused) {
    EXPECT_EQ(zendo_iconv_lock_utf8(charsets, name, handle), result) << name;
    // The handle is emptied before the name is judged, so nothing stays of the charset locked
    // before.
    EXPECT_TRUE(handle.charset().empty() && !handle.converts());
  }
}

TEST(Charset, ReadsThemAsMailProgramsDo) {
  // In the first iso-2022-jp text the kanji bytes 2D 21 become 87 40, the same ① as in the
  // shift_jis case, and the line feed returns to ASCII, so "c" needs no escape. In the second,
  // "~~" gives one blank for two bytes, and the F before the line feed is half a character.
  const struct {
    const char* label;
    std::string_view text, read;
  } cases[] = {
      {"us-ascii", "don\x92t b\x81uy", "don’t b\u0081uy"},
      {"gb2312", "\xe9\x46 \xa9\x5a", "镕 ㈱"},
      {"gb_2312-80", "\xc4\xe3", "你"},
      {"csbig5", "\xa7\x41", "你"},
      {"korean", "\x8c\x63", "똠"},
      {"shift_jis", "\x87\x40 \xfb\xfc", "① 髙"},
      {"euc-jp", "\xad\xa1", "①"},
      {"iso-2022-jp", "a\x1b$B-!|b\x1b(Bb \x1b(I1\x1b(J\x1b$BF|\nc", "a①髙b ｱ日\nc"},
      {"iso-2022-jp", "\x1b$B~~F|F\n\x1b(I1a2\xe1", " 日 \nｱ ｲ "},
      {"logical", "\xf9\xec", "של"},
  };
  zendo_charsets charsets;
  charsets.as_mail_programs = true;
  zendo_converter_handle handle;
  for (const auto& [label, text, read] : cases) {
    // Stops on failure, because an empty handle would pass the text through unchanged.
    ASSERT_EQ(zendo_iconv_lock_utf8(charsets, label, handle), ZENDO_DECODE_OK) << label;
    EXPECT_EQ(convert(handle, text), read) << label;
  }
  // Mail programs don't know these charsets and show such text as it is. Converted text would hide what
  // people see.
  for (const char* label : {"ibm037", "ucs-4", "utf-32", "iso-2022-kr", "tscii", "cp437"})
    EXPECT_EQ(zendo_iconv_lock_utf8(charsets, label, handle), ZENDO_DECODE_BAD_CHARSET) << label;
}

TEST(Charset, ConvertsWhatFits) {
  zendo_charsets charsets;
  zendo_converter_handle handle;
  ASSERT_EQ(zendo_iconv_lock_utf8(charsets, "windows-1252", handle), 0);
  // Byte 81 has no meaning here and becomes a blank; with as_mail_programs it became a control
  // character above.
  EXPECT_EQ(convert(handle, "a long text, caf\xe9 \x80 \x81."), "a long text, café €  .");
  ASSERT_EQ(zendo_iconv_lock_utf8(charsets, "gbk", handle), 0);
  // The literal is split because "c" is a hex digit and would be read as part of the escape before
  // it.
  EXPECT_EQ(convert(handle,
                    "ab\xc4\xe3\xff"
                    "c"),
            "ab你 c");
  EXPECT_EQ(convert(handle, "\xc4\xe3\xba", ZENDO_DECODE_NEED_INPUT), "你");

  char place[ZENDO_LONGEST_REST];
  // Of the three bytes "a" takes one, and the two left are too few for 你, so only one byte of
  // input is consumed.
  TextRoom output(place, 3);
  size_t consumed = 0;
  EXPECT_EQ(zendo_iconv_decode(handle, "a\xc4\xe3z", consumed, output), ZENDO_DECODE_FULL);
  EXPECT_EQ(consumed, 1u);
  // Vietnamese letters wait for an accent.
  ASSERT_EQ(zendo_iconv_lock_utf8(charsets, "windows-1258", handle), 0);
  // The "a" is held back in the converter until the accent arrives. Both pieces must go through
  // the same lock, since another one would reset the converter and lose the letter.
  std::string word = convert(handle, "xa");
  word += convert(handle, "\xec.");
  EXPECT_EQ(word, "xá.");
  word = convert(handle, "xa");
  TextRoom rest(place, sizeof place);
  // Without this call the word would end at "x".
  zendo_iconv_finish(handle, rest);
  word += rest.text();
  EXPECT_EQ(word, "xa");
}

TEST(Charset, ListsSayWhatIsConverted) {
  zendo_charsets charsets;
  zendo_converter_handle handle;
  EXPECT_EQ(zendo_create_allowed_charset_list(charsets, ""), 7);
  // The refused empty text has set no list, so this one is accepted. The piece after the last
  // comma is empty and is skipped.
  EXPECT_EQ(zendo_create_allowed_charset_list(charsets, "utf-8,koi8-r,"), 0);
  EXPECT_EQ(zendo_create_allowed_charset_list(charsets, "latin1"), 1);
  EXPECT_EQ(zendo_create_denied_charset_list(charsets, "latin1"), 1);
  EXPECT_EQ(zendo_iconv_lock_utf8(charsets, "koi8-r", handle), ZENDO_DECODE_OK);
  EXPECT_EQ(zendo_iconv_lock_utf8(charsets, "cp1251", handle), ZENDO_DECODE_BAD_CHARSET);
  // A list of the other kind is accepted only after this.
  zendo_clean_charset_list(charsets);
  EXPECT_EQ(zendo_create_denied_charset_list(charsets, "UTF-8"), 0);
  EXPECT_EQ(zendo_iconv_lock_utf8(charsets, "utf-8", handle), ZENDO_DECODE_BAD_CHARSET);
  EXPECT_EQ(zendo_iconv_lock_utf8(charsets, "cp1251", handle), ZENDO_DECODE_OK);
}

TEST(Charset, ManyCharsetsTakeTurnsInTheCache) {
  zendo_charsets charsets;
  zendo_converter_handle kept;
  ASSERT_EQ(zendo_iconv_lock_utf8(charsets, "koi8-r", kept), 0);
  // The 33 pages are more than the 32 charsets that the cache holds at most, so entries are
  // replaced, and the second round has to open converters again.
  for (int round = 0; round < 2; ++round) {
    for (int page :
         {437,  737,  775,  850,  852,  855,  857,  858,  860,  861, 862, 863, 864, 865,  866,  869, 874,
          1250, 1251, 1252, 1253, 1254, 1255, 1256, 1257, 1258, 932, 936, 949, 950, 1124, 1129, 1133}) {
      // Ends with each turn and gives its converter back, which leaves that charset with none
      // lent. Such entries are replaced first, while koi8-r still counts one.
      zendo_converter_handle handle;
      EXPECT_EQ(zendo_iconv_lock_utf8(charsets, "cp" + std::to_string(page), handle), 0) << page;
    }
  }
  EXPECT_EQ(convert(kept, "\xc1"), "а");
}

}  // namespace
}  // namespace Quellex
