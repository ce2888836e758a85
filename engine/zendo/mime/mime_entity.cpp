#include "engine/zendo/mime/mime_entity.h"

#include <algorithm>
#include <initializer_list>
#include <span>

#include "engine/base/limit.h"
#include "engine/base/text.h"
#include "engine/kit/character_set.h"
#include "engine/kit/kit_log.h"
#include "engine/zendo/mime/decode.h"
#include "engine/zendo/text/feature_types.h"

namespace Quellex {
namespace {

constexpr size_t kLongestType = usualOrSmall(255, 30);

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

// Types that the kit leaves out, but mail programs show.
constexpr MediaType kShownTypes[] = {
    {"text/richtext", ZENDO_KIND_OTHER_TEXT, true},
    {"message/news", ZENDO_KIND_MESSAGE},
    {"application/pgp", ZENDO_KIND_PLAIN},
};

// What the name of an attachment says of its content, and whether only mail programs go by it.
struct FileKind {
  std::string_view extension;
  int kind;
  bool onlyMailPrograms = false;
};
constexpr FileKind kFileKinds[] = {
    {"htm", ZENDO_KIND_HTML},
    {"html", ZENDO_KIND_HTML},
    {"txt", ZENDO_KIND_PLAIN},
    {"csv", ZENDO_KIND_OTHER_TEXT},
    {"tsv", ZENDO_KIND_OTHER_TEXT},
    {"ehtml", ZENDO_KIND_HTML, true},
    {"shtml", ZENDO_KIND_HTML, true},
    {"eml", ZENDO_KIND_MESSAGE, true},
    {"text", ZENDO_KIND_PLAIN, true},
    {"c", ZENDO_KIND_OTHER_TEXT, true},
    {"css", ZENDO_KIND_OTHER_TEXT, true},
    {"diff", ZENDO_KIND_OTHER_TEXT, true},
    {"h", ZENDO_KIND_OTHER_TEXT, true},
    {"java", ZENDO_KIND_OTHER_TEXT, true},
    {"md", ZENDO_KIND_OTHER_TEXT, true},
    {"patch", ZENDO_KIND_OTHER_TEXT, true},
    {"pl", ZENDO_KIND_OTHER_TEXT, true},
    {"py", ZENDO_KIND_OTHER_TEXT, true},
    {"xml", ZENDO_KIND_OTHER_TEXT, true},
};

// The type has a version in its name, such as "application/wordperfect5.1".
bool isWordPerfect(std::string_view type) {
  constexpr std::string_view kName = "application/wordperfect";
  return startsWithNoCase(type, kName) && type.size() > kName.size() && isDigit(type[kName.size()]);
}

const MediaType* find(std::span<const MediaType> types, std::string_view type) {
  const auto found = std::ranges::find_if(types, [type](const MediaType& media) {
    return media.name.back() == '/' ? startsWithNoCase(type, media.name) : equalNoCase(type, media.name);
  });
  return found == types.end() ? nullptr : &*found;
}

MediaType mediaTypeOf(std::string_view type, bool asMailPrograms) {
  if (const MediaType* media = asMailPrograms ? find(kShownTypes, type) : nullptr) return *media;
  if (const MediaType* media = find(kMediaTypes, type)) return *media;
  if (isWordPerfect(type)) return {"", ZENDO_KIND_WORDPERFECT};
  // Mail programs show the text of unknown kinds of messages, but not of a part of one.
  const bool isMessage = startsWithNoCase(type, "message/") && !equalNoCase(type, "message/partial");
  if (isMessage && asMailPrograms) return {"", ZENDO_KIND_OTHER_TEXT, true};
  return {"", ZENDO_KIND_OTHER, true};
}

constexpr CharacterSet kBlanks(" \t\r\n");
constexpr CharacterSet kSeparators("; \t\r\n");
constexpr CharacterSet kEndsWord("; \t\r\n(,");
constexpr CharacterSet kEndsName("=; \t\r\n(");
constexpr CharacterSet kEndsEncoding("; \t\r\n,");

struct Parameter {
  std::string_view name;
  std::string_view star;  // the rest of the name from its star on
  std::string text;
  bool isQuoted = false;
};

// The value of a Content- field from left to right: a word, then parameters. Like mail
// programs it passes over comments and doesn't insist on semicolons.
class ContentValue {
 public:
  explicit ContentValue(std::string_view value) : rest_(value) {}

