/*
 * Verifies the signatures of a message that is fed in through dkim_handle. The end of the header
 * finds the sender, sets up the signatures with their header hashes and, unless delayed, checks
 * them against their keys. The end of the message compares the body hashes and chooses the
 * signature whose status is the answer. A signature's error stays undecided until something
 * settles it, and the steps pass over settled or ignored ones, so both ends can run the same
 * processing.
 */
#include "engine/sender/dkim/dkim_verify.h"

#include <algorithm>
#include <ctime>

#include "engine/base/text.h"

namespace Quellex {
namespace {

bool isOpen(const dkim_sig& signature) { return !signature.ignored && signature.error == DKIM_SIG_UNDECIDED; }

// Before its key was applied an open signature may still pass; afterwards it needs to have passed.
bool canStillPass(const dkim_sig& signature) {
  return isOpen(signature) && (!signature.processed || signature.passed);
}

}  // namespace

void dkim_verifier::dkim_set_public_key(std::string record) {
  // Answers with the same record for each signature, whatever its domain and selector.
  keySource_ = [given = std::move(record)](const dkim_sig&, std::string& text) {
    text = given;
    return DKIM_OK;
  };
}

// ---- The end of the header

dkim_status dkim_verifier::endHeaders() {
  if (const dkim_status status = findSender()) return status;
  if (const dkim_status status = dkim_siglist_setup()) return status;
  if (const dkim_status status = review(lib_.prescreen)) return status;
  // True for an empty list as well, but dkim_siglist_setup has already returned in that case.
  if (std::ranges::all_of(signatures_, &dkim_sig::ignored)) return DKIM_NO_SIGNATURE;

  dkim_status result = DKIM_OK;
  for (dkim_sig& signature : signatures_) {
    const dkim_status status = lib_.delay_processing ? DKIM_OK : dkim_sig_process(signature);
    // A pending key doesn't keep the other signatures from being tried; other failures end the
    // loop.
    if (status != DKIM_OK && status != DKIM_PENDING) return status;
    result = std::max(result, status);
  }
  return lib_.stop_early && std::ranges::none_of(signatures_, canStillPass) ? DKIM_CANT_VERIFY : result;
}

dkim_status dkim_verifier::findSender() {
  // The order of sender_headers decides, not that of the message.
  const auto found =
      std::ranges::find_if(lib_.sender_headers, [&](const auto& name) { return findHeader(name); });
  if (found == lib_.sender_headers.end()) return DKIM_FAILURE(DKIM_SYNTAX, "no sender headers detected");
  // A value that can't be split leaves the sender empty and doesn't stop the verification.
  sender_ = rfc2822_split_address(findHeader(*found)->value()).value_or(rfc2822_address());
  return DKIM_OK;
}

dkim_status dkim_verifier::dkim_siglist_setup() {
  const auto now = static_cast<uint64_t>(std::time(nullptr));
  for (auto& [header, tags] : signatureFields_) {
    if (signatures_.size() == lib_.most_signatures) break;
    // Moves the tags out of signatureFields_, so this can run only once for a message.
    dkim_sig& signature = signatures_.emplace_back(std::move(tags), lib_.rules, now);
    // Stays in the list to report its error, but without a body, which endMessage has to check
    // for.
    if (!isOpen(signature)) continue;
    signature.body = &dkim_add_canon(signature.body_form);
    signature.header_digest = dkim_canon_runheaders(headers_, signature.tags["h"], headers_[header],
                                                    signature.header_canon, signature.body_form.hash);
    if (lib_.on_signature) lib_.on_signature(signature);
  }
  if (!signatures_.empty()) return DKIM_OK;
  return findHeader("dkim-signature") ? DKIM_SYNTAX : DKIM_NO_SIGNATURE;
}

dkim_status dkim_verifier::review(const dkim_lib::Review& callback) {
  const auto result = callback ? callback(*this) : dkim_callback_result::proceed;
  if (result == dkim_callback_result::proceed) return DKIM_OK;
  if (result == dkim_callback_result::reject) return DKIM_REJECT;
  return result == dkim_callback_result::try_again ? DKIM_TRY_AGAIN : DKIM_INVALID_RESULT;
}

// ---- One signature

dkim_status dkim_verifier::dkim_sig_process(dkim_sig& signature) {
  if (!isOpen(signature)) return DKIM_OK;
  if (!signature.processed) {
    if (const dkim_status status = applyKey(signature)) return status;
    // Set only after applyKey came through, so a key that was pending is asked for again by the
    // next call, while one that was applied isn't.
    signature.processed = true;
    if (!isOpen(signature)) return DKIM_OK;
  }
  if (bodyEnded_) signature.body_matches = signature.body->dkim_canon_getfinal() == signature.tags["bh"];
  // A failure counts at once, but success waits for the end of the body.
  if (const dkim_sig_error error = checkCoverage(signature); error || bodyEnded_) signature.error = error;
  return DKIM_OK;
}

dkim_status dkim_verifier::applyKey(dkim_sig& signature) {
  // These failures settle this signature alone, so the caller goes on with the next. Other
  // failures are returned and leave it open.
  constexpr std::pair<dkim_status, dkim_sig_error> kFailures[] = {
      {DKIM_NO_KEY, DKIM_SIG_NO_KEY},
      {DKIM_KEY_FAILED, DKIM_SIG_KEY_FAILED},
      {DKIM_MULTIPLE_REPLIES, DKIM_SIG_MULTIPLE_KEYS}};
  std::string record;
  const dkim_status fetched = keySource_ ? keySource_(signature, record) : DKIM_RESOLVER_ERROR;
  for (const auto& [status, error] : kFailures) {
    if (fetched != status) continue;
    signature.error = error;
    return DKIM_OK;
  }
  if (fetched != DKIM_OK) return fetched;

  const auto bytes = signature.dkim_get_key(record);
  if (!bytes) return DKIM_OK;
  const dkim_key key = lib_.keys.get(*bytes);
  if (!key) {
    ZENDO_LOG_ERROR(DKIM_OK, "%s: d2i_PUBKEY_bio() failed", signature.dkim_key_query_name().c_str());
    signature.error = DKIM_SIG_UNUSABLE_KEY;
    return DKIM_OK;
  }
  signature.key_bits = key.bits();
  // Only the header hash is signed. The body is bound to it by bh= in the signed field, which is
  // compared separately.
  signature.passed = key.verify(signature.body_form.hash, signature.header_digest, signature.data);
  if (!signature.passed) signature.error = DKIM_SIG_BAD;
  return DKIM_OK;
}

dkim_sig_error dkim_verifier::checkCoverage(const dkim_sig& signature) const {
  for (const std::string& name : lib_.must_cover) {
    // A field that the message lacks needs no cover.
    if (findHeader(name) && !signature.tags.lists("h", name)) return DKIM_SIG_UNPROTECTED_HEADER;
  }
  if (!signature.key_forbids_subdomains) return DKIM_SIG_OK;
  const std::string identity = signature.dkim_sig_get_identity().value_or("");
  return equalNoCase(identity.substr(identity.rfind('@') + 1), signature.domain()) ? DKIM_SIG_OK
                                                                                   : DKIM_SIG_SUBDOMAIN;
}

// ---- The end of the message

dkim_status dkim_verifier::endMessage() {
  // Must come before dkim_sig_process, which otherwise would neither compare the body hash nor
  // settle a success.
  bodyEnded_ = true;
  if (signatures_.empty()) return DKIM_NO_SIGNATURE;
  for (dkim_sig& signature : signatures_) {
    // l=1000 for a shorter body fails here, before final_review gets to see the signatures.
    if (signature.body && signature.body_form.limit > signature.body->hashed())
      signature.error = DKIM_SIG_BODY_TOO_SHORT;
  }
  if (const dkim_status status = review(lib_.final_review)) return status;

  dkim_status failure = DKIM_OK;  // of a key that could not be asked for
  for (dkim_sig& signature : signatures_) {
    if (signature.ignored) continue;
    failure = std::max(failure, dkim_sig_process(signature));
    // Keeps the first signature not ignored, unless a later one passes; the first to pass ends the
    // search.
    if (!chosen_ || signature.status() == DKIM_OK) chosen_ = &signature;
    if (signature.status() == DKIM_OK) return DKIM_OK;
  }
  if (!chosen_) return DKIM_FAILURE(DKIM_NO_SIGNATURE, "all signatures ignored by caller");
  // A key that couldn't be fetched goes before the chosen status, for its signature is still
  // undecided.
  return failure != DKIM_OK ? failure : chosen_->status();
}

// ---- Whole texts

dkim_status dkim_verify_buffer(const dkim_lib& lib, std::string_view message, std::string_view record) {
  if (record.empty()) return DKIM_BAD_PARAMETER;
  dkim_verifier verifier(lib);
  verifier.dkim_set_public_key(std::string(record));
  const dkim_status status = verifier.feedWhole(message);
  return status == DKIM_OK ? verifier.dkim_eom() : status;
}

dkim_status dkim_key_query_name(std::string_view field, std::string& name) {
  const size_t colon = field.find(':');
  if (colon == field.npos) return DKIM_BAD_SIGNATURE;
  dkim_set tags;
  if (const dkim_status status = tags.dkim_process_set(dkim_set::signature, field.substr(colon + 1)))
    return status;
  if (tags["s"].empty() || tags["d"].empty()) return DKIM_BAD_SIGNATURE;
  // The time of 0 doesn't matter, as this object only serves to build the name, such as
  // "s1._domainkey.example.org".
  name = dkim_sig(std::move(tags), {}, 0).dkim_key_query_name();
  return DKIM_OK;
}

}  // namespace Quellex
