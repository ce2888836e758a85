#pragma once

#include <string>
#include <vector>

#include "engine/sender/dns_query.h"

namespace Quellex {

// What the checks of the sender tell beside their points. An item is empty when its check did not run.
struct SenderFindings {
  std::string countryList() const;
  // Each question and its answer.
  std::string dnsInfo() const;

  std::vector<std::string> countries;  // one for each sending host, empty where it is not known
  std::string spfStatus;
  std::string dkimInfo;
  std::string rblSummary;
  std::string lblSummary;
  std::string digestTotal;
  std::string digestOfTypeZero;
  std::string digestOfTypeThree;
  std::vector<QXDnsQuery> queries;
};

}  // namespace Quellex
