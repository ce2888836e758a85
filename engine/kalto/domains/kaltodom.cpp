#include "engine/kalto/domains/kaltodom.h"

#include <optional>

#include "engine/base/checksummed_text.h"
#include "engine/kalto/domains/dns_label.h"
#include "engine/kalto/domains/url_scanner.h"

namespace Quellex {
namespace {

using Groups = std::vector<std::string_view>;
using Value = std::optional<std::string>;

bool isMainPage(std::string_view url, std::string_view hoster) {
  static const QXRegex mainPage(
      R"(^(?:http[s]?|ftp)://(?:www\.)?([0-9a-zA-Z\_\-\.]+)(?::[0-9]+)?(?:/[?]?|\?)?$)");
  Groups groups;
  return mainPage.capture(url, groups) == QXRegex::Outcome::match && groups[1] == hoster;
}

Value valueOf(const kaltodom_item& item, size_t index, const Groups& groups) {
  if (index >= item.arguments.size()) return {};
  if (const auto* text = std::get_if<std::string>(&item.arguments[index])) return *text;
  const size_t group = std::get<size_t>(item.arguments[index]);
  if (group >= groups.size() || groups[group].empty()) return {};
  return std::string(groups[group]);
}

Value choose(const kaltodom_item& item, const Groups& groups) {
  const Value first = valueOf(item, 0, groups);
  if (item.arguments.size() == 1) {
    return item.steps & kaltodom_item::kEscape && first == "" ? std::nullopt : first;
  }
  const Value chosen = valueOf(item, first && !first->empty() ? 1 : 2, groups);
  return chosen ? chosen : valueOf(item, 3, groups);
}

Value textOf(const kaltodom_item& item, const Groups& groups, std::string_view hoster) {
  if (item.arguments.empty()) return std::string(hoster);
  Value value = choose(item, groups);
  if (!value) return {};
  if (item.steps & kaltodom_item::kLower) toLower(*value);
  if (item.steps & kaltodom_item::kEscape) return dns_label_escape_lc({}, *value);
  return item.steps & kaltodom_item::kDigest ? md5Hex(*value) : value;
}

kaltodom_result runRule(const kaltodom& context, int id, std::string_view url, std::string_view hoster) {
  constexpr size_t kMostGroups = 32;  // with the whole match
  const auto fails = [id](int code) { return kaltodom_result{code, {}, id}; };
  const kaltodom_rule& rule = context.rules.at(id);
  Groups groups;
  const QXRegex::Outcome outcome = rule.pattern.capture(url, groups);
  if (outcome == QXRegex::Outcome::noMatch) return fails(KALTODOM_NO_MATCH);
  if (outcome == QXRegex::Outcome::beyondLimit) return fails(KALTODOM_MATCH_FAILED);
  if (outcome == QXRegex::Outcome::tooManyGroups || groups.size() > kMostGroups)
    return fails(KALTODOM_TOO_MANY_GROUPS);

  std::string domain;
  for (const kaltodom_item& item : rule.items) {
    const Value text = textOf(item, groups, hoster);
    if (!text) return fails(KALTODOM_MISSING);
    dns_label_append(domain, *text);
  }
  return {KALTODOM_OK, std::move(domain), id};
}

kaltodom_result runHosterRule(const kaltodom& context, int id, std::string_view url,
                              std::string_view hoster) {
  return isMainPage(url, hoster) ? kaltodom_result{KALTODOM_NO_MATCH, {}, id}
                                 : runRule(context, id, url, hoster);
}

TextMap<int>::const_iterator findHoster(const kaltodom& context, std::string_view domain) {
  for (;;) {
    const auto found = context.hosters.find(domain);
    const size_t dot = domain.find('.');
    if (found != context.hosters.end() || dot == domain.npos) return found;
    domain.remove_prefix(dot + 1);
  }
}

}  // namespace

int kaltodom_add_hoster(kaltodom& context, std::string_view host, int rule) {
  if (host.empty() || !context.rules.contains(rule)) return KALTODOM_MISSING;
  context.hosters.insert_or_assign(lowered(host), rule);
  return KALTODOM_OK;
}

kaltodom_result kaltodom_check_url(const kaltodom& context, std::string_view url) {
  const kaltodom_url parsed = kaltodom_parse_url(url);
  std::string_view domain = parsed.domain();
  if (domain.empty()) return {KALTODOM_MISSING};

  kaltodom_result result{KALTODOM_NO_HOSTER};
  if (const auto hoster = findHoster(context, domain); hoster != context.hosters.end()) {
    domain = hoster->first;
    result = runHosterRule(context, hoster->second, parsed.text, domain);
    if (result.code != KALTODOM_NO_MATCH) return result;
  }
  if (!context.rules.contains(kaltodom::kDefaultRule)) return result;
  return runRule(context, kaltodom::kDefaultRule, parsed.text, domain);
}

kaltodom_result kaltodom_check_url_tf(const kaltodom& context, std::string_view url, std::string_view hoster,
                                      int rule) {
  const kaltodom_url parsed = kaltodom_parse_url(url);
  if (parsed.domain().empty() || !context.rules.contains(rule)) return {KALTODOM_MISSING, {}, rule};
  return runHosterRule(context, rule, parsed.text, lowered(hoster));
}

}  // namespace Quellex
