#pragma once

#include <map>
#include <string_view>

#include "engine/dns/wire/name.h"

namespace Quellex {

// The zones under which many keys of a cache lie, each kept once under a small number for as long as
// a key refers to it.
class dns_name_table {
 public:
  static constexpr int kHighestId = 0x3fff;  // what a reference in a key can hold

  struct Zone {
    dns_name name;
    int references = 0;
  };

  // Counts a reference. A new zone gets the lowest free id, from 1 up; 0 when none is left.
  int add(std::string_view name);
  void release(int id);
  // Empty for an id that is not in use.
  std::string_view name(int id) const;
  const std::map<int, Zone>& zones() const { return zones_; }

 private:
  std::map<int, Zone> zones_;
  TextMap<int> ids_;
};

}  // namespace Quellex
