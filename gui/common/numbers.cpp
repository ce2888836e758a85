#include "gui/common/numbers.h"

#include <cmath>
#include <limits>

#include "engine/base/text.h"

namespace Quellex {

std::optional<double> realNumber(std::string_view text) {
  text = trimmed(text);
  if (text.empty() || text.find_first_not_of("0123456789+-.eE") != text.npos) return {};
  size_t end = 0;
  const double number = parseDouble(text, &end);
  if (end != text.size() || !std::isfinite(number)) return {};
  return number;
}

std::optional<int32_t> wholeNumber(std::string_view text) {
  const auto real = realNumber(text);
  if (!real) return {};
  const double rounded = std::nearbyint(*real);
  if (std::abs(rounded) > std::numeric_limits<int32_t>::max()) return {};
  return static_cast<int32_t>(rounded);
}

std::string numberAsRead(std::string_view text) {
  const auto number = leadingNumber(text);
  return number ? intToString(*number) : std::string(text);
}

}  // namespace Quellex
