/*
 * Splits a "tag=value; ..." text into a map, guided by a table that gives for each kind the tags
 * it knows, those it needs and its defaults. dkim_process_set fills the map, then check tests it
 * and adds the defaults; the other public methods only look things up. After a failure the map may
 * still hold some of the tags.
 */
#include "engine/sender/dkim/dkim_set.h"

#include <algorithm>
#include <charconv>

#include "engine/base/text.h"

namespace Quellex {
namespace {

struct KindOfSet {
  const char* name;
  // The blanks let a search for " b " find that tag without stopping at "bh".
  std::string_view tags;  // each between blanks
  std::string_view needed;
  std::string_view defaults;
};

// In the order of dkim_set::Kind, which is the index.
constexpr KindOfSet kKinds[] = {
    {"signature", " b a d c q s h v i t x z bh l ", "s h d b v a", "c=simple/simple q=dns/txt"},
    {"policy", " dkim t r ", "dkim", ""},
    {"key", " v g a n p s t h k ", "", "g=* k=rsa s=*"},
};

std::string_view withoutSpaceAround(std::string_view text) {
  while (!text.empty() && isSpace(text.front())) text.remove_prefix(1);
  while (!text.empty() && isSpace(text.back())) text.remove_suffix(1);
  return text;
}

bool isTagName(std::string_view name) {
  return !name.empty() && (isLetter(name[0]) || isDigit(name[0])) && std::ranges::none_of(name, isSpace);
}

}  // namespace

dkim_status dkim_set::dkim_process_set(Kind kind, std::string_view text) {
  const KindOfSet& rules = kKinds[kind];
  tags_.clear();
  const auto odd = std::ranges::find_if(text, [](char c) { return (c < ' ' || c > '~') && !isSpace(c); });
  if (odd != text.end())
    return DKIM_FAILURE(DKIM_SYNTAX, "invalid character (0x%02x) in %s data", *odd & 0xff, rules.name);

  while (!(text = withoutSpaceAround(text)).empty()) {
    const std::string_view pair = text.substr(0, text.find(';'));
    // The last pair may have no semicolon to skip. One at the very end is fine, but "a=1;;b=2"
    // holds an empty pair, which is an error.
    text.remove_prefix(std::min(pair.size() + 1, text.size()));
    const size_t equals = pair.find('=');
    std::string name = lowered(withoutSpaceAround(pair.substr(0, equals)));
    if (equals == pair.npos || !isTagName(name))
      return DKIM_FAILURE(DKIM_SYNTAX, "syntax error in %s data", rules.name);
    if (rules.tags.find(' ' + name + ' ') == text.npos) continue;
    // Only the first "=" splits, so the padding of base64 stays in the value. A tag that comes
    // twice keeps the later value.
    std::erase_if(tags_[std::move(name)] = pair.substr(equals + 1), [](char c) { return isSpace(c); });
  }
  return check(kind);
}

dkim_status dkim_set::check(Kind kind) {
  const KindOfSet& rules = kKinds[kind];
  for (const std::string_view tag : splitViews(rules.needed, " ")) {
    if (!tag.empty() && !find(tag))
      return DKIM_FAILURE(DKIM_SYNTAX, "missing parameter(s) in %s data", rules.name);
  }
  for (const char* time : {"t", "x"}) {
    // In the other kinds t= holds flags such as "y", not a time.
    if (kind == signature && find(time) && !number(time)) {
      return DKIM_FAILURE(DKIM_SYNTAX, "invalid \"%s\" value in %s data", time, rules.name);
    }
  }
  for (const std::string_view pair : splitViews(rules.defaults, " ")) {
    // emplace leaves a tag alone that is already there, even an empty one. The names of defaults
    // have one letter: "k=rsa" gives "k" and "rsa".
    if (!pair.empty()) tags_.emplace(pair.substr(0, 1), pair.substr(2));
  }
  return DKIM_OK;
}

const std::string* dkim_set::find(std::string_view tag) const {
  const auto found = tags_.find(tag);
  return found == tags_.end() ? nullptr : &found->second;
}

std::string_view dkim_set::operator[](std::string_view tag) const {
  const std::string* value = find(tag);
  return value ? std::string_view(*value) : "";
}

std::optional<uint64_t> dkim_set::number(std::string_view tag) const {
  const std::string_view digits = (*this)[tag];
  uint64_t value = 0;
  const auto [end, error] = std::from_chars(digits.begin(), digits.end(), value);
  // from_chars stops at the first character that doesn't fit, so "12a" is told from "12" only by
  // where it ended.
  if (error != std::errc() || end != digits.end() || value == UINT64_MAX) return {};
  return value;
}

bool dkim_set::lists(std::string_view tag, std::string_view item) const {
  return std::ranges::any_of(splitViews((*this)[tag], ":"),
                             [item](std::string_view listed) { return equalNoCase(listed, item); });
}

}  // namespace Quellex
