/*
 * Puts one message to the block lists and turns their answers into evidence, findings and
 * assertions. The constructor appends questions for sender, sending hosts and link domains to a
 * list that may already hold others. The caller has to get them answered before it calls judge,
 * which reads the verdicts from the same list. Depending on those, judge sends one more question
 * itself, about the digests of the text, and waits for it.
 */
#include "engine/message/checks/block_list_checks.h"

#include <algorithm>
#include <ctime>

#include "engine/base/log.h"
#include "engine/message/checks/sender_checks.h"
#include "engine/sender/sender_services.h"
#include "engine/zendo/digest/calculation.h"

namespace Quellex {
namespace {

// The domains of links for which the lists are asked, each once, in the order of the text.
std::vector<std::string> domainsToAsk(const MessageRecord& record, const SenderPolicy& policy) {
  std::vector<std::string> domains;
  TextSet seen;
  for (const Link& link : record.links) {
    // Approval goes by the full host but the question by the domain, so one approved host doesn't
    // spare the other hosts of its domain.
    if (policy.approvedDomains.contains(link.host) || policy.ignoredDomains.contains(link.host)) continue;
    if (seen.insert(link.domain).second) domains.push_back(link.domain);
  }
  return domains;
}

// A question has room for three. Of all four the tags say least: every mail of one template has the same.
std::vector<sblp_digest> digestsOf(const MessageRecord& record) {
  std::vector<sblp_digest> digests;
  for (const auto& [metric, hex] : record.digests) {
    // The HTML digest is dropped just when the set is complete; with fewer than FL_METRICS there
    // is room for it.
    if (metric != FL_METRIC_HTML || record.digests.size() < FL_METRICS) digests.push_back({metric, hex});
  }
  return digests;
}

// Logs what the maker's lists tell beside their points.
void logFlags(QXLog& log, const char* source, const ListVerdict& verdict) {
  constexpr int32_t kLevel = 8;
  // A negative authentication counts as nothing told. The verdict flag alone doesn't cause a line
  // either.
  if (log.verboseLevel() < kLevel ||
      (verdict.authentication < 0 && !verdict.listFlag && verdict.countries.empty()))
    return;
  std::string countries;
  joinStrings(countries, verdict.countries, ",");
  debugLog(log, kLevel, "%s tells: authentication %d, verdict flag %d, list flag %d, countries (%s)\n",
           source, verdict.authentication, verdict.verdictFlag, verdict.listFlag, countries.c_str());
}

// True when one of the rules that recognise a login is among the rule ids noted for this message.
bool senderLoggedIn(const Hearing& hearing) {
  const auto& hit = hearing.learnt.ruleIds;
  return std::ranges::any_of(hearing.rules.ruleSet.smtpAuthRules, [&](const QXRule* rule) {
    return std::ranges::find(hit, rule->id) != hit.end();
  });
}

}  // namespace

BlockListChecks::BlockListChecks(Hearing& hearing, int32_t score, std::vector<QXDnsQuery>& queries)
    : hearing_(hearing) {
  const MessageRecord& record = hearing.record;
  const SenderPolicy& policy = hearing.policy;
  // The list may hold questions of others, so its growth, not its size, tells whether this message
  // asked anything.
  const size_t before = queries.size();
  if (policy.lbl.hasServers() && record.senderHost()) {
    const int32_t mode =
        hearing.settings.sender.enable_livefeed_sender_repute ? hearing.settings.blockLists.sbl_mode : 0;
    policy.lbl.addLblQueries(record.senderHost()->address, policy.lblSkipIps, record.envelope.sender,
                             record.fromAddress(), mode, queries);
    // Has to be taken before the other lists add their questions, or those would count as asked
    // here too.
    askedLbl_ = queries.size() > before;
  }
  if (policy.rbl.hasServers()) {
    std::vector<std::string> addresses;
    for (const SendingHost& host : record.sendingHosts) addresses.push_back(host.address);
    policy.rbl.addRblQueries(addresses, policy.lblSkipIps, score, queries);
  }
  if (policy.dnsbl.hasServers()) policy.dnsbl.addDnsblQueries(domainsToAsk(record, policy), score, queries);
  asked_ = queries.size() > before;
  // Notes whether a sending host was found, even if no question came of it.
  if (policy.lbl.hasServers() || policy.rbl.hasServers())
    hearing.assertions.emplace_back(Assertion::senderIpCount, record.senderHost());
}

void BlockListChecks::judge(DnsInquiry& inquiry, std::vector<QXDnsQuery>& queries) {
  const bool forced = hearing_.settings.blockLists.force_msgbl;
  // With force_msgbl the digests are asked for even when the constructor had nothing to ask.
  if (!asked_ && !forced) return;
  const SenderPolicy& policy = hearing_.policy;
  const SendingHost* sender = hearing_.record.senderHost();
  const ListVerdict hosts = policy.rbl.rblResult(queries, sender ? sender->address : "");
  const ListVerdict senders = policy.lbl.lblResult(queries, senderLoggedIn(hearing_));
  const ListVerdict links = policy.dnsbl.dnsblResult(queries);
  addEvidence("rbl", hosts);
  addEvidence("lbl", senders);
  addEvidence("dnsbl", links);
  noteShapes(senders, Assertion::lblAnswerShape);
  noteShapes(links, Assertion::dnsblAnswerShape);
  if (!senders.countries.empty()) takeSenderCountry(hearing_, senders.countries.front());
  checkUnknownDomains(links);
  capPinkMessage(links);
  // Comes after the verdicts, since an answer about the sender or the links can request the
  // digests. The question is appended to the same list, whose earlier answers have all been read
  // by now.
  if (forced || senders.digestWanted || links.digestWanted) checkDigests(inquiry, queries);

  SenderFindings& findings = hearing_.senderFindings;
  if (asked_) findings.rblSummary = summaryOf({&hosts, &senders, &links});
  if (askedLbl_) findings.lblSummary = senders.summary();
}

void BlockListChecks::addEvidence(const char* source, const ListVerdict& verdict) {
  for (const auto& [text, offset] : verdict.hits) hearing_.add(source, text, offset, "listed");
  for (const std::string& zone : verdict.unanswered) hearing_.addUnanswered(source, zone);
  logFlags(hearing_.engine.log(), source, verdict);
}

void BlockListChecks::noteShapes(const ListVerdict& verdict, Assertion what) {
  // A link answer is expected to have one address, a sender answer two. Each shape is recorded as
  // an assertion, but only the unexpected ones are logged.
  const bool ofLinks = what == Assertion::dnsblAnswerShape;
  QXLog& log = hearing_.engine.log();
  for (const auto& [addresses, asExpected] : verdict.shapes) {
    hearing_.assertions.emplace_back(what, asExpected);
    if (asExpected) continue;
    debugLog(log, 8, "ASSERTION_ERROR_LOG: %s response doesn not have %d-A record. response.size=%zu\n",
             ofLinks ? "dnsbl" : "lbl8", ofLinks ? 1 : 2, addresses.size());
    for (size_t i = 0; i < addresses.size(); ++i) {
      debugLog(log, 8, "ASSERTION_ERROR_LOG: %s Response %zu = %d\n", ofLinks ? "DNSBL" : "LBL8", i,
               static_cast<int32_t>(addresses[i]));
    }
  }
}

void BlockListChecks::checkDigests(DnsInquiry& inquiry, std::vector<QXDnsQuery>& queries) {
  const auto digests = digestsOf(hearing_.record);
  const size_t before = queries.size();
  hearing_.policy.lbl.addMsgblQuery(digests, queries);
  // Covers just the question added here, so earlier ones aren't sent again. The span points into
  // the vector, which must not grow while it is in use.
  const auto question = std::span(queries).subspan(before);
  if (question.empty()) return;
  // Must precede ask: what has been sent can't be held back any more.
  hearing_.engine.senders().silentLists().holdBack(question, std::chrono::steady_clock::now());
  inquiry.ask(question);

  const ListVerdict verdict = hearing_.policy.lbl.msgblResult(question);
  addEvidence("msgbl", verdict);
  SenderFindings& findings = hearing_.senderFindings;
  findings.digestTotal = intToString(verdict.total());
  for (const auto& [kind, digest] : digests) {
    if (kind == FL_METRIC_ALL) findings.digestOfTypeZero = digest;
    if (kind == FL_METRIC_WINDOW) findings.digestOfTypeThree = digest;
  }
}

// Spam comes from domains that were registered minutes ago. One that stays unknown is only rare.
void BlockListChecks::checkUnknownDomains(const ListVerdict& links) {
  const auto& options = hearing_.settings.unknownDomains;
  if (!options.enable_unknowndomain_check) return;
  UnknownDomainCache& cache = hearing_.engine.senders().unknownDomains();
  const int64_t now = std::time(nullptr);
  const std::string* young = nullptr;
  for (const auto& [domain, unknown] : links.unknownDomains) {
    // The lists know the domain by now, so its first sighting no longer matters.
    if (!unknown) {
      cache.forget(domain);
      continue;
    }
    // Without permission to teach, the cache is only read, and a domain it doesn't have counts as
    // first seen now, with an age of 0.
    const int64_t first = hearing_.mayTeach ? cache.see(domain, now) : cache.firstSeen(domain).value_or(now);
    // Times are in seconds: first seen at 1000, now 1300 and a delay of 600 make it young. Only
    // the first young domain is reported, but the loop goes on so that the cache learns of the
    // others.
    if (now - first < options.unknowndomain_delay && !young) young = &domain;
  }
  if (young) hearing_.add("dnsbl", *young, options.unknowndomain_offset, "unknown domain");
}

void BlockListChecks::capPinkMessage(const ListVerdict& links) {
  if (!hearing_.settings.analysis.enable_pinkcap || links.pinkDomains.empty()) return;
  const TextSet pink(links.pinkDomains.begin(), links.pinkDomains.end());
  // A single link elsewhere lifts the cap, or a spammer could hide one behind well-known places.
  if (!std::ranges::all_of(hearing_.record.links,
                           [&](const Link& link) { return EngineServices::lookupPinkUrl(link.host, pink); }))
    return;
  // With a threshold of 50 the whole score is held to 49. The minimum keeps a stricter limit that
  // is already set. The evidence below has no points and just explains the result.
  hearing_.limits.whole = std::min(hearing_.limits.whole, hearing_.spamThreshold - 1);
  hearing_.add("dnsbl", {}, 0, "all links lead to known places, so it stays below the threshold");
}

}  // namespace Quellex
