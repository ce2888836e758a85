/*
 * Reads, writes and classifies IP addresses and host names. The IPv4 readers share parsePart for
 * one number and fillRest to spread a number over the bytes still open; each returns how far it
 * read, and zendo_ipv4_from_text picks one by form and insists that the whole text was used. An
 * IPv4 address mapped into IPv6 goes to the IPv4 code both for writing and for classifying.
 * Registrable domains are found label by label from the right, against a table built from the
 * included suffix list.
 */
#include "engine/zendo/text/address.h"

#include <algorithm>
#include <cstdio>

#include "engine/base/address_text.h"
#include "engine/base/text.h"
#include "engine/kit/name_table.h"
#include "engine/zendo/text/text.h"

namespace Quellex {
namespace {

constexpr std::string_view kSuffixes[] = {
#include "suffixes.inc"
};

constexpr size_t kLongestLabel = 63;
constexpr size_t kLongestName = 255;

// Base 16 needs a character behind "0x", while base 8 takes a lone "0". Base 0 and 10 ask only for
// a digit in front, which keeps out blanks and signs.
bool hasPrefixOf(int base, std::string_view text) {
  if (text.empty() || !isDigit(text[0])) return false;
  if (base == 8) return text[0] == '0';
  if (base == 16) return text.size() > 2 && text[0] == '0' && lowerCase(text[1]) == 'x';
  return true;
}

// A number without the blanks that zendo_strtoull_n lets pass.
size_t parsePart(std::string_view text, int base, uint64_t& value) {
  return hasPrefixOf(base, text) ? zendo_strtoull_n(base, text, value) : 0;
}

// Writes the low bytes of the number behind the first `known` ones.
void fillRest(zendo_ipv4& address, size_t known, uint64_t number) {
  // Goes from the last byte down, eight bits a step: 127.1 comes with known 1 and number 1, so
  // byte 3 becomes 1 and bytes 2 and 1 become 0.
  for (size_t i = address.size(); i > known; number >>= 8) address[--i] = static_cast<uint8_t>(number);
}

bool isZero(const uint8_t* bytes, size_t count) {
  return std::all_of(bytes, bytes + count, [](uint8_t byte) { return byte == 0; });
}

}  // namespace

size_t zendo_ipv4_parse(std::string_view text, zendo_ipv4& address, int base) {
  size_t used = 0;
  for (size_t known = 0; known < address.size(); ++known) {
    uint64_t number = 0;
    const size_t digits = parsePart(text.substr(used), base, number);
    if (digits == 0) return 0;
    used += digits;
    // A dot counts only with a digit behind it, so "1.2.3." is read as 1.2.3 and its last dot
    // stays unread.
    const bool anotherFollows =
        known < 3 && used + 1 < text.size() && text[used] == '.' && isDigit(text[used + 1]);
    if (!anotherFollows) {
      // The last number may be as large as the open bytes hold: 32 bits when it stands alone, 8
      // bits when it is the fourth.
      if (number >> (8 * (address.size() - known)) != 0) return 0;
      fillRest(address, known, number);
      return used;
    }
    if (number > 255) return 0;
    address[known] = static_cast<uint8_t>(number);
    ++used;
  }
  return 0;
}

size_t zendo_ipv4_parse_strict(std::string_view text, zendo_ipv4& address, int base) {
  size_t used = 0;
  for (size_t i = 0; i < address.size(); ++i) {
    if (i > 0 && (used >= text.size() || text[used++] != '.')) return 0;
    uint64_t number = 0;
    const size_t digits = parsePart(text.substr(used), base, number);
    if (digits == 0 || number > 255) return 0;
    address[i] = static_cast<uint8_t>(number);
    used += digits;
  }
  return used;
}

size_t zendo_ipv4_parse_number(std::string_view text, zendo_ipv4& address, int base) {
  uint64_t number = 0;
  const size_t digits = parsePart(text, base, number);
  if (digits == 0 || number > UINT32_MAX) return 0;
  fillRest(address, 0, number);
  return digits;
}

bool zendo_ipv4_from_text(std::string_view text, zendo_ipv4& address, int form) {
  if (text.size() > 2 && text.starts_with("::")) {
    text.remove_prefix(2);
    if (text.size() > 5 && text.starts_with("ffff:")) text.remove_prefix(5);
  }
  size_t used = 0;
  if (form == 0) used = zendo_ipv4_parse(text, address);
  if (form == 8 || form == 10 || form == 16) used = zendo_ipv4_parse_number(text, address, form);
  if (form == -8 || form == -10 || form == -16) used = zendo_ipv4_parse_strict(text, address, -form);
  if (used != 0 && used == text.size()) return true;
  address = {};
  return false;
}

size_t zendo_ipv6_parse(std::string_view text, zendo_ipv6& address) {
  // Cuts at the first character that no address contains, so "::1]" gives 3; what is left must be
  // an address as a whole.
  const size_t end = text.find_first_not_of("0123456789abcdefABCDEF:.");
  text = text.substr(0, end);
  return dns_text_to_addr(kAddressIpv6, text, address.data()) == 1 ? text.size() : 0;
}

std::string zendo_ipv4_to_text(const zendo_ipv4& address) { return dns_addr4_to_text(address.data()); }

std::string zendo_ipv6_to_text(const zendo_ipv6& address) {
  if (zendo_ipv6_is_mapped(address)) return dns_addr4_to_text(&address[12]);
  std::string text;
  bool shortened = false;
  for (size_t i = 0; i < address.size(); i += 2) {
    // Only the first run is shortened, even if it is a single group; a later zero group is written
    // as 0000.
    if (!shortened && isZero(&address[i], 2)) {
      shortened = true;
      while (i + 2 < address.size() && isZero(&address[i + 2], 2)) i += 2;
      text += "::";
      continue;
    }
    // No colon at the start or right after "::", which already ends in one.
    if (!text.empty() && text.back() != ':') text += ':';
    text += byteToHex(address[i]) + byteToHex(address[i + 1]);
  }
  return text;
}

bool zendo_ipv6_is_mapped(const zendo_ipv6& address) {
  return isZero(address.data(), 10) && address[10] == 0xFF && address[11] == 0xFF;
}

bool zendo_ipv4_is_special(const zendo_ipv4& address) {
  const uint8_t first = address[0], second = address[1];
  return first == 0 || first == 10 || first == 127 || (first >= 224 && first <= 239) ||
         (first == 172 && second >= 16 && second <= 31) || (first == 192 && second == 168) ||
         (first == 169 && second == 254) ||                // made up by the host itself
         (first == 100 && second >= 64 && second <= 127);  // inside a provider's network
}

bool zendo_ipv6_is_special(const zendo_ipv6& address) {
  if (zendo_ipv6_is_mapped(address)) {
    return zendo_ipv4_is_special({address[12], address[13], address[14], address[15]});
  }
  const bool localOrUnspecified = isZero(address.data(), 15) && address[15] <= 1;
  return localOrUnspecified || address[0] == 0xFC || address[0] == 0xFD ||
         (address[0] == 0xFE && address[1] >= 0x50) || address[0] == 0xFF;
}

bool zendo_is_host_name(std::string_view text) {
  size_t label = 0;
  for (char c : text) {
    if (c == '.') {
      if (label == 0) return false;
      label = 0;
    } else if (!(isLetter(c) || isDigit(c) || c == '-' || c == '_') || ++label > kLongestLabel) {
      return false;
    }
  }
  // The last label is not checked for being empty, which is what lets a dot stand at the end.
  return !text.empty();
}

// The name is in lower case afterwards even when the answer is false.
bool zendo_normalise_host(std::string& name) {
  toLower(name);
  return name.find('.') != name.npos && zendo_is_host_name(name);
}

bool suffix_known(std::string_view name) {
  // Built once, at the first call.
  static const NameTable table(kSuffixes);
  return table.find(name) >= 0;
}

int zendo_get_registered_domain(std::string_view name, size_t& offset) {
  offset = 0;
  if (name.empty()) return 1;
  if (name.size() > kLongestName) return 4;
  if (name.back() == '.') name.remove_suffix(1);

  // From the last label on, take in one more to the left while all is a suffix.
  bool anySuffix = false;
  for (size_t end = name.size();;) {
    // In ".com" the second round has end 0, where end - 1 would wrap round.
    const size_t dot = end == 0 ? name.npos : name.rfind('.', end - 1);
    const size_t start = dot == name.npos ? 0 : dot + 1;
    if (end - start > kLongestLabel) return 2;
    if (!suffix_known(name.substr(start))) {
      if (!anySuffix) return dot == name.npos ? 2 : 5;
      // An empty label before the suffix leaves nothing that could be registered.
      if (start == end) return 3;
      offset = start;
      return 0;
    }
    if (dot == name.npos) return anySuffix ? 3 : 6;
    anySuffix = true;
    end = dot;
  }
}

}  // namespace Quellex