  std::string word() {
    skipSeparators();
    return rest_.starts_with('"') ? quoted() : std::string(take(kEndsWord.countOut(rest_)));
  }

  // False at the end.
  bool next(Parameter& parameter) {
    for (skipSeparators(); !rest_.empty(); skipSeparators()) {
      const std::string_view name = take(kEndsName.countOut(rest_));
      skipBlanks();
      if (!rest_.starts_with('=')) continue;
      take(1);
      skipBlanks();
      parameter.name = name.substr(0, name.find('*'));
      parameter.star = name.substr(parameter.name.size());
      parameter.isQuoted = rest_.starts_with('"');
      parameter.text = parameter.isQuoted ? quoted() : std::string(trimmed(take(unquotedLength())));
      return true;
    }
    return false;
  }

 private:
  std::string_view take(size_t length) {
    const std::string_view taken = rest_.substr(0, length);
    rest_.remove_prefix(taken.size());
    return taken;
  }

  void skipBlanks() { take(kBlanks.countIn(rest_)); }
  void skipSeparators() {
    for (;;) {
      take(kSeparators.countIn(rest_));
      if (!rest_.starts_with('(')) return;
      take(std::min(rest_.find(')'), rest_.size() - 1) + 1);
    }
  }

  std::string quoted() {
    std::string text;
    for (take(1); !rest_.empty() && rest_[0] != '"'; take(1)) {
      if (rest_[0] == '\\' && rest_.size() > 1) take(1);
      text += rest_[0];
    }
    take(1);
    return text;
  }

  // File names with blanks come without quotes too: only another parameter ends them.
  size_t unquotedLength() const {
    size_t word = 0;
    for (;;) {
      const size_t end = std::min(rest_.find_first_of("; \t", word), rest_.size());
      word = rest_.find_first_not_of(" \t", end);
      if (word == rest_.npos || rest_[word] == ';') return end;
      const size_t wordEnd = rest_.find_first_of("=; \t", word);
      if (wordEnd != rest_.npos && rest_[wordEnd] == '=') return end;
    }
  }

