/*
 * Asks the rule server, through the engine, whether a message went to many, and adds points if so.
 * checkBulk first sees whether asking is allowed and useful, then packs the report and the points
 * gathered so far into one question.
 */
#include "engine/message/bulk_check.h"

#include "engine/base/checksummed_text.h"

namespace Quellex {
namespace {

constexpr int32_t kBulkPoints = 20;

double pointsOf(std::string_view source, const Hearing& hearing) {
  double sum = 0;
  for (const Evidence& evidence : hearing.evidence) sum += evidence.source == source ? evidence.points : 0;
  return sum;
}

// Joins the domains as "a.com,b.com" and digests that; how often each is linked doesn't count.
// Without domains the result is empty, not the digest of an empty text.
std::string urlFingerprint(const DomainCounts& domains) {
  std::string names;
  for (const auto& [domain, count] : domains) names += (names.empty() ? "" : ",") + domain;
  return domains.empty() ? "" : md5Hex(names);
}

}  // namespace

SenderReport reportOf(std::string sender, const MessageRecord& record, const LearntMessage& learnt) {
  SenderReport report{
      .sender = std::move(sender), .fingerprint = learnt.fingerprint, .domains = record.linkDomains()};
  report.urlFingerprint = urlFingerprint(report.domains);
  for (const SendingHost& host : record.sendingHosts) report.ips.push_back(host.address);
  return report;
}

void checkBulk(Hearing& hearing) {
  const auto& server = hearing.settings.server;
  if (!server.networkChecks || platform::isInvalidHost(server.hostInUse)) return;
  const int32_t score = hearing.scoreSoFar();
  if (!hearing.settings.analysis.netcheck_threshold.holds(score)) return;

  // The learnt points become a probability around 0.5: 30 points give 0.8, and -70 would give
  // -0.2, which is clamped to 0.
  BulkQuestion question{
      .message = reportOf(std::string(hearing.record.fromAddress()), hearing.record, hearing.learnt),
      .fuzzyFingerprint = hearing.record.fuzzyFingerprint(),
      .rulePoints = pointsOf("rule", hearing),
      .score = score,
      .learntProbability = std::clamp(0.5 + pointsOf("learnt", hearing) / 100, 0.0, 1.0),
      .usesLearning = hearing.wordsTrained};
  const auto answer = hearing.engine.checkBulk(std::move(question), hearing.time.remaining());
  // No answer is noted as such, while an answer of 0 leaves no evidence.
  if (!answer) {
    hearing.addUnanswered("bulk", {});
  } else if (answer->bulk > 0) {
    hearing.add("bulk", {}, kBulkPoints, "sent to many");
  }
}

}  // namespace Quellex
