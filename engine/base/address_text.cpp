#include "engine/base/address_text.h"

#include <arpa/inet.h>

#include <charconv>
#include <cstdio>

namespace Quellex {

int dns_text_to_addr4(std::string_view text, uint8_t* out) {
  int part = 0;
  int value = -1;  // no digit yet
  for (const char c : text) {
    if (c >= '0' && c <= '9') {
      value = (value < 0 ? 0 : value * 10) + (c - '0');
      if (value > 255) return 0;
    } else if (c == '.' && value >= 0 && part < 3) {
      out[part++] = static_cast<uint8_t>(value);
      value = -1;
    } else {
      return 0;
    }
  }
  if (part != 3 || value < 0) return 0;
  out[3] = static_cast<uint8_t>(value);
  return 1;
}

namespace {

// The C library reads all of RFC 4291 but for leading zeros in a dotted tail, so the
// tail is handed to it as two groups.
int textToAddr6(std::string_view text, uint8_t* out) {
  if (text.find('\0') != std::string_view::npos) return 0;
  char groups[64];
  size_t length = text.size();
  if (const size_t colon = text.rfind(':'); text.find('.') != std::string_view::npos) {
    uint8_t tail[4];
    if (colon == std::string_view::npos || !dns_text_to_addr4(text.substr(colon + 1), tail)) return 0;
    length = colon + 1;
    if (length + sizeof "ffff:ffff" > sizeof groups) return 0;
    std::snprintf(groups + length, sizeof groups - length, "%x:%x", tail[0] << 8 | tail[1],
                  tail[2] << 8 | tail[3]);
  } else {
    if (length >= sizeof groups) return 0;
    groups[length] = '\0';
  }
  text.copy(groups, length);
  return inet_pton(AF_INET6, groups, out);
}

}  // namespace

int dns_text_to_addr(int family, std::string_view text, uint8_t* out) {
  switch (family) {
    case kAddressIpv4:
      return dns_text_to_addr4(text, out);
    case kAddressIpv6:
      return textToAddr6(text, out);
    default:
      return -1;
  }
}

std::string dns_addr_to_text(int family, const uint8_t* address) {
  if (family == kAddressIpv4) return dns_addr4_to_text(address);
  if (family != kAddressIpv6) return {};
  char text[INET6_ADDRSTRLEN];
  return inet_ntop(AF_INET6, address, text, sizeof text);
}

std::string dns_addr4_to_text(const uint8_t* address) {
  char text[sizeof "255.255.255.255"];
  char* end = text;
  for (int part = 0; part < 4; ++part) {
    if (part > 0) *end++ = '.';
    end = std::to_chars(end, std::end(text), address[part]).ptr;
  }
  return {text, end};
}

std::optional<uint32_t> ipv4Number(std::string_view text) {
  uint8_t bytes[4];
  if (dns_text_to_addr4(text, bytes) != 1) return {};
  return uint32_t{bytes[0]} << 24 | bytes[1] << 16 | bytes[2] << 8 | bytes[3];
}

}  // namespace Quellex
