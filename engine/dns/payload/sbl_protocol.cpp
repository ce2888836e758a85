#include "engine/dns/payload/sbl_protocol.h"

#include <algorithm>

#include "engine/base/address_text.h"
#include "engine/dns/payload/sbl_names.h"
#include "engine/kit/kit_log.h"

namespace Quellex {
namespace {

constexpr size_t kDigestSize = 32;
constexpr size_t kMostDigests = 3;

// Where a slot lies in the 32 bits of a record.
struct Field {
  int kind, slot, shift, bits;
  bool flag = false;  // any value but 0 is packed as 1

  uint32_t mask() const { return (1u << bits) - 1; }
};

constexpr Field kFields[] = {
    {0, 1, 25, 5},       {0, 4, 22, 1, true}, {0, 3, 21, 1, true}, {0, 5, 20, 1, true}, {0, 6, 17, 3},
    {0, 7, 16, 1, true}, {0, 8, 8, 8},        {0, 9, 0, 8},

    {1, 3, 17, 7},       {1, 4, 16, 1},       {1, 1, 8, 8},        {1, 5, 0, 8},

    {2, 2, 29, 1, true}, {2, 3, 21, 8},       {2, 4, 18, 3},       {2, 1, 17, 1, true}, {2, 5, 16, 1, true},
    {2, 6, 8, 8},        {2, 7, 0, 8},

    {3, 1, 21, 8},       {3, 2, 17, 4},       {3, 3, 16, 1, true}, {3, 4, 8, 8},        {3, 5, 0, 8},
};

struct Status {
  uint32_t record;
  int status, kind;
};

constexpr Status kStatuses[] = {
    {0x7f0000ff, 1, SBLP_KIND_STATUS_1},
    {0x7f0001ff, 2, SBLP_KIND_STATUS_2},
    {0x7f0002ff, 3, SBLP_KIND_STATUS_3},
};

int badParameters() {
  ZENDO_LOG_ERROR(SBLP_BAD_PARAMETER, "function received bad parameters");
  return SBLP_BAD_PARAMETER;
}

int unknownRequest(int type) {
  ZENDO_LOG_ERROR(SBLP_UNKNOWN_TYPE, "unable to determine type of request, %d", type);
  return SBLP_UNKNOWN_TYPE;
}

// ---- Packing requests

bool isComplete(const sblp_request& request) {
  if (request.type == SBLP_BL) return !request.address.empty();
  if (request.type == SBLP_DNSBL8) return !request.domain.empty();
  return !request.digests.empty() && request.digests.size() <= kMostDigests &&
         std::ranges::all_of(request.digests, [](const sblp_digest& one) {
           return !one.digest.empty() && one.digest.size() <= kDigestSize && one.kind >= 0 && one.kind <= 3;
         });
}

void appendField(std::string& packed, std::string_view field) {
  packed += static_cast<char>(field.size());
  packed += field;
}

// Each list is sure of half the room, and gets what the other leaves.
void appendLists(std::string& packed, std::string_view first, std::string_view second, size_t capacity) {
  size_t room = capacity - std::min(capacity, packed.size() + 2);
  if (room < 2) room = 0;
  const size_t half = room / 2;
  first = first.substr(0, second.size() < half ? room - second.size() : half);
  appendField(packed, first);
  appendField(packed, second.substr(0, room - first.size()));
}

std::string packedRequest(const sblp_request& request, size_t capacity) {
  std::string packed(1, static_cast<char>(request.type));
  if (request.type == SBLP_BL) {
    appendField(packed, request.address);
    appendLists(packed, request.list1, request.list2, capacity);
  } else if (request.type == SBLP_DNSBL8) {
    appendField(packed, request.domain);
  } else {
    for (const sblp_digest& one : request.digests) packed += static_cast<char>(one.kind) + one.digest;
  }
  return packed;
}

// ---- Reading requests

bool takeField(std::string_view& packed, size_t longest, std::string& field) {
  if (packed.empty()) return false;
  const size_t length = static_cast<uint8_t>(packed[0]);
  if (length > longest || length >= packed.size()) return false;
  field = packed.substr(1, length);
  packed.remove_prefix(1 + length);
  return true;
}

bool takeSender(std::string_view& packed, std::string& sender) {
  if (!takeField(packed, 127, sender)) return false;
  if (sender.starts_with('<')) sender.erase(0, 1);
  if (sender.ends_with('>')) sender.pop_back();
  return true;
}

bool beginsWithDottedQuad(std::string_view text) {
  size_t lastPart = 0;
  for (int dots = 0; dots < 3; ++dots) lastPart = text.find('.', lastPart) + 1;
  return ipv4Number(text.substr(0, text.find_first_not_of("0123456789", lastPart))).has_value();
}

int parseBl(sblp_request& request, std::string_view packed) {
  const bool whole = takeField(packed, 32, request.address) && takeSender(packed, request.list1) &&
                     takeSender(packed, request.list2) && packed.empty();
  return whole && beginsWithDottedQuad(request.address) ? SBLP_OK : SBLP_MALFORMED;
}

int parseDnsbl8(sblp_request& request, std::string_view packed) {
  return takeField(packed, 255, request.domain) && packed.empty() ? SBLP_OK : SBLP_MALFORMED;
}

// A name has no room for more than three.
int parseMsgbl(sblp_request& request, std::string_view packed) {
  if (packed.size() % (1 + kDigestSize) != 0) return SBLP_MALFORMED;
  for (; !packed.empty(); packed.remove_prefix(1 + kDigestSize)) {
    request.digests.push_back({static_cast<uint8_t>(packed[0]), std::string(packed.substr(1, kDigestSize))});
  }
  return SBLP_OK;
}

// ---- Answers

sblp_answer answerOf(uint32_t record) {
  sblp_answer answer{.kind = static_cast<int>(record >> 30)};
  for (const Field& field : kFields) {
    if (field.kind == answer.kind) answer.slot[field.slot] = record >> field.shift & field.mask();
  }
  if (answer.kind == 3 && answer.slot[2] == 15) answer.slot[2] = 255;
  return answer;
}

uint32_t recordOf(const sblp_answer& answer) {
  uint32_t record = static_cast<uint32_t>(answer.kind) << 30;
  for (const Field& field : kFields) {
    const uint32_t value = field.flag ? answer.slot[field.slot] != 0 : answer.slot[field.slot];
    if (field.kind == answer.kind) record |= (value & field.mask()) << field.shift;
  }
  return record;
}

}  // namespace

int sblp_pack_request(std::string& name, const sblp_request& request, size_t room) {
  if (request.type < SBLP_BL || request.type > SBLP_MSGBL) return unknownRequest(request.type);
  if (room == 0 || !isComplete(request)) return badParameters();

  room = std::min(room, kSblpNameRoom);
  const size_t capacity = (room - (room - 1) / 61 - 1) / 2;  // two digits a byte, the dots, the zero
  const std::string packed = packedRequest(request, capacity);
  if (packed.size() > capacity) {
    ZENDO_LOG_ERROR(SBLP_TOO_LONG, "not enough buffer for prepare to encoding");
    return SBLP_TOO_LONG;
  }
  name = sblp_encode_hex(packed);
  return SBLP_OK;
}

int sblp_unpack_request(sblp_request& request, std::string_view name) {
  if (name.size() > kSblpNameRoom) return badParameters();
  const auto packed = sblp_decode_hex(name);
  if (!packed || packed->empty()) return SBLP_MALFORMED;

  request = {.type = static_cast<uint8_t>(packed->front())};
  const std::string_view fields = std::string_view(*packed).substr(1);
  if (request.type == SBLP_BL) return parseBl(request, fields);
  if (request.type == SBLP_DNSBL8) return parseDnsbl8(request, fields);
  if (request.type == SBLP_MSGBL) return parseMsgbl(request, fields);
  return unknownRequest(request.type);
}

int sblp_unpack_response(std::vector<sblp_answer>& answers, std::span<const uint32_t> records) {
  answers.clear();
  if (records.empty()) {
    ZENDO_LOG_INFO("nothing to do, zero number of IPs");
    return SBLP_NOTHING_TO_DO;
  }
  for (const uint32_t record : records) {
    const auto status = std::ranges::find(kStatuses, record, &Status::record);
    if (status != std::end(kStatuses)) {
      ZENDO_LOG_INFO("received answer (number [%zu]) is code from server, value = %d", answers.size(),
                     status->status);
      return status->status;
    }
    answers.push_back(answerOf(record));
    ZENDO_LOG_INFO("answer type %d", answers.back().kind);
  }
  return SBLP_OK;
}

int sblp_pack_response(std::vector<uint32_t>& records, std::span<const sblp_answer> answers) {
  records.clear();
  if (answers.empty()) {
    ZENDO_LOG_INFO("nothing to do, zero number of responses");
    return SBLP_NOTHING_TO_DO;
  }
  for (const sblp_answer& answer : answers) {
    if (answer.kind == SBLP_KIND_INVALID) return SBLP_BAD_PARAMETER;
    const auto status = std::ranges::find(kStatuses, answer.kind, &Status::kind);
    if (status == std::end(kStatuses) && (answer.kind < 0 || answer.kind > 3)) {
      ZENDO_LOG_ERROR(SBLP_UNKNOWN_TYPE, "unable to determine type of a response");
      return SBLP_UNKNOWN_TYPE;
    }
    records.push_back(status != std::end(kStatuses) ? status->record : recordOf(answer));
  }
  return SBLP_OK;
}

}  // namespace Quellex
