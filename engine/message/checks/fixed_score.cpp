#include "engine/message/checks/fixed_score.h"

#include "engine/base/checksummed_text.h"
#include "engine/base/site_settings.h"
#include "engine/base/text.h"
#include "engine/sender/lists/address_lists.h"

namespace Quellex {
namespace {

// The score that this system wrote into the header when it saw the message before. Its digest
// proves that, provided that the site has a word of its own: anybody knows the default.
std::optional<unsigned> scoreInHeader(const MessageRecord& record, const SiteSettings& site) {
  if (site.digestWord == SiteSettings().digestWord) return {};
  const std::string* written = record.header("X-Quellex-Score");
  const std::string* digest = record.header("X-Quellex-1");
  const std::string* date = record.header("Date");
  int32_t score;
  if (!written || !digest || !date || stringToLong(trimmed(*written), score) != 0 || score < 0 ||
      score > 100) {
    return {};
  }
  const std::string sealed = intToString(score) + std::string(trimmed(*date)) + site.digestWord;
  if (trimmed(*digest) != md5Hex(sealed)) return {};
  return static_cast<unsigned>(score);
}

// An address below the sender's may be his invention: it can block, but not approve.
std::optional<Verdict> scoreByAddress(const MessageRecord& record, const SenderPolicy& policy) {
  for (const SendingHost& host : record.sendingHosts) {
    if (host.ipv4 == 0) continue;
    if (&host == record.senderHost() && policy.approvedIps.contains(host.ipv4))
      return fixedVerdict(0, "list", "approved address " + host.address);
    if (policy.blockedIps.contains(host.ipv4))
      return fixedVerdict(100, "list", "blocked address " + host.address);
  }
  return {};
}

}  // namespace

std::optional<Verdict> fixedScore(const MessageRecord& record, const LearntMessage& learnt,
                                  const SenderPolicy& policy, const EngineServices& engine) {
  switch (engine.addressLists().checkSenders(learnt.senders)) {
    case SenderListing::approved:
      return fixedVerdict(0, "list", "approved sender");
    case SenderListing::blocked:
      return fixedVerdict(100, "list", "blocked sender");
    case SenderListing::none:
      break;
  }
  if (engine.addressLists().isApprovedRecipient(learnt.recipients)) {
    return fixedVerdict(0, "list", "approved recipient");
  }
  if (auto verdict = scoreByAddress(record, policy)) return verdict;
  if (const auto score = scoreInHeader(record, engine.site())) {
    return fixedVerdict(*score, "header", "scored before");
  }
  return {};
}

}  // namespace Quellex
