/*
 * Ties the DKIM library to the engine, for signing messages and for judging the signatures of a
 * text to be scored. Judging has two steps: the constructor reads the message into one or two
 * verifiers, keyNames lists the DNS names to ask for, and verify brings in the keys and gathers
 * the findings. When no verifier could be kept, findings prepared by the constructor take their
 * place. Signing is one static call that uses no state of the object.
 */
#include "engine/sender/dkim_glue.h"

#include <algorithm>

#include "engine/base/result.h"
#include "engine/base/text.h"
#include "engine/sender/dkim/dkim_sign.h"

namespace Quellex {
namespace {

constexpr size_t kMostSignatures = 4;
constexpr size_t kLongestProxyText = 19'999;
constexpr size_t kLongestText = 102'400;
constexpr std::string_view kTwoLineEnds = "\r\n\r\n";

// Each piece keeps its line end, and substr drops one character exactly when the line starts with
// two dots: "..a" becomes ".a", while ".a" stays.
std::string withoutDoubledDots(std::string_view header, std::string_view body) {
  std::string text(header);
  for (const std::string_view line : splitViews(body, "\n", true))
    text += line.substr(line.starts_with(".."));
  return text;
}

// Works on the raw value, so a signature too malformed to parse still gets its domain: "v=1; D =
// Example.ORG" gives "example.org", and no such tag gives an empty text.
std::string domainTagOf(std::string_view value) {
  for (const std::string_view pair : splitViews(value, ";")) {
    const size_t equals = pair.find('=');
    if (equals != pair.npos && equalNoCase(trimmed(pair.substr(0, equals)), "d"))
      return lowered(trimmed(pair.substr(equals + 1)));
  }
  return {};
}

// One finding with this status for each signature, also for malformed ones, when none is verified.
std::vector<DkimVerification::Finding> allWith(dkim_status status, std::string_view header) {
  std::vector<DkimVerification::Finding> findings;
  while (!header.empty() && findings.size() < kMostSignatures) {
    size_t end = 0;
    do {
      // Without a further line feed, find gives npos and the minimum makes end the header's size.
      // Lines that begin with a blank or tab continue the field, so they are taken along.
      end = std::min(header.find('\n', end), header.size() - 1) + 1;
    } while (end < header.size() && isBlankOrTab(header[end]));
    const dkim_hdr field{std::string(header.substr(0, end))};
    if (field.name == "dkim-signature") findings.push_back({status, domainTagOf(field.value())});
    header.remove_prefix(end);
  }
  return findings;
}

// Needs no key, so it can choose between readings before any key is fetched. A signature without a
// body never counts as differing.
bool bodyDiffers(const dkim_sig& signature) {
  return signature.body && signature.body->dkim_canon_getfinal() != signature.tags["bh"];
}

}  // namespace

std::string_view dkimStatusTag(int status) {
  constexpr std::pair<int, std::string_view> kTags[] = {
      {DKIM_OK, "dp"},      {DKIM_BAD_SIGNATURE, "sb"}, {DKIM_NO_SIGNATURE, "sn"},
      {DKIM_NO_KEY, "kn"},  {DKIM_CANT_VERIFY, "kc"},   {DKIM_SYNTAX, "ms"},
      {DKIM_REVOKED, "kr"}, {DKIM_KEY_FAILED, "kf"},    {DKIM_MULTIPLE_REPLIES, "nm"}};
  for (const auto& [known, tag] : kTags) {
    if (known == status) return tag;
  }
  return "df";
}

// ---- Verifying

dkim_status dkim_key_query_answer(const QXDnsQuery& query, std::string& record) {
  // A query that is still open counts as failed too; an answered one with no strings means that
  // there is no key. The record is written only on success.
  if (query.state != QXDnsQuery::answered) return DKIM_KEY_FAILED;
  if (query.txtStrings.size() != 1) return query.txtStrings.empty() ? DKIM_NO_KEY : DKIM_MULTIPLE_REPLIES;
  record = query.txtStrings.front();
  return DKIM_OK;
}

DkimVerification::DkimVerification(const dkim_lib& lib, std::string_view raw) {
  const std::string text = withCrLf(raw);
  const size_t headerEnd = text.find(kTwoLineEnds);
  const auto header =
      std::string_view(text).substr(0, headerEnd == text.npos ? headerEnd : headerEnd + kTwoLineEnds.size());
  const auto body = std::string_view(text).substr(header.size());
  const bool fromProxy = body.starts_with(kTwoLineEnds);
  // With fewer than four body bytes the proxy's extra lines can't be ruled out, so the shorter
  // limit applies then as well.
  const bool isCut = raw.size() >= kLongestText ||
                     (raw.size() >= kLongestProxyText && (fromProxy || body.size() < kTwoLineEnds.size()));

  dkim_status status = DKIM_CANT_VERIFY;
  if (!isCut)
    status = read(lib, fromProxy ? withoutDoubledDots(header, body.substr(kTwoLineEnds.size())) : text);
  if (status != DKIM_OK) {
    if (status != DKIM_NO_SIGNATURE) findings_ = allWith(status, header);
    return;
  }
  const auto undone = readings_.front()->dkim_get_signatures();
  if (!fromProxy || std::ranges::none_of(undone, bodyDiffers) || read(lib, text) != DKIM_OK) return;
  const auto asItCame = readings_.back()->dkim_get_signatures();
  // Both readings share the header, so index i is the same signature in each. One that differs as
  // it came stays with the undone reading, even if it differs there too; otherwise the undone one
  // is ignored.
  for (size_t i = 0; i < undone.size(); ++i) (bodyDiffers(asItCame[i]) ? asItCame : undone)[i].ignored = true;
}

dkim_status DkimVerification::read(const dkim_lib& lib, std::string_view text) {
  auto reading = std::make_unique<dkim_verifier>(lib);
  const dkim_status status = reading->feedWhole(text);
  if (status == DKIM_OK) readings_.push_back(std::move(reading));
  return status;
}

std::vector<std::string> DkimVerification::keyNames() const {
  std::vector<std::string> names;
  if (readings_.empty()) return names;
  for (const dkim_sig& signature : readings_.front()->dkim_get_signatures()) {
    // Names of ignored signatures stay in, because the other reading still needs those keys.
    std::string name = lowered(signature.dkim_key_query_name());
    if (signature.body && std::ranges::find(names, name) == names.end()) names.push_back(std::move(name));
  }
  return names;
}

std::vector<DkimVerification::Finding> DkimVerification::verify(const dkim_key_source& keys) {
  for (const auto& reading : readings_) {
    reading->setKeySource(keys);
    reading->dkim_eom();
    const auto signatures = reading->dkim_get_signatures();
    // The second reading finds the size already right and fills only the places that the first
    // skipped.
    findings_.resize(signatures.size());
    for (size_t i = 0; i < signatures.size(); ++i) {
      dkim_sig& signature = signatures[i];
      if (signature.ignored) continue;
      reading->dkim_sig_process(signature);
      findings_[i] = {signature.error == DKIM_SIG_MULTIPLE_KEYS ? DKIM_MULTIPLE_REPLIES : signature.status(),
                      lowered(signature.domain())};
    }
  }
  return std::move(findings_);
}

// ---- The glue

QXDkimGlue::QXDkimGlue() {
  // The constructor of DkimVerification reads messages before any key is there.
  library_.delay_processing = true;
  library_.most_signatures = kMostSignatures;
}

int QXDkimGlue::sign(const char* text, unsigned length, const char* privateKey, const char* selector,
                     const char* domain, unsigned relaxedHeader, unsigned relaxedBody, unsigned sha256,
                     int bodyLimit, char* buffer, int* size, std::string_view fixedTime) {
  constexpr int kFailed = 1;
  constexpr int kBadArgument = 2;
  const auto given = [](const char* value) { return value && *value; };
  // The OR exceeds 1 as soon as one switch does: 0, 2 and 1 give 3.
  if (!text || length == 0 || !given(privateKey) || !given(selector) || !given(domain) ||
      (relaxedHeader | relaxedBody | sha256) > 1 || bodyLimit < -1 || !buffer || !size) {
    return kBadArgument;
  }
  const auto canon = [](unsigned relaxed) {
    return relaxed ? dkim_canon_type::relaxed : dkim_canon_type::simple;
  };
  dkim_sign_options options{.private_key = privateKey,
                            .selector = selector,
                            .domain = domain,
                            .header_canon = canon(relaxedHeader),
                            .body = {canon(relaxedBody), sha256 ? dkim_hash::sha256 : dkim_hash::sha1},
                            .fixed_time = leadingInt(fixedTime)};
  if (bodyLimit >= 0) options.body.limit = bodyLimit;

  auto room = static_cast<size_t>(std::max(*size, 0));
  // The message is signed with the line ends that it will have on its way.
  const dkim_status status = dkim_sign_buffer(std::move(options), withCrLf({text, length}), buffer, room);
  if (status != DKIM_OK && status != DKIM_SMALL_BUFFER)
    return status == DKIM_BAD_PARAMETER ? kBadArgument : kFailed;
  *size = static_cast<int>(room);
  return status == DKIM_OK ? QX_OK : QX_ERR_BUFFER_TOO_SMALL;
}

}  // namespace Quellex
