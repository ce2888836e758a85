#pragma once

#include <any>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "engine/sender/dkim/dkim_canon.h"
#include "engine/sender/dkim/dkim_set.h"
#include "engine/sender/dkim/dkim_status.h"

namespace Quellex {

// What a signature's tags have to meet.
struct dkim_sig_rules {
  uint32_t clock_drift = 300;  // seconds by which t= and x= may be off
  bool accept_draft = false;   // v=0.5
  bool force_dns = false;      // keys come from the name system, whatever q= says
};

// One signature of a message, and what has been found out about it.
struct dkim_sig {
  // Reads and checks the tags; `error` tells what is wrong with them.
  dkim_sig(dkim_set signatureTags, const dkim_sig_rules& rules, uint64_t now);

  std::string_view domain() const { return tags["d"]; }
  // Where its key is published.
  std::string dkim_key_query_name() const;
  // i= decoded, else "@" and the domain. Nothing when it is malformed.
  std::optional<std::string> dkim_sig_get_identity() const;
  // The header fields that z= holds copies of. Nothing when it is malformed.
  std::optional<std::vector<std::string>> dkim_ohdrs() const;

  // Checks a key record against the signature and takes its flags. Gives the key's bytes, or sets `error`.
  std::optional<std::string> dkim_get_key(std::string_view record);

  // The outcome as that of a whole message.
  dkim_status status() const;

  dkim_set tags;
  dkim_sig_error error = DKIM_SIG_UNDECIDED;
  dkim_canon_type header_canon = dkim_canon_type::simple;
  dkim_canon::Form body_form;  // its hash is the header's, too
  std::string data;            // b= decoded

  std::string header_digest;
  dkim_canon* body = nullptr;  // its verifier's; null when the tags are wrong

  bool ignored = false;    // set by the caller
  bool processed = false;  // its key was fetched and tried, or given up
  bool passed = false;     // the header is as it was signed
  std::optional<bool> body_matches;
  bool key_is_testing = false;
  bool key_forbids_subdomains = false;
  int key_bits = 0;
  std::any context;  // the caller's

 private:
  dkim_sig_error checkIdentity(const dkim_sig_rules& rules) const;
  dkim_sig_error checkTimes(const dkim_sig_rules& rules, uint64_t now) const;
  dkim_sig_error readForm();
  dkim_sig_error checkQueryMethod(const dkim_sig_rules& rules) const;
  dkim_sig_error readData();
  dkim_sig_error checkKey(const dkim_set& key) const;
};

}  // namespace Quellex
