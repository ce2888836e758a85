// Makes tokens of the values of header fields that hold addresses, links, dates
// and the road of the message.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "engine/zendo/mime/header_fields.h"
#include "engine/zendo/tokens/received.h"
#include "engine/zendo/tokens/text_tokens.h"
#include "engine/zendo/tokens/token_options.h"
#include "engine/zendo/tokens/token_sink.h"

namespace Quellex {

class FieldTokens {
 public:
  FieldTokens(const zendo_token_options& options, TokenSink& sink, TextTokens& text)
      : options_(options), sink_(sink), text_(text) {}

  void startMessage();
  // The headers of the message are through: no Received field of an attachment
  // names its sender.
  void fixSender() { senderFixed_ = true; }
  void searchReceived(bool on) { searchReceived_ = on; }

  // Posts what the whole, unfolded value of a field holds. last: false when the
  // value is too long to come in one piece; returns how much of it was used.
  size_t take(const KnownField& field, std::string_view value, bool last = true);
  // At the end of a Received field: who handed the message over.
  void postSender(const KnownField& field);

  // A line of the SMTP dialogue that brought the message. True for DATA.
  bool takeEnvelopeLine(std::string_view line);

  int setSender(std::string_view address, int64_t time, std::string_view name1, std::string_view name2);

 private:
  size_t takeMailboxes(int code, std::string_view value, bool last);
  void takeMailbox(int code, std::string_view mailbox);
  void takeAddresses(int code, std::string_view value);
  // False for what is no address.
  bool takeAddress(int code, std::string_view text);
  void takeLinks(const KnownField& field, std::string_view value);
  void takeIpAddress(int code, std::string_view value);
  void takeDate(std::string_view value);
  void takeReceived(const KnownField& field, std::string_view value);
  int postSenderAddress(std::string_view address);
  bool postTime(int code, int64_t time);

  const zendo_token_options& options_;
  TokenSink& sink_;
  TextTokens& text_;
  bool searchReceived_ = true;
  bool senderFixed_ = false;
  ReceivedField received_;
};

}  // namespace Quellex
