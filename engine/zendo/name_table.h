#pragma once

#include <cstdint>
#include <span>
#include <string_view>
#include <vector>

namespace Quellex {

// Finds names in a fixed list, such as tags or domain suffixes.
class NameTable {
 public:
  // The names must outlive the table. At most 32,767 of them.
  explicit NameTable(std::span<const std::string_view> names) : names_(names) {
    size_t slots = 16;
    while (slots < names.size() * 2) slots *= 2;
    slots_.assign(slots, 0);
    for (size_t i = 0; i < names.size(); ++i) {
      size_t slot = hash(names[i]);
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

 private:
  static size_t hash(std::string_view name) {
    uint32_t value = 2166136261u;  // FNV-1a
    for (char c : name) value = (value ^ static_cast<uint8_t>(c)) * 16777619u;
    return value ^ (value >> 15);
  }

  std::span<const std::string_view> names_;
  std::vector<uint16_t> slots_;  // place + 1; 0 is free
};

}  // namespace Quellex
