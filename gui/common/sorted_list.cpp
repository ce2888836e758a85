#include "gui/common/sorted_list.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <optional>
#include <tuple>

#include "engine/base/sender_name.h"
#include "engine/base/text.h"
#include "platform/code_page.h"

namespace Quellex {
namespace {

std::optional<double> numberIn(std::string_view key) {
  key = trimmed(key);
  double number = 0;
  const auto [end, error] = std::from_chars(key.data(), key.data() + key.size(), number);
  if (error != std::errc() || end != key.data() + key.size() || !std::isfinite(number)) return std::nullopt;
  return number;
}

// A comment names nobody and stands for itself.
std::string_view senderIn(std::string_view line, std::string& name) {
  // Long lists are sorted often, and hardly a line has other letters.
  const std::string_view entry = platform::isAscii(line) ? senderEntry(line) : name = listedSender(line);
  return entry.empty() ? line : entry;
}

}  // namespace

bool KeyOrder::operator()(std::string_view a, std::string_view b) const {
  if (mode == numeric) return numberIn(a) < numberIn(b);
  std::string nameOfA, nameOfB;
  if (mode == sender) std::tie(a, b) = std::pair(senderIn(a, nameOfA), senderIn(b, nameOfB));
  const auto rank = [](char c) { return static_cast<unsigned char>(lowerCase(c)); };
  return std::ranges::lexicographical_compare(a, b, {}, rank, rank);
}

bool KeyOrder::accepts(std::string_view key) const { return mode != numeric || numberIn(key); }

}  // namespace Quellex
