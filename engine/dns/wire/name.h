#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>

#include "engine/base/text.h"

// Domain names in wire form: labels behind their length bytes, then a zero byte. Functions that take
// a name rely on its being one; ASCII letters compare without regard to case.
namespace Quellex {

using dns_name = std::string;

inline constexpr size_t kDnsNameLimit = 255;
inline constexpr std::string_view kDnsRoot("\0", 1);
inline constexpr std::string_view kDnsReverseZone4("\7in-addr\4arpa\0", 14);
inline constexpr std::string_view kDnsReverseZone6("\3ip6\4arpa\0", 10);

// Whether these bytes, from anywhere, are exactly one name.
bool dns_name_valid(std::string_view bytes);

int dns_name_labels(std::string_view name);
// Without its first label; empty for the root.
inline std::string_view dns_name_next(std::string_view name) {
  return name.substr(1 + static_cast<uint8_t>(name[0]));
}
// The last so many labels; empty when it has fewer.
std::string_view dns_name_suffix(std::string_view name, int labels);
// No length byte is a letter.
inline bool dns_name_equal(std::string_view a, std::string_view b) { return a == b || equalNoCase(a, b); }
// Label by label from the left; below, at or above 0.
int dns_name_compare(std::string_view a, std::string_view b);
// How many labels the name has in front of the zone; -1 when it lies outside.
int dns_name_subdomain(std::string_view name, std::string_view zone);
inline bool dns_name_within(std::string_view name, std::string_view zone) {
  return dns_name_subdomain(name, zone) >= 0;
}
// Nothing when the two are too long together.
std::optional<dns_name> dns_name_append(std::string_view name, std::string_view zone);

// A backslash takes the next character as it is, or up to three decimal digits as one byte.
// `absolute` tells whether the text ends with a dot or is empty.
std::optional<dns_name> dns_text_to_name(std::string_view text, bool* absolute = nullptr);
// Without a final dot, and with escapes for what isn't safe to print.
std::string dns_name_to_text(std::string_view name);

// The first number of the address stands in the highest byte.
dns_name dns_ipv4_reverse_labels(uint32_t address);
std::optional<dns_name> dns_ipv4_reverse_name(uint32_t address, std::string_view zone = kDnsReverseZone4);
std::optional<dns_name> dns_ipv6_reverse_name(std::span<const uint8_t, 16> address,
                                              std::string_view zone = kDnsReverseZone6);

}  // namespace Quellex
