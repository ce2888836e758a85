#pragma once

#include <optional>
#include <string>
#include <vector>

#include "engine/message/checks/hearing.h"
#include "engine/sender/dkim_glue.h"
#include "engine/sender/dns_inquiry.h"
#include "engine/sender/spf/spf_store.h"

// Whether a domain stands behind the message. Each check adds its first questions when it is made; it does
// nothing at all unless it is `wanted` and switched on.
namespace Quellex {

// Checks the SPF record of the envelope sender's domain, else that of the HELO name; never that of From.
class SpfCheck {
 public:
  SpfCheck(Hearing& hearing, bool wanted, std::vector<QXDnsQuery>& queries);

  // Waits for the first questions, and asks what follows from them.
  void evaluate(DnsInquiry& inquiry, DnsInquiry::Batch first);
  // Moves all its questions to `queries`. Gives the points of a fail or softfail, else 0.
  int32_t judge(std::vector<QXDnsQuery>& queries);

 private:
  bool choosePolicy();
  void run(std::vector<QXDnsQuery>& queries);

  Hearing& hearing_;
  SpfIdentity identity_ = SpfIdentity::sender;
  std::optional<QXSpfCheck> check_;
  QXSpfEntry entry_;
  bool published_ = false;  // in place of the entry's record
  std::optional<SpfResult> result_;
  std::vector<QXDnsQuery> asked_;
};

class DkimCheck {
 public:
  DkimCheck(Hearing& hearing, bool wanted, std::vector<QXDnsQuery>& queries);

  // A good signature of the author's domain takes back what SPF gave: the mail was forwarded.
  void judge(const std::vector<QXDnsQuery>& queries, int32_t spfPoints);

 private:
  dkim_status keyOf(const std::string& name, const std::vector<QXDnsQuery>& queries,
                    std::string& record) const;

  Hearing& hearing_;
  std::optional<DkimVerification> verification_;
};

}  // namespace Quellex
