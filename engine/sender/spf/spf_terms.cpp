/*
 * Turns one word of an SPF record into an SpfTerm, and compares IPv4 addresses with a network.
 * parseSpfTerm works from the outside in: it takes the qualifier off the front, finds the type by
 * keyword, takes prefix lengths off the end and keeps what follows ":" or "=" as the target. Words
 * that it can't use come back as ignored, malformed or unknown, which leaves the consequence to
 * the caller.
 */
#include "engine/sender/spf/spf_terms.h"

#include <algorithm>

#include "engine/base/text.h"

namespace Quellex {
namespace {

struct Keyword {
  std::string_view start;
  SpfTerm::Type type;
  const char* followers;  // what may follow beside the end; null: anything
};

// The first row whose start fits decides, and later ones are not tried: "allow" begins with "all",
// which nothing may follow, so it is unknown.
constexpr Keyword kKeywords[] = {
    {"v=spf1", SpfTerm::version, ""},
    {"ip4:", SpfTerm::ip4, nullptr},
    {"ip6:", SpfTerm::ignored, nullptr},
    {"all", SpfTerm::all, ""},
    {"mx", SpfTerm::mx, "/:"},
    {"ptr", SpfTerm::ptr, ":"},
    {"include", SpfTerm::include, nullptr},
    {"exists", SpfTerm::exists, nullptr},
    {"redirect=", SpfTerm::redirect, nullptr},
    {"default", SpfTerm::all, nullptr},
};

SpfTerm::Type spf_term_type(std::string_view body) {
  for (const auto& [start, type, followers] : kKeywords) {
    if (!startsWithNoCase(body, start)) continue;
    const bool fits = !followers || body.size() == start.size() ||
                      std::string_view(followers).find(body[start.size()]) != body.npos;
    return fits ? type : SpfTerm::unknown;
  }
  // The whole name is compared, so "a/24" and "a:host" fit while "abc" doesn't.
  if (equalNoCase(body.substr(0, body.find_first_of(":/")), "a")) return SpfTerm::a;
  if (startsWithNoCase(body, "exp")) return body.find('=') == body.npos ? SpfTerm::malformed : SpfTerm::exp;
  // Of the words left over, "foo=bar" is ignored and "foo:bar" is unknown.
  return body.find(':') == body.npos ? SpfTerm::ignored : SpfTerm::unknown;
}

// Takes the qualifier off the word.
SpfResult spf_qualifier(std::string_view& word) {
  constexpr SpfResult kResults[] = {SpfResult::pass, SpfResult::fail, SpfResult::neutral,
                                    SpfResult::softfail};
  // The position in "+-?~" picks the entry of kResults, so both need the same order.
  const size_t qualifier = word.empty() ? word.npos : std::string_view("+-?~").find(word.front());
  if (qualifier == word.npos) return SpfResult::pass;
  word.remove_prefix(1);
  return kResults[qualifier];
}

SpfResult resultOfDefault(std::string_view value) {
  if (equalNoCase(value, "deny")) return SpfResult::fail;
  if (equalNoCase(value, "pass")) return SpfResult::pass;
  if (equalNoCase(value, "softdeny")) return SpfResult::softfail;
  return equalNoCase(value, "unknown") ? SpfResult::neutral : SpfResult::otherDefault;
}

// Takes the mark and the digits behind it off the end.
std::optional<uint32_t> takeLength(std::string_view& body, std::string_view mark) {
  const size_t digits = body.find_last_not_of("0123456789") + 1;
  // Without digits at the end, or without the mark right before them, body stays as it was.
  if (digits == body.size() || !body.substr(0, digits).ends_with(mark)) return {};
  const auto length = static_cast<uint32_t>(leadingInt(body.substr(digits)));
  body = body.substr(0, digits - mark.size());
  return length;
}

}  // namespace

SpfTerm parseSpfTerm(std::string_view word) {
  // Tested before the qualifier is taken, because here the value gives the result.
  if (const size_t equals = word.find('='); equals != word.npos && startsWithNoCase(word, "default")) {
    return {SpfTerm::all, resultOfDefault(word.substr(equals + 1))};
  }
  SpfTerm term;
  term.result = spf_qualifier(word);
  term.type = spf_term_type(word);
  // "//" must go first: "a/28//64" loses "//64" and then yields 28. The search for "/" alone would
  // have taken the 64.
  if (term.type == SpfTerm::a || term.type == SpfTerm::mx || term.type == SpfTerm::ptr)
    takeLength(word, "//");
  if (term.type == SpfTerm::a || term.type == SpfTerm::mx || term.type == SpfTerm::ptr ||
      term.type == SpfTerm::ip4) {
    term.prefixLength = takeLength(word, "/").value_or(32);
    if (term.prefixLength > 32) return {};
  }
  const size_t mark = word.find(term.type == SpfTerm::redirect || term.type == SpfTerm::exp ? '=' : ':');
  // A view into the caller's text, which must outlive the term.
  if (mark != word.npos) term.target = word.substr(mark + 1);
  if (!term.target && term.type == SpfTerm::include) term.type = SpfTerm::malformed;
  if (!term.target && term.type == SpfTerm::exists) term.type = SpfTerm::ignored;
  return term;
}

bool spf_ip4_in_range(uint32_t network, uint32_t prefixLength, uint32_t address) {
  if (network == 0 && address == 0) return false;
  return prefixLength == 0 ? address >= network : (network ^ address) >> (32 - prefixLength) == 0;
}

}  // namespace Quellex
