#pragma once

#include <algorithm>
#include <cstdint>
#include <string_view>
#include <vector>

#include "engine/base/text.h"

namespace Quellex {

// Finds names in a fixed list, such as tags or domain suffixes.
class NameTable {
 public:
  // Of names, or of records with a `name`; at most 32,767. Their texts must outlive
  // the table.
  template <class List>
  explicit NameTable(const List& list) {
    for (const auto& item : list) {
      if constexpr (requires { item.name; }) {
        names_.push_back(item.name);
      } else {
        names_.push_back(item);
      }
      longest_ = std::max(longest_, names_.back().size());
    }
    size_t slots = 16;
    while (slots < names_.size() * 2) slots *= 2;
    slots_.assign(slots, 0);
    for (size_t i = 0; i < names_.size(); ++i) {
      size_t slot = hash(names_[i]);
      while (slots_[slot & (slots - 1)] != 0) ++slot;
      slots_[slot & (slots - 1)] = static_cast<uint16_t>(i + 1);
    }
  }

  // The name's place in the list, -1 when it is not there.
  int find(std::string_view name) const {
    for (size_t slot = hash(name);; ++slot) {
      const int entry = slots_[slot & (slots_.size() - 1)];
      if (entry == 0 || names_[entry - 1] == name) return entry - 1;
    }
  }
  // In any letter case, in a list of lower-case names.
  int findNoCase(std::string_view name) const {
    char lower[64];
    if (name.size() > std::min(longest_, sizeof lower)) return -1;
    std::transform(name.begin(), name.end(), lower, lowerCase);
    return find({lower, name.size()});
  }

 private:
  static size_t hash(std::string_view name) {
    uint32_t value = 2166136261u;  // FNV-1a
    for (char c : name) value = (value ^ static_cast<uint8_t>(c)) * 16777619u;
    return value ^ (value >> 15);
  }

  std::vector<std::string_view> names_;
  std::vector<uint16_t> slots_;  // place + 1; 0 is free
  size_t longest_ = 0;
};

}  // namespace Quellex
