/*
 * Turns a charset label found in mail into the name of the converter that reads such text as mail
 * programs do. A constant table has one row per converter, with its labels in one string. The
 * first call cuts the rows into pairs of label and converter and builds a name table from them. A
 * lookup asks the name table for a place and takes the converter at that place in the list of
 * pairs, so the two must keep the same order.
 */
#include "engine/zendo/mime/charset_labels.h"

#include <vector>

#include "engine/base/text.h"
#include "engine/kit/name_table.h"

namespace Quellex {
namespace {

// The labels of the WHATWG Encoding Standard, which browsers go by, and those that only mail programs know.
struct Charset {
  // Upper case, because zendo_check_charset looks for this very spelling in lists that were made
  // upper case. Two names are treated apart when a converter is lent: "UTF-8" needs none, and
  // "ISO-2022-JP" opens CP932 and has its escapes read separately.
  std::string_view converter;
  // Separated by single blanks. Where a row runs over several literals, each but the last ends in
  // a blank: without it "l2 " and "latin2" would join to one label, "l2latin2".
  std::string_view labels;
};
constexpr Charset kCharsets[] = {
    {"UTF-8", "unicode-1-1-utf-8 unicode11utf8 unicode20utf8 utf-8 utf8 x-unicode20utf8"},
    {"UTF-7", "csunicode11utf7 unicode-1-1-utf-7 unicode-2-0-utf-7 utf-7 x-unicode-2-0-utf-7"},
    {"UTF-16", "csunicode iso-10646-ucs-2 ucs-2 unicode unicodefeff utf-16 utf-16le"},
    {"UTF-16BE", "unicodefffe utf-16be"},
    {"CP866", "866 cp866 csibm866 ibm866"},
    {"ISO-8859-2",
     "csisolatin2 iso-8859-2 iso-ir-101 iso8859-2 iso88592 iso8859_2 iso_8859-2 iso_8859-2:1987 l2 "
     "latin2"},
    {"ISO-8859-3",
     "csisolatin3 iso-8859-3 iso-ir-109 iso8859-3 iso88593 iso8859_3 iso_8859-3 iso_8859-3:1988 l3 "
     "latin3"},
    {"ISO-8859-4",
     "csisolatin4 iso-8859-4 iso-ir-110 iso8859-4 iso88594 iso8859_4 iso_8859-4 iso_8859-4:1988 l4 "
     "latin4"},
    {"ISO-8859-5",
     "csisolatincyrillic cyrillic iso-8859-5 iso-ir-144 iso8859-5 iso88595 iso8859_5 iso_8859-5 "
     "iso_8859-5:1988"},
    {"ISO-8859-6",
     "arabic asmo-708 csiso88596e csiso88596i csisolatinarabic ecma-114 iso-8859-6 iso-8859-6-e "
     "iso-8859-6-i iso-ir-127 iso8859-6 iso88596 iso8859_6 iso_8859-6 iso_8859-6:1987"},
    {"ISO-8859-7",
     "csisolatingreek ecma-118 elot_928 greek greek8 iso-8859-7 iso-ir-126 iso8859-7 iso88597 iso8859_7 "
     "iso_8859-7 iso_8859-7:1987 sun_eu_greek"},
    {"ISO-8859-8",
     "csiso88598e csiso88598i csisolatinhebrew hebrew iso-8859-8 iso-8859-8-e iso-8859-8-i iso-8859-8i "
     "iso-ir-138 iso8859-8 iso88598 iso_8859-8 iso_8859-8:1988 logical visual"},
    {"ISO-8859-10", "csisolatin6 iso-8859-10 iso-ir-157 iso8859-10 iso885910 l6 latin6"},
    {"ISO-8859-13", "iso-8859-13 iso8859-13 iso885913 iso8859_13"},
    {"ISO-8859-14", "iso-8859-14 iso8859-14 iso885914"},
    {"ISO-8859-15", "csisolatin9 iso-8859-15 iso8859-15 iso885915 iso8859_15 iso_8859-15 l9"},
    {"ISO-8859-16", "iso-8859-16"},
    {"KOI8-R", "cskoi8r koi koi8 koi8-r koi8_r koi8r"},
    {"KOI8-U", "koi8-ru koi8-u"},
    {"MACINTOSH", "csmacintosh mac macintosh x-mac-roman"},
    {"MAC-CYRILLIC", "x-mac-cyrillic x-mac-ukrainian"},
    {"CP874", "dos-874 iso-8859-11 iso8859-11 iso885911 ms874 tis-620 tis620 windows-874"},
    {"CP1250", "cp1250 windows-1250 x-cp1250"},
    {"CP1251", "cp1251 windows-1251 x-cp1251"},
    {"CP1252",
     "646 ansi_x3.4-1968 ascii cp1252 cp819 csisolatin1 ibm819 iso-8859-1 iso-ir-100 iso8859-1 iso88591 "
     "iso8859_1 iso_8859-1 iso_8859-1:1987 l1 latin1 us-ascii windows-1252 x-cp1252"},
    {"CP1253", "cp1253 windows-1253 x-cp1253"},
    {"CP1254",
     "cp1254 csisolatin5 iso-8859-9 iso-ir-148 iso8859-9 iso88599 iso8859_9 iso_8859-9 iso_8859-9:1989 "
     "l5 latin5 windows-1254 x-cp1254"},
    {"CP1255", "cp1255 windows-1255 x-cp1255"},
    {"CP1256", "cp1256 windows-1256 x-cp1256"},
    {"CP1257", "cp1257 windows-1257 x-cp1257"},
    {"CP1258", "cp1258 windows-1258 x-cp1258"},
    {"GB18030",
     "chinese cp936 csgb2312 csiso58gb231280 euc_cn gb18030 gb2312 gb_2312 gb_2312-80 gbk iso-ir-58 "
     "ms936 windows-936 x-gbk"},
    {"BIG5-HKSCS", "big5 big5-hkscs cn-big5 cp950 csbig5 ms950 ms950_hkscs x-x-big5 zh_tw-big5"},
    {"EUC-JP-MS", "cseucpkdfmtjapanese euc-jp euc_jp x-euc-jp"},
    {"ISO-2022-JP", "csiso2022jp csiso2022jp2 iso-2022-jp iso-2022-jp-2 iso2022jp"},
    {"CP932", "csshiftjis ms932 ms_kanji shift-jis shift_jis sjis windows-31j x-sjis"},
    {"CP949",
     "cp949 cseuckr csksc56011987 euc-kr euc_kr iso-ir-149 korean ks_c_5601-1987 ks_c_5601-1989 ksc5601 "
     "ksc_5601 ms949 windows-949 x-windows-949"},
};

struct Label {
  std::string_view name;
  std::string_view converter;
};

std::vector<Label> allLabels() {
  // The pairs hold views, not copies; the literals they point into last as long as the program.
  std::vector<Label> labels;
  for (const Charset& charset : kCharsets)
    for (const std::string_view name : splitViews(charset.labels, " "))
      labels.push_back({name, charset.converter});
  return labels;
}

}  // namespace

std::string_view zendo_shown_charset(std::string_view label) {
  // Made once, even when several threads make the first call together. The list stands before the
  // table, which is built from it.
  static const std::vector<Label> labels = allLabels();
  static const NameTable table(labels);
  // The letter case does not matter: "KOI8" finds the pair of "koi8" and "KOI8-R".
  const int place = table.findNoCase(label);
  // An unknown label has a negative place, which the cast would turn into a huge index, so it is
  // tested first. zendo_iconv_lock_utf8 answers the empty name with BAD_CHARSET.
  return place < 0 ? std::string_view() : labels[static_cast<size_t>(place)].converter;
}

}  // namespace Quellex
