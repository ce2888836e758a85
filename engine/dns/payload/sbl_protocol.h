#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

// The protocol of the maker's block lists. A request travels as the leading labels of a name whose
// A records are asked; each record that comes back holds the fields of one verdict. Nothing here
// keeps state or touches the network.
namespace Quellex {

enum sblp_result : int {
  SBLP_OK = 0,
  SBLP_NOTHING_TO_DO = 1,
  SBLP_MALFORMED = 3,
  SBLP_TOO_LONG = 4,
  SBLP_BAD_PARAMETER = 5,
  SBLP_UNKNOWN_TYPE = 6,
};

enum sblp_request_type : int { SBLP_BL = 1, SBLP_DNSBL8 = 2, SBLP_MSGBL = 3 };

struct sblp_digest {
  int kind = 0;        // 0 to 3
  std::string digest;  // 1 to 32 characters; the service takes only 32

  bool operator==(const sblp_digest&) const = default;
};

// The type says which fields count.
struct sblp_request {
  int type = 0;
  std::string address = {};               // SBLP_BL: dotted IPv4 text
  std::string list1 = {}, list2 = {};     // SBLP_BL: two senders, cut to what fits
  std::string domain = {};                // SBLP_DNSBL8
  std::vector<sblp_digest> digests = {};  // SBLP_MSGBL: one to three

  bool operator==(const sblp_request&) const = default;
};

// The service answers with these kinds where it has a status and no verdict.
enum sblp_status_kind : int {
  SBLP_KIND_INVALID = 256,
  SBLP_KIND_STATUS_2 = 257,
  SBLP_KIND_STATUS_1 = 258,
  SBLP_KIND_STATUS_3 = 259,
};

// One verdict. A score byte is the offset plus 100, none above 200; a country byte of 255 is none.
//
//   kind 0 (bl)      6 category; 3, 4, 7 flags; 8 country; 9 score
//   kind 1 (bl)      1, 5 scores
//   kind 2 (dnsbl8)  2, 5 flags; 6 country; 7 score
//   kind 3 (msgbl)   3 flag; 4 country; 5 score
struct sblp_answer {
  int kind = 0;
  std::array<int, 10> slot = {};  // counted from 1; those that the kind doesn't have are 0

  bool operator==(const sblp_answer&) const = default;
};

inline constexpr size_t kSblpNameRoom = 256;

// The labels for a request, without the zone. `room` counts a closing zero byte.
int sblp_pack_request(std::string& name, const sblp_request& request, size_t room = kSblpNameRoom);

// The verdicts of A records, each with its first number in the highest byte. SBLP_OK, or 1 to 3 at
// the first record that is a status: `answers` then holds those before it. No records give 1, too.
int sblp_unpack_response(std::vector<sblp_answer>& answers, std::span<const uint32_t> records);

// The service's side of both.
int sblp_unpack_request(sblp_request& request, std::string_view name);
int sblp_pack_response(std::vector<uint32_t>& records, std::span<const sblp_answer> answers);

}  // namespace Quellex
