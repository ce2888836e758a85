#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

// Internet addresses as text and as bytes in network order.
namespace Quellex {

// Address families, with the numbers that records and callers carry.
enum AddressFamily : int { kAddressIpv4 = 2, kAddressIpv6 = 23 };

// Writes 4 or 16 bytes to `out`. 1 when the whole text is an address of the
// family, 0 when not (`out` may be partly written), -1 for another family.
//
// IPv4 has four decimal parts up to 255, leading zeros allowed. IPv6 takes every
// form of RFC 4291, a dotted IPv4 tail included.
int dns_text_to_addr(int family, std::string_view text, uint8_t* out);
// 1 or 0.
int dns_text_to_addr4(std::string_view text, uint8_t* out);
// The same as a number, the first part in the highest byte.
std::optional<uint32_t> ipv4Number(std::string_view text);

// Reads 4 or 16 bytes. IPv6 comes in lower case with its longest run of zero
// groups as "::". Empty for another family.
std::string dns_addr_to_text(int family, const uint8_t* address);
std::string dns_addr4_to_text(const uint8_t* address);

}  // namespace Quellex
