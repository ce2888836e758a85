#include "engine/sender/lists/country_table.h"

#include <algorithm>
#include <charconv>

#include "engine/base/data_file.h"
#include "engine/base/log.h"
#include "engine/options/derived_lists.h"

namespace Quellex {
namespace {

constexpr std::string_view kCountriesByOctet =
    "uskrcnrubrfrdetrromxjpestwuaplgba1a2adaeafagaialamanaoapaqarasatauawaxazbabbbdbebfbgbhbibjblbmbn"
    "bobsbtbvbwbybzcacccdcfcgchcickclcmcocrcucvcxcyczdjdkdmdodzeceeegehereteufifjfkfmfogagdgegfggghgi"
    "glgmgngpgqgrgsgtgugwgyhkhmhnhrhthuidieiliminioiqirisitjejmjokekgkhkikmknkpkwkykzlalblclilklrlslt"
    "lulvlymamcmdmemfmgmhmkmlmmmnmompmqmrmsmtmumvmwmymznancnenfngninlnonpnrnunzompapepfpgphpkpmpnprps"
    "ptpwpyqarersrwsasbscsdsesgshsisjskslsmsnsosrstsvsysztctdtftgthtjtktltmtntotttvtzugumuyuzvavcvevg"
    "vivnvuwfwsyeytzazmzw00";
constexpr std::string_view kYoungerCountries = "bqcwsssxxk";
constexpr std::string_view kNoCountries = "a1a2apeu00";

bool isAmong(std::string_view code, std::string_view codes) {
  for (; !codes.empty(); codes.remove_prefix(2)) {
    if (codes.substr(0, 2) == code) return true;
  }
  return false;
}

bool isCountry(std::string_view code) {
  return isAmong(code, kYoungerCountries) ||
         (isAmong(code, kCountriesByOctet) && !isAmong(code, kNoCountries));
}

bool takeNumber(std::string_view& line, uint32_t& number) {
  const auto [end, error] = std::from_chars(line.data(), line.data() + line.size(), number);
  line.remove_prefix(static_cast<size_t>(end - line.data()));
  if (error != std::errc() || !line.starts_with(',')) return false;
  line.remove_prefix(1);
  return true;
}

}  // namespace

std::optional<QXCountryTable::Range> QXCountryTable::rangeOf(std::string_view line) {
  Range range{};
  if (!takeNumber(line, range.first) || !takeNumber(line, range.last) || range.first > range.last) return {};
  line = trimmed(line);
  if (line.size() != 2 || !isLetter(line[0]) || !isLetter(line[1])) return {};
  range.country = {lowerCase(line[0]), lowerCase(line[1])};
  return range;
}

bool QXCountryTable::load(const std::string& path) {
  gzbf file;
  file.openRead(path, {});
  return read(file);
}

bool QXCountryTable::loadBytes(std::string_view fileBytes) {
  gzbf file;
  file.openBytes(fileBytes, {});
  return read(file);
}

bool QXCountryTable::read(gzbf& file) {
  ranges_.clear();
  while (const auto line = file.readLine()) {
    if (const auto range = rangeOf(*line)) ranges_.push_back(*range);
  }
  if (file.failed()) ranges_.clear();
  if (!std::ranges::is_sorted(ranges_, {}, &Range::first)) std::ranges::sort(ranges_, {}, &Range::first);
  return !ranges_.empty();
}

std::string QXCountryTable::findCountryForIp(uint32_t address) const {
  auto found = std::ranges::upper_bound(ranges_, address, {}, &Range::first);
  if (found == ranges_.begin() || (--found)->last < address) return {};
  return {found->country.begin(), found->country.end()};
}

void CountryOffsets::setCountryOffsets(std::string_view text, QXLog& log) {
  offsets_.clear();
  for (const std::string& item : commaItems(text)) {
    const auto parts = splitViews(item, ":");
    const std::string code(trimmed(parts[0]));
    if (isCountry(code)) {
      offsets_[code] = parts.size() > 1 && !isBlank(parts[1]) ? leadingInt(parts[1]) : 100;
    } else {
      debugLog(log, 0, "Warning: \"%s\" is not a valid ISO 3166 country code.  Ignoring this entry.\n",
               code.c_str());
    }
  }
}

std::optional<int32_t> CountryOffsets::getCountryOffset(std::string_view country) const {
  const auto found = offsets_.find(lowered(country));
  if (found == offsets_.end()) return {};
  return found->second;
}

std::string_view countryForOctet(unsigned octet) {
  return octet < kCountriesByOctet.size() / 2 ? kCountriesByOctet.substr(octet * 2, 2) : std::string_view();
}

}  // namespace Quellex
