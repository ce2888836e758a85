/*
 * Makes the signature field for one message. Through dkim_handle, the end of the header demands a
 * From field and sets up the body's hash, the body passes through an optional repair of its line
 * ends, and the end of the message does the signing. There the tags are folded twice by the same
 * rules: with an empty b= to be hashed along with the header fields, then with the signature in
 * it.
 */
#include "engine/sender/dkim/dkim_sign.h"

#include <algorithm>
#include <ctime>
#include <utility>

#include "engine/base/base_encoding.h"
#include "engine/base/text.h"

namespace Quellex {
namespace {

constexpr size_t kLongestList = 4096;  // that verifiers take

// Lays out the tags of a signature in lines.
class Folder {
 public:
  explicit Folder(size_t margin) : margin_(margin) {}

  // `length` is what the tag will take, should more of its value follow.
  void add(std::string_view tag, size_t length) {
    if (std::exchange(first_, false)) return write(tag);
    // The space isn't counted, so with a margin of 75 a line can reach 76 columns. For b= the
    // length is foretold, not measured, so the choice is the same with and without the data.
    if (margin_ == 0 || column_ + length <= margin_) return write(' ' + std::string(tag));
    newLine("\r\n\t", 8);
    if (tag.starts_with("h=")) return writeNames(tag);
    if (!tag.starts_with("b=") && !tag.starts_with("bh=") && !tag.starts_with("z=")) return write(tag);
    for (const char& c : tag) {
      // Breaks come only behind the "=", so the tag's name stays whole.
      if (column_ >= margin_ && &c > &tag[tag.find('=')]) newLine("\r\n\t ", 9);
      write({&c, 1});
    }
  }

  const std::string& text() const { return text_; }

 private:
  void write(std::string_view text) {
    text_ += text;
    column_ += text.size();
  }

  void newLine(std::string_view start, size_t column) {
    text_ += start;
    column_ = column;
  }

  void writeNames(std::string_view tag) {
    for (const std::string_view name : splitViews(tag, ":")) {
      // The pieces are views into tag, and only the first shares its start, so it gets no colon.
      // "h=From:To;" falls into "h=From" and "To;".
      if (name.data() != tag.data()) {
        write(":");
        if (column_ + name.size() > margin_) newLine("\r\n\t ", 9);
      }
      write(name);
    }
  }

