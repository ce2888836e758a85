// What the header fields of an entity say about its body.
#pragma once

#include <string>
#include <string_view>

#include "engine/kit/result.h"
#include "engine/zendo/mime/content_kind.h"

namespace Quellex {

struct MimeEntity {
  // See zendo_set_as_mail_programs.
  explicit MimeEntity(bool asMailPrograms = false) : asMailPrograms_(asMailPrograms) {}

  int kind = ZENDO_KIND_NONE;
  int encoding = 0;  // zendo_transfer_encoding
  std::string type;  // the media type, for kinds that cover several
  std::string charset;
  std::string boundary;
  std::string name;
  std::string filename;
  bool is_inline = false;
  bool joinsLines = false;  // a line that ends in a blank goes on in the next one, see FlowedText

  // Whether its body is read for tokens.
  bool isRead() const;
  bool isMultipart() const { return kind == ZENDO_KIND_MULTIPART; }
  bool isDigest() const;
  zendo_part_info info() const { return {kind, type, charset, name, filename, is_inline}; }

  // These take the values of the fields, unfolded. The first returns ZENDO_NOT_MAIL for a boundary that is
  // too long; named_charset is the charset as the field has it.
  int setContentType(std::string_view value, std::string& named_charset);
  void setDisposition(std::string_view value);
  void setEncoding(std::string_view value);

 private:
  int checkBoundary();
  void kindFromName(std::string_view file);

  bool asMailPrograms_;
  bool hasType_ = false;
  bool hasEncoding_ = false;
};

}  // namespace Quellex
