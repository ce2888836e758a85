// Pseudo-domains: names for the sites of single users at hosters, where the domain says nothing about a
// page. Each hoster has a rule, a pattern over the URL with a template for the name.
//
// A context is filled by one thread (see also hoster_language.h); then any number may check URLs.
#pragma once

#include <map>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "engine/base/regex.h"
#include "engine/base/text.h"

namespace Quellex {

enum kaltodom_code : int {
  KALTODOM_OK = 0,
  KALTODOM_BAD_TEXT = 2,  // of a configuration
  KALTODOM_MISSING = 3,   // the host, the rule, or something that its template needs
  KALTODOM_CANT_OPEN = 5,
  KALTODOM_NO_MATCH = 6,  // also for a hoster's own main page
  KALTODOM_TOO_MANY_GROUPS = 7,
  KALTODOM_MATCH_FAILED = 8,  // beyond the match limit
  KALTODOM_NO_HOSTER = 10,
};

// One piece of a template: a value, and what is done to it.
struct kaltodom_item {
  enum Step : unsigned { kLower = 1, kEscape = 2, kDigest = 4 };
  using Argument = std::variant<std::string, size_t>;  // a text, or the number of a group

  // None: the hoster's name. One: that. More: the second if the first is there, else the third, and
  // the fourth in place of one that is missing.
  std::vector<Argument> arguments;
  unsigned steps = 0;
};

struct kaltodom_rule {
  QXRegex pattern;
  std::vector<kaltodom_item> items;
};

struct kaltodom {
  static constexpr int kDefaultRule = 0;  // for what no hoster's rule takes

  uint32_t match_limit = 0;  // see QXRegex; for the rules that are added from now on
  std::map<int, kaltodom_rule> rules;
  TextMap<int> hosters;  // in lower case, with the id of their rule
};

// KALTODOM_MISSING without a host or without such a rule.
int kaltodom_add_hoster(kaltodom& context, std::string_view host, int rule);

struct kaltodom_result {
  int code = KALTODOM_OK;
  std::string domain{};               // empty on failure, and where a template gave nothing
  int rule = kaltodom::kDefaultRule;  // the last that was tried
};

// The hoster with the longest name that the URL's host ends with decides.
kaltodom_result kaltodom_check_url(const kaltodom& context, std::string_view url);
// For a caller who knows hoster and rule.
kaltodom_result kaltodom_check_url_tf(const kaltodom& context, std::string_view url, std::string_view hoster,
                                      int rule);

}  // namespace Quellex
