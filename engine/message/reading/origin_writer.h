#pragma once

#include <cstdint>
#include <string_view>

#include "engine/message/record/message_record.h"
#include "engine/zendo/text/token.h"

namespace Quellex {

// Notes in a record where the message comes from and where it leads: sending hosts, envelope, links.
class OriginWriter {
 public:
  explicit OriginWriter(MessageRecord& record) : record_(record) {}

  // Every token of the scanner. The record holds the header fields up to the token's own.
  void see(const zendo_token& token, bool inHeader, uint16_t part) {
    if (inHeader) {
      seeInHeader(token);
    } else if (token.code == ZENDO_DOMAIN || token.code == ZENDO_IPDOMAIN || token.code == ZENDO_IPTEXT) {
      addLink(token, part);
    }
  }
  void finish();

 private:
  void seeInHeader(const zendo_token& token);
  void seeInEnvelope(const zendo_token& token);
  void addHost(std::string_view address);
  void addLink(const zendo_token& token, uint16_t part);

  MessageRecord& record_;
  bool senderNamed_ = false;  // by the envelope, be it as "<>"
};

}  // namespace Quellex
