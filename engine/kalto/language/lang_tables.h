// Languages and scripts by number. Id 0 is "generic", 1 to 136 are languages, and 137 to 197 are groups
// of scripts, such as "latinX": they take the words that can't be given to a language.
#pragma once

#include <cstdint>
#include <string_view>
#include <vector>

namespace Quellex {

inline constexpr int LANG_LANGUAGES = 137;
inline constexpr int LANG_GROUPS = 61;
inline constexpr int LANG_IDS = LANG_LANGUAGES + LANG_GROUPS;

enum lang_error : int { LANG_FAILED = -1, LANG_BAD_ARGUMENT = -2, LANG_UNKNOWN = -3 };

inline constexpr char LANG_GENERIC_WARNING[] = "GENERIC LANGUAGE. Possibly You use old format of data\n";

// "german", "deu"; "unknown" where there is none.
std::string_view lang_name(int id);
std::string_view lang_code(int id);
// The id, or a lang_error.
int lang_id_by_name(std::string_view name);
int lang_id_by_code(std::string_view code);

// The groups of the scripts in which a language, 1 to 136, is written.
std::vector<int> lang_script_groups(int language);

struct lang_script {
  int group;
  std::vector<uint8_t> languages;  // that a word in it may belong to, ascending
};
// By the code of a word's token; null for one that names no script.
const lang_script* lang_script_of(int kind);

}  // namespace Quellex
