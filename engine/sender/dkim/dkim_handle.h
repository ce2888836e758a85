#pragma once

#include <cstdint>
#include <deque>
#include <string>
#include <string_view>
#include <vector>

#include "engine/sender/dkim/dkim_canon.h"
#include "engine/sender/dkim/dkim_set.h"
#include "engine/sender/dkim/dkim_status.h"

namespace Quellex {

// One message on its way to being signed or verified: header fields, the end of the header, the body,
// the end of the message. A step out of that order gives DKIM_INVALID. It belongs to one thread at a time.
class dkim_handle {
 public:
  virtual ~dkim_handle() = default;
  dkim_handle(const dkim_handle&) = delete;
  dkim_handle& operator=(const dkim_handle&) = delete;

  // The raw message in pieces of any size, then an empty one. Takes the first three steps.
  dkim_status dkim_feed(std::string_view chunk);
  // The same for a whole message.
  dkim_status feedWhole(std::string_view message);

  // One field without its line end. A malformed signature is passed over: anybody can add one.
  dkim_status dkim_header(std::string field);
  dkim_status dkim_eoh();
  dkim_status dkim_body(std::string_view bytes);
  dkim_status dkim_eom();

  uint64_t bodyBytesReceived() const { return received_; }
  // How many more bytes of the body any hash wants; nothing when one wants all.
  std::optional<uint64_t> dkim_get_min_body() const;

 protected:
  struct SignatureField {
    size_t header;
    dkim_set tags;
  };

  dkim_handle() = default;

  virtual dkim_status endHeaders() = 0;
  virtual void takeBody(std::string_view bytes);
  virtual dkim_status endMessage() = 0;

  // Signatures that hash the body in the same way share one.
  dkim_canon& dkim_add_canon(const dkim_canon::Form& form);
  // The first of a name in lower case; null without one.
  const dkim_hdr* findHeader(std::string_view name) const;

  std::vector<dkim_hdr> headers_;
  std::vector<SignatureField> signatureFields_;

 private:
  enum class Step { headers, body, over };

  dkim_status takeLine();
  dkim_status endField();

  Step step_ = Step::headers;
  std::string field_;  // the lines of the field that may still go on
  std::string line_;   // the line that has not ended yet
  std::deque<dkim_canon> bodies_;
  uint64_t received_ = 0;
};

// The text with CR LF for each line feed that lacks its CR.
std::string withCrLf(std::string_view text);

}  // namespace Quellex
