#include "engine/update/bulk_asker.h"

#include <algorithm>

namespace Quellex {

std::optional<BulkAnswer> BulkAsker::ask(BulkQuestion question, platform::Timeout limit) const {
  constexpr platform::Timeout kLongestWait = std::chrono::seconds(1);
  if (platform::monotonicMicroseconds() < pausedUntil_) return {};
  question.sequence = asked_++;
  const auto answer = client_.checkBulk(question, std::min(limit, kLongestWait));
  if (!answer) pausedUntil_ = platform::monotonicMicroseconds() + pause_.count();
  return answer;
}

}  // namespace Quellex
