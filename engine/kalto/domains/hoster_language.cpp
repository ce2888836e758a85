#include "engine/kalto/domains/hoster_language.h"

#include <algorithm>

#include "engine/base/files.h"
#include "engine/base/limit.h"
#include "engine/kit/character_set.h"
#include "engine/zendo/text/address.h"

namespace Quellex {
namespace {

constexpr CharacterSet kBlanks(" \t");
constexpr CharacterSet kTabs("\t");
constexpr CharacterSet kDigits = CharacterSet("").addDigits();
constexpr CharacterSet kVariableName = CharacterSet("ABCDEFGHIJKLMNOPQRSTUVWXYZ_").addDigits();
constexpr CharacterSet kEndsText("\t\r\n$");
constexpr CharacterSet kEndsQuoted("\"\r\n");

constexpr size_t kLongestName = usualOrSmall(127, 12);
constexpr size_t kLongestValue =
    usualOrSmall(1 << 16, 64);  // a few lines that each double a value would fill any memory

constexpr struct Function {
  std::string_view opening;
  size_t fewest, most;  // arguments
  unsigned steps;
} kFunctions[] = {
    {"${get_hoster(", 0, 0, 0},
    {"${tolower(", 1, 1, kaltodom_item::kLower},
    {"${encode(", 1, 1, kaltodom_item::kEscape},
    {"${encode_lower(", 1, 1, kaltodom_item::kLower | kaltodom_item::kEscape},
    {"${md5(", 1, 1, kaltodom_item::kDigest},
    {"${ifexists(", 3, 4, 0},
    {"${encode_ifexists(", 3, 4, kaltodom_item::kEscape},
    {"${encode_lower_ifexists(", 3, 4, kaltodom_item::kLower | kaltodom_item::kEscape},
};

// Reads lines into a context. Whatever answers false or nothing has met an error.
class HosterParser {
 public:
  explicit HosterParser(kaltodom& context) : context_(context) {}

  bool line(std::string_view text) {
    if (text == "#!code") section_ = Section::code;
    if (text == "#!hosters") section_ = Section::hosters;
    const std::string_view unindented = text.substr(kBlanks.countIn(text));
    if (unindented.empty() || unindented == "$" || (text[0] == '#' && text.size() > 1)) return true;

    rest_ = text;
    if (section_ != Section::code) return section_ == Section::hosters && readHoster();
    const auto id = readNumber();
    if (!id) return readVariable();
    return !context_.rules.contains(*id) && !takeIn(kBlanks).empty() && rule(*id, rest_);
  }

  // Pattern, tabs, template.
  bool rule(int id, std::string_view text) {
    rest_ = text;
    const auto pattern = readText();
    if (!pattern || pattern->empty() || takeIn(kTabs).empty()) return false;
    kaltodom_rule rule;
    do {
      auto item = readItem();
      if (!item) return false;
      rule.items.push_back(std::move(*item));
    } while (!rest_.empty());
    // With the flag "s" QXRegex would rewrite some groups, and change the numbers of the others.
    if (!rule.pattern.compile("(?s)" + *pattern, "i", context_.match_limit)) return false;
    context_.rules.insert_or_assign(id, std::move(rule));
    return true;
  }

 private:
  enum class Section { none, hosters, code };

  std::string_view take(size_t length) {
    const std::string_view taken = rest_.substr(0, length);
    rest_.remove_prefix(length);
    return taken;
  }
  std::string_view takeIn(const CharacterSet& set) { return take(set.countIn(rest_)); }
  std::string_view takeUntil(const CharacterSet& set) { return take(set.countOut(rest_)); }
  bool skip(std::string_view text) { return rest_.starts_with(text) && !take(text.size()).empty(); }

  std::optional<int> readNumber() {
    const std::string_view digits = takeIn(kDigits);
    return digits.empty() ? std::nullopt : std::optional(leadingInt(digits));
  }

