#pragma once

#include <algorithm>
#include <cstdint>
#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "gui/common/raised_error.h"

namespace Quellex {

// Orders keys as numbers, or as texts without regard to the case of ASCII letters. Lines of a list of
// senders are equal when they name the same sender, whatever the spelling.
struct KeyOrder {
  enum Mode { numeric = 0, text = 1, sender = 2 };
  using is_transparent = void;

  bool operator()(std::string_view a, std::string_view b) const;
  bool accepts(std::string_view key) const;

  Mode mode = numeric;
};

// Values in the order of their keys. A key may be there several times; a lookup then finds the one
// that was added first.
template <class Value>
class SortedList {
 public:
  explicit SortedList(KeyOrder::Mode mode = KeyOrder::numeric) : records_(KeyOrder{mode}) {}

  KeyOrder::Mode SortMode() const { return records_.key_comp().mode; }
  // Raises an error unless the list is empty.
  void SortMode(KeyOrder::Mode mode) {
    if (!records_.empty()) {
      throw RaisedError(kNotEmpty,
                        "SortMode Failure: You cannot change the SortMode unless the list is empty.");
    }
    records_ = Records(KeyOrder{mode});
  }

  // These two raise an error when a list of numbers is given a key that is none.
  void Add(std::string key, Value value = {}) {
    check(key);
    records_.emplace_hint(records_.end(), std::move(key), std::move(value));
  }
  bool Exists(std::string_view key) const {
    check(key);
    return find(records_, key) != records_.end();
  }

  // An absent key has an empty value, and nothing is set or removed for it.
  Value Item(std::string_view key) const {
    const auto record = find(records_, key);
    return record != records_.end() ? record->second : Value();
  }
  void SetItem(std::string_view key, Value value) {
    if (const auto record = find(records_, key); record != records_.end()) record->second = std::move(value);
  }
  // Of several that a lookup takes for equal, the one with this very key goes first.
  void Remove(std::string_view key) {
    const auto first = find(records_, key);
    if (first == records_.end()) return;
    const auto last = records_.upper_bound(key);
    const auto same = std::find_if(first, last, [&](const auto& record) { return record.first == key; });
    records_.erase(same != last ? same : first);
  }

  Value GetTop() const { return records_.empty() ? Value() : records_.begin()->second; }
  void RemoveTop() {
    if (!records_.empty()) records_.erase(records_.begin());
  }

  int32_t Count() const { return static_cast<int32_t>(records_.size()); }
  void Clear() { records_.clear(); }

  // Pairs of key and value.
  auto begin() const { return records_.begin(); }
  auto end() const { return records_.end(); }

  std::vector<std::string> keys() const {
    std::vector<std::string> keys;
    keys.reserve(records_.size());
    for (const auto& record : records_) keys.push_back(record.first);
    return keys;
  }
  std::vector<Value> Items() const {
    std::vector<Value> values;
    for (const auto& record : records_) values.push_back(record.second);
    return values;
  }

 private:
  using Records = std::multimap<std::string, Value, KeyOrder>;
  static constexpr auto kInvalidKey = static_cast<int32_t>(0x80040001);
  static constexpr auto kNotEmpty = static_cast<int32_t>(0x80040003);

  void check(std::string_view key) const {
    if (!records_.key_comp().accepts(key)) {
      throw RaisedError(kInvalidKey, "Key Invalid: Text keys are invalid when SortMode is Numeric");
    }
  }
  static auto find(auto& records, std::string_view key) {
    const KeyOrder before = records.key_comp();
    if (!before.accepts(key)) return records.end();
    const auto first = records.lower_bound(key);
    return first != records.end() && !before(key, first->first) ? first : records.end();
  }

  Records records_;
};

}  // namespace Quellex
