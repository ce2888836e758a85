#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "engine/sender/dkim/dkim_crypto.h"
#include "engine/sender/dkim/dkim_status.h"

// What of a message is hashed, and in which form.
namespace Quellex {

enum class dkim_canon_type { simple, relaxed };

std::string_view dkim_canon_name(dkim_canon_type type);

// One header field as it came, without its last line end.
struct dkim_hdr {
  explicit dkim_hdr(std::string field);

  std::string_view written_name() const { return std::string_view(text).substr(0, name.size()); }
  // Behind the colon.
  std::string_view value() const {
    return colon == text.npos ? "" : std::string_view(text).substr(colon + 1);
  }

  std::string text;
  size_t colon;
  std::string name;  // in lower case
};

// Appends the field's canonical form, without a line end.
void dkim_canon_header(std::string& out, const dkim_hdr& field, dkim_canon_type type);

// For each name of a list with colons the lowest field of that name that is still left.
std::vector<const dkim_hdr*> dkim_canon_selecthdrs(std::span<const dkim_hdr> fields, std::string_view names);

// The digest of the listed fields and of the signature's own, without the value of its tag b.
std::string dkim_canon_runheaders(std::span<const dkim_hdr> fields, std::string_view names,
                                  const dkim_hdr& signature, dkim_canon_type type, dkim_hash hash);

// The hash of a body that comes in pieces of any size.
class dkim_canon {
 public:
  struct Form {
    dkim_canon_type type = dkim_canon_type::simple;
    dkim_hash hash = dkim_hash::sha256;
    std::optional<uint64_t> limit = {};  // of canonical bytes

    bool operator==(const Form&) const = default;
  };

  explicit dkim_canon(const Form& form) : form_(form), digest_(form.hash) {}

  void add(std::string_view bytes);
  // In Base64. The first call ends the body.
  const std::string& dkim_canon_getfinal();

  const Form& form() const { return form_; }
  uint64_t hashed() const { return hashed_; }

 private:
  void addToLine(std::string_view text);
  void addRelaxed(std::string_view text);
  void beginLine();
  void endLine();
  void flush();

  const Form form_;
  dkim_digest digest_;
  std::string canonical_;  // not yet hashed
  uint64_t hashed_ = 0;
  // These count only when more text follows.
  uint64_t emptyLines_ = 0;
  bool blank_ = false;
  bool carriageReturn_ = false;
  bool inLine_ = false;
  std::optional<std::string> final_;
};

}  // namespace Quellex
