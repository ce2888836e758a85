#include "engine/options/derived_lists.h"

#include <algorithm>
#include <iterator>

#include "engine/base/log.h"
#include "engine/base/text.h"

namespace Quellex {
namespace {

struct Language {
  std::string_view threeLetters;
  std::string_view twoLetters;
};

// By ISO 639.
constexpr Language kLanguages[] = {
    // clang-format off
    {"aar", "aa"}, {"abk", "ab"}, {"afr", "af"}, {"aka", "ak"}, {"amh", "am"}, {"ara", "ar"}, {"arg", "an"},
    {"asm", "as"}, {"ava", "av"}, {"ave", "ae"}, {"aym", "ay"}, {"aze", "az"}, {"bak", "ba"}, {"bam", "bm"},
    {"bel", "be"}, {"ben", "bn"}, {"bih", "bh"}, {"bis", "bi"}, {"bos", "bs"}, {"bre", "br"}, {"bul", "bg"},
    {"cat", "ca"}, {"cha", "ch"}, {"che", "ce"}, {"chu", "cu"}, {"chv", "cv"}, {"cor", "kw"}, {"cos", "co"},
    {"cre", "cr"}, {"dan", "da"}, {"div", "dv"}, {"dzo", "dz"}, {"eng", "en"}, {"epo", "eo"}, {"est", "et"},
    {"ewe", "ee"}, {"fao", "fo"}, {"fij", "fj"}, {"fin", "fi"}, {"fry", "fy"}, {"ful", "ff"}, {"gla", "gd"},
    {"gle", "ga"}, {"glg", "gl"}, {"glv", "gv"}, {"grn", "gn"}, {"guj", "gu"}, {"hat", "ht"}, {"hau", "ha"},
    {"heb", "he"}, {"her", "hz"}, {"hin", "hi"}, {"hmo", "ho"}, {"hrv", "hr"}, {"hun", "hu"}, {"ibo", "ig"},
    {"ido", "io"}, {"iii", "ii"}, {"iku", "iu"}, {"ile", "ie"}, {"ina", "ia"}, {"ind", "id"}, {"ipk", "ik"},
    {"ita", "it"}, {"jav", "jv"}, {"jpn", "ja"}, {"kal", "kl"}, {"kan", "kn"}, {"kas", "ks"}, {"kau", "kr"},
    {"kaz", "kk"}, {"khm", "km"}, {"kik", "ki"}, {"kin", "rw"}, {"kir", "ky"}, {"kom", "kv"}, {"kon", "kg"},
    {"kor", "ko"}, {"kua", "kj"}, {"kur", "ku"}, {"lao", "lo"}, {"lat", "la"}, {"lav", "lv"}, {"lim", "li"},
    {"lin", "ln"}, {"lit", "lt"}, {"ltz", "lb"}, {"lub", "lu"}, {"lug", "lg"}, {"mah", "mh"}, {"mal", "ml"},
    {"mar", "mr"}, {"mlg", "mg"}, {"mlt", "mt"}, {"mon", "mn"}, {"nau", "na"}, {"nav", "nv"}, {"nbl", "nr"},
    {"nde", "nd"}, {"ndo", "ng"}, {"nep", "ne"}, {"nno", "nn"}, {"nob", "nb"}, {"nor", "no"}, {"nya", "ny"},
    {"oci", "oc"}, {"oji", "oj"}, {"ori", "or"}, {"orm", "om"}, {"oss", "os"}, {"pan", "pa"}, {"pli", "pi"},
    {"pol", "pl"}, {"por", "pt"}, {"pus", "ps"}, {"que", "qu"}, {"roh", "rm"}, {"run", "rn"}, {"rus", "ru"},
    {"sag", "sg"}, {"san", "sa"}, {"sin", "si"}, {"slv", "sl"}, {"sme", "se"}, {"smo", "sm"}, {"sna", "sn"},
    {"snd", "sd"}, {"som", "so"}, {"sot", "st"}, {"spa", "es"}, {"srd", "sc"}, {"srp", "sr"}, {"ssw", "ss"},
    {"sun", "su"}, {"swa", "sw"}, {"swe", "sv"}, {"tah", "ty"}, {"tam", "ta"}, {"tat", "tt"}, {"tel", "te"},
    {"tgk", "tg"}, {"tgl", "tl"}, {"tha", "th"}, {"tir", "ti"}, {"ton", "to"}, {"tsn", "tn"}, {"tso", "ts"},
    {"tuk", "tk"}, {"tur", "tr"}, {"twi", "tw"}, {"uig", "ug"}, {"ukr", "uk"}, {"urd", "ur"}, {"uzb", "uz"},
    {"ven", "ve"}, {"vie", "vi"}, {"vol", "vo"}, {"wln", "wa"}, {"wol", "wo"}, {"xho", "xh"}, {"yid", "yi"},
    {"yor", "yo"}, {"zha", "za"}, {"zho", "zh"}, {"zul", "zu"},
    // Those with two forms of the long code.
    {"sqi", "sq"}, {"alb", "sq"}, {"hye", "hy"}, {"arm", "hy"}, {"eus", "eu"}, {"baq", "eu"}, {"mya", "my"},
    {"bur", "my"}, {"ces", "cs"}, {"cze", "cs"}, {"nld", "nl"}, {"dut", "nl"}, {"fra", "fr"}, {"fre", "fr"},
    {"kat", "ka"}, {"geo", "ka"}, {"deu", "de"}, {"ger", "de"}, {"ell", "el"}, {"gre", "el"}, {"isl", "is"},
    {"ice", "is"}, {"mkd", "mk"}, {"mac", "mk"}, {"mri", "mi"}, {"mao", "mi"}, {"msa", "ms"}, {"may", "ms"},
    {"fas", "fa"}, {"per", "fa"}, {"ron", "ro"}, {"rum", "ro"}, {"slk", "sk"}, {"slo", "sk"}, {"bod", "bo"},
    {"tib", "bo"}, {"cym", "cy"}, {"wel", "cy"}, {"chi", "zh"},
    // Scots has no short one.
    {"sco", "sco"},
    // clang-format on
};

}  // namespace

std::vector<std::string> commaItems(std::string_view text) {
  std::vector<std::string> items;
  for (std::string_view piece : splitViews(text, ",")) {
    piece = trimmed(piece);
    if (piece.empty()) continue;
    toLower(items.emplace_back(piece));
  }
  return items;
}

std::vector<std::string> buildHomeCountryList(std::string_view text) {
  if (text.empty()) return {};
  std::vector<std::string> countries = commaItems(text);
  countries.insert(countries.begin(), "us");
  return countries;
}

std::vector<std::string> buildHomeLanguageList(std::string_view text, QXLog& log) {
  if (text.empty()) return {};
  std::vector<std::string> languages;
  bool valid = true;
  for (const std::string& item : commaItems(text)) {
    const auto* language = std::find_if(std::begin(kLanguages), std::end(kLanguages), [&](const Language& l) {
      return item == l.threeLetters || item == l.twoLetters;
    });
    if (language == std::end(kLanguages)) {
      debugLog(log, 8, "Invalid Entry for home_language_list\n");
      valid = false;
    } else {
      languages.emplace_back(language->twoLetters);
    }
  }
  // A list with an unknown language would block that language's mail: better none.
  if (!valid) return {};
  languages.push_back("la");
  return languages;
}

std::map<std::string, int32_t> buildBlockedCharsets(std::string_view text, QXLog& log) {
  std::map<std::string, int32_t> charsets;
  for (const std::string& item : commaItems(text)) {
    const auto parts = splitViews(item, ":");
    int32_t weight = 100;
    if (parts.size() > 1 && stringToLong(parts[1], weight) != 0) {
      weight = 100;
      debugLog(log, 5,
               "QXEngine: Problem expanding blocked charset. Trying to gracefully recover. Please alert the "
               "module owner\n");
    }
    charsets[std::string(trimmed(parts[0]))] = weight;
  }
  return charsets;
}

std::map<int32_t, int32_t> buildRuleWeights(std::string_view text) {
  std::map<int32_t, int32_t> weights;
  for (std::string_view item : splitViews(text, ",")) {
    const auto parts = splitViews(item, ":");
    if (parts.size() > 1) weights[leadingInt(parts[0])] = leadingInt(parts[1]);
  }
  return weights;
}

}  // namespace Quellex
