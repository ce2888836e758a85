#include "engine/message/checks/network_checks.h"

#include <algorithm>
#include <chrono>

#include "engine/message/checks/block_list_checks.h"
#include "engine/message/checks/signed_sender_checks.h"
#include "engine/sender/sender_services.h"

namespace Quellex {
namespace {

using Clock = std::chrono::steady_clock;

platform::Timeout timeLimit(const Hearing& hearing) {
  const auto& lists = hearing.settings.blockLists;
  return std::min<platform::Timeout>(std::chrono::seconds(std::max(lists.rbl_timeout, lists.dnsbl_timeout)),
                                     hearing.time.remaining());
}

}  // namespace

void runNetworkChecks(Hearing& hearing) {
  const int32_t score = scoreOf(hearing.evidence, {.content = hearing.limits.content});
  const bool inDoubt = hearing.settings.analysis.netcheck_threshold.holds(score);
  std::vector<QXDnsQuery> queries;
  BlockListChecks lists(hearing, score, queries);
  DkimCheck dkim(hearing, inDoubt, queries);
  const size_t split = queries.size();
  SpfCheck spf(hearing, inDoubt, queries);

  SilentLists& silentLists = hearing.engine.senders().silentLists();
  DnsInquiry inquiry(hearing.engine.dns(), hearing.settings.dns, timeLimit(hearing));
  if (split > 0) silentLists.holdBack(queries, Clock::now());
  auto [others, ofSpf] = inquiry.send(queries, split);
  spf.evaluate(inquiry, std::move(ofSpf));
  inquiry.finish(std::move(others));
  queries.erase(queries.begin() + static_cast<ptrdiff_t>(split), queries.end());
  silentLists.note(queries, Clock::now());

  lists.judge(inquiry, queries);
  const int32_t refused = spf.judge(queries);
  dkim.judge(queries, refused);
  hearing.senderFindings.queries = std::move(queries);
}

}  // namespace Quellex
