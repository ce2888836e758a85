/*
 * Asks the rule server, through the engine, whether a message was sent to many, and adds fixed
 * points if it was. checkBulk builds the question from the record, the learnt fingerprints and the
 * evidence so far, so it has to run after the checks whose points it passes on.
 */
#include "engine/message/checks/bulk_check.h"

#include "engine/base/checksummed_text.h"
#include "platform/host_name.h"

namespace Quellex {
namespace {

constexpr int32_t kBulkPoints = 20;

double pointsOf(std::string_view source, const Hearing& hearing) {
  double sum = 0;
  for (const Evidence& evidence : hearing.evidence) sum += evidence.source == source ? evidence.points : 0;
  return sum;
}

}  // namespace

// The domains are joined as "a.com,b.com" and digested, without their counts. No links give an
// empty text rather than the digest of nothing.
std::string urlFingerprintOf(const MessageRecord& record) {
  std::string names;
  for (const auto& [domain, count] : record.linkDomains()) names += (names.empty() ? "" : ",") + domain;
  return names.empty() ? "" : md5Hex(names);
}

SenderReport reportOf(std::string_view sender, std::string fingerprint, std::string urlFingerprint,
                      const MessageRecord& record) {
  SenderReport report{std::string(sender), std::move(fingerprint), std::move(urlFingerprint),
                      record.linkDomains()};
  for (const SendingHost& host : record.sendingHosts) report.ips.push_back(host.address);
  return report;
}

void checkBulk(Hearing& hearing) {
  const auto& server = hearing.settings.server;
  // Nothing is sent if network checks are off or the host in use is marked invalid.
  if (!server.networkChecks || platform::isInvalidHost(server.hostInUse)) return;
  // Taken once, so that the score that passes the threshold is also the one the server is told.
  const int32_t score = hearing.scoreSoFar();
  if (!hearing.settings.analysis.netcheck_threshold.holds(score)) return;

  const MessageRecord& record = hearing.record;
  // Computed from the message's learnt data and the current rules. It may come back empty, hence
  // the neutral value below.
  const auto probability =
      hearing.engine.computeRuleHistoryProbability(hearing.learnt, hearing.rules.ruleSet.rules);
  BulkQuestion question{
      .message = reportOf(record.fromAddress(), hearing.learnt.fingerprint, urlFingerprintOf(record), record),
      .fuzzyFingerprint = hearing.learnt.fuzzyFingerprint,
      .rulePoints = pointsOf("rule", hearing),
      .score = score,
      .learntProbability = probability.value_or(0.5),  // which says nothing
      .usesLearning = hearing.wordsTrained};
  const auto answer = hearing.engine.checkBulk(std::move(question), hearing.time.remaining());
  // A missing answer is recorded as unanswered; one with a bulk of 0 adds nothing.
  if (!answer) {
    hearing.addUnanswered("bulk", {});
  } else if (answer->bulk > 0) {
    hearing.add("bulk", {}, kBulkPoints, "sent to many");
  }
}

}  // namespace Quellex
