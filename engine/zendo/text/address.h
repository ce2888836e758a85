// IP addresses in the loose forms of mail headers and spam, and host names.
// Strict forms are in engine/base/address_text.h.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>

namespace Quellex {

using zendo_ipv4 = std::array<uint8_t, 4>;   // network order
using zendo_ipv6 = std::array<uint8_t, 16>;  // network order

// One to four numbers joined by dots; the last one fills the bytes that are left
// (127.1 is 127.0.0.1). Base 0: "0x" makes a number hexadecimal, a leading 0
// octal; base 8 and 16 want that of every number; base 10 takes none of it.
// Returns the characters read, which may be fewer than there are; 0 for no address.
size_t zendo_ipv4_parse(std::string_view text, zendo_ipv4& address, int base = 0);
// Exactly four numbers of at most 255, each written in the base (8, 10 or 16).
size_t zendo_ipv4_parse_strict(std::string_view text, zendo_ipv4& address, int base);
// The address as one number in the base (8, 10 or 16).
size_t zendo_ipv4_parse_number(std::string_view text, zendo_ipv4& address, int base);
// The whole text, also behind "::" or "::ffff:". Form 0: zendo_ipv4_parse; 8, 10
// or 16: one number; -8, -10 or -16: the strict form. False and 0.0.0.0 else.
bool zendo_ipv4_from_text(std::string_view text, zendo_ipv4& address, int form = 0);

// Returns the characters read, 0 for no address.
size_t zendo_ipv6_parse(std::string_view text, zendo_ipv6& address);

std::string zendo_ipv4_to_text(const zendo_ipv4& address);
// Eight groups of four digits, the first run of zero groups as "::". An IPv4
// address mapped into IPv6 is written as IPv4.
std::string zendo_ipv6_to_text(const zendo_ipv6& address);
// ::ffff:a.b.c.d
bool zendo_ipv6_is_mapped(const zendo_ipv6& address);

// Private, local, multicast and unspecified addresses: no host on the Internet.
bool zendo_ipv4_is_special(const zendo_ipv4& address);
bool zendo_ipv6_is_special(const zendo_ipv6& address);

// Whether the text is labels of letters, digits, "-" and "_" with single dots between
// them; one may stand at the end.
bool zendo_is_host_name(std::string_view text);
// The same for a name with a dot; its letters become lower case.
bool zendo_normalise_host(std::string& name);
// Whether a whole name, in lower case, is one under which domains are registered
// (com, co.uk).
bool suffix_known(std::string_view name);
// Where the registrable part of a host name in lower case starts (example.co.uk
// in www.example.co.uk). 0, or why there is none: 1 no name, 2 a label too long or
// a single unknown one, 3 the name is a suffix itself, 4 too long, 5 unknown
// suffix, 6 a single label that is a suffix.
int zendo_get_registered_domain(std::string_view name, size_t& offset);

// Finds where the registrable part of a host name starts; non-zero when it has none.
using zendo_registered_domain_callback = int (*)(void* data, std::string_view host, size_t& offset);

}  // namespace Quellex
