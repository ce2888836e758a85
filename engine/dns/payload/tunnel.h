#pragma once

#include <cstddef>
#include <string>
#include <string_view>

#include "engine/dns/wire/answer.h"

// Questions and their replies as the bodies of an HTTP request and its response: item after item, with
// neither header nor count. Numbers are words of 32 bits with the lowest byte first.
namespace Quellex {

enum dnstunp_result : int {
  DNSTUNP_OK = 0,
  DNSTUNP_NO_ROOM = 1,  // or too long, or not to be converted
  DNSTUNP_FULL = 2,     // of questions
  DNSTUNP_END = 3,
  DNSTUNP_TRUNCATED = 4,
  DNSTUNP_MALFORMED = 5,
};

struct dnstunp_query {
  int type = 0;
  std::string_view name;  // as text

  bool operator==(const dnstunp_query&) const = default;
};

// A body that is being written. An item that is refused leaves nothing behind.
struct dnstunp_payload {
  size_t capacity;
  std::string bytes = {};
  size_t count = 0;
};

inline constexpr size_t kDnstunpRequestSize = 8192, kDnstunpResponseSize = 131'072;

int dnstunp_request_add_query(dnstunp_payload& request, const dnstunp_query& query);
// The next item of a response, as views of it.
int dnstunp_iter_next(dns_bytes& response, dnstunp_query& query, std::string_view& packet);

// ---- The server's side

int dnstunp_request_next(dns_bytes& request, dnstunp_query& query);
int dnstunp_response_add_packet(dnstunp_payload& response, const dnstunp_query& query,
                                std::string_view packet);

// ---- A response of parsed answers in place of messages

int dnstunp_response_add_parsed(dnstunp_payload& response, const dnstunp_query& query,
                                const orvel_answer& answer);
int dnstunp_parsed_iter_next(dns_bytes& response, dnstunp_query& query, orvel_answer& answer);

}  // namespace Quellex
