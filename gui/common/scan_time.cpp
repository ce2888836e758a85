#include "gui/common/scan_time.h"

#include "engine/base/text.h"

namespace Quellex {

std::string dateTimeText(std::time_t time) {
  std::tm parts{};
  localtime_r(&time, &parts);
  char text[32];
  return {text, std::strftime(text, sizeof text, "%m/%d/%Y %H:%M:%S", &parts)};
}

std::optional<std::time_t> parseDateTime(std::string_view text) {
  const std::string whole(text);
  for (const char* form : {"%m/%d/%y %H:%M:%S", "%m/%d/%Y %H:%M:%S"}) {
    std::tm parts{};
    parts.tm_isdst = -1;
    if (strptime(whole.c_str(), form, &parts) == whole.c_str() + whole.size()) return std::mktime(&parts);
  }
  return std::nullopt;
}

std::chrono::minutes scanInterval(std::string_view oe_scan_frequency) {
  const auto number = leadingNumber(oe_scan_frequency);
  const bool oneDay = !number || number == 3'600 || number == 86'400;
  return oneDay ? std::chrono::hours(24) : std::chrono::minutes(*number);
}

}  // namespace Quellex
