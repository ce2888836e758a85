#pragma once

#include <array>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "engine/dns/wire/codes.h"

namespace Quellex {

// Under which zones each block-list type is asked. Every other type is asked once, under zone 0, which
// stands for none. A map that failed to be read has no zones at all, not even that one.
struct orvel_zonesmap {
  explicit orvel_zonesmap(size_t most = 8) : zones_per_type(most) {}

  // Indexes into `names`.
  std::span<const int> zones_of(int queryType) const;

  size_t zones_per_type;
  std::vector<std::string> names = {"GLOBAL LOOKUP"};
  std::array<std::vector<int>, 1 + BL_NS - BL_IP + 1> lists = {{{0}}};  // the global one, then by type
};

// All give the codes of the look-up service.

// ORVEL_NO_MEMORY when the type has all the zones that it may.
int orvel_zonesmap_add_zone(orvel_zonesmap& map, int queryType, std::string_view zone);
// "IP" for BL_IP; empty for a type that has no list of its own.
std::string_view orvel_zonesmap_section_name(int queryType);

// The text form: "#" and a section's name, its zones one to a line, an empty line.
int orvel_zonesmap_init_cfg(orvel_zonesmap& map, const std::string& path);
int orvel_zonesmap_save_cfg(const orvel_zonesmap& map, const std::string& path);

// The binary form: the names, then the lists, in words of 32 bits with the lowest byte first.
int orvel_zonesmap_init_bin(orvel_zonesmap& map, std::string_view bytes);
std::string orvel_zonesmap_save_bin(const orvel_zonesmap& map);

}  // namespace Quellex
