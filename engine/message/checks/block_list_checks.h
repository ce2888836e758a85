#pragma once

#include <vector>

#include "engine/message/checks/hearing.h"
#include "engine/sender/block_list.h"
#include "engine/sender/dns_inquiry.h"

namespace Quellex {

// What the block lists say about the sending hosts, the links and the text of one message.
class BlockListChecks {
 public:
  // Adds its questions.
  BlockListChecks(Hearing& hearing, int32_t score, std::vector<QXDnsQuery>& queries);

  // Reads their answers. Those may want one more question, which is added as well.
  void judge(DnsInquiry& inquiry, std::vector<QXDnsQuery>& queries);

 private:
  void addEvidence(const char* source, const ListVerdict& verdict);
  void noteShapes(const ListVerdict& verdict, Assertion what);
  void checkDigests(DnsInquiry& inquiry, std::vector<QXDnsQuery>& queries);
  void checkUnknownDomains(const ListVerdict& links);
  void capPinkMessage(const ListVerdict& links);

  Hearing& hearing_;
  bool asked_ = false;
  bool askedLbl_ = false;
};

}  // namespace Quellex
