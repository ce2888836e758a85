/*
 * Turns header fields and bodies into the bytes that a DKIM signature covers, and hashes them.
 * Header fields are canonicalized one by one into a string that is hashed at once. A body arrives
 * in pieces: add splits it at carriage returns, the line helpers append canonical text to
 * canonical_, and flush feeds that to the digest up to the limit. Blanks, empty lines and a
 * carriage return are held back as state until later bytes show whether they count.
 */
#include "engine/sender/dkim/dkim_canon.h"

#include <algorithm>
#include <unordered_map>
#include <utility>

#include "engine/base/base_encoding.h"
#include "engine/base/text.h"

namespace Quellex {
namespace {

// A threshold for flushing, not a bound: one large piece can make the buffer longer.
constexpr size_t kBufferSize = 4096;

// Appends the text with one blank for each run of white space. A run at its end is left in `blank`.
template <class IsSpace>
void appendSqueezed(std::string& out, std::string_view text, bool& blank, IsSpace isWhite) {
  const size_t start = out.size();
  // Two bytes more than the text: one for a blank carried over from the previous piece, one for
  // the trial write past the end.
  out.resize(start + text.size() + 2);
  char* end = out.data() + start;
  bool pending = blank;
  for (const char c : text) {  // without a branch: where words end can't be foreseen
    const bool white = isWhite(c);
    *end = ' ';
    // Both characters are always written, but `end` moves only past those that stay. In "a  b" the
    // blanks just set `pending`; at b the blank is kept and b follows, giving "a b".
    end += pending & !white;
    *end = c;
    end += !white;
    pending = white;
  }
  blank = pending;
  out.resize(static_cast<size_t>(end - out.data()));
}

// The bitwise operators avoid the branches of a short-circuit.
bool isWhiteInLine(char c) { return (c == ' ') | (c == '\t'); }
bool isWhiteInField(char c) { return isWhiteInLine(c) | (c == '\r') | (c == '\n'); }

std::string withoutSignatureData(const dkim_hdr& signature) {
  std::string text = signature.text.substr(0, signature.colon + 1);
  for (const std::string_view pair : splitViews(signature.value(), ";", true)) {
    const size_t equals = pair.find('=');
    // The whole tag name is compared, so "bh" keeps its value. "v=1; b=abc; d=x" becomes "v=1; b=;
    // d=x", with all other blanks as they were.
    if (equals == pair.npos || !equalNoCase(trimmed(pair.substr(0, equals)), "b")) {
      text += pair;
    } else {
      (text += pair.substr(0, equals + 1)) += pair.ends_with(';') ? ";" : "";
    }
  }
  return text;
}

}  // namespace

std::string_view dkim_canon_name(dkim_canon_type type) {
  return type == dkim_canon_type::simple ? "simple" : "relaxed";
}

// ---- Header

dkim_hdr::dkim_hdr(std::string field)
    : text(std::move(field)), colon(text.find(':')), name(lowered(std::string_view(text).substr(0, colon))) {
  while (!name.empty() && isSpace(name.back())) name.pop_back();
}

// In relaxed form "Subject :  Hello \r\n  World " becomes "subject:Hello World". White space at
// the end stays in `blank`, which is dropped.
void dkim_canon_header(std::string& out, const dkim_hdr& field, dkim_canon_type type) {
  if (type == dkim_canon_type::simple) {
    out += field.text;
    return;
  }
  std::ranges::remove_copy_if(field.name, std::back_inserter(out), isSpace);
  if (field.colon != field.text.npos) out += ':';
  std::string_view value = field.value();
  while (!value.empty() && isWhiteInField(value.front())) value.remove_prefix(1);
  bool blank = false;
  appendSqueezed(out, value, blank, [](char c) { return isWhiteInField(c); });
}

std::vector<const dkim_hdr*> dkim_canon_selecthdrs(std::span<const dkim_hdr> fields, std::string_view names) {
  std::unordered_map<std::string_view, std::vector<const dkim_hdr*>> left;
  const std::string list = lowered(names);
  const auto listed = splitViews(list, ":");
  // Entries are made for the listed names first, so the loop over the fields can ignore the rest.
  for (const std::string_view name : listed) left[name];
  for (const dkim_hdr& field : fields) {
    if (const auto found = left.find(field.name); found != left.end()) found->second.push_back(&field);
  }
  std::vector<const dkim_hdr*> selected;
  for (const std::string_view name : listed) {
    auto& ofName = left[name];
    if (ofName.empty()) continue;
    // Fields were stored from top to bottom, so the last is the lowest. With two To fields,
    // "to:to:to" gives the lower, then the upper, then nothing.
    selected.push_back(ofName.back());
    ofName.pop_back();
  }
  return selected;
}

std::string dkim_canon_runheaders(std::span<const dkim_hdr> fields, std::string_view names,
                                  const dkim_hdr& signature, dkim_canon_type type, dkim_hash hash) {
  std::string text;
  for (const dkim_hdr* field : dkim_canon_selecthdrs(fields, names)) {
    dkim_canon_header(text, *field, type);
    text += "\r\n";
  }
  // The signature's own field comes last and, unlike the others, gets no line end.
  dkim_canon_header(text, dkim_hdr(withoutSignatureData(signature)), type);
  dkim_digest digest(hash);
  digest.add(text);
  return digest.finish();
}

// ---- Body

void dkim_canon::add(std::string_view bytes) {
  while (!bytes.empty() && hashed_ != form_.limit) {
    // The carriage return may have ended the previous piece. Before a line feed it ends the line;
    // before anything else it is ordinary text.
    if (std::exchange(carriageReturn_, false)) {
      if (bytes.front() == '\n') {
        bytes.remove_prefix(1);
        endLine();
        continue;
      }
      addToLine("\r");
    }
    const size_t end = std::min(bytes.find('\r'), bytes.size());
    addToLine(bytes.substr(0, end));
    carriageReturn_ = end < bytes.size();
    bytes.remove_prefix(end + carriageReturn_);
    if (canonical_.size() >= kBufferSize) flush();
  }
}

void dkim_canon::addToLine(std::string_view text) {
  if (text.empty()) return;
  if (form_.type == dkim_canon_type::relaxed) return addRelaxed(text);
  beginLine();
  canonical_ += text;
}

void dkim_canon::addRelaxed(std::string_view text) {
  // A relaxed line of nothing but blanks doesn't begin, so endLine counts it as empty.
  if (!std::ranges::all_of(text, isWhiteInLine)) beginLine();
  appendSqueezed(canonical_, text, blank_, [](char c) { return isWhiteInLine(c); });
}

void dkim_canon::beginLine() {
  // Empty lines are written once text follows them, which leaves out those at the end of the body.
  for (; emptyLines_ > 0; --emptyLines_) canonical_ += "\r\n";
  inLine_ = true;
}

void dkim_canon::endLine() {
  // Drops white space at the end of the line.
  blank_ = false;
  if (std::exchange(inLine_, false)) {
    canonical_ += "\r\n";
  } else {
    ++emptyLines_;
  }
}

void dkim_canon::flush() {
  // With a limit of 5000 and 4096 bytes hashed, 2000 buffered bytes are cut to 904. hashed_ then
  // equals the limit, and add ignores the rest.
  const size_t length = std::min<uint64_t>(canonical_.size(), form_.limit.value_or(UINT64_MAX) - hashed_);
  digest_.add({canonical_.data(), length});
  hashed_ += length;
  canonical_.clear();
}

const std::string& dkim_canon::dkim_canon_getfinal() {
  if (final_) return *final_;
  if (carriageReturn_) addToLine("\r");
  const bool isEmpty = hashed_ + canonical_.size() == 0;
  // An unfinished last line gets its line end. A body without content becomes a single line end in
  // simple form and stays empty in relaxed form.
  if (inLine_ || (isEmpty && form_.type == dkim_canon_type::simple)) canonical_ += "\r\n";
  flush();
  return final_.emplace(base64Encode(digest_.finish()));
}

}  // namespace Quellex
