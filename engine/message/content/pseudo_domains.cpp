/*
 * Collects the patterns and names of hosters, builds them into one shared context, and adds the
 * domains it derives to a message. The list must be complete before the context is built from it,
 * as the context takes no later changes. A message's URLs are converted first, then those links
 * whose hosts no URL named; what remains after known domains are removed goes into both links and
 * findings.
 */
#include "engine/message/content/pseudo_domains.h"

#include "engine/base/log.h"
#include "engine/base/text.h"
#include "engine/kalto/domains/hoster_language.h"
#include "engine/message/record/message_record.h"
#include "engine/zendo/text/feature_types.h"

namespace Quellex {
namespace {

// Empty for none.
std::string pseudoDomainOf(const kaltodom& context, std::string_view url, QXLog& log) {
  constexpr size_t kLongest = 200;
  constexpr int kLevel = 8;
  const kaltodom_result result = kaltodom_check_url(context, url);
  std::string domain = result.domain.substr(0, kLongest);
  if (!domain.empty()) {
    debugLog(log, kLevel, "Inserting pseudo domain :%s:hoster_type:%d:\n", domain.c_str(), result.rule);
  } else if (log.verboseLevel() >= kLevel) {
    // The level is asked first to save the copy of the URL that only this line needs.
    debugLog(log, kLevel, "Pseudo domain conversion failed for: %s:hoster_type:%d:\n",
             std::string(url).c_str(), result.rule);
  }
  toLower(domain);  // as all domains are
  return domain;
}

}  // namespace

void HosterList::line(const RuleLine& line) {
  const std::string name = lowered(line.field(2));
  if (line.is("ehosters", 3)) {
    if (line.adds()) excluded.insert(name);
    if (line.removes()) excluded.erase(name);
  } else if (line.is("code", 5)) {
    if (line.adds())
      codes[line.number(2)] = {std::string(trimmed(line.field(3))), std::string(trimmed(line.field(4)))};
    if (line.removes()) codes.erase(line.number(2));
  } else if (line.is("hosters", 4) || (line.is("hst", 4) && isForEngine(line.field(4)))) {
    if (line.adds()) hosters[name] = line.number(3);
    const auto known = hosters.find(name);
    // A removal must name the code too: once a hoster was moved from code 3 to code 5, removing it
    // with 3 changes nothing.
    if (line.removes() && known != hosters.end() && known->second == line.number(3)) hosters.erase(known);
  }
}

// "lowest:highest", of which the second or both may be missing.
bool HosterList::isForEngine(const std::string& versions) const {
  const auto ends = splitViews(versions, ":");
  return (ends.empty() || engineVersion_ >= versionToInt(ends[0])) &&
         (ends.size() < 2 || engineVersion_ <= versionToInt(ends[1]));
}

std::string HosterList::dump() const {
  std::string lines;
  for (const auto& [id, code] : codes) {
    lines += formatString("+,code,%d,%s,%s\n", id, escapeField(code.first).c_str(),
                          escapeField(code.second).c_str());
  }
  // Lines with a version range come out as plain ones, since only those for this engine were kept.
  for (const auto& [name, id] : hosters)
    lines += formatString("+,hosters,%s,%d\n", escapeField(name).c_str(), id);
  for (const std::string& name : excluded)
    lines += formatString("+,ehosters,%s\n", escapeField(name).c_str());
  return lines;
}

QXPseudoDomains::QXPseudoDomains(const HosterList& list, int pcreMatchLimit, QXLog& log) {
  auto context = std::make_shared<kaltodom>();
  context->match_limit = static_cast<uint32_t>(pcreMatchLimit);
  for (const auto& [id, code] : list.codes) {
    if (kaltodom_update_line(*context, id, code.first, code.second) != KALTODOM_OK) {
      debugLog(log, 6, "Pseudodomain error: failed during updates\nCode %d can't be built\n", id);
    }
  }
  for (const auto& [name, id] : list.hosters) {
    // Exclusions apply here and not while reading, so they may stand before or behind the hoster's
    // own line.
    if (!list.excluded.contains(name)) kaltodom_add_hoster(*context, name, id);
  }
  context_ = std::move(context);
}

void QXPseudoDomains::addTo(MessageRecord& record, QXLog& log) const {
  if (!context_) return;
  std::map<std::string, uint16_t> found;  // with the part that names it first
  std::set<std::string_view> urlHosts;
  for (const MessageRecord::Token& token : record.tokens) {
    if (token.code != ZENDO_URL || token.place != MessageRecord::Place::body) continue;
    // When several tokens give one domain, emplace keeps the part of the first.
    found.emplace(pseudoDomainOf(*context_, urlWithoutUser(record.text(token)), log), token.part);
    urlHosts.insert(parseUrl(record.text(token)).host);
  }
  // Mail programs make links of bare host names too.
  for (const Link& link : record.links) {
    // A host that is the bare domain has no name in front to tell a user by, and a host seen in a
    // URL was converted above with the whole URL.
    if (link.host == link.domain || urlHosts.contains(link.host)) continue;
    found.emplace(pseudoDomainOf(*context_, "http://" + link.host, log), link.part);
  }
  // Failed conversions left an empty name.
  found.erase("");
  // Domains that the message links to anyway aren't added twice, nor are those of an earlier call
  // for the same record.
  for (const Link& link : record.links) found.erase(link.domain);
  for (const auto& [domain, part] : found) {
    record.links.push_back({domain, domain, part});
    record.findings.pseudoDomains.push_back(domain);
  }
}

}  // namespace Quellex
