#pragma once

#include <array>
#include <vector>

#include "engine/base/mutex.h"
#include "engine/update/xml_rpc.h"

namespace Quellex {

// The user's reports about senders, until they are sent to the rule server. There are two kinds:
// the action 0, and any other. Any thread may call; nobody waits while another sends.
class QXReportQueue {
 public:
  explicit QXReportQueue(const QXXmlRpc& client) : client_(client) {}

  void push(int action, SenderReport report) {
    (*reports_.write())[action != 0].push_back(std::move(report));
  }

  // Sends those of that kind in one call, if there are any. They are gone whatever the server says.
  void flush(int action) {
    const auto reports = std::exchange((*reports_.write())[action != 0], {});
    if (!reports.empty()) client_.reportBlockAllowSender(action, reports);
  }

 private:
  const QXXmlRpc& client_;
  Guarded<std::array<std::vector<SenderReport>, 2>> reports_;
};

}  // namespace Quellex
