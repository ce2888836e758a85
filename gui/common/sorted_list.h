#pragma once

#include <algorithm>
#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <tuple>
#include <vector>

#include "gui/common/raised_error.h"

namespace Quellex {

// Keys are ordered as numbers, or as texts without regard to the case of ASCII letters. Lines of a list of
// senders are equal when they name the same sender, whatever the spelling.
enum class KeyOrder { numeric = 0, text = 1, sender = 2 };

// A key with what it is compared by, which takes longer to find than to compare.
struct SortKey {
  SortKey(std::string key, KeyOrder order);
  bool operator<(const SortKey& other) const {
    return std::tie(number, name) < std::tie(other.number, other.name);
  }

  std::string text;
  std::optional<double> number;  // nothing for a text, and for a key that should be a number and is none
  std::string name;
};

// Values in the order of their keys. A key may be there several times; a lookup then finds the one that was
// added first.
template <class Value>
class SortedList {
 public:
  explicit SortedList(KeyOrder order = KeyOrder::numeric) : order_(order) {}

  KeyOrder SortMode() const { return order_; }
  // Raises an error unless the list is empty.
  void SortMode(KeyOrder order) {
    if (!records_.empty()) {
      throw RaisedError(kNotEmpty,
                        "SortMode Failure: You cannot change the SortMode unless the list is empty.");
    }
    order_ = order;
  }

  // These two raise an error when a list of numbers is given a key that is none.
  void Add(std::string key, Value value = {}) {
    records_.emplace_hint(records_.end(), checked(std::move(key)), std::move(value));
  }
  bool Exists(std::string_view key) const { return records_.contains(checked(std::string(key))); }

  // An absent key has an empty value, and nothing is set or removed for it.
  Value Item(std::string_view key) const {
    const auto [first, last] = records_.equal_range(SortKey(std::string(key), order_));
    return first != last ? first->second : Value();
  }
  void SetItem(std::string_view key, Value value) {
    const auto [first, last] = records_.equal_range(SortKey(std::string(key), order_));
    if (first != last) first->second = std::move(value);
  }
  // Of several that a lookup takes for equal, the one with this very key goes first.
  void Remove(std::string_view key) {
    const auto [first, last] = records_.equal_range(SortKey(std::string(key), order_));
    if (first == last) return;
    const auto same = std::find_if(first, last, [&](const auto& record) { return record.first.text == key; });
    records_.erase(same != last ? same : first);
  }

  Value GetTop() const { return records_.empty() ? Value() : records_.begin()->second; }
  void RemoveTop() {
    if (!records_.empty()) records_.erase(records_.begin());
  }

  int32_t Count() const { return static_cast<int32_t>(records_.size()); }
  void Clear() { records_.clear(); }

  // Pairs of SortKey and value.
  auto begin() const { return records_.begin(); }
  auto end() const { return records_.end(); }

  std::vector<std::string> keys() const {
    std::vector<std::string> keys;
    keys.reserve(records_.size());
    for (const auto& record : records_) keys.push_back(record.first.text);
    return keys;
  }
  std::vector<Value> Items() const {
    std::vector<Value> values;
    for (const auto& record : records_) values.push_back(record.second);
    return values;
  }

 private:
  static constexpr auto kInvalidKey = static_cast<int32_t>(0x80040001);
  static constexpr auto kNotEmpty = static_cast<int32_t>(0x80040003);

  SortKey checked(std::string key) const {
    SortKey result(std::move(key), order_);
    if (order_ == KeyOrder::numeric && !result.number) {
      throw RaisedError(kInvalidKey, "Key Invalid: Text keys are invalid when SortMode is Numeric");
    }
    return result;
  }

  KeyOrder order_;
  std::multimap<SortKey, Value> records_;
};

}  // namespace Quellex
