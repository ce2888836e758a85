/*
 * Finds the built-in rules in a text by running it through constant state tables, and translates
 * rule ids into places in the list of rule texts. A condition supplies the two states to start
 * from, one for the start of a line and one for elsewhere. From there each byte leads to the next
 * state, and state 0 means that no rule can match any more.
 */
#include "engine/kalto/scanner/rule_table.h"

#include <iterator>

#include "engine/kit/name_table.h"

namespace Quellex {
namespace {

using namespace std::string_view_literals;

// Of a state in which a rule has matched; else its id is 0.
struct Accept {
  uint16_t id;
  // The rule needs the line break to match, but the break is not part of the hit.
  bool givesLineBreakBack;
};

#include "rule_table.inc"

// The order of kConditions: three fixed parts, then the header fields.
enum { kBody, kSubject, kFrom, kFirstField };

// The cast keeps bytes above 127 from becoming negative indexes where char is signed.
uint16_t step(uint16_t state, char c) { return kNext[state][kColumn[static_cast<uint8_t>(c)]]; }

// 0 for none.
size_t longestMatch(uint16_t state, std::string_view text, Accept& accept) {
  // Reads on after a match in case a longer one follows, and keeps the last state that accepted.
  // The accept is left untouched when there is none.
  size_t length = 0;
  for (size_t read = 0; read < text.size() && (state = step(state, text[read++])) != 0;) {
    if (kAccepts[state].id == 0) continue;
    accept = kAccepts[state];
    length = read;
  }
  return length;
}

}  // namespace

std::span<const std::string_view> kalto_rule_table() { return kTexts; }

int kalto_rule_index(int id) {
  // The first three ranges are wider than their share of the table: the ids beyond it give later entries.
  constexpr struct {
    int first, last, index;
  } kRanges[] = {{KALTO_BODY_RULES.first, 21593, 1},
                 {KALTO_SUBJECT_RULES.first, 40025, 1102},
                 {KALTO_FROM_RULES.first, 24665, 1524},
                 {KALTO_FIELD_RULES.first, KALTO_FIELD_RULES.last, 1632}};
  for (const auto& [first, last, index] : kRanges) {
    // Indexes count from 1: id 18600 gives 1 + 18600 - 18523 = 78.
    if (id >= first && id <= last && index + id - first < std::ssize(kTexts)) return index + id - first;
  }
  return -1;
}

std::string_view kalto_rule_regexp(int id) {
  const int index = kalto_rule_index(id);
  return index < 1 ? std::string_view() : kTexts[index - 1];
}

const kalto_condition& kalto_body_condition() { return kConditions[kBody]; }
const kalto_condition& kalto_subject_condition() { return kConditions[kSubject]; }
const kalto_condition& kalto_from_condition() { return kConditions[kFrom]; }

const kalto_condition* kalto_field_condition(std::string_view name) {
  // Built once, at the first call. The three fixed parts are left out, so a place found here is
  // counted from kFirstField.
  static const NameTable fields{std::span(kConditions).subspan(kFirstField)};
  const int found = fields.findNoCase(name);
  return found < 0 ? nullptr : &kConditions[kFirstField + found];
}

void kalto_match(const kalto_condition& condition, std::string_view text, bool at_line_start,
                 const kalto_on_match& found) {
  for (size_t at = 0; at < text.size();) {
    const uint16_t start =
        (at == 0 ? at_line_start : text[at - 1] == '\n') ? condition.start_of_line : condition.start;
    // At nearly all places two steps tell that nothing matches; they need no branch between them.
    const uint16_t first = step(start, text[at]);
    // The last byte has no successor to look at, so there the full search decides.
    const bool mayMatch = at + 1 == text.size() || (step(first, text[at + 1]) | kAccepts[first].id) != 0;
    Accept accept{};
    std::string_view match = text.substr(at, mayMatch ? longestMatch(start, text.substr(at), accept) : 0);
    // For "ab\r\n" the hit is "ab", and the search goes on at the "\r".
    if (accept.givesLineBreakBack) match.remove_suffix(match.ends_with("\r\n") ? 2 : 1);
    if (accept.id != 0) found(accept.id, match);
    // A hit may be empty once its line break is given back; one byte is still passed, or the loop
    // would stay in place.
    at += std::max<size_t>(match.size(), 1);
  }
}

}  // namespace Quellex
