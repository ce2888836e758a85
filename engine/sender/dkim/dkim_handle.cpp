/*
 * Cuts a raw message into header fields and a body, and keeps the order of steps that signing and
 * verifying share. dkim_feed gathers a line, takeLine joins continued lines into a field, and
 * endField hands the field to dkim_header. The blank line leads to dkim_eoh and the hook
 * endHeaders. After that the bytes go to the body hashes, until dkim_eom finishes these and calls
 * endMessage.
 */
#include "engine/sender/dkim/dkim_handle.h"

#include <algorithm>
#include <utility>

#include "engine/base/text.h"

namespace Quellex {

dkim_status dkim_handle::dkim_feed(std::string_view chunk) {
  if (chunk.empty()) {
    if (step_ != Step::headers) return DKIM_OK;
    dkim_status status = line_.empty() ? DKIM_OK : takeLine();
    if (status == DKIM_OK && !field_.empty()) status = endField();
    return status == DKIM_OK ? dkim_eoh() : status;
  }
  // A line may be spread over several chunks, so its start waits in line_ until the line feed
  // comes: "Fro" and then "m: a\n" make one line.
  while (step_ == Step::headers) {
    const size_t end = chunk.find('\n');
    line_ += chunk.substr(0, end == chunk.npos ? end : end + 1);
    if (end == chunk.npos) return DKIM_OK;
    chunk.remove_prefix(end + 1);
    if (const dkim_status status = takeLine()) return status;
  }
  return dkim_body(chunk);
}

dkim_status dkim_handle::feedWhole(std::string_view message) {
  const dkim_status status = message.empty() ? DKIM_BAD_PARAMETER : dkim_feed(message);
  return status == DKIM_OK ? dkim_feed({}) : status;
}

dkim_status dkim_handle::takeLine() {
  const bool endsHeader = line_ == "\n" || line_ == "\r\n";
  const bool continues = isBlankOrTab(line_.front());
  dkim_status status = DKIM_OK;
  // Only a next line that doesn't start with a blank or tab shows that a field is over, so the old
  // field is handed on before this line is added.
  if (endsHeader || (!continues && !field_.empty())) status = endField();
  if (!endsHeader) field_ += line_;
  line_.clear();
  return status == DKIM_OK && endsHeader ? dkim_eoh() : status;
}

dkim_status dkim_handle::endField() {
  field_.resize(field_.size() - (field_.ends_with("\r\n") ? 2 : field_.ends_with('\n')));
  return dkim_header(std::exchange(field_, {}));
}

dkim_status dkim_handle::dkim_header(std::string field) {
  if (field.empty() || step_ != Step::headers) return DKIM_BAD_PARAMETER;
  const dkim_hdr& header = headers_.emplace_back(std::move(field));
  if (header.name != "dkim-signature" || header.colon == header.text.npos) return DKIM_OK;
  // An index, since headers_ may move its elements as it grows.
  SignatureField signature{headers_.size() - 1, {}};
  if (signature.tags.dkim_process_set(dkim_set::signature, header.value()) == DKIM_OK)
    signatureFields_.push_back(std::move(signature));
  return DKIM_OK;
}

dkim_status dkim_handle::dkim_eoh() {
  if (step_ != Step::headers) return DKIM_INVALID;
  const dkim_status status = endHeaders();
  // After DKIM_SYNTAX no further step is accepted; any other failure still lets the body come.
  step_ = status == DKIM_SYNTAX ? Step::over : Step::body;
  return status;
}

dkim_status dkim_handle::dkim_body(std::string_view bytes) {
  if (step_ != Step::body) return DKIM_INVALID;
  received_ += bytes.size();
  takeBody(bytes);
  return DKIM_OK;
}

void dkim_handle::takeBody(std::string_view bytes) {
  for (dkim_canon& body : bodies_) body.add(bytes);
}

dkim_status dkim_handle::dkim_eom() {
  if (step_ != Step::body) return DKIM_INVALID;
  step_ = Step::over;
  for (dkim_canon& body : bodies_) body.dkim_canon_getfinal();
  return endMessage();
}

std::optional<uint64_t> dkim_handle::dkim_get_min_body() const {
  uint64_t most = 0;
  for (const dkim_canon& body : bodies_) {
    if (!body.form().limit) return {};
    // With 600 of 1000 and 500 of 500 bytes hashed, the answer is 400.
    most = std::max(most, *body.form().limit - body.hashed());
  }
  return most;
}

dkim_canon& dkim_handle::dkim_add_canon(const dkim_canon::Form& form) {
  // bodies_ is a deque, so references given out earlier stay valid when another hash is added. One
  // added after the body has begun misses the bytes before it.
  const auto same = std::ranges::find(bodies_, form, &dkim_canon::form);
  return same != bodies_.end() ? *same : bodies_.emplace_back(form);
}

const dkim_hdr* dkim_handle::findHeader(std::string_view name) const {
  const auto found = std::ranges::find(headers_, name, &dkim_hdr::name);
  return found == headers_.end() ? nullptr : &*found;
}

std::string withCrLf(std::string_view text) {
  std::string result;
  result.reserve(text.size() + text.size() / 32);
  for (size_t end; (end = text.find('\n')) != text.npos; text.remove_prefix(end + 1)) {
    result += text.substr(0, end);
    // The result ends with this line by now, so its last character tells whether the CR is there:
    // "a\nb\r\n" becomes "a\r\nb\r\n".
    result += result.ends_with('\r') ? "\n" : "\r\n";
  }
  result += text;
  return result;
}

}  // namespace Quellex