  const size_t margin_;
  std::string text_ = "DKIM-Signature: ";
  // Computed from text_, so it must stay declared after it; it starts at 16.
  size_t column_ = text_.size();
  bool first_ = true;
};

// The lines up to "b=" are the same with and without the data, for they are signed without it.
std::string dkim_fold_sighdr(const std::vector<std::string>& tags, std::string_view data, int keyBits,
                             size_t margin) {
  Folder folder(margin);
  for (const std::string& tag : tags) folder.add(tag + ';', tag.size() + 1);
  // A 1024-bit key signs in 128 bytes, which take 172 Base64 characters, so 175 is passed even
  // while data is empty.
  folder.add("b=" + std::string(data), 4 * ((static_cast<size_t>(keyBits) / 8 + 2) / 3) + 3);
  return folder.text();
}

std::string copiesOf(const std::vector<dkim_hdr>& headers) {
  std::string copies;
  for (const dkim_hdr& header : headers) {
    if (!copies.empty()) copies += '|';
    for (const char c : header.text) {
      const bool plain = c > ' ' && c <= '~' && c != ';' && c != '=' && c != '|';
      // An escaped "|" can't be mistaken for the separator. The mask keeps a negative char to two
      // digits, as in "=E9".
      copies += plain ? std::string(1, c) : formatString("=%02X", c & 0xff);
    }
  }
  return copies;
}

}  // namespace

dkim_status dkim_signer::endHeaders() {
  if (!findHeader("from")) return DKIM_FAILURE(DKIM_SYNTAX, "required header \"%s\" not found", "from");
  body_ = &dkim_add_canon(options_.body);
  return DKIM_OK;
}

void dkim_signer::takeBody(std::string_view bytes) {
  if (!options_.repair_line_ends) return dkim_handle::takeBody(bytes);
  std::string repaired;
  for (const char c : bytes) {
    // The flag is updated for each byte and outlives the call, so a CR LF split between two pieces
    // still gives one line end. "a\nb\rc" becomes "a\r\nb\r\nc".
    if (std::exchange(afterCarriageReturn_, c == '\r') && c == '\n') continue;
    repaired += c == '\r' || c == '\n' ? std::string_view("\r\n") : std::string_view(&c, 1);
  }
  dkim_handle::takeBody(repaired);
}

dkim_status dkim_signer::endMessage() {
  if (options_.private_key.empty() || options_.selector.empty() || options_.domain.empty())
    return DKIM_BAD_PARAMETER;
  const std::string names = listedNames();
  if (names.size() >= kLongestList)
    return DKIM_FAILURE(DKIM_INTERNAL, "the header list is longer than %zu bytes", kLongestList);
  const dkim_key key = dkim_key::fromPrivatePem(options_.private_key);
  if (!key) return DKIM_FAILURE(DKIM_NO_RESOURCE, "PEM_read_bio_PrivateKey() failed");

  const auto tags = dkim_gensighdr(names);
  // Needs the key's size: the blank field must break its lines just as the final one does, or the
  // signature wouldn't match.
  const dkim_hdr blank(dkim_fold_sighdr(tags, {}, key.bits(), options_.margin));
  const dkim_hash hash = options_.body.hash;
  const std::string data =
      key.sign(hash, dkim_canon_runheaders(headers_, names, blank, options_.header_canon, hash));
  if (data.empty()) return DKIM_FAILURE(DKIM_INTERNAL, "signature generation failed");
  field_ = dkim_fold_sighdr(tags, base64Encode(data), key.bits(), options_.margin);
  return DKIM_OK;
}

// Repeated fields are named once for each occurrence, since one name in h= covers one field.
std::string dkim_signer::listedNames() const {
  std::vector<std::string> names;
  for (const dkim_hdr& header : headers_) {
    // What is no field, such as the "From " line of a mailbox file, would break the list.
    const auto fits = [](char c) { return c > ' ' && c <= '~' && c != ';'; };
    if (header.colon != header.text.npos && std::ranges::all_of(header.name, fits))
      names.emplace_back(header.written_name());
  }
  for (const std::string& name : options_.always_listed) {
    // A name without its field still counts: when such a field is added later, the signature
    // breaks.
    if (!findHeader(lowered(name))) names.push_back(name);
  }
  std::string list;
  joinStrings(list, names, ":");
  return list;
}

// All tags but b.
std::vector<std::string> dkim_signer::dkim_gensighdr(const std::string& names) {
  // Read once, so that x= is exactly t= plus the lifetime: 1000 and 50 give 1050.
  const auto time =
      static_cast<uint64_t>(options_.fixed_time != 0 ? options_.fixed_time : std::time(nullptr));
  std::vector<std::string> tags = {"v=1",
                                   "a=rsa-" + std::string(dkim_hash_name(options_.body.hash)),
                                   "c=" + std::string(dkim_canon_name(options_.header_canon)) + '/' +
                                       std::string(dkim_canon_name(options_.body.type)),
                                   "d=" + options_.domain,
                                   "s=" + options_.selector,
                                   "t=" + std::to_string(time)};
  if (options_.lifetime != 0) tags.push_back("x=" + std::to_string(time + options_.lifetime));
  if (!options_.signer.empty()) tags.push_back("i=" + options_.signer);
  tags.push_back("bh=" + body_->dkim_canon_getfinal());
  if (options_.always_length || options_.body.limit) tags.push_back("l=" + std::to_string(body_->hashed()));
  tags.push_back("h=" + names);
  if (options_.copy_headers) tags.push_back("z=" + copiesOf(headers_));
  return tags;
}

dkim_status dkim_sign_buffer(dkim_sign_options options, std::string_view message, char* buffer,
                             size_t& length) {
  if (!buffer) return DKIM_BAD_PARAMETER;
  dkim_signer signer(std::move(options));
  if (const dkim_status status = signer.feedWhole(message)) return status;
  if (const dkim_status status = signer.dkim_eom()) return status;
  const std::string& field = signer.dkim_getsighdr();
  // Compares the old size while storing the needed one, on success too. With 16 for a field of 300
  // characters, the caller gets 301 and can call again.
  if (std::exchange(length, field.size() + 1) <= field.size()) return DKIM_SMALL_BUFFER;
  copyStringTruncate(buffer, length, field);
  return DKIM_OK;
}

}  // namespace Quellex
