#include "gui/common/sorted_list.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <optional>

#include "engine/base/text.h"

namespace Quellex {
namespace {

std::optional<double> numberIn(std::string_view key) {
  key = trimmed(key);
  double number = 0;
  const auto [end, error] = std::from_chars(key.data(), key.data() + key.size(), number);
  if (error != std::errc() || end != key.data() + key.size() || !std::isfinite(number)) return std::nullopt;
  return number;
}

}  // namespace

bool KeyOrder::operator()(std::string_view a, std::string_view b) const {
  if (mode == numeric) return numberIn(a) < numberIn(b);
  const auto rank = [](char c) { return static_cast<unsigned char>(lowerCase(c)); };
  return std::ranges::lexicographical_compare(a, b, {}, rank, rank);
}

bool KeyOrder::accepts(std::string_view key) const { return mode == text || numberIn(key); }

}  // namespace Quellex
