#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "engine/sender/dkim/dkim_handle.h"

namespace Quellex {

struct dkim_sign_options {
  std::string private_key;  // PEM, not enciphered
  std::string selector;
  std::string domain;
  dkim_canon_type header_canon = dkim_canon_type::simple;
  dkim_canon::Form body = {};  // its hash is the header's, too

  std::string signer = {};                      // i=
  int64_t fixed_time = 0;                       // t=; 0: now
  uint32_t lifetime = 0;                        // x= lies so many seconds later; 0: none
  std::vector<std::string> always_listed = {};  // names for h= even when the message lacks the field
  bool always_length = false;                   // l= also without a limit
  bool copy_headers = false;                    // z=
  bool repair_line_ends = false;                // a CR or LF alone in the body counts as CR LF
  size_t margin = 75;                           // 0: one line
};

// Signs all header fields and the body of one message. It must have a From field.
class dkim_signer : public dkim_handle {
 public:
  explicit dkim_signer(dkim_sign_options options) : options_(std::move(options)) {}

  // The whole field without a line end; empty until dkim_eom has succeeded.
  const std::string& dkim_getsighdr() const { return field_; }

 private:
  dkim_status endHeaders() override;
  void takeBody(std::string_view bytes) override;
  dkim_status endMessage() override;

  std::string listedNames() const;
  std::vector<std::string> dkim_gensighdr(const std::string& names);

  const dkim_sign_options options_;
  dkim_canon* body_ = nullptr;
  bool afterCarriageReturn_ = false;
  std::string field_;
};

// Writes the field for a whole message with a zero byte behind it. `length` is the buffer's size and becomes
// the size needed; DKIM_SMALL_BUFFER when that is more.
dkim_status dkim_sign_buffer(dkim_sign_options options, std::string_view message, char* buffer,
                             size_t& length);

}  // namespace Quellex
