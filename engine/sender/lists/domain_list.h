#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "engine/base/cached_table.h"

namespace Quellex {

class gzbf;

// The reputation of domains, two numbers for each. Nothing locks here: fill it before others read it.
class QXDomainList {
 public:
  struct Numbers {
    uint16_t first;
    uint16_t second;

    int32_t weight() const { return static_cast<int16_t>(first); }
    bool operator==(const Numbers&) const = default;
  };

  explicit QXDomainList(StoreCache cache = nullptr) : table_(std::move(cache)) {}

  // An entry holds for the domain and those below it; written with a leading dot, for the domain alone.
  bool add(std::string_view name, int32_t first, int32_t second);
  bool remove(std::string_view name);

  // The entry of a name in lower case, or that of its nearest listed parent.
  std::optional<Numbers> lookup(std::string_view name) const;

  void writeText(gzbf& file) const;
  void exportCdb(QXCdbWriter& writer) const { table_.exportCdb(writer); }

 private:
  CachedTable table_;
};

}  // namespace Quellex
