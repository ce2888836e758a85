/*
 * Gathers three signs of phishing from the links in a stream of tokens, and verdict() turns them
 * into one score. A URL token sets what is known about the current link, and the domain or IP
 * address straight behind it is filed under that knowledge, so tokens must come in the order of
 * the text. At most capacity_ hosts stay, each with the HTTP and HTTPS bits it was met with.
 */
#include "engine/kalto/classes/link_scheme_detector.h"

#include <algorithm>
#include <bit>

#include "engine/base/limit.h"

namespace Quellex {
namespace {

enum Scheme : unsigned { kHttp = 1, kHttps = 2, kFtp = 4, kFtps = 8 };
constexpr size_t kLongestHost = usualOrSmall(256, 20);

enum LinkKind { kInText = 0, kHref = 1, kSource = 2, kBackground = 3, kAction = 10, kLongDescription = 12 };
enum LinkSide { kOutsideHtml = -1, kInAnchor = 1 };

unsigned schemeOf(std::string_view url) {
  constexpr std::pair<std::string_view, Scheme> kSchemes[] = {
      {"ftps", kFtps}, {"ftp", kFtp}, {"https", kHttps}, {"http", kHttp}};
  if (url.size() <= std::string_view("https://").size()) return 0;
  for (const auto& [name, scheme] : kSchemes) {
    if (url.starts_with(name)) return scheme;
  }
  return 0;
}

std::string_view hostOf(std::string_view url) {
  url.remove_prefix(url.find(':') + 1);
  url.remove_prefix(std::min(url.find_first_not_of('/'), url.size()));
  return url.substr(0, std::min(url.find('/'), kLongestHost));
}

bool countsScheme(int kind) {
  return kind == kHref || kind == kSource || kind == kBackground || kind == kAction ||
         kind == kLongDescription;
}

}  // namespace

void LinkSchemeDetector::token(const cnt_token& token) {
  if (token.code == ZENDO_URL && token.link) url(token.text, *token.link);
  if (behindUrl_ && (token.code == ZENDO_DOMAIN || token.code == ZENDO_IPDOMAIN)) {
    if ((scheme_ == kHttp || scheme_ == kHttps) && !addHost(token.text)) return;
    leadsToNumber_ |= token.code == ZENDO_IPDOMAIN && isTarget_;
  }
  behindUrl_ = token.code == ZENDO_URL;
}

void LinkSchemeDetector::url(std::string_view text, const zendo_link_info& link) {
  const bool isShown = link.side > 0 && link.kind == kInText;
  // Must run before isTarget_ is set anew, as it still tells of the previous URL. A shown URL
  // clears it, so a target is compared with the very next URL or with none.
  if (isShown && isTarget_ &&
      (hostOf(text) != hostOf(lastTarget_) || schemeOf(text) != schemeOf(lastTarget_))) {
    ++mismatches_;
  }
  isTarget_ =
      (link.side == kInAnchor && link.kind == kHref) || (link.side == kOutsideHtml && link.kind == kInText);
  if (isTarget_) lastTarget_ = text;
  scheme_ = countsScheme(link.kind) ? schemeOf(text) : 0;
}

bool LinkSchemeDetector::addHost(std::string_view host) {
  if (host.size() > kLongestHost) return false;
  auto found = hosts_.find(host);
  if (found == hosts_.end()) found = hosts_.emplace(host, 0).first;
  found->second |= scheme_;
  if (hosts_.size() <= capacity_) return true;
  // Must be known before the erase, which may take the new host itself: with capacity 2 and b, c
  // held, a is dropped at once and false returned.
  const bool isKept = found != hosts_.begin();
  hosts_.erase(hosts_.begin());
  return isKept;
}

cnt_verdict LinkSchemeDetector::verdict() const {
  unsigned sorts = 0;  // a host has one scheme, the other, or both
  // The schemes are 1, 2 or 3 here, so two bits set mean hosts that differ. One sign gives 75, all
  // three 95.
  for (const auto& [host, schemes] : hosts_) sorts |= 1u << schemes;
  const int signs = (std::popcount(sorts) > 1) + leadsToNumber_ + (mismatches_ > 0);
  return {CNT_PHISH, signs > 0 ? 65 + 10 * signs : 0};
}

}  // namespace Quellex
