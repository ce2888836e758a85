/*
 * Decides whether a signature can be used, before its cryptography is tried. The constructor runs
 * its checks in a fixed order and keeps the first error; when all pass, `error` stays undecided,
 * and header_canon, body_form and data are ready for use. Later dkim_get_key holds a fetched key
 * record against the same tags and against the hash in body_form. status() sums up `error`, passed
 * and body_matches, the last two of which are set from outside.
 */
#include "engine/sender/dkim/dkim_sig.h"

#include <utility>

#include "engine/base/text.h"
#include "engine/sender/dkim/dkim_util.h"

namespace Quellex {
namespace {

constexpr size_t kLongestKeyRecord = 1024;
constexpr size_t kLongestCanonTag = 1024;

std::optional<dkim_canon_type> canonNamed(std::string_view name) {
  for (const auto type : {dkim_canon_type::simple, dkim_canon_type::relaxed}) {
    if (name == dkim_canon_name(type)) return type;
  }
  return {};
}

// A "*" stands for any text.
bool fitsPattern(std::string_view pattern, std::string_view text) {
  // The first and last pieces are tied to the ends, and those between are found in turn. What
  // matched is cut off, so pieces can't overlap: "ab*ba" doesn't fit "aba".
  const auto pieces = splitViews(pattern, "*");
  if (pieces.size() == 1) return pattern == text;
  if (!text.starts_with(pieces.front())) return false;
  text.remove_prefix(pieces.front().size());
  for (size_t i = 1; i + 1 < pieces.size(); ++i) {
    const size_t at = text.find(pieces[i]);
    if (at == text.npos) return false;
    text.remove_prefix(at + pieces[i].size());
  }
  return text.ends_with(pieces.back());
}

bool granularityAllows(std::string_view granularity, std::string_view identity) {
  const bool forAll = granularity.starts_with('*') &&
                      (granularity.size() == 1 || !(isLetter(granularity[1]) || isDigit(granularity[1])));
  // Only what stands before the last "@" is compared. Without i= that part is empty, so "g=joe"
  // refuses such a signature.
  return granularity.empty() || forAll || fitsPattern(granularity, identity.substr(0, identity.rfind('@')));
}

dkim_sig_error refuse(dkim_sig_error error, const char* why, std::string_view value = {}) {
  ZENDO_LOG_ERROR(error, value.empty() ? "%s" : "%s `%s'", why, std::string(value).c_str());
  return error;
}

}  // namespace

dkim_sig::dkim_sig(dkim_set signatureTags, const dkim_sig_rules& rules, uint64_t now)
    : tags(std::move(signatureTags)) {
  dkim_sig_error found = checkIdentity(rules);
  if (!found) found = checkTimes(rules, now);
  if (!found) found = readForm();
  if (!found) found = checkQueryMethod(rules);
  if (!found) found = readData();
  if (found) error = found;
}

dkim_sig_error dkim_sig::checkIdentity(const dkim_sig_rules& rules) const {
  if (domain().empty()) return DKIM_SIG_EMPTY_DOMAIN;
  if (tags["s"].empty()) return DKIM_SIG_EMPTY_SELECTOR;
  if (tags["v"] != "1" && !(rules.accept_draft && tags["v"] == "0.5")) return DKIM_SIG_VERSION;
  // A malformed i= becomes empty, has no "@" and so isn't covered.
  const std::string identity = lowered(dkim_sig_get_identity().value_or(""));
  const size_t at = identity.rfind('@');
  // The added dots make only whole labels match: for the domain a.b, ".c.a.b" ends with ".a.b" but
  // ".ca.b" doesn't.
  const bool covered =
      at != identity.npos && ('.' + identity.substr(at + 1)).ends_with('.' + lowered(domain()));
  return covered ? DKIM_SIG_OK : DKIM_SIG_DOMAIN;
}

dkim_sig_error dkim_sig::checkTimes(const dkim_sig_rules& rules, uint64_t now) const {
  const auto made = tags.number("t");
  const auto expires = tags.number("x");
  // The first comparison keeps the unsigned subtraction from wrapping. With a drift of 300 and
  // x=1000 the signature is still good at 1299 and expired at 1300.
  if (expires && now >= *expires && now - *expires >= rules.clock_drift) return DKIM_SIG_EXPIRED;
  if (made && now + rules.clock_drift < *made) return DKIM_SIG_FUTURE;
  return made && expires && *made >= *expires ? DKIM_SIG_TIME_ORDER : DKIM_SIG_OK;
}

dkim_sig_error dkim_sig::readForm() {
  const std::string_view canons = tags["c"];
  if (canons.size() > kLongestCanonTag) return DKIM_SIG_LONG_CANON;
  const size_t slash = canons.find('/');
  const auto ofHeader = canonNamed(canons.substr(0, slash));
  // A lone "relaxed" means relaxed headers and a simple body.
  const auto ofBody = canonNamed(slash == canons.npos ? "simple" : canons.substr(slash + 1));
  if (!ofHeader) return DKIM_SIG_HEADER_CANON;
  if (!ofBody) return DKIM_SIG_BODY_CANON;
  if (tags["a"] != "rsa-sha1" && tags["a"] != "rsa-sha256") return DKIM_SIG_ALGORITHM;
  header_canon = *ofHeader;
  body_form = {*ofBody, tags["a"] == "rsa-sha1" ? dkim_hash::sha1 : dkim_hash::sha256, tags.number("l")};

  if (tags["h"].empty()) return DKIM_SIG_EMPTY_HEADER_LIST;
  if (!tags.lists("h", "from")) return DKIM_SIG_FROM_NOT_LISTED;
  // An l= that isn't a number leaves the limit empty, which would otherwise pass for a signature
  // over the whole body.
  return tags.find("l") && !body_form.limit ? DKIM_SIG_BODY_LENGTH : DKIM_SIG_OK;
}

dkim_sig_error dkim_sig::checkQueryMethod(const dkim_sig_rules& rules) const {
  if (rules.force_dns) return DKIM_SIG_OK;
  for (const std::string_view method : splitViews(tags["q"], ":")) {
    // The first entry with "dns/" decides, and others before it are passed over: "x:dns/txt" is
    // good, "dns/x:dns/txt" isn't.
    if (method.starts_with("dns/")) return method == "dns/txt" ? DKIM_SIG_OK : DKIM_SIG_QUERY_OPTION;
  }
  return DKIM_SIG_QUERY_METHOD;
}

dkim_sig_error dkim_sig::readData() {
  if (!tags.find("bh")) return DKIM_SIG_NO_BODY_HASH;
  if (tags["bh"].empty()) return DKIM_SIG_EMPTY_BODY_HASH;
  if (tags["b"].empty()) return DKIM_SIG_EMPTY_DATA;
  auto decoded = dkim_base64_decode(tags["b"]);
  if (!decoded) return DKIM_SIG_CORRUPT_DATA;
  data = std::move(*decoded);
  return DKIM_SIG_OK;
}

std::string dkim_sig::dkim_key_query_name() const {
  return std::string(tags["s"]) + "._domainkey." + std::string(domain());
}

std::optional<std::string> dkim_sig::dkim_sig_get_identity() const {
  return tags.find("i") ? dkim_qp_decode(tags["i"]) : '@' + std::string(domain());
}

std::optional<std::vector<std::string>> dkim_sig::dkim_ohdrs() const {
  std::vector<std::string> fields;
  // Without z= the list is empty, which differs from the nothing that a malformed one gives.
  if (tags["z"].empty()) return fields;
  for (const std::string_view copy : splitViews(tags["z"], "|")) {
    // Decoded after the split, so that an encoded bar stays within its copy.
    auto field = dkim_qp_decode(copy);
    if (!field) return {};
    fields.push_back(std::move(*field));
  }
  return fields;
}

std::optional<std::string> dkim_sig::dkim_get_key(std::string_view record) {
  dkim_set key;
  dkim_sig_error found = DKIM_SIG_CORRUPT_KEY;
  if (record.size() > kLongestKeyRecord) {
    // A record of more than 1024 bytes counts as none and isn't parsed.
    found = DKIM_SIG_NO_KEY;
  } else if (key.dkim_process_set(dkim_set::key, record) == DKIM_OK) {
    found = checkKey(key);
  }
  auto bytes = found ? std::nullopt : dkim_base64_decode(key["p"]);
  if (!bytes) error = found ? found : refuse(DKIM_SIG_CORRUPT_KEY, "key missing");
  // The flags are taken from a refused key, too. After an overlong record the set is empty, so
  // both are false.
  key_is_testing = key.lists("t", "y");
  key_forbids_subdomains = key.lists("t", "s");
  return bytes;
}

dkim_sig_error dkim_sig::checkKey(const dkim_set& key) const {
  if (key.find("v") && key["v"] != "DKIM1")
    return refuse(DKIM_SIG_KEY_VERSION, "invalid key version", key["v"]);
  // Without h= the hash isn't checked. For a signature with sha1, h=sha256 is a mismatch and h=md5
  // is unknown.
  if (key.find("h") && !key.lists("h", dkim_hash_name(body_form.hash))) {
    return key.lists("h", "sha1") || key.lists("h", "sha256")
               ? refuse(DKIM_SIG_KEY_HASH_MISMATCH, "signature-key hash mismatch")
               : refuse(DKIM_SIG_KEY_HASH, "unknown hash", key["h"]);
  }
  if (!key["s"].empty() && !key.lists("s", "*") && !key.lists("s", "email"))
    return refuse(DKIM_SIG_NO_MAIL_KEY, "key type mismatch");
  if (!granularityAllows(key["g"], dkim_sig_get_identity().value_or("")))
    return refuse(DKIM_SIG_GRANULARITY, "granularity mismatch");
  if (key["k"] != "rsa") return refuse(DKIM_SIG_KEY_TYPE, "unknown key type", key["k"]);
  if (!key.find("p")) return refuse(DKIM_SIG_CORRUPT_KEY, "key missing");
  // An empty p= is how a key is withdrawn, while a missing one makes the record malformed.
  return key["p"].empty() ? DKIM_SIG_REVOKED : DKIM_SIG_OK;
}

dkim_status dkim_sig::status() const {
  switch (error) {
    case DKIM_SIG_UNDECIDED:
    case DKIM_SIG_OK:
    case DKIM_SIG_BAD:
      // body_matches holds nothing until it is set, and nothing isn't equal to true, so a
      // signature whose body wasn't compared doesn't pass.
      return passed && body_matches == true ? DKIM_OK : DKIM_BAD_SIGNATURE;
    case DKIM_SIG_NO_KEY:
      return DKIM_NO_KEY;
    case DKIM_SIG_KEY_FAILED:
      return DKIM_KEY_FAILED;
    case DKIM_SIG_REVOKED:
      return DKIM_REVOKED;
    default:
      return DKIM_CANT_VERIFY;
  }
}

}  // namespace Quellex
