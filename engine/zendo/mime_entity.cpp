#include "engine/zendo/entity.h"

#include <algorithm>

#include "engine/base/text.h"
#include "engine/zendo/decode.h"
#include "engine/zendo/kit_log.h"

namespace Quellex {
namespace {

constexpr size_t kLongestBoundary = 256;
constexpr size_t kLongestCharset = 63;
constexpr size_t kLongestType = 255;
constexpr size_t kLongestName = 1023;

struct MediaType {
  std::string_view name;  // one that ends in a slash stands for all its subtypes
  int kind;
  bool keepName = false;
};

constexpr MediaType kMediaTypes[] = {
    {"message/rfc822", ZENDO_KIND_MESSAGE},
    {"text/html", ZENDO_KIND_HTML},
    {"text/richtext", ZENDO_KIND_RICHTEXT},
    {"text/plain", ZENDO_KIND_PLAIN},
    {"text/", ZENDO_KIND_OTHER_TEXT, true},
    {"message/delivery-status", ZENDO_KIND_DELIVERY_STATUS, true},
    {"message/disposition-notification", ZENDO_KIND_DISPOSITION_NOTIFICATION, true},
    {"message/external-body", ZENDO_KIND_EXTERNAL_BODY, true},
    {"application/x-javascript", ZENDO_KIND_JAVASCRIPT},
    {"application/octet-stream", ZENDO_KIND_OCTET_STREAM},
    {"application/pdf", ZENDO_KIND_PDF},
    {"application/rtf", ZENDO_KIND_RTF},
    {"application/mspowerpoint", ZENDO_KIND_POWERPOINT},
    {"application/vnd.ms-powerpoint", ZENDO_KIND_POWERPOINT},
    {"application/x-mspowerpoint", ZENDO_KIND_POWERPOINT},
    {"application/msword", ZENDO_KIND_MSWORD},
    {"application/msexcel", ZENDO_KIND_MSEXCEL},
    {"application/x-msexcel", ZENDO_KIND_MSEXCEL},
    {"application/vnd.ms-excel", ZENDO_KIND_MSEXCEL},
    {"application/zip", ZENDO_KIND_ZIP},
    {"application/x-zip", ZENDO_KIND_ZIP},
    {"application/zip-compressed", ZENDO_KIND_ZIP},
    {"application/x-zip-compressed", ZENDO_KIND_ZIP},
    {"application/x-gzip", ZENDO_KIND_GZIP},
    {"application/postscript", ZENDO_KIND_POSTSCRIPT},
    {"image/jpeg", ZENDO_KIND_JPEG},
    {"image/jpg", ZENDO_KIND_JPEG},
    {"image/pjpeg", ZENDO_KIND_JPEG},
    {"image/gif", ZENDO_KIND_GIF},
    {"image/png", ZENDO_KIND_PNG},
    {"image/x-png", ZENDO_KIND_PNG},
    {"image/tiff", ZENDO_KIND_TIFF},
    {"image/bmp", ZENDO_KIND_BMP},
    {"image/", ZENDO_KIND_OTHER_IMAGE, true},
    {"multipart/", ZENDO_KIND_MULTIPART, true},
};

// application/wordperfect5.1
bool isWordPerfect(std::string_view type) {
  constexpr std::string_view kName = "application/wordperfect";
  return startsWithNoCase(type, kName) && type.size() > kName.size() && isDigit(type[kName.size()]);
}

MediaType mediaTypeOf(std::string_view type) {
  for (const MediaType& media : kMediaTypes)
    if (media.name.back() == '/' ? startsWithNoCase(type, media.name) : equalNoCase(type, media.name))
      return media;
  if (isWordPerfect(type)) return {"", ZENDO_KIND_WORDPERFECT};
  return {"", ZENDO_KIND_OTHER, true};
}

// The value up to the next semicolon outside of quotes, without the quotes.
std::string takeValue(std::string_view& rest) {
  std::string value;
  size_t i = 0;
  while (i < rest.size() && isSpace(rest[i])) ++i;
  if (i < rest.size() && rest[i] == '"') {
    for (++i; i < rest.size() && rest[i] != '"'; ++i) {
      if (rest[i] == '\\' && i + 1 < rest.size()) ++i;
      value += rest[i];
    }
    i = std::min(rest.find(';', i), rest.size());
  } else {
    size_t end = std::min(rest.find(';', i), rest.size());
    value = trimmed(rest.substr(i, end - i));
    i = end;
  }
  rest.remove_prefix(i);
  return value;
}

// Calls take(name, value) for each parameter behind the first semicolon.
template <typename Take>
void forEachParameter(std::string_view rest, Take take) {
  for (;;) {
    size_t semicolon = rest.find(';');
    if (semicolon == std::string_view::npos) return;
    rest.remove_prefix(semicolon + 1);
    size_t end = rest.find_first_of("=;");
    if (end == std::string_view::npos) return;
    if (rest[end] == ';') continue;
    std::string_view name = trimmed(rest.substr(0, end));
    rest.remove_prefix(end + 1);
    take(name, takeValue(rest));
  }
}

std::string_view firstWord(std::string_view value) {
  value = trimmed(value);
  return value.substr(0, value.find_first_of("; \t("));
}

std::string normaliseCharset(std::string name) {
  toUpper(name);
  if (name == "UTF8") return "UTF-8";
  if (name == "ASCII" || name == "USASCII" || name == "US_ASCII") return "US-ASCII";
  return name;
}

}  // namespace

void Entity::clear() {
  kind = ZENDO_KIND_NONE;
  encoding = ZENDO_ENCODING_NONE;
  type.clear();
  charset.clear();
  boundary.clear();
  name.clear();
  filename.clear();
  is_inline = false;
}

bool Entity::isRead() const {
  switch (kind) {
    case ZENDO_KIND_NONE:
    case ZENDO_KIND_MESSAGE:
    case ZENDO_KIND_HTML:
    case ZENDO_KIND_PLAIN:
    case ZENDO_KIND_OTHER_TEXT:
    case ZENDO_KIND_DELIVERY_STATUS:
    case ZENDO_KIND_DISPOSITION_NOTIFICATION:
    case ZENDO_KIND_MULTIPART:
      return true;
    default:
      return false;
  }
}

int Entity::setContentType(std::string_view value, std::string& named_charset) {
  std::string_view media = firstWord(value).substr(0, kLongestType);
  MediaType found = mediaTypeOf(media);
  kind = found.kind;
  type = found.keepName ? media : std::string_view();
  bool tooLong = false;
  forEachParameter(value, [&](std::string_view parameter, std::string text) {
    if (equalNoCase(parameter, "boundary")) {
      tooLong |= text.size() > kLongestBoundary;
      if (tooLong)
        ZENDO_LOG_ERROR(ZENDO_NOT_MAIL, "the bound ID length %zu is too long", text.size());
      else
        boundary = std::move(text);
    } else if (equalNoCase(parameter, "charset")) {
      named_charset = normaliseCharset(std::move(text));
      charset = named_charset.size() <= kLongestCharset ? named_charset : std::string();
    } else if (equalNoCase(parameter, "name")) {
      name = text.substr(0, kLongestName);
    }
  });
  kindFromName(name);
  kindFromName(filename);
  return tooLong ? ZENDO_NOT_MAIL : ZENDO_OK;
}

void Entity::setDisposition(std::string_view value) {
  is_inline |= equalNoCase(firstWord(value), "inline");
  forEachParameter(value, [&](std::string_view parameter, std::string text) {
    if (equalNoCase(parameter, "filename")) filename = text.substr(0, kLongestName);
  });
  kindFromName(filename);
}

void Entity::setEncoding(std::string_view value) {
  std::string_view word = firstWord(value);
  if (equalNoCase(word, "base64")) encoding = ZENDO_ENCODING_BASE64;
  if (equalNoCase(word, "quoted-printable")) encoding = ZENDO_ENCODING_QUOTED_PRINTABLE;
}

// Text that is sent as an attachment of another kind. A name never hides the
// parts of a multipart or an attached message.
void Entity::kindFromName(std::string_view file) {
  if ((isRead() && kind != ZENDO_KIND_NONE)) return;
  size_t dot = file.rfind('.');
  if (dot == std::string_view::npos) return;
  std::string_view extension = file.substr(dot + 1);
  if (extension == "htm" || extension == "html") kind = ZENDO_KIND_HTML;
  if (extension == "txt") kind = ZENDO_KIND_PLAIN;
  if (extension == "csv" || extension == "tsv") kind = ZENDO_KIND_OTHER_TEXT;
}

}  // namespace Quellex
