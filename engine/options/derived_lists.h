#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <string_view>
#include <vector>

namespace Quellex {

class QXLog;

// The tables that scoring reads, made from the texts of options.

// The items of a comma list, trimmed and in lower case, without empty ones.
std::vector<std::string> commaItems(std::string_view text);

// "us", then the items; empty for an empty text.
std::vector<std::string> buildHomeCountryList(std::string_view text);

// Two-letter codes from items that are two-letter or three-letter codes, then "la". Empty
// for an empty text, and when any item is unknown.
std::vector<std::string> buildHomeLanguageList(std::string_view text, QXLog& log);

// Items "name" or "name:weight", in lower case; the weight is 100 unless given.
std::map<std::string, int32_t> buildBlockedCharsets(std::string_view text, QXLog& log);

// Items "rule id:weight"; the last one of an id counts, items without a colon don't.
std::map<int32_t, int32_t> buildRuleWeights(std::string_view text);

}  // namespace Quellex
