#include "engine/dns/cache/zone_table.h"

namespace Quellex {

int dns_name_table::add(std::string_view name) {
  if (const auto known = ids_.find(name); known != ids_.end()) {
    ++zones_[known->second].references;
    return known->second;
  }
  int id = 1;
  for (auto used = zones_.begin(); used != zones_.end() && used->first == id; ++used) ++id;
  if (id > kHighestId) return 0;
  zones_[id] = {dns_name(name), 1};
  ids_.emplace(name, id);
  return id;
}

void dns_name_table::release(int id) {
  const auto zone = zones_.find(id);
  if (zone == zones_.end() || --zone->second.references > 0) return;
  ids_.erase(zone->second.name);
  zones_.erase(zone);
}

std::string_view dns_name_table::name(int id) const {
  const auto zone = zones_.find(id);
  return zone == zones_.end() ? std::string_view() : zone->second.name;
}

}  // namespace Quellex
