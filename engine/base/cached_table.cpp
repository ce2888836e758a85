/*
 * Answers look-ups from changes held in memory, laid over an optional cache file. A key among the
 * changes hides all its cached values, so assigning replaces the whole list and never adds to it.
 */
#include "engine/base/cached_table.h"

namespace Quellex {

void CachedTable::assign(std::string key, Values values) {
  if (values.empty() && !cache_) {
    // Without a cache there is nothing to hide, so the key itself can go, and unused() turns true
    // again once no change is left.
    changes_.erase(key);
  } else {
    // Files are mostly sorted.
    changes_.insert_or_assign(changes_.end(), std::move(key), std::move(values));
  }
}

bool CachedTable::erase(const std::string& key) {
  if (findAll(key).empty()) return false;
  assign(key, {});
  return true;
}

CachedTable::Values CachedTable::findAll(std::string_view key) const {
  if (const auto changed = changes_.find(key); changed != changes_.end()) return changed->second;
  return cache_ ? cache_->findAll(key) : Values();
}

std::optional<std::string> CachedTable::find(std::string_view key) const {
  Values values = findAll(key);
  if (values.empty()) return {};
  return std::move(values.back());
}

void CachedTable::forEach(const std::function<void(const std::string&, const std::string&)>& visit) const {
  for (const auto& [key, values] : changes_) {
    for (const std::string& value : values) visit(key, value);
  }
}

void CachedTable::exportCdb(QXCdbWriter& writer) const {
  forEach([&](const std::string& key, const std::string& value) { writer.add(key, value); });
}

}  // namespace Quellex
