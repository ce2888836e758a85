#include "engine/zendo/text/url.h"

#include <algorithm>
#include <cstring>
#include <vector>

#include "engine/base/limit.h"
#include "engine/base/punycode.h"
#include "engine/base/text.h"
#include "engine/kit/character_set.h"
#include "engine/kit/kit_log.h"
#include "engine/kit/name_table.h"
#include "engine/zendo/text/feature_types.h"
#include "engine/zendo/text/shown_text.h"
#include "engine/zendo/text/utf8.h"

namespace Quellex {
namespace {

// ---- Which characters a part holds as they are

constexpr CharacterSet lettersDigitsAnd(std::string_view marks) {
  return CharacterSet(marks).addLetters().addDigits();
}

constexpr CharacterSet kAllowed[zendo_url::PARTS] = {
    lettersDigitsAnd("+-."),                      // SCHEME
    lettersDigitsAnd("-._~!$&'()*+,;=:"),         // USERINFO
    lettersDigitsAnd("-._~!$&'()*+,;="),          // HOST
    CharacterSet("").addDigits(),                 // PORT
    lettersDigitsAnd("-._~!$&'()*+,;=:@[]|"),     // PATH
    lettersDigitsAnd("-._~!$&'()*+,;=:@[]|/?"),   // QUERY
    lettersDigitsAnd("-._~!$&'()*+,;=:@[]|/?#"),  // FRAGMENT
};

// The next character with its escape undone; a "%" that starts none is itself.
char takeCharacter(std::string_view& text) {
  const char first = text[0];
  text.remove_prefix(1);
  if (first != '%' || text.empty() || hexDigitValue(text[0]) < 0) return first;
  int value = hexDigitValue(text[0]);
  text.remove_prefix(1);
  if (!text.empty() && hexDigitValue(text[0]) >= 0) {
    value = value * 16 + hexDigitValue(text[0]);
    text.remove_prefix(1);
  }
  return static_cast<char>(value);
}

// Kept free behind the user information.
constexpr size_t kLongestHost = usualOrSmall(300, 40);

// ---- Writing the canonical text

class Writer {
 public:
  explicit Writer(zendo_url& url) : url_(url) {}

  // Between the parts.
  void mark(std::string_view text) { append(text); }

  void part(zendo_url::Part which, std::string_view text, size_t keptFree = 0) {
    begin(which);
    while (!text.empty() && !full_) {
      isCut_ = isCut_ || url_.total + keptFree > zendo_url::CAPACITY;
      if (isCut_) break;
      const char c = takeCharacter(text);
      if (c == '\0') break;
      if (c != '\r' && c != '\n') character(which, c);
    }
    end(which);
  }

  // One "/" for every run of them.
  void path(std::string_view text) {
    begin(zendo_url::PATH);
    const bool afterHost = url_.has(zendo_url::HOST);
    if (afterHost && !text.starts_with('/')) append("/");
    while (!text.empty() && !full_) {
      const bool isBackslash = text[0] == '\\';  // as good as the other one in web addresses
      char c = takeCharacter(text);
      if (isBackslash && url_.kind == ZENDO_URL_WEB) c = '/';
      if (c == '\0') break;
      if (c == '/') {
        const bool repeated =
            url_.total > url_.parts[zendo_url::PATH].begin && url_.buffer[url_.total - 1] == '/';
        if (!repeated) append("/");
      } else if (c != '\r' && c != '\n') {
        character(zendo_url::PATH, c);
      }
    }
    end(zendo_url::PATH);
  }

  void plain(zendo_url::Part which, std::string_view text) {
    begin(which);
    append(text);
    end(which);
  }

  // Whether something didn't fit.
  bool isCut() const { return full_ || isCut_; }

 private:
  void begin(zendo_url::Part which) { url_.parts[which] = {static_cast<uint16_t>(url_.total), 0, true}; }
  void end(zendo_url::Part which) {
    zendo_url::Span& span = url_.parts[which];
    span.length = static_cast<uint16_t>(url_.total - span.begin);
  }

