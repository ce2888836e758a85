#pragma once

#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "engine/sender/dkim/dkim_verify.h"
#include "engine/sender/dns_query.h"

namespace Quellex {

// Two letters for a status: "dp" good, "sb" bad, "sn" no signature, "kn" no key, "kc" can't be verified,
// "ms" malformed, "kr" key revoked, "kf" key not fetched, "nm" several keys, "df" anything else.
std::string_view dkimStatusTag(int status);

// What a key source makes of the question for a key.
dkim_status dkim_key_query_answer(const QXDnsQuery& query, std::string& record);

// The first four signatures of a text that is being scored, in two steps: keys are fetched in between.
//
// Bare line feeds count as CR LF. The proxy's text has two more empty lines in front of the body and keeps
// the doubled dots; such a body is tried both ways. Of a text that was cut nothing can be said.
class DkimVerification {
 public:
  struct Finding {
    dkim_status status;
    std::string domain;  // in lower case
  };

  DkimVerification(const dkim_lib& lib, std::string_view text);

  // DNS names in lower case, each once.
  std::vector<std::string> keyNames() const;
  // One for each signature, from the top. Call it once.
  std::vector<Finding> verify(const dkim_key_source& keys);

 private:
  dkim_status read(const dkim_lib& lib, std::string_view text);

  std::vector<std::unique_ptr<dkim_verifier>> readings_;  // each signature is ignored in all but one
  std::vector<Finding> findings_;                         // when there is no reading
};

// The engine's use of the DKIM library. Any thread may call anything.
class QXDkimGlue {
 public:
  QXDkimGlue();

  // Writes the signature field for a message. The switches are 1 for relaxed and for SHA-256, 0 for simple
  // and SHA-1; a limit of -1 signs the whole body. `*size` is the buffer's and becomes the size needed. 0;
  // 1004 when the buffer is too small; 2 for a bad argument; 1 for any other failure.
  static int sign(const char* text, unsigned length, const char* privateKey, const char* selector,
                  const char* domain, unsigned relaxedHeader, unsigned relaxedBody, unsigned sha256,
                  int bodyLimit, char* buffer, int* size, std::string_view fixedTime);

  DkimVerification begin(std::string_view text) const { return {library_, text}; }

 private:
  dkim_lib library_;
};

}  // namespace Quellex
