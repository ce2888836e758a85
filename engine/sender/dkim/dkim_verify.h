#pragma once

#include <functional>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "engine/sender/dkim/dkim_handle.h"
#include "engine/sender/dkim/dkim_sig.h"
#include "engine/sender/dkim/dkim_util.h"

namespace Quellex {

inline constexpr uint32_t dkim_lib_version = 0x3000001;
inline constexpr uint32_t dkim_lib_build = 10883;

class dkim_verifier;

// What a callback of the caller answers.
enum class dkim_callback_result { proceed, invalid, reject, try_again, not_found, failed = 6 };

// Fetches the record of a signature's key. DKIM_OK; DKIM_NO_KEY, DKIM_KEY_FAILED or DKIM_MULTIPLE_REPLIES
// become the signature's error; DKIM_PENDING leaves it for later; any other status ends the step.
using dkim_key_source = std::function<dkim_status(const dkim_sig& signature, std::string& record)>;

// What verifications share. Set it up first; then any number of threads may use it.
struct dkim_lib {
  using Review = std::function<dkim_callback_result(dkim_verifier& message)>;

  dkim_sig_rules rules;
  bool delay_processing = false;  // no key is needed before the end of the message
  bool stop_early = false;        // DKIM_CANT_VERIFY at the end of the header when no signature can pass
  size_t most_signatures = 64;    // from the top; those below are not looked at
  // In lower case: where the sender stands, the first name that the message has; and the fields that a
  // signature must cover when they are there.
  std::vector<std::string> sender_headers = {"resent-sender", "resent-from", "sender", "from"};
  std::vector<std::string> must_cover;

  dkim_key_source key_source;  // unless a verifier has its own
  std::function<void(dkim_sig&)>
      on_signature;     // sees the tags of each sound signature, may give it a context
  Review prescreen;     // at the end of the header; may mark signatures as ignored
  Review final_review;  // at the end of the message

  mutable dkim_key_cache keys;
};

// Verifies the signatures of one message. dkim_eom gives the status of the first good one, else of the first.
class dkim_verifier : public dkim_handle {
 public:
  // The library must outlive it.
  explicit dkim_verifier(const dkim_lib& lib) : lib_(lib), keySource_(lib.key_source) {}

  void setKeySource(dkim_key_source source) { keySource_ = std::move(source); }
  // One record for all signatures.
  void dkim_set_public_key(std::string record);

  // From the end of the header on.
  std::span<dkim_sig> dkim_get_signatures() { return signatures_; }
  // As the first of the library's sender headers has it; without a domain when nobody can read it.
  const rfc2822_address& sender() const { return sender_; }
  // The one that dkim_eom reported on, or null.
  const dkim_sig* dkim_get_signature() const { return chosen_; }

  // Tries the key on one signature and, after the end of the message, compares the body. dkim_eom does
  // that only up to the first good one.
  dkim_status dkim_sig_process(dkim_sig& signature);

 private:
  dkim_status endHeaders() override;
  dkim_status endMessage() override;

  dkim_status findSender();
  dkim_status dkim_siglist_setup();
  dkim_status review(const dkim_lib::Review& callback);
  dkim_status applyKey(dkim_sig& signature);
  dkim_sig_error checkCoverage(const dkim_sig& signature) const;

  const dkim_lib& lib_;
  dkim_key_source keySource_;
  rfc2822_address sender_;
  std::vector<dkim_sig> signatures_;
  const dkim_sig* chosen_ = nullptr;
  bool bodyEnded_ = false;
};

// A whole message against one key record.
dkim_status dkim_verify_buffer(const dkim_lib& lib, std::string_view message, std::string_view record);

// The DNS name of the key for a whole "DKIM-Signature:" field.
dkim_status dkim_key_query_name(std::string_view field, std::string& name);

}  // namespace Quellex