  void character(zendo_url::Part which, char c) {
    if (kAllowed[which](c)) {
      append({&c, 1});
    } else {
      const char* digits = "0123456789abcdef";
      const char escape[] = {'%', digits[static_cast<uint8_t>(c) >> 4], digits[c & 15]};
      append({escape, sizeof escape});
    }
  }

  void append(std::string_view text) {
    full_ = full_ || text.size() > zendo_url::CAPACITY - url_.total;
    if (full_) return;
    memcpy(url_.buffer + url_.total, text.data(), text.size());
    url_.total += text.size();
  }

  zendo_url& url_;
  bool full_ = false;
  bool isCut_ = false;
};

// ---- Scheme and host

bool isHigh(char c) { return static_cast<unsigned char>(c) > 127; }

int schemeKind(std::string_view scheme) {
  if (startsWithNoCase(scheme, "http")) return ZENDO_URL_WEB;
  if (equalNoCase(scheme, "ftp")) return ZENDO_URL_FTP;
  if (equalNoCase(scheme, "mailto")) return ZENDO_URL_MAILTO;
  return ZENDO_URL_OTHER;
}

void writeScheme(zendo_url& url, Writer& writer, std::string_view text) {
  writer.part(zendo_url::SCHEME, text);
  url.kind = schemeKind(url.part(zendo_url::SCHEME));
  writer.mark(":");
}

struct DomainLookup {
  zendo_registered_domain_callback callback;
  void* data;

