#include "engine/sender/lists/host_lists.h"

#include <algorithm>

#include "engine/base/address_text.h"
#include "engine/base/log.h"
#include "engine/base/name_forms.h"
#include "engine/base/sender_name.h"
#include "engine/options/derived_lists.h"

namespace Quellex {

IpList::IpList(std::string_view text, HostListLog found) : found_(found) {
  for (const std::string_view item : splitViews(text, ",")) {
    const auto range = parseRange(item);
    if (range && range->start <= range->end) paint(ranges_, *range);
  }
}

bool IpList::contains(uint32_t address) const {
  const auto range = findRangeContaining(ranges_, address);
  if (range == ranges_.end()) return false;
  if (found_.log) {
    debugLog(*found_.log, 8, "FOUND ip :%s: in list type %d, start %u, end %u\n", ipToString(address).c_str(),
             found_.kind, range->start, range->end);
  }
  return true;
}

DomainSet::DomainSet(std::string_view text, HostListLog found) : found_(found) {
  for (const std::string& item : commaItems(text))
    domains_.insert(senderName(item.substr(item.starts_with('@'))));
}

bool DomainSet::contains(std::string_view host) const {
  const auto isListed = [&](std::string_view form) {
    return (form == host || form.find('.') != form.npos) && domains_.contains(form);
  };
  if (domains_.empty() || std::ranges::none_of(domainAndParents(host), isListed)) return false;
  if (found_.log)
    debugLog(*found_.log, 6, "FOUND domain :%s: in list type %d\n", std::string(host).c_str(), found_.kind);
  return true;
}

}  // namespace Quellex
