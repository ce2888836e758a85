#pragma once

#include <memory>
#include <string>

#include "engine/base/text.h"
#include "engine/sender/block_list.h"
#include "engine/sender/lists/country_table.h"
#include "engine/sender/lists/domain_list.h"
#include "engine/sender/lists/host_lists.h"
#include "engine/sender/lists/pink_domain.h"
#include "engine/sender/lists/reputation.h"
#include "engine/sender/lists/spoof_check.h"
#include "engine/sender/spf/spf_store.h"

namespace Quellex {

class QXLog;
struct SiteSettings;

// What the options say about senders, in the form that scoring reads. Made anew at every reload.
struct SenderPolicy {
  SenderPolicy() = default;  // has nothing against anybody
  SenderPolicy(const EngineSettings& settings, const SiteSettings& site, QXLog& log);

  IpList blockedIps, approvedIps, ignoredIps, lblSkipIps;
  DomainSet blockedDomains, approvedDomains, ignoredDomains;
  QXDnsBlockList rbl, lbl, dnsbl;
  QXSpfStore spfList;
  QXSpoofCheck spoofedSenders;
  CountryOffsets countryOffsets;
  TextMap<std::string> dkimKeys;  // key records by their DNS names in lower case

 private:
  void applyDnsListDefaults(const EngineSettings::BlockLists& lists, const std::string& makersDomain);
};

// What the rule files say about senders. A store that is switched off is empty; none is null.
struct SenderStores {
  std::shared_ptr<const Reputation> reputation = std::make_shared<Reputation>();
  std::shared_ptr<const QXDomainList> domains = std::make_shared<QXDomainList>();
  std::shared_ptr<const QXPinkDomain> pink = std::make_shared<QXPinkDomain>();
  std::shared_ptr<const QXSpoofCheck> newsletters = std::make_shared<QXSpoofCheck>();
  std::shared_ptr<const QXSpfStore> spf = std::make_shared<QXSpfStore>();

  // From 1 for the best to 99 for the worst; 50 when nothing is known.
  unsigned getReputeIP(std::string_view address) const;
  unsigned getReputeDomain(std::string_view url) const;
};

}  // namespace Quellex
