/*
 * Maps language and script ids to names and codes and back, and tells which languages a word in a
 * given script may belong to. One number line covers two arrays: ids 1 to 136 index the languages
 * and 137 to 197 the script groups, so position and id depend on each other throughout. Look-ups
 * by name go through lang_name, and the script table is built from group names by the same route
 * on first use. Apart from that one table, which doesn't change once built, the data is constant,
 * and the views handed out point to string literals that last as long as the program.
 */
#include "engine/kalto/language/lang_tables.h"

#include <algorithm>
#include <cstdio>

#include "engine/base/text.h"
#include "engine/zendo/text/feature_types.h"

namespace Quellex {
namespace {

// From id 1 on. Databases store the ids, so no row may move.
constexpr struct Language {
  // Has to differ from the other names, since lang_id_by_name returns the first match. The "X" at
  // the end of a group's name keeps "arabic", 8, apart from "arabicX", 137.
  std::string_view name;
  // Empty where the language has no code. Several rows are like that, so an empty code must not be
  // searched for.
  std::string_view code;
  // Separated by single blanks. Each word plus "X" must be spelled as in kGroups, or
  // lang_script_groups puts LANG_UNKNOWN into its answer. An empty text means no groups.
  std::string_view scripts;  // the names of their groups without the "X"
} kLanguages[LANG_LANGUAGES - 1] = {
    {"english", "eng", "deseret latin shavian"},
    {"german", "deu", "latin"},
    {"russian", "rus", "cyrillic"},
    {"abkhaz", "abk", "cyrillic"},
    {"afrikaans", "afr", "latin"},
    {"albanian", "sqi", "latin"},
    {"amharic", "amh", "ethiopic"},
    {"arabic", "ara", "arabic"},
    {"armenian", "hye", "armenian coptic syriac"},
    {"assamese", "", ""},
    {"aymara", "aym", "latin"},
    {"azerbaijani", "aze", "arabic cyrillic latin"},
    {"bashkir", "bak", "cyrillic"},
    {"basque", "eus", "latin"},
    {"bengali", "ben", "bengali"},
    {"bihari", "bih", "devanagari"},
    {"breton", "bre", "latin"},
    {"bugis", "", "buginese"},
    {"buhid", "", "buhid"},
    {"bulgarian", "bul", "cyrillic"},
    {"burmese", "mya", "myanmar"},
    {"catalan", "cat", "latin"},
    {"cherokee", "", "cherokee latin"},
    {"chinese", "zho", "hanideograph"},
    {"corsican", "cos", "latin"},
    {"croatian", "hrv", "latin"},
    {"czech", "ces", "latin"},
    {"danish", "dan", "latin"},
    {"dutch", "nld", "latin"},
    {"edo", "", "latin"},
    {"estonian", "est", "latin"},
    {"farsi", "", "arabic"},
    {"finnish", "fin", "latin"},
    {"french", "fra", "latin"},
    {"frisian", "", "latin"},
    {"gaelic", "", "latin"},
    {"georgian", "kat", "georgian"},
    {"greek", "ell", "greek"},
    {"guarani", "", "latin"},
    {"gujarati", "guj", "gujarati"},
    {"hausa", "hau", "arabic latin"},
    {"hawaiian", "", "latin"},
    {"hebrew", "heb", "hebrew"},
    {"hindi", "hin", "devanagari"},
    {"hungarian", "hun", "latin"},
    {"ibibio", "", "latin"},
    {"icelandic", "isl", "latin"},
    {"indonesian", "ind", "arabic latin"},
    {"inuktitut", "iku", "canadaboriglsyl latin"},
    {"irish", "gle", "latin"},
    {"italian", "ita", "latin"},
    {"japanese", "jpn", "hanideograph hiragana katakana"},
    {"javanese", "jav", "latin"},
    {"kannada", "kan", "kannada"},
    {"kanuri", "kau", "latin"},
    {"kashmiri", "kas", "arabic devanagari"},
    {"kazakh", "kaz", "cyrillic"},
    {"khmer", "khm", "khmer"},
    {"kirghiz", "kir", "arabic cyrillic latin"},
    {"konkan", "", "devanagari"},
    {"korean", "kor", "hangul hanideograph"},
    {"kurdish", "kur", "arabic cyrillic latin"},
    {"lao", "lao", "lao"},
    {"latvian", "lav", "latin"},
    {"limbu", "", "devanagari limbu"},
    {"lithuanian", "lit", "latin"},
    {"macedonian", "mkd", "cyrillic"},
    {"malay", "msa", "arabic latin"},
    {"malayalam", "mal", "malayalam"},
    {"maltese", "mlt", "latin"},
    {"marathi", "mar", "devanagari"},
    {"moldavian", "", "cyrillic"},
    {"mon", "", "myanmar"},
    {"mongolian", "mon", "cyrillic mongolian"},
    {"nepali", "nep", "devanagari"},
    {"norwegian", "nor", "latin"},
    {"oriya", "ori", "oriya"},
    {"oromo", "orm", "ethiopic"},
    {"pashto", "pus", "arabic"},
    {"polish", "pol", "latin"},
    {"portuguese", "por", "latin"},
    {"punjabi", "", "gurmukhi"},
    {"quechua", "que", "latin"},
    {"romanian", "ron", "cyrillic latin"},
    {"sami", "", "cyrillic latin"},
    {"sanskrit", "san", "devanagari sinhala"},
    {"serbian", "srp", "cyrillic"},
    {"shona", "sna", "latin"},
    {"sindhi", "snd", "arabic"},
    {"slovak", "slk", "latin"},
    {"slovenian", "slv", "latin"},
    {"somali", "som", "latin"},
    {"spanish", "spa", "latin"},
    {"swahili", "swa", "latin"},
    {"swedish", "swe", "latin"},
    {"syriac", "", "syriac"},
    {"tagalog", "tgl", "latin tagalog"},
    {"tagbanwa", "", "tagbanwa"},
    {"tajik", "tgk", "arabic cyrillic latin"},
    {"tamazight", "", "latin tifinagh"},
    {"tamil", "tam", "tamil"},
    {"tat", "", "cyrillic"},
    {"tatar", "tat", "cyrillic"},
    {"telugu", "tel", "telugu"},
    {"thai", "tha", "thai"},
    {"tibetan", "bod", "tibetan"},
    {"turkish", "tur", "arabic latin"},
    {"turkmen", "tuk", "arabic cyrillic latin"},
    {"uighur", "uig", "arabic cyrillic latin"},
    {"urdu", "urd", "arabic"},
    {"uzbek", "uzb", "cyrillic latin"},
    {"vietnamese", "vie", "latin"},
    {"yi", "", "latin yi"},
    {"yiddish", "yid", "hebrew"},
    {"yoruba", "yor", "latin"},
    {"avar", "", "cyrillic"},
    {"belarusian", "bel", "cyrillic"},
    {"bosnian", "bos", "latin"},
    {"chechen", "che", "cyrillic"},
    {"chuvash", "chv", "cyrillic"},
    {"cornish", "cor", "latin"},
    {"cree", "cre", "canadaboriglsyl latin"},
    {"dzongkha", "dzo", "tibetan"},
    {"faroese", "fao", "latin"},
    {"fijian", "fij", "latin"},
    {"kalmyk", "", "cyrillic"},
    {"komi", "kom", "cyrillic latin"},
    {"ladino", "", "hebrew"},
    {"lak", "", "cyrillic"},
    {"navajo", "nav", "latin"},
    {"newari", "", "devanagari"},
    {"provencal", "", "latin"},
    {"tahitian", "tah", "latin"},
    {"udmurt", "", "cyrillic latin"},
    {"ukrainian", "ukr", "cyrillic"},
    {"coptic", "", ""},
};

// The entry at position p has the id LANG_LANGUAGES + p: "arabicX" is 137 and "yiX", at position
// 60, is 197. An entry put in the middle would shift the ids of the groups behind it.
constexpr std::string_view kGroups[LANG_GROUPS] = {
    "arabicX",     "armenianX",     "bengaliX",         "bopomofoX",
    "bugineseX",   "buhidX",        "canadaboriglsylX", "cherokeeX",
    "copticX",     "cyrillicX",     "cyrlatX",          "cyrlatnumX",
    "deseretX",    "devanagariX",   "ethiopicX",        "georgianX",
    "glagoliticX", "greekX",        "gujaratiX",        "gurmukhiX",
    "hangulX",     "hanideographX", "hanunooX",         "hebrewX",
    "hiraganaX",   "kannadaX",      "katakanaX",        "kharoshthiX",
    "khmerX",      "laoX",          "latinX",           "latinbasicX",
    "latineX",     "latinenumX",    "latinnumX",        "letternumX",
    "limbuX",      "malayalamX",    "mongolianX",       "myanmarX",
    "newtailueX",  "nkoX",          "oriyaX",           "osmanyaX",
    "phags_paX",   "phoneticX",     "radicalsstrokeX",  "shavianX",
    "sinhalaX",    "sylotinagriX",  "syriacX",          "tagalogX",
    "tagbanwaX",   "taileX",        "tamilX",           "teluguX",
    "thaanaX",     "thaiX",         "tibetanX",         "tifinaghX",
    "yiX"};

// A row as it is written down, with the group by name; makeScripts turns the name into an id.
struct Script {
  std::string_view group;
  std::vector<uint8_t> languages;
};

// The rows must follow the order of the token codes from ZENDO_LatinBasic to ZENDO_Tibetan without
// a gap, because lang_script_of finds a row by its distance from the first code. Greek is the
// fifth row and so answers for ZENDO_LatinBasic + 4, with group 154 and language 38.
std::vector<lang_script> makeScripts() {
  // Shared by the three Latin rows, so a new language in Latin script is added once. This list is
  // separate from the scripts in kLanguages: a change to one doesn't carry over to the other.
  const std::vector<uint8_t> kLatin = {
      1,   2,   5,   6,   11,  12,  14,  17,  22,  23,  25,  26,  27,  28,  29,  30,  31,  33,
      34,  35,  36,  39,  41,  42,  45,  46,  47,  48,  49,  50,  51,  53,  55,  59,  62,  64,
      66,  68,  70,  76,  80,  81,  83,  84,  85,  88,  90,  91,  92,  93,  94,  95,  97,  99,
      100, 107, 108, 109, 111, 112, 113, 115, 118, 121, 122, 124, 125, 127, 130, 132, 133, 134};
  // Languages written in several scripts stand in several lists; 12, azerbaijani, is here and in
  // kLatin. As there, the ids must ascend, which lang_script promises its users and nothing here
  // enforces.
  const std::vector<uint8_t> kCyrillic = {3,   4,   12,  13,  20,  57,  59,  62,  67,  72,
                                          74,  84,  85,  87,  99,  102, 103, 108, 109, 111,
                                          116, 117, 119, 120, 126, 127, 129, 134, 135};
  // An empty list means that a word in this script points to no language, just to its group. The
  // three Latin rows share the group latinX, although latinbasicX and latineX exist as groups of
  // their own.
  const Script rows[] = {
      {"latinX", kLatin},                                      // LatinBasic
      {"latinX", kLatin},                                      // Latin
      {"latinX", kLatin},                                      // LatinE
      {"armenianX", {9}},                                      // Armenian
      {"greekX", {38}},                                        // Greek
      {"copticX", {9}},                                        // Coptic
      {"cyrillicX", kCyrillic},                                // Cyrillic
      {"cyrlatX", {}},                                         // CyrLat
      {"georgianX", {37}},                                     // Georgian
      {"phoneticX", {}},                                       // Phonetic
      {"ethiopicX", {7, 78}},                                  // Ethiopic
      {"nkoX", {}},                                            // NKo
      {"tifinaghX", {100}},                                    // Tifinagh
      {"arabicX", {8}},                                        // Arabic
      {"hebrewX", {43, 114, 128}},                             // Hebrew
      {"syriacX", {9, 96}},                                    // Syriac
      {"thaanaX", {}},                                         // Thaana
      {"cherokeeX", {23}},                                     // Cherokee
      {"canadaboriglsylX", {49, 122}},                         // CanadAboriglSyl
      {"deseretX", {1}},                                       // Deseret
      {"glagoliticX", {}},                                     // Glagolitic
      {"shavianX", {1}},                                       // Shavian
      {"osmanyaX", {}},                                        // Osmanya
      {"bengaliX", {15}},                                      // Bengali
      {"devanagariX", {16, 44, 56, 60, 65, 71, 75, 86, 131}},  // Devanagari
      {"gujaratiX", {40}},                                     // Gujarati
      {"gurmukhiX", {82}},                                     // Gurmukhi
      {"kannadaX", {54}},                                      // Kannada
      {"limbuX", {65}},                                        // Limbu
      {"malayalamX", {69}},                                    // Malayalam
      {"oriyaX", {77}},                                        // Oriya
      {"sinhalaX", {86}},                                      // Sinhala
      {"sylotinagriX", {}},                                    // SylotiNagri
      {"tamilX", {101}},                                       // Tamil
      {"teluguX", {104}},                                      // Telugu
      {"buhidX", {19}},                                        // Buhid
      {"hanunooX", {}},                                        // Hanunoo
      {"tagalogX", {97}},                                      // Tagalog
      {"tagbanwaX", {98}},                                     // Tagbanwa
      {"bugineseX", {18}},                                     // Buginese
      {"khmerX", {58}},                                        // Khmer
      {"laoX", {63}},                                          // Lao
      {"myanmarX", {21, 73}},                                  // Myanmar
      {"newtailueX", {}},                                      // NewTaiLue
      {"taileX", {}},                                          // TaiLe
      {"thaiX", {105}},                                        // Thai
      {"hanideographX", {24, 52, 61}},                         // HanIdeograph
      {"radicalsstrokeX", {}},                                 // RadicalsStroke
      {"bopomofoX", {}},                                       // Bopomofo
      {"hiraganaX", {52}},                                     // Hiragana
      {"katakanaX", {52}},                                     // Katakana
      {"hangulX", {61}},                                       // Hangul
      {"yiX", {113}},                                          // Yi
      {"kharoshthiX", {}},                                     // Kharoshthi
      {"mongolianX", {74}},                                    // Mongolian
      {"phags_paX", {}},                                       // Phags_pa
      {"tibetanX", {106, 123}},                                // Tibetan
  };
  std::vector<lang_script> scripts;
  // A misspelled group isn't noticed here: lang_id_by_name answers LANG_UNKNOWN, and that negative
  // number would be stored as the group.
  for (const Script& row : rows) scripts.push_back({lang_id_by_name(row.group), row.languages});
  return scripts;
}

// Guards each use of id - 1 as an index in lang_name and lang_code, and so keeps out 0 and the
// negative lang_error values.
bool isLanguage(int id) { return id > 0 && id < LANG_LANGUAGES; }

}  // namespace

// Takes any number, so a lang_error may be passed straight in and comes back as "unknown".
std::string_view lang_name(int id) {
  // Id 0 has no row in either table. It is answered before the range checks and leaves a warning
  // on stderr with each call.
  if (id == 0) {
    std::fputs(LANG_GENERIC_WARNING, stderr);
    return "generic";
  }
  if (isLanguage(id)) return kLanguages[id - 1].name;
  // Group ids count on from the languages: 137 reads kGroups[0] and 197 reads kGroups[60], while
  // 198 is already "unknown".
  return id > 0 && id < LANG_IDS ? kGroups[id - LANG_LANGUAGES] : "unknown";
}

std::string_view lang_code(int id) {
  // Groups have no codes, so their names serve instead: 197 gives "yiX". Ids past the last group
  // come back from lang_name as "unknown".
  if (id >= LANG_LANGUAGES) return lang_name(id);
  // Id 0 ends here as "unknown" too, without the warning that lang_name prints. So does 10,
  // assamese, whose code is empty.
  return isLanguage(id) && !kLanguages[id - 1].code.empty() ? kLanguages[id - 1].code : "unknown";
}

// Compares letter by letter, with upper and lower case distinct, through languages first and then
// groups. Errors are negative and ids positive, so callers can tell them apart by sign.
int lang_id_by_name(std::string_view name) {
  // An overlong name gets LANG_FAILED, not LANG_UNKNOWN, so a check for LANG_UNKNOWN alone misses
  // this case.
  if (name.size() > 127) return LANG_FAILED;
  // Starts at 1, since lang_name(0) would print its warning on each search. As a result "generic"
  // isn't found.
  for (int id = 1; id < LANG_IDS; ++id)
    if (lang_name(id) == name) return id;
  return LANG_UNKNOWN;
}

// Searches the languages alone. The group names that lang_code returns for ids from 137 on can't
// be turned back here; they need lang_id_by_name.
int lang_id_by_code(std::string_view code) {
  // Both written forms of Norwegian share the one row with "nor", 76, so lang_code(76) gives "nor"
  // whichever of them was asked for.
  if (code == "nob" || code == "nno") code = "nor";
  const auto* found = std::ranges::find(kLanguages, code, &Language::code);
  // Without the test for an empty code, the search would stop at the first row that has none and
  // answer 10, assamese. The 1 added turns the position into an id.
  return code.empty() || found == std::end(kLanguages) ? LANG_UNKNOWN
                                                       : static_cast<int>(found - kLanguages) + 1;
}

// The caller must keep to 1 to 136, as the index isn't checked. Groups come in the order of the
// row's text: for 109, uighur, 137, 146, 167, 168 and 169.
std::vector<int> lang_script_groups(int language) {
  std::vector<int> groups;
  for (const std::string_view script : splitViews(kLanguages[language - 1].scripts, " ")) {
    // A row without scripts must give an empty answer. An empty piece would otherwise become the
    // name "X", which no group has, and add LANG_UNKNOWN.
    if (script.empty()) continue;
    groups.push_back(lang_id_by_name(std::string(script) + 'X'));
    // Latin words come under three token codes, and groups exist for each, so one script name
    // yields three ids here.
    if (script == "latin")
      groups.insert(groups.end(), {lang_id_by_name("latinbasicX"), lang_id_by_name("latineX")});
  }
  return groups;
}

const lang_script* lang_script_of(int kind) {
  // Built at the first call, since it needs look-ups by name; the language makes this
  // initialisation safe across threads. The vector is never changed afterwards, so the pointers
  // returned stay valid.
  static const std::vector<lang_script> scripts = makeScripts();
  // Both ends of the range are checked before the subtraction is used as an index. The last code,
  // ZENDO_Tibetan, must belong to the last row.
  return kind >= ZENDO_LatinBasic && kind <= ZENDO_Tibetan ? &scripts[kind - ZENDO_LatinBasic] : nullptr;
}

}  // namespace Quellex
