/*
 * Turns the numbers of results and signature errors into texts by using them as indexes into two
 * tables. Both public functions share one bounds check, and a number without a text gives a null
 * pointer, which callers must expect before they print it.
 */
#include "engine/sender/dkim/dkim_status.h"

#include <span>

namespace Quellex {
namespace {

// clang-format off
constexpr const char* kResults[] = {
    "Success", "Bad signature", "No signature", "No key", "Unable to verify", "Syntax error",
    "Resource unavailable", "Internal error", "Revoked key", "Invalid parameter", "Not implemented",
    "Key retrieval failed", "Reject requested", "Invalid result", "Try again later", "Callback error",
    "Multiple DNS replies", "Small buffer", "Bad parameter passed", "Resolver error", "Async error",
    "Resolving error", "Queue error", "Answer not ready",
};
// The position is the error's number: 3 gives "signature expired" and 29 "unauthorized subdomain".
// A text put in or taken out anywhere but at the end shifts the meaning of all that follow it.
constexpr const char* kErrors[] = {
    "no signature error", "unsupported signature version", "invalid domain coverage", "signature expired",
    "signature timestamp in the future", "signature timestamp order error", "canonicalization missing",
    "invalid header canonicalization", "invalid body canonicalization", "signature algorithm missing",
    "signature algorithm invalid", "header list missing", "body length value invalid", "query method invalid",
    "query option invalid", "domain tag missing", "domain tag empty", "selector tag missing",
    "selector tag empty", "signature data missing", "signature data empty", "signature data corrupt",
    "key not found in DNS", "key DNS reply corrupt", "key DNS query failed", "body hash missing",
    "body hash empty", "body hash corrupt", "signature verification failed", "unauthorized subdomain",
    "multiple keys found", "header list tag empty", "header list missing required entries",
    "length tag value exceeds body size", "unprotected header field", "unknown key version",
    "unknown key hash", "signature-key hash mismatch", "not an e-mail key", "key granularity mismatch",
    "key type missing", "unknown key type", "key revoked", "unable to apply public key",
};
// clang-format on

const char* textOf(std::span<const char* const> texts, int number) {
  // A negative number turns into a huge size_t, so the one comparison guards both ends. Of the 24
  // results, 23 is the last with a text; 24 and -1 both give null.
  return static_cast<size_t>(number) < texts.size() ? texts[static_cast<size_t>(number)] : nullptr;
}

}  // namespace

const char* dkim_get_result_text(int status) { return textOf(kResults, status); }
const char* dkim_sig_get_error_text(int error) { return textOf(kErrors, error); }

}  // namespace Quellex
