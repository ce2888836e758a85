/*
 * Forms the name to be asked from the trimmed name, the mode and the zone.
 */
#include "engine/sender/dns_query.h"

#include "engine/base/text.h"

namespace Quellex {

QXDnsQuery::QXDnsQuery(std::string_view nameToAsk, std::string listZone, int nameMode, int recordType,
                       std::string label, const void* owner)
    : userData(owner),
      name(trimmed(nameToAsk)),
      tag(std::move(label)),
      zone(std::move(listZone)),
      mode(nameMode),
      type(recordType) {
  // With a mode that is none of the three, queryName stays empty.
  if (mode == plain || mode == domainList) queryName = name;
  if (mode == addressList) reverseLabels(queryName, name);
  if (mode == addressList || mode == domainList) {
    (queryName += '.') += zone;
    // Overrides whatever record type the caller gave.
    type = a;
  }
}

}  // namespace Quellex
