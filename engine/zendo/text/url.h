// One canonical text for each link, however it is written: escapes undone, host
// in lower case, IP addresses in one form, doubled slashes joined.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>

#include "engine/kit/result.h"
#include "engine/zendo/text/address.h"
#include "engine/zendo/text/feature_types.h"

namespace Quellex {

enum zendo_url_kind : int {
  ZENDO_URL_OTHER = 0,
  ZENDO_URL_WEB = 1,  // http, https
  ZENDO_URL_FTP = 2,
  ZENDO_URL_MAILTO = 3,
};

enum zendo_host_type : int {
  ZENDO_HOST_UNKNOWN = 0,  // none, or nothing that could be a host
  ZENDO_HOST_NAME = 1,
  ZENDO_HOST_IPV4 = 2,
  ZENDO_HOST_IPV6 = 3,
};

struct zendo_url {
  static constexpr size_t CAPACITY = ZENDO_LONGEST_TOKEN + 1;
  enum Part { SCHEME, USERINFO, HOST, PORT, PATH, QUERY, FRAGMENT, PARTS };

  int kind = ZENDO_URL_OTHER;
  int host_type = ZENDO_HOST_UNKNOWN;
  bool non_public = false;  // a private address, or a name without a registrable domain
  bool authority = false;   // "//" stands before the host
  bool valid = false;       // what zendo_url_finish found
  size_t total = 0;         // length of the text

  // Views into the record, which they must not outlive. Empty when absent.
  std::string_view text() const { return {buffer, total}; }
  std::string_view part(Part which) const { return {buffer + parts[which].begin, parts[which].length}; }
  bool has(Part which) const { return parts[which].present; }

  struct Span {
    uint16_t begin = 0;
    uint16_t length = 0;
    bool present = false;
  };
  std::array<Span, PARTS> parts;
  char buffer[CAPACITY];
};

void zendo_url_clear(zendo_url& url);

// From its pieces, in this order and without their marks (":", "//", "@", "?",
// "#"). What does not fit is left out. For who embeds the kit: our programs only parse whole texts.
void zendo_url_set_scheme(zendo_url& url, std::string_view text);
void zendo_url_add_slashes(zendo_url& url);
void zendo_url_set_userinfo(zendo_url& url, std::string_view text);
// Without a callback zendo_get_registered_domain is asked.
void zendo_url_set_host(zendo_url& url, std::string_view text,
                        zendo_registered_domain_callback callback = nullptr, void* data = nullptr);
void zendo_url_set_port(zendo_url& url, std::string_view text);
void zendo_url_set_path(zendo_url& url, std::string_view text);
void zendo_url_set_query(zendo_url& url, std::string_view text);
void zendo_url_set_fragment(zendo_url& url, std::string_view text);
// Whether the pieces make a valid URL. The text stays in either case.
bool zendo_url_finish(zendo_url& url);

// From a whole text. 0; ZENDO_URL_TOO_LONG when not all of its canonical form fits: the host always does;
// 7 for an empty text or host.
constexpr int ZENDO_URL_TOO_LONG = 2;
int zendo_url_parse(zendo_url& url, std::string_view text,
                    zendo_registered_domain_callback callback = nullptr, void* data = nullptr);

// A host name in the form that DNS wants: labels with characters above 127 as
// Punycode, letters and dots of other widths as common ones. Empty when that can't be
// done or is longer than a token.
std::string process_international_symbol_domain(std::string_view host);

// RFC 3492. The length given is the room, the one returned what was written.
// 0; 1 bad input, 2 too long, 3 overflow.
int zendo_punycode_encode(const char32_t* text, size_t count, char* output, size_t& length);
int zendo_punycode_decode(std::string_view text, char32_t* output, size_t& count);

}  // namespace Quellex
