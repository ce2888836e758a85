#pragma once

#include <string_view>

namespace Quellex {

// Kinds of content, from the Content-Type field.
enum zendo_content_kind : int {
  ZENDO_KIND_NONE = 0,     // no Content-Type field: read as text
  ZENDO_KIND_MESSAGE = 1,  // an attached message
  ZENDO_KIND_OTHER = 2,
  ZENDO_KIND_HTML = 3,
  ZENDO_KIND_RICHTEXT = 4,
  ZENDO_KIND_PLAIN = 5,
  ZENDO_KIND_OTHER_TEXT = 6,
  ZENDO_KIND_DELIVERY_STATUS = 7,
  ZENDO_KIND_DISPOSITION_NOTIFICATION = 8,
  ZENDO_KIND_EXTERNAL_BODY = 9,
  ZENDO_KIND_JAVASCRIPT = 10,
  ZENDO_KIND_OCTET_STREAM = 11,
  ZENDO_KIND_PDF = 12,
  ZENDO_KIND_RTF = 13,
  ZENDO_KIND_WORDPERFECT = 14,
  ZENDO_KIND_POWERPOINT = 15,
  ZENDO_KIND_MSWORD = 16,
  ZENDO_KIND_MSEXCEL = 17,
  ZENDO_KIND_ZIP = 18,
  ZENDO_KIND_GZIP = 19,
  ZENDO_KIND_JPEG = 20,
  ZENDO_KIND_GIF = 21,
  ZENDO_KIND_PNG = 22,
  ZENDO_KIND_TIFF = 23,
  ZENDO_KIND_BMP = 24,
  ZENDO_KIND_OTHER_IMAGE = 25,
  ZENDO_KIND_POSTSCRIPT = 26,
  ZENDO_KIND_MULTIPART = 27,
};

struct zendo_part_info {
  int kind = ZENDO_KIND_NONE;
  std::string_view type;      // the media type as written, for kinds that cover several
  std::string_view charset;   // upper case; empty when the part names none
  std::string_view name;      // of the Content-Type field
  std::string_view filename;  // of the Content-Disposition field
  bool is_inline = false;
};

}  // namespace Quellex
