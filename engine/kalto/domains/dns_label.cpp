#include "engine/kalto/domains/dns_label.h"

#include "engine/base/limit.h"
#include "engine/base/text.h"

namespace Quellex {
namespace {

std::optional<std::string> escape(std::string_view name, std::string_view data, bool keepsCapitals) {
  std::string escaped;
  size_t position = 0;
  const std::string both = std::string(name).append(data);
  for (const char c : both) {
    if (c == '\0') return {};
    const bool dotsStay = position++ <= name.size();
    const bool stays = isDigit(c) || c == '-' || (c == '.' && dotsStay) ||
                       (isLetter(c) && (keepsCapitals || c == lowerCase(c)));
    escaped += stays ? c : '_';
    if (!stays) escaped += byteToHex(static_cast<uint8_t>(c));
  }
  std::string labels;
  dns_label_append(labels, escaped);
  return labels;
}

// -1 for none. A label may have ended before it.
int takeHexDigit(std::string_view text, size_t& at) {
  if (text.substr(at).starts_with('.')) ++at;
  return at < text.size() ? hexDigitValue(text[at++]) : -1;
}

}  // namespace

void dns_label_append(std::string& name, std::string_view text) {
  constexpr size_t kLongestLabel = usualOrSmall(60, 12);
  size_t label = name.rfind('.') + 1;  // where it starts
  for (const char c : text) {
    if (c != '.' && name.size() - label == kLongestLabel) label = name.append(".").size();
    name += c;
    if (c == '.') label = name.size();
  }
}

std::optional<std::string> dns_label_escape(std::string_view name, std::string_view data) {
  return escape(name, data, true);
}

std::optional<std::string> dns_label_escape_lc(std::string_view name, std::string_view data) {
  return escape(name, data, false);
}

std::optional<std::string> dns_label_unescape(std::string_view text, int& type) {
  std::string bytes;
  type = 0;
  for (size_t at = 0; at < text.size();) {
    const char c = text[at++];
    if (c == '\0') return {};
    if (c != '_') {
      if (c != '.' || type == 0) bytes += c;
      continue;
    }
    const int high = takeHexDigit(text, at), low = takeHexDigit(text, at);
    if (high < 0 || low < 0) return {};
    const int byte = high * 16 + low;
    if (type == 0 && (byte == 1 || byte == 2)) {
      type = byte;
    } else {
      bytes += static_cast<char>(byte);
    }
  }
  return bytes;
}

}  // namespace Quellex
