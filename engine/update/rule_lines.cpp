#include "engine/update/rule_lines.h"

#include <algorithm>
#include <charconv>
#include <limits>

#include "engine/base/text.h"

namespace Quellex {
namespace {

constexpr size_t kPlainFields = 7;
constexpr size_t kLongestField = 1023;

void cutPlain(std::vector<std::string>& fields, std::string_view text) {
  for (size_t start = 0; start < text.size() && fields.size() < kPlainFields;) {
    const size_t end = std::min(text.find(',', start), text.size());
    if (end == start) return;
    fields.emplace_back(text.substr(start, std::min(end - start, kLongestField)));
    // What stands behind an overlong field belongs to no field that can be told.
    if (end - start > kLongestField) return;
    start = end + 1;
  }
}

// A rule's text may hold commas and be of any length: cut, its expression would mean
// something else.
void cutRule(std::vector<std::string>& fields, std::string_view text) {
  for (int i = 0; i < 2; ++i) {
    const size_t comma = text.find(',');
    if (comma == std::string_view::npos) break;
    fields.emplace_back(text.substr(0, comma));
    text.remove_prefix(comma + 1);
  }
  if (!text.empty()) fields.emplace_back(text);
}

}  // namespace

void RuleLine::assign(std::string_view text, RuleLineFields cutting) {
  text_ = text;
  fields_.clear();
  switch (cutting) {
    case RuleLineFields::plain:
      cutPlain(fields_, text);
      break;
    case RuleLineFields::rule:
      cutRule(fields_, text);
      break;
    case RuleLineFields::escaped:
      splitEscaped(fields_, text, "\\,\n", '\\');
      for (std::string& field : fields_) field.resize(std::min(field.size(), kLongestField));
      break;
  }
}

bool RuleLine::is(std::string_view kind, size_t fields) const {
  return fields_.size() >= fields && startsWithNoCase(field(1), kind);
}

const std::string& RuleLine::field(size_t index) const {
  static const std::string absent;
  return index < fields_.size() ? fields_[index] : absent;
}

int32_t RuleLine::number(size_t index) const { return leadingInt(field(index)); }

uint32_t RuleLine::address(size_t index) const {
  const std::string_view text = trimmed(field(index));
  uint32_t value = 0;
  const auto result = std::from_chars(text.data(), text.data() + text.size(), value);
  return result.ec == std::errc::result_out_of_range ? std::numeric_limits<uint32_t>::max() : value;
}

void parse_rule_lines(std::string_view content, RuleLineSink& sink) {
  const RuleLineFields cutting = sink.cutting();
  RuleLine line;
  content = withoutByteOrderMark(content);
  while (!content.empty()) {
    const size_t end = std::min(content.find('\n'), content.size());
    line.assign(content.substr(0, end), cutting);
    sink.line(line);
    content.remove_prefix(std::min(end + 1, content.size()));
  }
}

}  // namespace Quellex
