/*
 * Finds out a domain's signing policy with two questions put to the caller's lookup: first whether
 * the domain exists, then what its policy record says, which readPolicy turns into the policy and
 * flags of the state. state.step moves on only after a question that succeeded, so a call repeated
 * after a failure asks just what is still open.
 */
#include "engine/sender/dkim/dkim_policy.h"

namespace Quellex {
namespace {

constexpr size_t kLongestName = 255;

dkim_status readPolicy(std::string_view record, dkim_policy_state& state) {
  dkim_set tags;
  if (const dkim_status status = tags.dkim_process_set(dkim_set::policy, record)) return status;
  // A word other than these three leaves the policy as it was, which is unset in a fresh state.
  if (tags["dkim"] == "unknown") state.policy = dkim_policy_state::unknown;
  if (tags["dkim"] == "all") state.policy = dkim_policy_state::all;
  if (tags["dkim"] == "discardable") state.policy = dkim_policy_state::discardable;
  state.testing = tags.lists("t", "y");
  state.no_subdomains = tags.lists("t", "s");
  return DKIM_OK;
}

dkim_status dkim_policy_query(const std::string& name, bool existence, const dkim_policy_lookup& lookUp,
                              dkim_policy_state& state) {
  std::string record;
  switch (lookUp(name, existence, record, state.count)) {
    case dkim_callback_result::proceed:
      return DKIM_OK;
    case dkim_callback_result::not_found:
      // Only the second question has a record to read, and only with a count of 0.
      return existence || state.count != 0 ? DKIM_OK : readPolicy(record, state);
    case dkim_callback_result::reject:
      return DKIM_REJECT;
    case dkim_callback_result::try_again:
      return DKIM_TRY_AGAIN;
    case dkim_callback_result::failed:
      return DKIM_CALLBACK_ERROR;
    default:
      return DKIM_INVALID_RESULT;
  }
}

}  // namespace

dkim_status dkim_policy(std::string_view domain, const dkim_policy_lookup& lookUp, dkim_policy_state& state) {
  if (domain.empty()) return DKIM_SYNTAX;
  if (!lookUp) return DKIM_CANT_VERIFY;
  if (state.step == 0) {
    if (const dkim_status status = dkim_policy_query(std::string(domain), true, lookUp, state)) return status;
    state.step = 1;
    if (state.count == 1) state.result = dkim_policy_state::no_domain;
  }
  if (state.step == 2 || state.result == dkim_policy_state::no_domain) return DKIM_OK;

  const std::string name = "_adsp._domainkey." + std::string(domain);
  // The prefix takes 17 characters, so a domain of more than 238 is refused here, after the first
  // question was answered.
  if (name.size() > kLongestName) return DKIM_FAILURE(DKIM_INTERNAL, "policy query name overflow");
  if (const dkim_status status = dkim_policy_query(name, false, lookUp, state)) return status;
  state.step = 2;
  if (state.count == 0) state.result = dkim_policy_state::author_policy;
  return DKIM_OK;
}

}  // namespace Quellex
