#include "engine/sender/lists/host_lists.h"

#include <algorithm>

#include "engine/options/derived_lists.h"
#include "engine/sender/lists/name_forms.h"

namespace Quellex {

IpList::IpList(std::string_view text) {
  for (const std::string_view item : splitViews(text, ",")) {
    const auto range = parseRange(item);
    if (!range || range->end < range->start) continue;
    takeOut(ranges_, range->start, range->end);
    ranges_.insert(*range);
  }
}

DomainSet::DomainSet(std::string_view text) {
  for (const std::string& item : commaItems(text)) domains_.insert(item.substr(item.starts_with('@')));
}

bool DomainSet::contains(std::string_view host) const {
  return !domains_.empty() && std::ranges::any_of(domainAndParents(host), [&](std::string_view form) {
    return (form == host || form.find('.') != form.npos) && domains_.contains(form);
  });
}

}  // namespace Quellex
