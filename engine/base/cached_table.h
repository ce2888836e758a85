#pragma once

#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "engine/base/cdb_store.h"

namespace Quellex {

// What a store held when it was last compiled; null for a store that lives in memory alone.
using StoreCache = std::shared_ptr<const QXCdbReader>;

// Values by key: those of a cache file, and in memory what has changed since. It answers the same
// wherever an entry lies. Nothing locks here: fill it before others read it.
//
// Keys that begin with a line feed are for notes about the cache; no line of a file can name them.
class CachedTable {
 public:
  using Values = std::vector<std::string>;

  explicit CachedTable(StoreCache cache = nullptr) : cache_(std::move(cache)) {}

  void set(std::string key, std::string value) { assign(std::move(key), {std::move(value)}); }
  void assign(std::string key, Values values);
  // False when there was nothing.
  bool erase(const std::string& key);

  Values findAll(std::string_view key) const;
  // The last of them.
  std::optional<std::string> find(std::string_view key) const;
  // True when asking is pointless.
  bool unused() const { return !cache_ && changes_.empty(); }

  // These two see only what is in memory, in the order of the keys: all of a table without cache.
  void forEach(const std::function<void(const std::string& key, const std::string& value)>& visit) const;
  void exportCdb(QXCdbWriter& writer) const;

 private:
  StoreCache cache_;
  std::map<std::string, Values, std::less<>> changes_;  // no values: removed from the cache
};

}  // namespace Quellex