  bool readHoster() {
    static const QXRegex name(R"(^(?:[\w-]+\.)+[a-z]{2,}$)", "i");
    static const QXRegex number(R"(^(?:\d+|\d{1,3}(?:\.\d{1,3}){3}|(0x[\da-f]+)(?:(?:\.(?1)){3})?)$)", "i");
    std::string host(takeUntil(kBlanks));
    if (!name.matches(host)) {
      zendo_ipv4 address;
      if (!number.matches(host) || !zendo_ipv4_from_text(host, address)) return false;
      host = zendo_ipv4_to_text(address);
    }
    takeIn(kBlanks);
    const auto id = readNumber();
    return id && kaltodom_add_hoster(context_, host, *id) == KALTODOM_OK;
  }

  bool readVariable() {
    const std::string name(takeIn(kVariableName));
    if (name.empty() || name.size() > kLongestName || takeIn(kTabs).empty()) return false;
    auto value = readText();
    if (!value || !rest_.empty()) return false;
    variables_[name] = std::move(*value);
    return true;
  }

  // Behind "${".
  const std::string* readReference() {
    const auto found = variables_.find(takeIn(kVariableName));
    return found != variables_.end() && skip("}") ? &found->second : nullptr;
  }

  // Up to a tab, with the values of its variables.
  std::optional<std::string> readText() {
    for (std::string text; text.size() <= kLongestValue;) {
      text += takeUntil(kEndsText);
      if (skip("${")) {
        const std::string* value = readReference();
        if (!value) break;
        text += *value;
      } else if (skip("$")) {
        text += '$';
      } else {
        return text;
      }
    }
    return {};
  }

  std::optional<kaltodom_item> readItem() {
    if (const std::string_view text = takeUntil(kEndsText); !text.empty())
      return kaltodom_item{{std::string(text)}};
    for (const Function& function : kFunctions) {
      if (skip(function.opening)) return readCall(function);
    }
    const auto group = readGroup();
    return group ? std::optional(kaltodom_item{{*group}}) : std::nullopt;
  }

  std::optional<size_t> readGroup() { return skip("$") ? readNumber() : std::nullopt; }

  std::optional<kaltodom_item> readCall(const Function& function) {
    kaltodom_item item{{}, function.steps};
    takeIn(kBlanks);
    while (!skip(")}")) {
      if (!item.arguments.empty() && !skip(",")) return {};
      takeIn(kBlanks);
      auto argument = readArgument();
      if (!argument || item.arguments.size() == function.most) return {};
      item.arguments.push_back(std::move(*argument));
      takeIn(kBlanks);
    }
    if (item.arguments.size() < function.fewest) return {};
    return item;
  }

  std::optional<kaltodom_item::Argument> readArgument() {
    if (skip("\"")) {
      const std::string_view text = takeUntil(kEndsQuoted);
      if (skip("\"")) return std::string(text);
    } else if (skip("${")) {
      if (const std::string* value = readReference()) return *value;
    } else if (const auto group = readGroup()) {
      return *group;
    }
    return {};
  }

  kaltodom& context_;
  Section section_ = Section::none;
  TextMap<std::string> variables_;
  std::string_view rest_;  // of the line
};

}  // namespace

std::optional<kaltodom> kaltodom_create(const std::string& path, kaltodom_error& error) {
  if (const auto text = readFile(path)) return kaltodom_create_from_text(*text, error);
  error = {KALTODOM_CANT_OPEN, "Cannot open file " + path};
  return {};
}

std::optional<kaltodom> kaltodom_create_from_text(std::string_view text, kaltodom_error& error) {
  kaltodom context;
  HosterParser parser(context);
  error = {};
  for (int number = 1; !text.empty(); ++number) {
    const size_t end = text.find('\n');
    std::string_view line = text.substr(0, end);
    if (line.ends_with('\r')) line.remove_suffix(1);
    // A last line without its end may have been cut.
    if (end == text.npos || !parser.line(line)) {
      error = {KALTODOM_BAD_TEXT, "Unexpected token", number};
      return {};
    }
    text.remove_prefix(end + 1);
  }
  return context;
}

int kaltodom_update_line(kaltodom& context, int rule, std::string_view pattern, std::string_view output) {
  const std::string line = std::string(pattern).append("\t").append(output);
  return HosterParser(context).rule(rule, line) ? KALTODOM_OK : KALTODOM_BAD_TEXT;
}

}  // namespace Quellex
