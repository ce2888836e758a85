#include "gui/common/sorted_list.h"

#include <charconv>
#include <cmath>

#include "engine/base/sender_name.h"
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

SortKey::SortKey(std::string key, KeyOrder order) : text(std::move(key)) {
  if (order == KeyOrder::numeric) {
    number = numberIn(text);
    return;
  }
  if (order == KeyOrder::sender) name = listedSender(text);
  if (name.empty()) name = lowered(text) + '\n';  // a comment, too: it is equal to no sender
}

}  // namespace Quellex
