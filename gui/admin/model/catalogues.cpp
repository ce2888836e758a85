/*
 * Turns fixed tables of countries, languages and character sets into catalogues that translate
 * between names and codes. Each constructor has its table parsed into entries and passes them to
 * Catalogue, which keeps them in table order and searches them one by one. Countries and languages
 * share one text format and get upper-case codes, while character sets are listed by group and
 * keep their spelling. The entries aren't changed after construction, so the lookups depend only
 * on the tables and on how they were parsed.
 */
#include "gui/admin/model/catalogues.h"

#include <algorithm>
#include <span>

#include "engine/base/text.h"

namespace Quellex::admin {
namespace {

// clang-format off
constexpr std::string_view kCountries[] = {
    "us,United States", "af,Afghanistan", "al,Albania", "dz,Algeria", "as,American Samoa", "ad,Andorra",
    "ao,Angola", "ai,Anguilla", "ag,Antigua and Barbuda", "ar,Argentina", "am,Armenia", "aw,Aruba",
    "au,Australia", "at,Austria", "az,Azerbaijan Republic", "bs,Bahamas", "bh,Bahrain", "bd,Bangladesh",
    "bb,Barbados", "by,Belarus", "be,Belgium", "bz,Belize", "bj,Benin", "bm,Bermuda", "bt,Bhutan",
    "bo,Bolivia", "ba,Bosnia and Herzegovina", "bw,Botswana", "bv,Bouvet Island", "br,Brazil",
    "io,British Indian Ocean Territory", "bn,Brunei Darussalam", "bg,Bulgaria", "bf,Burkina Faso",
    "bi,Burundi", "kh,Cambodia", "cm,Cameroon", "ca,Canada", "cv,Cape Verde Islands", "ky,Cayman Islands",
    "cf,Central African Republic", "td,Chad", "cl,Chile", "cn,China", "cx,Christmas Island",
    "cc,Cocos (Keeling) Islands", "co,Colombia", "km,Comoros", "cg,Republic of the Congo",
    "cd,Democratic Republic of the Congo", "ck,Cook Islands", "cr,Costa Rica", "ci,Cote D'Ivoire",
    "hr,Croatia Republic of", "cu,Cuba", "cy,Cyprus", "cz,Czech Republic", "dk,Denmark", "dj,Djibouti",
    "dm,Dominica", "do,Dominican Republic", "tp,East Timor", "ec,Ecuador", "eg,Egypt", "sv,El Salvador",
    "gq,Equatorial Guinea", "er,Eritrea", "ee,Estonia", "et,Ethiopia",
    "fk,Falkland Islands (Islas Malvinas)", "fo,Faroe Islands", "fj,Fiji", "fi,Finland", "fr,France",
    "gf,French Guiana", "pf,French Polynesia", "tf,French Southern Territories", "ga,Gabon Republic",
    "gm,Gambia", "ge,Georgia", "de,Germany", "gh,Ghana", "gi,Gibraltar", "gr,Greece", "gl,Greenland",
    "gd,Grenada", "gp,Guadeloupe", "gu,Guam", "gt,Guatemala", "gg,Guernsey", "gn,Guinea", "gw,Guinea-Bissau",
    "gy,Guyana", "ht,Haiti", "hm,Heard and McDonald Islands", "va,Vatican City State (Holy See)",
    "hn,Honduras", "hk,Hong Kong", "hu,Hungary", "is,Iceland", "in,India", "id,Indonesia", "ir,Iran",
    "iq,Iraq", "ie,Ireland", "il,Israel", "it,Italy", "jm,Jamaica", "jp,Japan", "jo,Jordan", "kz,Kazakstan",
    "ke,Kenya", "ki,Kiribati", "kp,Korea,Democratic People's Republic", "kr,Korea",
    "kw,Kuwait", "kg,Kyrgyzstan", "la,Laos", "lv,Latvia", "lb,Lebanon", "ls,Lesotho", "lr,Liberia",
    "ly,Libya", "li,Liechtenstein", "lt,Lithuania", "lu,Luxembourg", "mo,Macau", "mk,Macedonia",
    "mg,Madagascar", "mw,Malawi", "my,Malaysia", "mv,Maldives", "ml,Mali", "mt,Malta", "mh,Marshall Islands",
    "mq,Martinique", "mr,Mauritania", "mu,Mauritius", "yt,Mayotte", "mx,Mexico", "fm,Micronesia",
    "md,Moldova", "mc,Monaco", "mn,Mongolia", "ms,Montserrat", "ma,Morocco", "mz,Mozambique", "mm,Myanmar",
    "na,Namibia", "nr,Nauru", "np,Nepal", "nl,Netherlands", "an,Netherlands Antilles", "nc,New Caledonia",
    "nz,New Zealand", "ni,Nicaragua", "ne,Niger", "ng,Nigeria", "nu,Niue", "nf,Norfolk Island",
    "mp,Northern Mariana Islands", "no,Norway", "om,Oman", "pk,Pakistan", "pw,Palau",
    "ps,Palestinian Territory", "pa,Panama", "pg,Papua New Guinea", "py,Paraguay", "pe,Peru",
    "ph,Philippines", "pn,Pitcairn", "pl,Poland", "pt,Portugal", "pr,Puerto Rico", "qa,Qatar", "re,Reunion",
    "ro,Romania", "ru,Russian Federation", "rw,Rwanda", "sh,Saint Helena", "kn,Saint Kitts and Nevis",
    "lc,Saint Lucia", "pm,Saint Pierre and Miquelon", "vc,Saint Vincent and the Grenadines",
    "ws,Western Samoa", "st,Sao Tome and Principe", "sa,Saudi Arabia", "sn,Senegal", "sc,Seychelles",
    "sl,Sierra Leone", "sg,Singapore", "sk,Slovakia", "si,Slovenia", "sb,Solomon Islands", "so,Somalia",
    "za,South Africa", "gz,South Georgia and the South Sandwich Islands", "es,Spain", "lk,Sri Lanka",
    "sd,Sudan", "sr,Suriname", "sj,Svalbard and Jan Mayen Islands", "sz,Swaziland", "se,Sweden",
    "ch,Switzerland", "sy,Syria", "tw,Taiwan", "tj,Tajikistan", "tz,Tanzania", "th,Thailand", "tg,Togo",
    "tk,Tokelau", "to,Tonga", "tt,Trinidad and Tobago", "tn,Tunisia", "tr,Turkey", "tm,Turkmenistan",
    "tc,Turks and Caicos Islands", "tv,Tuvalu", "ug,Uganda", "ua,Ukraine", "ae,United Arab Emirates",
    "gb,United Kingdom", "um,US Minor Outlying Islands", "uy,Uruguay", "uz,Uzbekistan", "vu,Vanuatu",
    "ve,Venezuela", "vn,Vietnam", "vg,Virgin Islands (British)", "vi,Virgin Islands (U.S.)",
    "wf,Wallis and Futuna", "eh,Western Sahara", "ye,Yemen", "yu,Yugoslavia", "zm,Zambia", "zw,Zimbabwe",
};

// The same format as the countries: code, comma, name. "sco,Scots" has a code of three letters and
// therefore doesn't become an entry.
constexpr std::string_view kLanguages[] = {
    "af,Afrikaans", "am,Amharic", "ar,Arabic", "be,Byelorussian", "bg,Bulgarian", "ca,Catalan", "cs,Czech",
    "cy,Welsh", "da,Danish", "de,German", "el,Greek", "en,English", "eo,Esperanto", "es,Spanish",
    "et,Estonian", "eu,Basque", "fa,Persian", "fi,Finnish", "fr,French", "fy,Frisian", "ga,Irish",
    "gd,Gaelic", "he,Hebrew", "hi,Hindi", "hr,Croatian", "hu,Hungarian", "hy,Armenian", "id,Indonesian",
    "is,Icelandic", "it,Italian", "ja,Japanese", "ka,Georgian", "ko,Korean", "la,Latin", "lt,Lithuanian",
    "lv,Latvian", "mr,Marathi", "ms,Malay", "ne,Nepali", "nl,Dutch", "no,Norwegian", "pl,Polish",
    "pt,Portuguese", "qu,Quechua", "rm,Rhaeto-Romance", "ro,Romanian", "ru,Russian", "sa,Sanskrit",
    "sco,Scots", "sk,Slovak", "sl,Slovenian", "sq,Albanian", "sr,Serbian", "sv,Swedish", "sw,Swahili",
    "ta,Tamil", "th,Thai", "tl,Tagalog", "tr,Turkish", "uk,Ukrainian", "vi,Vietnamese", "yi,Yiddish",
    "zh,Chinese",
};
// clang-format on

struct CharsetGroup {
  std::string_view name;
  // Separated by commas without spaces; charsetEntries() uses each part as it stands, both as code
  // and as name.
  std::string_view charsets;
};

// The order here is the order of the entries. Since one group is finished before the next begins,
// entries of the same group stay next to each other as long as a group has a single line here.
constexpr CharsetGroup kCharsetGroups[] = {
    {"Chinese Simplified", "cp-936,euc-cn,gb2312,hz-gb-2312,x-mac-chinesesimp"},
    {"Chinese Traditional", "big5,cp-932,cp-950,euc-tw,x-mac-chinesetrad"},
    {"Cyrillic", "koi8-r,koi8"},
    {"Japanese", "euc-jp,iso-2022-jp,shift_jis,x-mac-japanese"},
    {"Korean", "euc-kr,iso-2022-kr,ks_c_5601-1987,x-mac-korean"},
    {"Thai", "tis-620"},
};

// Only codes of two letters count.
std::vector<Catalogue::Entry> codedEntries(std::span<const std::string_view> texts) {
  std::vector<Catalogue::Entry> entries;
  for (const std::string_view text : texts) {
    // The first comma must be at index 2. In "us,United States" it is; in "sco,Scots" it is at 3,
    // and a text without a comma gives npos, so both kinds are left out. Later commas belong to
    // the name: "kp,Korea,Democratic People's Republic" keeps the one after "Korea".
    if (text.find(',') != 2) continue;
    // The code is stored in upper case because GetNameFromCode() searches in upper case:
    // "us,United States" becomes "US" and "United States". The name starts at index 3, just after
    // the comma, and is copied into a string of the entry's own.
    entries.push_back({{upperCase(text[0]), upperCase(text[1])}, std::string(text.substr(3))});
  }
  return entries;
}

std::vector<Catalogue::Entry> charsetEntries() {
  std::vector<Catalogue::Entry> entries;
  for (const CharsetGroup& group : kCharsetGroups) {
    for (const std::string& charset : splitString(group.charsets, ",")) {
      // Code and name are the same text, so "koi8-r,koi8" gives two entries that both carry
      // "Cyrillic". The group is only a view, which stays valid because the table's names are
      // string literals that live as long as the program.
      entries.push_back({charset, charset, group.name});
    }
  }
  return entries;
}

}  // namespace

// Copies the names in the order of entries(), so a position in the result is also the position of
// the matching entry. Names that occur twice would be returned twice.
std::vector<std::string> Catalogue::getAllNames() const {
  std::vector<std::string> names;
  for (const Entry& entry : entries_) names.push_back(entry.name);
  return names;
}

std::string Catalogue::GetNameFromCode(std::string& code) const {
  // Changes the caller's string, which stays in upper case even when nothing is found: "de"
  // becomes "DE" and yields "Germany". A code can only be found here if its entry holds it in
  // upper case, as those from codedEntries() do.
  toUpper(code);
  const auto entry = std::ranges::find(entries_, code, &Entry::code);
  return entry == entries_.end() ? "" : entry->name;
}

std::string Catalogue::GetCodeFromName(std::string_view name) const {
  // Case and spaces count: "Germany" gives "DE", but "germany" gives an empty string. If two
  // entries had the same name, the first in table order would win, so names should stay unique
  // within a table.
  const auto entry = std::ranges::find(entries_, name, &Entry::name);
  return entry == entries_.end() ? "" : entry->code;
}

// The table is parsed anew for each object, which then owns its entries; keeping one object is
// cheaper than making one for each lookup.
countries::countries() : Catalogue(codedEntries(kCountries)) {}
languages::languages() : Catalogue(codedEntries(kLanguages)) {}
charsets::charsets() : Catalogue(charsetEntries()) {}

}  // namespace Quellex::admin
