#include "engine/base/text.h"

#include <locale.h>

#include <algorithm>
#include <array>
#include <charconv>
#include <cstdio>
#include <cstdlib>
#include <cstring>

#include "engine/base/address_text.h"
#include "platform/code_page.h"

namespace Quellex {
namespace {

constexpr std::string_view kBlanks = " \t\r\n";
constexpr char kHexDigits[] = "0123456789abcdef";

// Finds the next byte of a set. A single byte is by far the most usual set.
class ByteFinder {
 public:
  explicit ByteFinder(std::string_view bytes) {
    if (bytes.size() == 1) {
      only_ = bytes[0];
    } else {
      for (const char byte : bytes) inSet_[static_cast<uint8_t>(byte)] = true;
    }
  }

  size_t next(std::string_view text, size_t from) const {
    if (only_) return text.find(*only_, from);
    while (from < text.size() && !inSet_[static_cast<uint8_t>(text[from])]) ++from;
    return from < text.size() ? from : std::string_view::npos;
  }

 private:
  std::optional<char> only_;
  std::array<bool, 256> inSet_{};
};

template <class Piece>
std::vector<Piece> split(std::string_view text, std::string_view delimiters, bool keepDelimiter,
                         bool trimAndSkipEmpty) {
  std::vector<Piece> pieces;
  const ByteFinder finder(delimiters);
  size_t start = 0;
  for (size_t at; (at = finder.next(text, start)) != std::string_view::npos; start = at + 1) {
    std::string_view piece = text.substr(start, at - start + (keepDelimiter ? 1 : 0));
    if (trimAndSkipEmpty) {
      piece = trimmed(piece);
      if (piece.empty()) continue;
    }
    pieces.emplace_back(piece);
  }
  pieces.emplace_back(text.substr(start));
  return pieces;
}

locale_t plainLocale() {
  static const locale_t locale = newlocale(LC_ALL_MASK, "C", nullptr);
  return locale;
}

// The byte that a character reference stands for, without its "&" and ";".
std::optional<char> referencedByte(std::string_view name) {
  if (name.size() < 2) return std::nullopt;
  if (name[0] == '#') {
    const bool hex = lowerCase(name[1]) == 'x';
    const int32_t value = parseLong(name.substr(hex ? 2 : 1), hex ? 16 : 10).value;
    if (value >= 256) return std::nullopt;
    return static_cast<char>(value);
  }
  static constexpr std::pair<std::string_view, char> kNames[] = {
      {"lt", '<'}, {"gt", '>'}, {"quot", '"'}, {"nbsp", ' '}, {"amp", '&'}};
  for (const auto& [known, byte] : kNames) {
    if (equalNoCase(name, known)) return byte;
  }
  return std::nullopt;
}

}  // namespace

// ---- Case and blanks

void toLower(std::string& text) {
  for (char& c : text) c = lowerCase(c);
}

std::string lowered(std::string_view text) {
  std::string result(text);
  toLower(result);
  return result;
}

void toUpper(std::string& text) {
  for (char& c : text) c = upperCase(c);
}

bool isBlank(std::string_view text) { return std::all_of(text.begin(), text.end(), isSpace); }

// Byte by byte: mostly there is nothing to trim.
std::string_view trimmed(std::string_view text) {
  const auto isTrimmed = [](char c) { return c == ' ' || c == '\t' || c == '\r' || c == '\n'; };
  while (!text.empty() && isTrimmed(text.front())) text.remove_prefix(1);
  while (!text.empty() && isTrimmed(text.back())) text.remove_suffix(1);
  return text;
}

std::string_view withoutByteOrderMark(std::string_view text) {
  constexpr std::string_view kMark = "\xEF\xBB\xBF";
  return text.substr(text.starts_with(kMark) ? kMark.size() : 0);
}

void trimWhitespace(std::string& text) {
  text.erase(text.find_last_not_of(kBlanks) + 1);
  text.erase(0, text.find_first_not_of(kBlanks));
}

void removeSpacesAndTabs(std::string& text) {
  std::erase_if(text, [](char c) { return c == ' ' || c == '\t'; });
}

// ---- What people write into files

std::string_view withoutQuotes(std::string_view value) {
  const bool quoted =
      value.size() >= 2 && value.front() == value.back() && (value.front() == '"' || value.front() == '\'');
  return quoted ? value.substr(1, value.size() - 2) : value;
}

std::optional<bool> yesOrNo(std::string_view value) {
  const char letter = value.empty() ? '\0' : lowerCase(value.front());
  if (letter != 'y' && letter != 'n') return {};
  return letter == 'y';
}

size_t headerLength(std::string_view mail) {
  for (size_t end = mail.find('\n'); end != mail.npos; end = mail.find('\n', end + 1)) {
    const std::string_view next = mail.substr(end + 1, 2);
    if (next.starts_with('\n') || next == "\r\n") return end;
  }
  return mail.size();
}

// ---- Searching without regard to case

bool equalNoCase(std::string_view a, std::string_view b) {
  return a.size() == b.size() && std::equal(a.begin(), a.end(), b.begin(),
                                            [](char x, char y) { return lowerCase(x) == lowerCase(y); });
}

bool startsWithNoCase(std::string_view text, std::string_view start) {
  return text.size() >= start.size() && equalNoCase(text.substr(0, start.size()), start);
}

size_t findNoCase(std::string_view haystack, std::string_view needle) {
  constexpr size_t npos = std::string_view::npos;
  if (haystack.empty()) return npos;
  if (needle.empty()) return 0;
  // Two searches for a byte are several times faster than folding the whole haystack.
  const char lower = lowerCase(needle[0]);
  const char upper = upperCase(needle[0]);
  size_t nextLower = haystack.find(lower);
  size_t nextUpper = haystack.find(upper);
  for (size_t at; (at = std::min(nextLower, nextUpper)) != npos;) {
    if (startsWithNoCase(haystack.substr(at), needle)) return at + needle.size();
    if (at == nextLower) nextLower = haystack.find(lower, at + 1);
    if (at == nextUpper) nextUpper = haystack.find(upper, at + 1);
  }
  return npos;
}

// ---- Numbers

ParsedLong parseLong(std::string_view text, int base) {
  size_t at = 0;
  while (at < text.size() && isSpace(text[at])) ++at;
  const bool negative = at < text.size() && text[at] == '-';
  if (at < text.size() && (text[at] == '-' || text[at] == '+')) ++at;

  const auto digitAt = [&](size_t position) {
    const int digit = position < text.size() ? hexDigitValue(text[position]) : -1;
    return digit < base ? digit : -1;
  };
  if (base == 16 && digitAt(at) == 0 && at + 1 < text.size() && lowerCase(text[at + 1]) == 'x' &&
      digitAt(at + 2) >= 0) {
    at += 2;
  }

  ParsedLong parsed;
  const int64_t limit = negative ? -int64_t{INT32_MIN} : INT32_MAX;
  int64_t value = 0;
  for (int digit; (digit = digitAt(at)) >= 0; parsed.end = ++at) {
    value = value * base + digit;
    if (value > limit) {
      value = limit;
      parsed.overflow = true;
    }
  }
  parsed.value = static_cast<int32_t>(negative ? -value : value);
  return parsed;
}

int stringToLong(std::string_view text, int32_t& out) {
  const ParsedLong parsed = parseLong(text);
  out = parsed.value;
  if (parsed.overflow || parsed.end == 0) return 1;
  if (parsed.end == text.size()) return 0;
  return text[parsed.end] == '\0' ? 2 : 1;
}

std::string intToString(int32_t number) { return std::to_string(number); }

int32_t versionToInt(std::string_view version) {
  const std::vector<std::string_view> pieces = splitViews(version, ".");
  if (pieces.size() > 3) return 0;
  // Unsigned, so that absurd versions wrap instead of overflowing.
  uint32_t number = 0;
  uint32_t weight = 1000000;
  for (const std::string_view piece : pieces) {
    number += static_cast<uint32_t>(leadingInt(piece)) * weight;
    weight /= 1000;
  }
  return static_cast<int32_t>(number);
}

std::optional<int32_t> leadingNumber(std::string_view value) {
  const ParsedLong number = parseLong(value);
  return number.end > 0 ? std::optional(number.value) : std::nullopt;
}

double parseDouble(std::string_view text, size_t* end) {
  if (end) *end = 0;
  size_t start = 0;
  while (start < text.size() && isSpace(text[start])) ++start;
  size_t digits = start;
  if (digits < text.size() && (text[digits] == '-' || text[digits] == '+')) ++digits;
  if (startsWithNoCase(text.substr(digits), "0x")) return -1;

  // A copy that ends where the number must end. Only these characters can belong
  // to it, which also keeps out "inf" and "nan".
  const size_t stop = std::min(text.find_first_not_of("0123456789.eE+-", start), text.size());
  const std::string number(text.substr(start, stop - start));
  char* numberEnd = nullptr;
  const double value = strtod_l(number.c_str(), &numberEnd, plainLocale());
  if (end && numberEnd != number.c_str()) *end = start + static_cast<size_t>(numberEnd - number.c_str());
  return value;
}

std::string formatDouble(const char* format, double number) {
  const std::string_view conversion = format;
  if (conversion.size() < 2 || conversion[0] != '%' ||
      conversion.find_first_of("'l%*", 1) != std::string_view::npos ||
      std::string_view("efgEFG").find(conversion.back()) == std::string_view::npos) {
    return {};
  }
  const locale_t callers = uselocale(plainLocale());
  std::string text = formatString(format, number);
  uselocale(callers);
  return text;
}

std::string byteToHex(uint8_t byte) { return {kHexDigits[byte >> 4], kHexDigits[byte & 15]}; }

std::string hexFromBytes(std::string_view bytes) {
  std::string digits;
  digits.reserve(2 * bytes.size());
  for (const char byte : bytes) {
    digits += kHexDigits[static_cast<uint8_t>(byte) >> 4];
    digits += kHexDigits[static_cast<uint8_t>(byte) & 15];
  }
  return digits;
}

std::optional<std::string> bytesFromHex(std::string_view digits) {
  if (digits.size() % 2 != 0) return std::nullopt;
  std::string bytes;
  bytes.reserve(digits.size() / 2);
  for (size_t at = 0; at < digits.size(); at += 2) {
    const int high = hexDigitValue(digits[at]);
    const int low = hexDigitValue(digits[at + 1]);
    if (high < 0 || low < 0) return std::nullopt;
    bytes += static_cast<char>(high << 4 | low);
  }
  return bytes;
}

// ---- Formatting

std::string formatStringV(const char* format, va_list arguments) {
  va_list again;
  va_copy(again, arguments);
  std::array<char, 512> buffer;
  const int length = std::vsnprintf(buffer.data(), buffer.size(), format, arguments);
  std::string text;
  if (length > 0 && static_cast<size_t>(length) < buffer.size()) {
    text.assign(buffer.data(), static_cast<size_t>(length));
  } else if (length > 0) {
    text.resize(static_cast<size_t>(length));
    std::vsnprintf(text.data(), text.size() + 1, format, again);
  }
  va_end(again);
  return text;
}

std::string formatString(const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  std::string text = formatStringV(format, arguments);
  va_end(arguments);
  return text;
}

void copyStringTruncate(char* buffer, size_t size, std::string_view text) {
  if (size == 0) return;
  buffer[text.copy(buffer, size - 1)] = '\0';
}

// ---- Fields and lists

std::vector<std::string> splitString(std::string_view text, std::string_view delimiters, bool keepDelimiter,
                                     bool trimAndSkipEmpty) {
  return split<std::string>(text, delimiters, keepDelimiter, trimAndSkipEmpty);
}

std::vector<std::string_view> splitViews(std::string_view text, std::string_view delimiters,
                                         bool keepDelimiter, bool trimAndSkipEmpty) {
  return split<std::string_view>(text, delimiters, keepDelimiter, trimAndSkipEmpty);
}

bool splitEscaped(std::vector<std::string>& out, std::string_view text, std::string_view chars, char escape,
                  bool escapeOnlyBeforeDelimiter) {
  if (escape != '\0' && !chars.empty() && chars.find(escape, 1) != std::string_view::npos) {
    out.clear();
    return false;
  }

  size_t fields = 0;
  const auto nextField = [&]() -> std::string* {
    if (fields == out.size()) out.emplace_back();
    out[fields].clear();
    return &out[fields++];
  };

  const ByteFinder finder(chars);
  std::string* field = nextField();
  size_t start = 0;  // of the text that is not yet in the field
  size_t scan = 0;
  for (size_t at; (at = finder.next(text, scan)) != std::string_view::npos;) {
    if (escape == '\0' || text[at] != escape) {
      field->append(text, start, at - start);
      field = nextField();
      start = scan = at + 1;
      continue;
    }
    const bool last = at + 1 == text.size();
    if (escapeOnlyBeforeDelimiter && !last &&
        (text[at + 1] == escape || chars.find(text[at + 1]) == std::string_view::npos)) {
      scan = at + 1;
      continue;
    }
    // The escaped byte begins the next stretch of text; the scan leaves it out.
    field->append(text, start, at - start);
    start = at + 1;
    scan = std::min(at + 2, text.size());
  }
  field->append(text, start);
  out.resize(fields);
  return true;
}

std::string escapeField(std::string_view field) {
  std::string escaped;
  escaped.reserve(field.size());
  for (const char c : field) {
    if (c == '\\' || c == ',') escaped += '\\';
    escaped += c;
  }
  return escaped;
}

void joinStrings(std::string& out, const std::vector<std::string>& list, std::string_view separator) {
  for (size_t i = 0; i < list.size(); ++i) {
    if (i > 0) out += separator;
    out += list[i];
  }
}

void reverseLabels(std::string& out, std::string_view name) {
  for (size_t dot; (dot = name.rfind('.')) != std::string_view::npos; name = name.substr(0, dot)) {
    out += name.substr(dot + 1);
    out += '.';
  }
  out += name;
}

// ---- Decoding

void decodeHtmlEntities(std::string& text) {
  size_t at = text.find('&');
  if (at == std::string::npos) return;
  size_t written = at;
  while (at < text.size()) {
    if (text[at] == '&') {
      const size_t end = text.find_first_of("&;", at + 1);
      if (end != std::string::npos && text[end] == ';') {
        if (const auto byte = referencedByte(std::string_view(text).substr(at + 1, end - at - 1))) {
          text[written++] = *byte;
          at = end + 1;
          continue;
        }
      }
    }
    text[written++] = text[at++];
  }
  text.resize(written);
}

void decodePercentEscapes(std::string& text) {
  size_t written = text.find('%');
  if (written == std::string::npos) return;
  for (size_t at = written; at < text.size(); ++at) {
    char byte = text[at];
    if (byte == '%' && at + 2 < text.size()) {
      if (const int32_t value = parseLong(std::string_view(text).substr(at + 1, 2), 16).value) {
        byte = static_cast<char>(value);
        at += 2;
      }
    }
    text[written++] = byte;
  }
  text.resize(written);
}

UrlParts parseUrl(std::string_view url) {
  UrlParts parts;
  const size_t schemeEnd = url.find("://");
  if (schemeEnd == std::string_view::npos) return parts;
  parts.scheme = url.substr(0, schemeEnd);

  const size_t authorityStart = schemeEnd + 3;
  const size_t authorityEnd = std::min(url.find('/', authorityStart), url.size());
  parts.host = url.substr(authorityStart, authorityEnd - authorityStart);
  const auto cutAt = [](std::string_view& text, char separator) {  // returns what follows the separator
    const size_t at = text.find(separator);
    if (at == std::string_view::npos) return std::string_view();
    const std::string_view rest = text.substr(at + 1);
    text = text.substr(0, at);
    return rest;
  };
  if (parts.host.find('@') != std::string_view::npos) {
    parts.user = parts.host;
    parts.host = cutAt(parts.user, '@');
    parts.pass = cutAt(parts.user, ':');
  }
  parts.port = cutAt(parts.host, ':');

  parts.path = url.substr(authorityEnd);
  parts.fragment = cutAt(parts.path, '#');
  parts.query = cutAt(parts.path, '?');
  return parts;
}

std::string urlWithoutUser(std::string_view url) {
  const UrlParts parts = parseUrl(url);
  if (parts.host.empty()) return std::string(url);
  const size_t authority = parts.scheme.size() + 3;
  return std::string(url.substr(0, authority)).append(parts.host.data(), url.end());
}

// ---- Addresses and host names

uint32_t ipFromString(std::string_view text) {
  uint32_t ip = 0;
  for (int part = 0; part < 4; ++part) {
    const size_t dot = text.find('.');
    if ((dot == std::string_view::npos) != (part == 3)) return 0;
    int32_t number = 0;
    if (stringToLong(text.substr(0, dot), number) != 0) return 0;
    ip = ip << 8 | (static_cast<uint32_t>(number) & 0xff);
    if (part < 3) text.remove_prefix(dot + 1);
  }
  return ip;
}

std::string ipToString(uint32_t ip) {
  const uint8_t bytes[] = {static_cast<uint8_t>(ip >> 24), static_cast<uint8_t>(ip >> 16),
                           static_cast<uint8_t>(ip >> 8), static_cast<uint8_t>(ip)};
  return dns_addr4_to_text(bytes);
}

std::string_view stripBrackets(std::string_view text) {
  if (text.size() < 2 || text[0] != '[') return text;
  text.remove_prefix(1);
  if (text.back() == ']') text.remove_suffix(1);
  return text;
}

bool isIpAddress(std::string_view text) {
  text = stripBrackets(text);
  uint8_t address[16];
  return dns_text_to_addr(kAddressIpv4, text, address) == 1 ||
         dns_text_to_addr(kAddressIpv6, text, address) == 1;
}

std::string_view registeredDomain(std::string_view host, const TextSet& threeLabelDomains,
                                  const TextSet& countryCodes) {
  static constexpr std::string_view kGeneralDomains[] = {"com", "net",  "org",  "gov",    "edu",
                                                         "mil", "int",  "biz",  "info",   "name",
                                                         "pro", "aero", "coop", "museum", "arpa"};

  if (std::count(host.begin(), host.end(), '.') == 3 && ipFromString(host) != 0) return host;
  const size_t lastDot = host.rfind('.');
  if (lastDot == std::string_view::npos) return {};
  const std::string_view topLevel = host.substr(lastDot + 1);

  int labels = 0;
  if (std::find(std::begin(kGeneralDomains), std::end(kGeneralDomains), topLevel) !=
      std::end(kGeneralDomains)) {
    labels = 2;
  } else if (threeLabelDomains.contains(topLevel)) {
    labels = 3;
  } else if (countryCodes.contains(topLevel)) {
    labels = 2;
  } else {
    return {};
  }
  size_t dot = lastDot;
  for (int label = 1; label < labels; ++label) {
    if (dot == 0) return host;
    dot = host.rfind('.', dot - 1);
    if (dot == std::string_view::npos) return host;
  }
  return host.substr(dot + 1);
}

// ---- Stored text

std::u16string toWide(std::string_view text) {
  return platform::utf16FromUtf8(platform::utf8FromWindows1252(text.substr(0, text.find('\0'))));
}

std::string toNarrow(std::u16string_view text) {
  return platform::windows1252FromUtf8(platform::utf8FromUtf16(text.substr(0, text.find(u'\0'))));
}

}  // namespace Quellex