  std::string_view rest_;
};

// Long parameters come in pieces: name*0, name*1. Of a parameter that is there twice the
// first one counts.
void add(std::string& target, Parameter& parameter) {
  const std::string_view star = parameter.star;
  const bool continues = star.size() > 1 && star[1] >= '1' && star[1] <= '9';
  if (!continues && !target.empty()) return;
  if (star.ends_with('*')) {  // charset'language'text, with escapes
    const size_t language = continues ? std::string::npos : parameter.text.find('\'');
    if (language != std::string::npos) parameter.text.erase(0, parameter.text.find('\'', language + 1) + 1);
    decodePercentEscapes(parameter.text);
  }
  target += parameter.text;
}

// Adds a value that has no blanks in it, such as a charset. Behind a blank may stand a comment.
void addWord(std::string& target, Parameter& parameter) {
  if (!parameter.isQuoted) parameter.text.resize(kBlanks.countOut(parameter.text));
  add(target, parameter);
}

std::string normaliseCharset(std::string name) {
  toUpper(name);
  if (name == "UTF8") return "UTF-8";
  if (name == "ASCII" || name == "USASCII" || name == "US_ASCII") return "US-ASCII";
  return name;
}

}  // namespace

bool MimeEntity::isRead() const {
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

bool MimeEntity::isDigest() const { return isMultipart() && equalNoCase(type, "multipart/digest"); }

int MimeEntity::setContentType(std::string_view value, std::string& named_charset) {
  // Mail programs take the first of several fields. One whose body would not be read gives
  // way to the next, in case they don't.
  if (hasType_ && isRead()) return ZENDO_OK;
  ContentValue content(value);
  const std::string media = content.word().substr(0, kLongestType);
  hasType_ = media.find('/') != media.npos;
  // A value without a slash names no type: the body is text.
  const MediaType found = hasType_ ? mediaTypeOf(media, asMailPrograms_) : MediaType{"", ZENDO_KIND_NONE};
  kind = found.kind;
  type = found.keepName ? media : std::string();
  charset.clear();
  boundary.clear();
  name.clear();

  std::string format, delsp;
  for (Parameter parameter; content.next(parameter);) {
    if (equalNoCase(parameter.name, "format")) addWord(format, parameter);
    if (equalNoCase(parameter.name, "delsp")) addWord(delsp, parameter);
    if (equalNoCase(parameter.name, "boundary")) addWord(boundary, parameter);
    if (equalNoCase(parameter.name, "charset")) addWord(charset, parameter);
    if (equalNoCase(parameter.name, "name")) add(name, parameter);
  }
  name.resize(std::min(name.size(), ZENDO_LONGEST_TOKEN));
  boundary.resize(boundary.find_last_not_of(' ') + 1);  // no boundary ends with a blank, whatever is written
  named_charset = charset = normaliseCharset(std::move(charset));
  if (charset.size() > ZENDO_LONGEST_CHARSET) charset.clear();
  kindFromName(name);
  kindFromName(filename);
  joinsLines = asMailPrograms_ && kind == ZENDO_KIND_PLAIN && equalNoCase(format, "flowed") &&
               equalNoCase(delsp, "yes");
  return checkBoundary();
}

int MimeEntity::checkBoundary() {
  if (boundary.size() > ZENDO_LONGEST_BOUNDARY) {
    ZENDO_LOG_ERROR(ZENDO_NOT_MAIL, "the bound ID length %zu is too long", boundary.size());
    boundary.clear();
    return ZENDO_NOT_MAIL;
  }
  // Without a boundary there are no parts: the body is shown as it is.
  if (isMultipart() && boundary.empty()) kind = ZENDO_KIND_PLAIN;
  return ZENDO_OK;
}

void MimeEntity::setDisposition(std::string_view value) {
  ContentValue content(value);
  is_inline |= equalNoCase(content.word(), "inline");
  for (Parameter parameter; content.next(parameter);)
    if (equalNoCase(parameter.name, "filename")) add(filename, parameter);
  filename.resize(std::min(filename.size(), ZENDO_LONGEST_TOKEN));
  kindFromName(filename);
}

void MimeEntity::setEncoding(std::string_view value) {
  const std::string word = ContentValue(value).word();
  if (hasEncoding_) return;
  hasEncoding_ = true;
  const auto isOneOf = [&](std::initializer_list<std::string_view> names) {
    return std::ranges::any_of(names, [&](std::string_view known) { return equalNoCase(word, known); });
  };
  if (isOneOf({"quoted-printable"})) encoding = ZENDO_ENCODING_QUOTED_PRINTABLE;
  if (asMailPrograms_ && isOneOf({"uuencode", "x-uuencode", "uue", "x-uue"}))
    encoding = ZENDO_ENCODING_UUENCODE;
  if (!isOneOf({"base64"})) return;
  // Most mail programs don't know a word in quotes or next to a comment, and show the body as it is.
  const std::string_view written = value.substr(kBlanks.countIn(value));
  const bool isPlain = equalNoCase(written.substr(0, kEndsEncoding.countOut(written)), word);
  encoding = isPlain || !asMailPrograms_ ? ZENDO_ENCODING_BASE64 : ZENDO_ENCODING_PERHAPS_BASE64;
}

// Finds text that is sent as an attachment of another kind, by the name of its file. A name never hides the
// parts of a multipart or an attached message. Where no type is named, mail programs show plain text.
void MimeEntity::kindFromName(std::string_view file) {
  if (isRead() && (kind != ZENDO_KIND_NONE || asMailPrograms_)) return;
  const size_t dot = file.rfind('.');
  if (dot == std::string_view::npos) return;
  const std::string_view extension = file.substr(dot + 1);
  for (const FileKind& row : kFileKinds) {
    const bool isIt = asMailPrograms_ ? equalNoCase(extension, row.extension)
                                      : extension == row.extension && !row.onlyMailPrograms;
    if (isIt) kind = row.kind;
  }
}

}  // namespace Quellex
