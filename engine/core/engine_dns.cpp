/*
 * Resolves one name while the caller waits, and returns the first address found or nothing.
 */
#include "engine/core/engine_dns.h"

namespace Quellex {

std::optional<uint32_t> EngineDns::firstAddress(const std::string& name) {
  QXDnsQuery query(name);
  client_.resolve({&query, 1}, std::chrono::seconds(5));
  return query.addresses.empty() ? std::nullopt : std::optional(query.addresses[0]);
}

}  // namespace Quellex
