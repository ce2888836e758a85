#include "engine/kalto/domains/url_scanner.h"

#include <algorithm>

#include "engine/base/text.h"
#include "engine/kit/character_set.h"
#include "engine/zendo/text/address.h"

namespace Quellex {
namespace {

constexpr CharacterSet kDigits = CharacterSet("").addDigits();
constexpr CharacterSet kName = CharacterSet("+-._").addDigits().addLetters();
constexpr CharacterSet kHarmless = CharacterSet("/?;:@&=$-_.+!*'(),~").addDigits().addLetters();
constexpr CharacterSet kSeparators("/\\");
constexpr CharacterSet kBeginsPiece("/\\?");

char at(std::string_view text, size_t index) { return index < text.size() ? text[index] : '\0'; }
bool endsUrl(char c) { return static_cast<uint8_t>(c) <= ' ' || static_cast<uint8_t>(c) >= 0x7F || c == '#'; }

// Of "%4" or "&#1" at the start, else 0. Further digits count as any others.
size_t escapeLength(std::string_view text) {
  if (text.starts_with('%')) return hexDigitValue(at(text, 1)) >= 0 ? 2 : 0;
  return text.starts_with("&#") && isDigit(at(text, 2)) ? 3 : 0;
}

size_t nameLength(std::string_view text) {
  for (size_t length = 0;;) {
    length += kName.countIn(text.substr(length));
    const size_t escape = escapeLength(text.substr(length));
    if (escape == 0) return length;
    length += escape;
  }
}

size_t pieceLength(std::string_view text) {
  size_t length = 0;
  for (bool inQuery = false; static_cast<uint8_t>(at(text, length)) > ' '; ++length) {
    const std::string_view rest = text.substr(length);
    if ((rest[0] == '%' || rest.starts_with("&#")) && escapeLength(rest) == 0) break;
    if ((rest[0] == '^' || rest[0] == '`') && !inQuery) break;
    inQuery |= rest[0] == '?';
  }
  const size_t last = text.substr(0, length).find_last_not_of("/\\");
  return last == text.npos ? length : last + 1;
}

// Calls take(byte, wasEscaped) for each character. An escape too near the end is none.
template <class Take>
void decode(std::string_view text, Take take) {
  while (!text.empty()) {
    size_t length = 1;
    int byte = text[0];
    if (text[0] == '%' && text.size() >= 3) {
      length = 3;
      byte = parseLong(text.substr(1, 2), 16).value;
    } else if (text.starts_with("&#") && text.size() >= 5) {
      length = 2 + kDigits.countIn(text.substr(2, 3));
      byte = leadingInt(text.substr(2, length - 2));
    }
    take(static_cast<char>(byte), length > 1);
    text.remove_prefix(length);
  }
}

class UrlScanner {
 public:
  UrlScanner(std::string_view url, unsigned components) : rest_(url), components_(components) {
    url_.text.reserve(url.size());
  }

  kaltodom_url run() {
    readScheme();
    readUser();
    url_.domain_start = url_.text.size();
    readWww();
    if (readHost()) {
      url_.domain_length = url_.text.size() - url_.domain_start;
      readPortAndPath();
    }
    return std::move(url_);
  }

 private:
  std::string_view take(size_t length) {
    const std::string_view taken = rest_.substr(0, length);
    rest_.remove_prefix(length);
    return taken;
  }

  void write(kaltodom_component component, std::string_view text) {
    if (components_ & component) url_.text += text;
  }

  bool takeOneOf(std::initializer_list<std::string_view> forms) {
    return std::ranges::any_of(forms, [this](std::string_view form) {
      return rest_.starts_with(form) && !take(form.size()).empty();
    });
  }

  void readScheme() {
    constexpr std::pair<std::string_view, int> kSchemes[] = {
        {"http://", 80}, {"https://", 443}, {"ftp://", 21}};
    for (const auto& [scheme, port] : kSchemes) {
      if (!startsWithNoCase(rest_, scheme)) continue;
      write(KALTODOM_SCHEME, take(scheme.size()));
      usualPort_ = port;
      return;
    }
  }

  void readUser() {
    size_t length = nameLength(rest_);
    if (at(rest_, length) == ':') {
      if (const size_t password = nameLength(rest_.substr(length + 1))) length += 1 + password;
    }
    if (at(rest_, length) == '@') write(KALTODOM_USER, take(length + 1));
  }

  void readWww() {
    const std::string_view before = rest_;
    const auto takeW = [this] { return takeOneOf({"w", "%77", "&#119"}); };
    if (takeW() && takeW() && takeW() && takeOneOf({".", "%2e", "%2E", "&#46"})) {
      write(KALTODOM_WWW, "www.");
    } else {
      rest_ = before;
    }
  }

  bool readHost() {
    size_t length;
    for (; (length = nameLength(rest_)) == 0; take(1)) {
      if (endsUrl(at(rest_, 0)) || kBeginsPiece(rest_[0])) return false;
    }
    std::string host;
    decode(take(length), [&](char c, bool) { host += lowerCase(c); });
    if (zendo_ipv4 address; zendo_ipv4_from_text(host, address)) host = zendo_ipv4_to_text(address);
    write(KALTODOM_HOST, host);
    return true;
  }

  void readPortAndPath() {
    for (bool portMayCome = true; !endsUrl(at(rest_, 0));) {
      if (portMayCome && rest_[0] == ':' && isDigit(at(rest_, 1))) {
        take(1);
        writePort(take(kDigits.countIn(rest_)));
        portMayCome = false;
      } else if (kBeginsPiece(rest_[0])) {
        const std::string_view piece = take(pieceLength(rest_));
        if (piece == "?" && !kSeparators(at(rest_, 0))) return;
        if (components_ & KALTODOM_PATH) writePiece(piece);
        portMayCome = false;
      } else {
        take(1);
      }
    }
  }

  void writePort(std::string_view digits) {
    const int32_t port = digits.size() < 64 ? leadingInt(digits) : 0;
    if (port >= 1 && port <= 65535 && port != usualPort_) write(KALTODOM_PORT, ':' + intToString(port));
  }

  void writePiece(std::string_view piece) {
    decode(piece, [this](char c, bool wasEscaped) {
      const bool staysEscaped = wasEscaped && !kHarmless(c);
      url_.text += staysEscaped ? '%' : c;
      if (staysEscaped) url_.text += byteToHex(static_cast<uint8_t>(c));
    });
  }

  std::string_view rest_;
  const unsigned components_;
  kaltodom_url url_;
  int usualPort_ = 80;
};

}  // namespace

kaltodom_url kaltodom_parse_url(std::string_view url, unsigned components) {
  return UrlScanner(url, components).run();
}

}  // namespace Quellex
