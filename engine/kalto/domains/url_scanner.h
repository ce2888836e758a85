// The form of a URL that the rules of hosters are written for. It is not the mail reader's: pseudo-domains
// are compared with those that others made, so every oddity here has to stay.
#pragma once

#include <string>
#include <string_view>

namespace Quellex {

enum kaltodom_component : unsigned {
  KALTODOM_SCHEME = 1,
  KALTODOM_USER = 2,
  KALTODOM_WWW = 4,
  KALTODOM_HOST = 8,
  KALTODOM_PORT = 16,
  KALTODOM_PATH = 32,
  KALTODOM_WHOLE_URL = 63,
};

struct kaltodom_url {
  // Scheme and user as written; the host decoded, in lower case, a number as an IPv4 address; a port unless
  // it is the scheme's own; the path with harmless escapes decoded.
  std::string text;
  size_t domain_start = 0;   // the host, with a "www." before it
  size_t domain_length = 0;  // 0 when the URL has no host

  std::string_view domain() const { return std::string_view(text).substr(domain_start, domain_length); }
};

// Components that are not asked for are read, but not written.
kaltodom_url kaltodom_parse_url(std::string_view url, unsigned components = KALTODOM_WHOLE_URL);

}  // namespace Quellex
