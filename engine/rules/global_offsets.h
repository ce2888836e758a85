#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <utility>

#include "engine/base/cached_table.h"
#include "engine/base/text.h"

namespace Quellex {

// The points that the rule server gives to single messages, by fingerprint. Nothing locks here: fill it
// before others read it.
class GlobalOffsets {
 public:
  explicit GlobalOffsets(StoreCache cache = nullptr) : table_(std::move(cache)) {}

  // Gives a message this offset. 0 removes the old one.
  void set(std::string fingerprint, int32_t offset) {
    toLower(fingerprint);
    table_.assign(std::move(fingerprint),
                  offset == 0 ? CachedTable::Values() : CachedTable::Values{intToString(offset)});
  }
  // The offset of a message, 0 for an unknown one.
  int32_t getGlobalOffset(std::string_view fingerprint) const {
    return leadingInt(table_.find(fingerprint).value_or(""));
  }

  // All offsets, for writing them to a file.
  const CachedTable& table() const { return table_; }

 private:
  CachedTable table_;
};

}  // namespace Quellex
