#pragma once

#include <cstdint>
#include <string_view>

#include "engine/base/cached_table.h"
#include "engine/base/text.h"

namespace Quellex {

class gzbf;

// "Pink" places are those that wanted mail links to. The entries of their rule file are only kept, merged
// and cached; which links are pink, the lists of the network say. Fill it before others read it.
class QXPinkDomain {
 public:
  explicit QXPinkDomain(StoreCache cache = nullptr) : table_(std::move(cache)) {}

  bool add(std::string_view key, int32_t value);
  bool remove(std::string_view key) { return table_.erase(lowered(key)); }

  void writeText(gzbf& file) const;
  void exportCdb(QXCdbWriter& writer) const { table_.exportCdb(writer); }

  // Whether the set holds the URL's host (also behind a dot) or a parent of it, alone or with the
  // first folders of the path.
  static bool lookupUrl(std::string_view url, const TextSet& names);

 private:
  CachedTable table_;
};

}  // namespace Quellex