  bool isRegistrable(std::string_view host) const {
    size_t offset = 0;
    return (callback ? callback(data, host, offset) : zendo_get_registered_domain(host, offset)) == 0;
  }
};

void writeHost(zendo_url& url, Writer& writer, std::string_view text, const DomainLookup& domains) {
  if (text.starts_with('[') && text.ends_with(']')) {
    const std::string_view literal = text.substr(1, text.size() - 2);
    zendo_ipv6 address;
    if (!literal.empty() && zendo_ipv6_parse(literal, address) == literal.size()) {
      const bool mapped = zendo_ipv6_is_mapped(address);
      url.host_type = mapped ? ZENDO_HOST_IPV4 : ZENDO_HOST_IPV6;
      url.non_public = zendo_ipv6_is_special(address);
      const std::string canonical = zendo_ipv6_to_text(address);
      writer.plain(zendo_url::HOST, mapped ? canonical : "[" + canonical + "]");
      return;
    }
  }

  std::string host;
  for (std::string_view rest = text; !rest.empty();) {
    const char c = takeCharacter(rest);
    if (c == '\0') break;
    if (c != '\r' && c != '\n') host += c;
  }
  if (std::ranges::any_of(host, isHigh)) {
    if (std::string ascii = process_international_symbol_domain(host); !ascii.empty())
      host = std::move(ascii);
  }

  zendo_ipv4 address;
  const std::string_view number = std::string_view(host).substr(0, host.size() - host.ends_with('.'));
  if (!number.empty() && isDigit(number[0]) && zendo_ipv4_parse(number, address) == number.size()) {
    url.host_type = ZENDO_HOST_IPV4;
    url.non_public = zendo_ipv4_is_special(address);
    writer.plain(zendo_url::HOST, zendo_ipv4_to_text(address));
  } else if (zendo_is_host_name(host)) {
    toLower(host);
    url.host_type = ZENDO_HOST_NAME;
    url.non_public = !domains.isRegistrable(host);
    if (!url.non_public && host.ends_with('.')) host.pop_back();
    writer.plain(zendo_url::HOST, host);
  } else {
    writer.part(zendo_url::HOST, text);
  }
}

// Cuts ":" and a port number off the end of a host. The number may be missing.
bool takePort(std::string_view& host, std::string_view& port) {
  const size_t colon = host.rfind(':');
  if (colon == host.npos) return false;
  if (colon + 1 == host.size()) {
    host.remove_suffix(1);
    return false;
  }
  const std::string_view digits = host.substr(colon + 1);
  if (!std::all_of(digits.begin(), digits.end(), isDigit)) return false;
  port = digits.substr(std::min(digits.find_first_not_of('0'), digits.size() - 1));
  if (port.size() > 5 || parseLong(port).value > 65535) return false;
  host = host.substr(0, colon);
  return true;
}

std::string_view takeUntil(std::string_view& text, std::string_view ends) {
  const std::string_view found = text.substr(0, text.find_first_of(ends));
  text.remove_prefix(found.size());
  return found;
}

// Whether a host follows, behind its mark. Browsers go to a web address whatever slashes
// it has, of either kind and any number.
bool takeHostMark(std::string_view& text, int kind) {
  if (kind == ZENDO_URL_WEB) {
    text.remove_prefix(std::min(text.find_first_not_of("/\\"), text.size()));
    return true;
  }
  if (!text.starts_with("//")) return false;
  text.remove_prefix(2);
  return true;
}

// "/" stands between a web host and what follows it.
void ensurePath(zendo_url& url, Writer& writer) {
  if (url.kind == ZENDO_URL_WEB && url.has(zendo_url::HOST) && !url.has(zendo_url::PATH)) {
    writer.plain(zendo_url::PATH, "/");
  }
}

}  // namespace

void zendo_url_clear(zendo_url& url) {
  url.kind = ZENDO_URL_OTHER;
  url.host_type = ZENDO_HOST_UNKNOWN;
  url.non_public = url.authority = url.valid = false;
  url.total = 0;
  url.parts = {};
}

void zendo_url_set_scheme(zendo_url& url, std::string_view text) {
  Writer writer(url);
  writeScheme(url, writer, text);
}

void zendo_url_add_slashes(zendo_url& url) {
  Writer(url).mark("//");
  url.authority = true;
}

void zendo_url_set_userinfo(zendo_url& url, std::string_view text) {
  Writer writer(url);
  writer.part(zendo_url::USERINFO, text);
  writer.mark("@");
}

void zendo_url_set_host(zendo_url& url, std::string_view text, zendo_registered_domain_callback callback,
                        void* data) {
  Writer writer(url);
  writeHost(url, writer, text, {callback, data});
  if (!url.part(zendo_url::HOST).empty()) return;
  url.parts[zendo_url::HOST] = {};
  if (url.text().ends_with("//")) {
    url.total -= 2;
    url.authority = false;
  }
}

void zendo_url_set_port(zendo_url& url, std::string_view text) {
  Writer writer(url);
  writer.mark(":");
  writer.part(zendo_url::PORT, text);
}

void zendo_url_set_path(zendo_url& url, std::string_view text) { Writer(url).path(text); }

void zendo_url_set_query(zendo_url& url, std::string_view text) {
  Writer writer(url);
  ensurePath(url, writer);
  writer.mark("?");
  writer.part(zendo_url::QUERY, text);
}

void zendo_url_set_fragment(zendo_url& url, std::string_view text) {
  Writer writer(url);
  ensurePath(url, writer);
  writer.mark("#");
  writer.part(zendo_url::FRAGMENT, text);
}

bool zendo_url_finish(zendo_url& url) {
  const bool host = url.has(zendo_url::HOST);
  const bool user = url.has(zendo_url::USERINFO);
  const bool port = url.has(zendo_url::PORT);
  url.valid = url.has(zendo_url::SCHEME) == host && (host || !(user || port));
  if (url.kind == ZENDO_URL_MAILTO) {
    const bool more =
        port || url.has(zendo_url::PATH) || url.has(zendo_url::QUERY) || url.has(zendo_url::FRAGMENT);
    url.valid = url.valid && user && !more && !url.authority;
  }
  return url.valid;
}

int zendo_url_parse(zendo_url& url, std::string_view text, zendo_registered_domain_callback callback,
                    void* data) {
  zendo_url_clear(url);
  if (text.empty()) return 7;
  Writer writer(url);

  const size_t colon = text.find_first_of(":/?#");
  const bool hasScheme = colon != text.npos && colon > 0 && text[colon] == ':' &&
                         kAllowed[zendo_url::SCHEME].countIn(text) == colon;
  if (hasScheme) {
    writeScheme(url, writer, text.substr(0, colon));
    text.remove_prefix(colon + 1);
  }

  if (takeHostMark(text, url.kind)) {
    writer.mark("//");
    url.authority = true;
  }
  if (url.authority || url.kind == ZENDO_URL_MAILTO) {
    std::string_view host = takeUntil(text, url.kind == ZENDO_URL_WEB ? "#/?\\" : "#/?");
    // Several addresses may follow mailto; a web address has its host behind the last "@".
    const size_t userEnd = url.kind == ZENDO_URL_MAILTO ? host.find('@') : host.rfind('@');
    if (userEnd != host.npos) {
      writer.part(zendo_url::USERINFO, host.substr(0, userEnd), kLongestHost);
      writer.mark("@");
      host.remove_prefix(userEnd + 1);
    }
    if (host.empty()) return 7;
    std::string_view port;
    const bool hasPort = takePort(host, port);
    writeHost(url, writer, host, {callback, data});
    if (url.part(zendo_url::HOST).empty() && !writer.isCut()) return 7;
    if (hasPort) {
      writer.mark(":");
      writer.plain(zendo_url::PORT, port);
    }
  }

  const std::string_view path = takeUntil(text, "?#");
  if (!path.empty()) {
    writer.path(path);
  } else {
    ensurePath(url, writer);
  }
  if (text.starts_with('?')) {
    text.remove_prefix(1);
    writer.mark("?");
    writer.part(zendo_url::QUERY, takeUntil(text, "#"));
  }
  if (text.starts_with('#')) {
    writer.mark("#");
    writer.part(zendo_url::FRAGMENT, text.substr(1));
  }
  return writer.isCut() ? ZENDO_URL_TOO_LONG : 0;
}

// ---- International host names

namespace {

// Letters in circles, of other widths or styles, or apart from their accent: to browsers they are the
// common ones.
struct HostLetter {
  std::string_view name;
  std::string_view common;
};
constexpr HostLetter kHostLetters[] = {
#include "host_letters.inc"
};

std::string withCommonForms(std::string_view host) {
  static const NameTable table(kHostLetters);
  std::string common;
  size_t last = 0;  // where its last character begins
  for (; !host.empty(); host = zendo_utf8_next_char(host)) {
    const std::string_view written = host.substr(0, zendo_utf8_char_length(host));
    int place = written.size() > 1 ? table.find(common.substr(last).append(written)) : -1;
    if (place >= 0) {
      common.erase(last);
    } else {
      place = written.size() > 1 ? table.find(written) : -1;
      last = common.size();
    }
    common += place < 0 ? written : kHostLetters[place].common;
  }
  common.resize(zendo_show_text(common.data(), common.size(), zendo_shown::CHARACTERS));
  return common;
}

}  // namespace

std::string process_international_symbol_domain(std::string_view written) {
  constexpr size_t kLongest = zendo_url::CAPACITY - 1;
  const std::string common = withCommonForms(written);
  std::string ascii;
  for (std::string_view host = common; !host.empty();) {
    const std::string_view label = host.substr(0, host.find('.'));
    host.remove_prefix(std::min(label.size() + 1, host.size()));
    if (!ascii.empty()) ascii += '.';
    if (std::none_of(label.begin(), label.end(), isHigh)) {
      ascii += label;
      continue;
    }
    const std::string lower = zendo_utf8_strdown_dup(label);
    std::vector<char32_t> characters;
    for (std::string_view rest = lower; !rest.empty(); rest = zendo_utf8_next_char(rest))
      characters.push_back(zendo_utf8_get_char(rest));
    char code[kLongest];
    size_t length = sizeof code;
    if (int error = zendo_punycode_encode(characters.data(), characters.size(), code, length)) {
      ZENDO_LOG_INFO("error %d in zendo_punycode_encode function\n", error);
      return {};
    }
    ascii += "xn--";
    ascii.append(code, length);
  }
  if (ascii.size() <= kLongest) return ascii;
  ZENDO_LOG_INFO("domain %s is too long for processing in ascii\n", ascii.c_str());
  return {};
}

int zendo_punycode_encode(const char32_t* text, size_t count, char* output, size_t& length) {
  return encodePunycode(text, count, output, length);
}

int zendo_punycode_decode(std::string_view text, char32_t* output, size_t& count) {
  return decodePunycode(text, output, count);
}

}  // namespace Quellex
