#pragma once

#include <algorithm>
#include <array>
#include <cstdint>
#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "engine/base/php_serialize.h"
#include "engine/rules/count.h"
#include "engine/rules/store_file.h"

namespace Quellex {

// A table of some thousand names with a row of counts for each; a Content of SharedStore.
template <size_t Columns>
class NamedCounts {
 public:
  using Row = std::array<Count, Columns>;
  using Rows = std::map<std::string, Row, std::less<>>;

  // Null for an unknown name.
  const Row* find(std::string_view name) const {
    const auto found = rows_.find(name);
    return found == rows_.end() ? nullptr : &found->second;
  }
  // The counts of a name. An unknown one is added, with zeros.
  Row& operator[](std::string_view name) {
    auto found = rows_.lower_bound(name);
    if (found == rows_.end() || found->first != name) found = rows_.emplace_hint(found, name, Row());
    return found->second;
  }
  Rows& rows() { return rows_; }

  // When there are more names than the limit, keeps those with the highest `worth(row)`, nine tenths of the
  // limit.
  template <class Worth>
  void trim(size_t limit, Worth worth) {
    if (rows_.size() <= limit) return;
    std::vector<typename Rows::iterator> places;
    for (auto place = rows_.begin(); place != rows_.end(); ++place) places.push_back(place);
    const auto kept = places.end() - static_cast<ptrdiff_t>(limit - limit / 10);
    std::nth_element(places.begin(), kept, places.end(),
                     [&](auto a, auto b) { return worth(a->second) < worth(b->second); });
    std::for_each(places.begin(), kept, [this](auto place) { rows_.erase(place); });
  }

  using Snapshot = NamedCounts;
  void swap(NamedCounts& other) { rows_.swap(other.rows_); }

  void addUnsaved(const NamedCounts& learnt) {
    for (const auto& [name, row] : learnt.rows_) {
      Row& own = (*this)[name];
      for (size_t i = 0; i < Columns; ++i) own[i].add(row[i].unsaved());
    }
  }

  void forgetSaved(const NamedCounts& saved) {
    for (const auto& [name, row] : saved.rows_) {
      const auto own = rows_.find(name);
      if (own == rows_.end()) continue;
      for (size_t i = 0; i < Columns; ++i) own->second[i].forget(row[i].unsaved());
    }
  }

  void write(const TextSink& sink) const {
    std::string text;
    QXPhpWriter php(text);
    php.open(rows_.size());
    for (const auto& [name, row] : rows_) {
      php.writeString(name);
      php.open(Columns);
      for (size_t i = 0; i < Columns; ++i) {
        php.writeInt(static_cast<int32_t>(i));
        php.writeInt(row[i].all());
      }
      php.close();
    }
    php.close();
    sink(text);
  }

  bool read(const TextSource& source, std::string* behind = nullptr) {
    std::string text;
    if (!source([&](std::string_view piece) { text += piece; })) return false;
    QXPhpReader php(text);
    size_t count;
    if (!php.open(count)) return false;
    while (!php.close()) {
      std::string_view name;
      if (!php.readString(name) || !php.open(count)) return false;
      for (Count& number : (*this)[name]) {
        int32_t index, value;
        if (!php.readInt(index) || !php.readInt(value)) return false;
        number = Count(value);
      }
      if (!php.close()) return false;
    }
    if (behind) *behind = text.substr(php.position());
    return true;
  }

 private:
  Rows rows_;
};

}  // namespace Quellex
