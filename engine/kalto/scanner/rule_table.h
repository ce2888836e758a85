// The built-in rules. Each belongs to one part of a message; those of a part are one automaton, which the
// build makes of rule_table.txt. All of it is constant.
#pragma once

#include <cstdint>
#include <functional>
#include <span>
#include <string_view>

namespace Quellex {

struct kalto_id_range {
  int first, last;
};
inline constexpr kalto_id_range KALTO_BODY_RULES = {18523, 19623};
inline constexpr kalto_id_range KALTO_SUBJECT_RULES = {33883, 34304};
inline constexpr kalto_id_range KALTO_FROM_RULES = {21595, 21702};
inline constexpr kalto_id_range KALTO_FIELD_RULES = {12289, 12377};

// Texts such as "BODY:stock alert"; the index 1 is the first.
std::span<const std::string_view> kalto_rule_table();
int kalto_rule_index(int id);                // -1 for none
std::string_view kalto_rule_regexp(int id);  // empty for none

// The rules of one part.
struct kalto_condition {
  std::string_view name;  // of a header field, in lower case
  uint16_t start;
  uint16_t start_of_line;
};
const kalto_condition& kalto_body_condition();
const kalto_condition& kalto_subject_condition();
const kalto_condition& kalto_from_condition();
const kalto_condition* kalto_field_condition(std::string_view name);  // null for a field without rules

// Takes the longest match at each place, and goes on behind it: matches never overlap.
using kalto_on_match = std::function<void(uint16_t id, std::string_view text)>;
void kalto_match(const kalto_condition& condition, std::string_view text, bool at_line_start,
                 const kalto_on_match& found);

}  // namespace Quellex
