#pragma once

#include <atomic>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "engine/base/published.h"
#include "engine/sender/dkim_glue.h"
#include "engine/sender/dns_inquiry.h"
#include "engine/sender/lists/auto_ignore.h"
#include "engine/sender/lists/greylist.h"
#include "engine/sender/lists/unknown_domains.h"
#include "engine/sender/sender_policy.h"

namespace Quellex {

// What the checks of a sender need of an engine for longer than one message. Any thread may call anything.
class SenderServices {
 public:
  // Both must outlive it.
  SenderServices(const SiteSettings& site, QXLog& log) : site_(site), log_(log) {}

  // Takes the options anew. What was remembered in files is read when it is first wanted.
  void configure(const EngineSettings& settings);
  // Writes what is remembered.
  void save(const EngineSettings& settings);
  void pruneUnknownDomainCache(const EngineSettings& settings);
  // Saves the map of the relays as well.
  void updateIgnoreList(const EngineSettings& settings);

  std::shared_ptr<const SenderPolicy> policy() const { return policy_.get(); }
  std::optional<std::string> spfListRecord(std::string_view domain) const;

  // Whether the options want a table of countries and there is none yet. The first one stays.
  bool lacksCountries(const EngineSettings& settings) const;
  // False when the file holds no table; the one in force stays.
  bool loadCountries(const std::string& path);
  // Null without one.
  std::shared_ptr<const QXCountryTable> countries() const { return countries_.get(); }

  const QXDkimGlue& dkim() const { return dkim_; }
  QXAutoIgnore& autoIgnore() { return autoIgnore_; }
  qxGreylist& greylist() { return greylist_; }
  UnknownDomainCache& unknownDomains() { return unknownDomains_; }
  SilentLists& silentLists() { return silentLists_; }

 private:
  void configureAutoIgnore(const EngineSettings& settings);
  void saveAutoIgnore(const EngineSettings& settings);

  const SiteSettings& site_;
  QXLog& log_;
  Published<SenderPolicy> policy_;
  Published<QXCountryTable> countries_{nullptr};
  const QXDkimGlue dkim_;
  SilentLists silentLists_;

  QXAutoIgnore autoIgnore_{log_};
  qxGreylist greylist_;
  UnknownDomainCache unknownDomains_;
  // What was never read must not replace its file.
  std::atomic<bool> autoIgnoreRead_ = false;
  std::atomic<bool> greylistRead_ = false;
  std::atomic<bool> unknownDomainsRead_ = false;
};

}  // namespace Quellex
