/*
 * Checks, compares, joins and converts domain names in wire form. Most functions walk a name from
 * the left, taking the first label and stepping on with dns_name_next until the one-byte root is
 * left. They trust the length bytes they meet, so bytes from elsewhere have to pass dns_name_valid
 * first. Text goes in through dns_text_to_name and comes out of dns_name_to_text, which share one
 * way of escaping; the reverse names are built label by label and joined to their zone by
 * dns_name_append.
 */
#include "engine/dns/wire/name.h"

#include <algorithm>

#include "engine/dns/wire/bytes.h"

namespace Quellex {
namespace {

constexpr size_t kLabelLimit = 63;

std::string_view firstLabel(std::string_view name) { return name.substr(1, static_cast<uint8_t>(name[0])); }

// Reads what follows a backslash. -1 when that is no byte.
int takeEscaped(std::string_view& text) {
  // A backslash at the very end escapes nothing.
  if (text.empty()) return -1;
  size_t used = 0;
  int value = 0;
  while (used < 3 && used < text.size() && isDigit(text[used])) value = value * 10 + (text[used++] - '0');
  // The cast keeps bytes from 0x80 up from turning negative, which would read as a failure.
  if (used == 0) value = static_cast<uint8_t>(text[used++]);
  text.remove_prefix(used);
  // Three digits reach 999, so "\256" is refused here.
  return value > 255 ? -1 : value;
}

bool isPlain(char c) {
  return c > ' ' && c < 127 && c != '"' && c != '$' && c != '.' && c != ';' && c != '@' && c != '\\';
}

}  // namespace

bool dns_name_valid(std::string_view bytes) {
  dns_bytes in(bytes);
  for (size_t length = 1; length != 0;) {
    length = in.counted().size();
    // This refuses compression pointers as well, whose first byte is 0xc0 or more.
    if (length > kLabelLimit) return false;
  }
  return in.usedUp() && bytes.size() <= kDnsNameLimit;
}

int dns_name_labels(std::string_view name) {
  int labels = 0;
  for (; name.size() > 1; name = dns_name_next(name)) ++labels;
  return labels;
}

std::string_view dns_name_suffix(std::string_view name, int labels) {
  int surplus = dns_name_labels(name) - labels;
  // The empty result is not a name, so it must not go into functions that read a first label.
  if (surplus < 0) return {};
  while (surplus-- > 0) name = dns_name_next(name);
  return name;
}

int dns_name_compare(std::string_view a, std::string_view b) {
  for (;; a = dns_name_next(a), b = dns_name_next(b)) {
    const std::string_view left = firstLabel(a), right = firstLabel(b);
    for (size_t i = 0; i < std::min(left.size(), right.size()); ++i) {
      const int difference =
          static_cast<uint8_t>(lowerCase(left[i])) - static_cast<uint8_t>(lowerCase(right[i]));
      if (difference != 0) return difference;
    }
    // At the root both labels are empty and the result is 0. A name that ends earlier comes first:
    // "a" against "a.a" compares 0 with 1 and gives -1.
    if (left.size() != right.size() || left.empty()) return static_cast<int>(left.size() - right.size());
  }
}

int dns_name_subdomain(std::string_view name, std::string_view zone) {
  int labels = 0;
  // Whole labels are dropped, never single bytes, so a zone's bytes inside a label don't count as
  // the zone.
  for (; name.size() > zone.size(); name = dns_name_next(name)) ++labels;
  return dns_name_equal(name, zone) ? labels : -1;
}

std::optional<dns_name> dns_name_append(std::string_view name, std::string_view zone) {
  // The zone brings its own zero byte.
  name.remove_suffix(1);
  if (name.size() + zone.size() > kDnsNameLimit) return std::nullopt;
  return dns_name(name).append(zone);
}

std::optional<dns_name> dns_text_to_name(std::string_view text, bool* absolute) {
  if (text == ".") text = {};
  char name[kDnsNameLimit + 1];
  size_t label = 0;  // where its length byte stands
  size_t size = 1;
  // Fills in the length byte kept free at `label` and keeps the next byte free for the label to
  // come.
  const auto closeLabel = [&] {
    const size_t length = size - label - 1;
    name[label] = static_cast<char>(length);
    label = size++;
    return length > 0 && length <= kLabelLimit;
  };

  while (!text.empty()) {
    int byte = static_cast<uint8_t>(text[0]);
    text.remove_prefix(1);
    if (byte == '.') {
      if (!closeLabel()) return std::nullopt;
      continue;
    }
    // The dot was tested before this, so an escaped dot becomes a byte of the label.
    if (byte == '\\') byte = takeEscaped(text);
    // The last byte goes to index 253 at most, which leaves 254 for the zero byte: 255 in all.
    if (byte < 0 || size >= kDnsNameLimit - 1) return std::nullopt;
    name[size++] = static_cast<char>(byte);
  }
  // True when nothing follows the last dot; the byte kept free then becomes the root.
  const bool closed = size == label + 1;
  if (!closed && !closeLabel()) return std::nullopt;
  if (absolute) *absolute = closed;
  name[label] = 0;
  return dns_name(name, size);
}

std::string dns_name_to_text(std::string_view name) {
  std::string text;
  text.reserve(name.size());
  for (; name.size() > 1; name = dns_name_next(name)) {
    if (!text.empty()) text += '.';
    for (const char c : firstLabel(name)) {
      if (isPlain(c)) {
        text += c;
      } else {
        // Three digits each time, so that a digit behind the escape isn't read as part of it.
        text += formatString(c > ' ' && c < 127 ? "\\%c" : "\\%03d", static_cast<uint8_t>(c));
      }
    }
  }
  return text;
}

dns_name dns_ipv4_reverse_labels(uint32_t address) {
  dns_name name;
  // The lowest byte comes first: 0xc0000201 gives 1, 2, 0, 192.
  for (int shift = 0; shift < 32; shift += 8) {
    const std::string label = intToString(address >> shift & 0xff);
    (name += static_cast<char>(label.size())) += label;
  }
  return name + '\0';
}

std::optional<dns_name> dns_ipv4_reverse_name(uint32_t address, std::string_view zone) {
  return dns_name_append(dns_ipv4_reverse_labels(address), zone);
}

std::optional<dns_name> dns_ipv6_reverse_name(std::span<const uint8_t, 16> address, std::string_view zone) {
  dns_name name;
  for (auto byte = address.rbegin(); byte != address.rend(); ++byte) {
    const std::string digits = byteToHex(*byte);
    // The low digit comes first: 0xa1 gives the labels "1" and "a".
    name += {1, digits[1], 1, digits[0]};
  }
  return dns_name_append(name + '\0', zone);
}

}  // namespace Quellex
