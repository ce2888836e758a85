#pragma once

#include <functional>
#include <optional>
#include <string>
#include <string_view>

#include "engine/sender/dkim/dkim_verify.h"

// What a domain says about how it signs (ADSP). The caller asks the name system.
namespace Quellex {

// For the domain itself (`existence`) a count of 1 says that it doesn't exist. A record is handed over as
// not_found with a count of 0.
using dkim_policy_lookup = std::function<dkim_callback_result(const std::string& name, bool existence,
                                                              std::string& record, int& count)>;

// The findings so far: after DKIM_TRY_AGAIN the same state goes on where it stopped.
struct dkim_policy_state {
  enum Policy { unknown, all, discardable };
  enum Result { nothing = -1, no_domain = 0, author_policy = 1 };

  std::optional<Policy> policy;
  bool testing = false;
  bool no_subdomains = false;
  Result result = nothing;

  int step = 0;  // questions that were answered
  int count = 0;
};

// For the sender's domain of a verifier.
dkim_status dkim_policy(std::string_view domain, const dkim_policy_lookup& lookUp, dkim_policy_state& state);

}  // namespace Quellex
