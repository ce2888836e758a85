// A scanner in little, for tests, benchmarks and fuzzing: reads messages through
// the decoder and the HTML scanner and writes down what it is given.
#pragma once

#include <algorithm>
#include <cstdlib>
#include <string>
#include <vector>

#include "engine/base/text.h"
#include "engine/zendo/html/html_scanner.h"
#include "engine/zendo/mime/content_kind.h"
#include "engine/zendo/mime/decode.h"
#include "engine/zendo/text/address.h"

namespace Quellex {

// Feeds a message in chunks to the decoder and turns what comes back into one string, so that a
// test can compare a whole run with an expected text. A small state machine drives it: a header
// line starts a field, a blank line starts a body or a page, and the end of each leads back to the
// headers. What the fields say of type, encoding and boundary is kept until the blank line, where
// it decides how the part is opened. The object is also the client that decoder and scanner are
// given.
class TestReader : public zendo_text_client {
 public:
  zendo_decode_options options;
  std::string defaultCharset;
  bool readsHtml = false;      // else HTML counts as text
  bool notesCharsets = false;  // of encoded words, in the value where they are told

  // Fields as "Name:value", parts as "<kind", their text, and ">" at their end;
  // ">>" for a closing boundary. Links stand in brackets.
  std::string log;
  std::string fieldChunks, bodyChunks;
  std::vector<int> errors;
  std::vector<std::string> bodies;  // those kept
  bool truncated = false;

  // The decoder and the scanner are both made from this, so it has to be declared first: members
  // are built in the order of declaration and destroyed in reverse.
  zendo_charsets charsets;
  zendo_decoder_ptr decoder = zendo_decode_init(charsets, *this);
  html_scanner_ptr html = html_scanner_new(charsets, *this, true);

  int fieldChunk(std::string_view text) override {
    fieldChunks += text;
    return 0;
  }
  int bodyChunk(std::string_view data) override {
    bodyChunks += data;
    return 0;
  }
  int fieldCharset(std::string_view charset) override {
    // While a field is read, nextText adds its text only after the decoder returns, so the mark
    // stands in front of the text of that same call.
    if (notesCharsets) value_.append("{").append(charset).append("}");
    return 0;
  }
  void decoderError(std::string_view, int, int code) override { errors.push_back(code); }
  int registeredDomain(std::string_view host, size_t& offset) override {
    return zendo_get_registered_domain(host, offset);
  }

  // Returns a reference to the log, which the next call overwrites. The chunk size must be above
  // zero, or the loop never moves on, and the room at most 4096, the size of output_.
  const std::string& read(std::string_view message, size_t chunkSize = 1 << 20, size_t room = 4096) {
    log.clear();
    fieldChunks.clear();
    bodyChunks.clear();
    errors.clear();
    bodies.clear();
    room_ = room;
    over_ = false;
    reading_ = HEADERS;
    forgetEntity();
    zendo_decode_start_message(*decoder, options);
    require(zendo_decode_set_default_charset(*decoder, defaultCharset) == 0);
    for (size_t i = 0; i < message.size(); i += chunkSize) {
      zendo_decode_set_input(*decoder, message.substr(i, chunkSize));
      run();
    }
    // Empty input stands for the end: after this run the message must be over and no part open. An
    // empty message skips the loop and comes straight here.
    zendo_decode_set_input(*decoder, {});
    run();
    require(over_ && zendo_decode_depth(*decoder) == 0);
    zendo_decode_end_message(*decoder);
    return log;
  }

 private:
  enum Reading { HEADERS, FIELD, BODY, PAGE };

  static void require(bool truth) {
    // Unlike assert, this also works in builds with NDEBUG.
    if (!truth) std::abort();
  }

  // Until the message is over or more of it is needed.
  void run() {
    while (!over_) {
      // A header line gets the whole buffer, however small room_ is, because readHeaderLine looks
      // for the colon in a single piece.
      TextRoom text(output_.data(), reading_ == HEADERS ? output_.size() : room_);
      const int result = reading_ == PAGE ? nextOfPage() : nextText(text);
      // reading_ keeps its value, so the next chunk goes on in the middle of a field or body.
      if (result == ZENDO_DECODE_NEED_INPUT) return;
      if (result == ZENDO_DECODE_END) {
        finishText();
        continue;
      }
      require(result == ZENDO_DECODE_OK);
      // Fields and pages need no branch here: nextText and nextOfPage have noted their text
      // already.
      if (reading_ == HEADERS) {
        readHeaderLine(text.text());
      } else if (reading_ == BODY) {
        log += text.text();
      }
    }
  }

  int nextText(TextRoom& text) {
    const int result = zendo_decode_next_utf8_chunk(*decoder, text);
    // Text comes with OK and with no other result, so run loses nothing when it leaves early on
    // the others.
    require((result == ZENDO_DECODE_OK) == (text.size() > 0));
    if (reading_ == FIELD) value_ += text.text();
    return result;
  }

  int nextOfPage() {
    if (const int result = html_next_token(*html); result != 0) return result;
    // A token may hold more text than room_, so it is read in pieces; the piece that comes with
    // the last result is logged too.
    for (int result = ZENDO_DECODE_OK; result == ZENDO_DECODE_OK;) {
      TextRoom text(output_.data(), room_);
      result = html_read(*html, text);
      log += text.text();
    }
    const int kind = html_token_kind(*html);
    if (kind == HTML_TOK_URL || kind == HTML_TOK_CHARSET)
      log.append("[").append(html_token_text(*html)).append("]");
    html_token_consume(*html);
    return kind == HTML_TOK_MORE  ? ZENDO_DECODE_NEED_INPUT
           : kind == HTML_TOK_END ? ZENDO_DECODE_END
                                  : ZENDO_DECODE_OK;
  }

  void readHeaderLine(std::string_view line) {
    if (line == "\n" || line == "\r\n") return startBody(line.size());
    const size_t colon = line.find(':');
    if (colon == line.npos) return;
    name_ = line.substr(0, colon);
    value_.clear();
    // Counted from the start of the line: 9 for "Subject: hi". If only blanks follow the colon, it
    // is the length of the line.
    const size_t value = std::min(line.find_first_not_of(" \t", colon + 1), line.size());
    require(zendo_decode_start_field(*decoder, value) == 0);
    reading_ = FIELD;
  }

  void startBody(size_t position) {
    if (zendo_decode_push_part(*decoder, kind_, encoding_, charset_, boundary_) != 0) {
      zendo_decode_push_part(*decoder, ZENDO_KIND_OTHER, 0, {}, {});  // unless too many are open
      kind_ = ZENDO_KIND_OTHER;
    }
    log += "<" + std::to_string(kind_) + " ";
    // An enclosed message begins with headers of its own, so reading_ stays HEADERS.
    if (kind_ == ZENDO_KIND_MESSAGE) {
      zendo_decode_start_headers(*decoder, position);
    } else {
      zendo_decode_start_body(*decoder, position);
      reading_ = readsHtml && kind_ == ZENDO_KIND_HTML ? PAGE : BODY;
      if (reading_ == PAGE) html_start(*html, *decoder);
      if (kind_ == ZENDO_KIND_OTHER) zendo_decode_discard(*decoder);
    }
    // The part is pushed by now. Its type and boundary must not pass to the headers that come
    // next, such as those of an enclosed message.
    forgetEntity();
  }

  void finishText() {
    if (reading_ == FIELD) {
      // The value brings its own line end, so the log adds none.
      require(value_.ends_with('\n'));
      log.append(name_).append(":").append(value_);
      readMeaning();
    } else {
      // An end among the headers comes here as well, without a body having begun.
      if (reading_ == PAGE) html_stop(*html);
      if (options.keep_body) bodies.emplace_back(zendo_decode_get_body(*decoder, truncated));
      const zendo_part* staysOpen = zendo_decode_boundary_part(*decoder);
      // One boundary can close several nested parts, and each leaves its own ">".
      while (zendo_decode_top_part(*decoder) != staysOpen) {
        zendo_decode_pop_part(*decoder);
        log += ">";
      }
      if (zendo_decode_at_closing_boundary(*decoder)) log += ">>";
      forgetEntity();
    }
    over_ = zendo_decode_next_part(*decoder) != 0;
    reading_ = HEADERS;
  }

  void readMeaning() {
    // The longer names are tried before "text/", which would take HTML for plain text.
    if (equalNoCase(name_, "Content-Type")) {
      kind_ = startsWithNoCase(value_, "multipart/")       ? ZENDO_KIND_MULTIPART
              : startsWithNoCase(value_, "message/rfc822") ? ZENDO_KIND_MESSAGE
              : startsWithNoCase(value_, "text/html")      ? ZENDO_KIND_HTML
              : startsWithNoCase(value_, "text/")          ? ZENDO_KIND_PLAIN
                                                           : ZENDO_KIND_OTHER;
      charset_ = parameter("charset=");
      boundary_ = parameter("boundary=");
    }
    if (equalNoCase(name_, "Content-Transfer-Encoding")) {
      if (startsWithNoCase(value_, "base64")) encoding_ = ZENDO_ENCODING_BASE64;
      if (startsWithNoCase(value_, "quoted")) encoding_ = ZENDO_ENCODING_QUOTED_PRINTABLE;
    }
  }

  std::string parameter(std::string_view name) const {
    const size_t found = findNoCase(value_, name);  // behind it
    if (found == std::string::npos) return {};
    std::string_view text = std::string_view(value_).substr(found);
    // For "b1" in quotes the second quote is at 3, so 2 letters are taken from 1 on. Without a
    // second quote the rest of the value is taken.
    if (text.starts_with('"')) return std::string(text.substr(1, text.find('"', 1) - 1));
    return std::string(text.substr(0, text.find_first_of("; \n")));
  }

  void forgetEntity() {
    kind_ = ZENDO_KIND_NONE;
    encoding_ = ZENDO_ENCODING_NONE;
    charset_.clear();
    boundary_.clear();
  }

  // Every TextRoom writes here, so a text has to be copied to the log or the value before the next
  // call.
  std::string output_ = std::string(4096, '\0');
  size_t room_ = 0;  // for the text of fields and bodies
  std::string name_, value_;
  Reading reading_ = HEADERS;
  bool over_ = false;
  int kind_ = 0, encoding_ = 0;
  std::string charset_, boundary_;
};

}  // namespace Quellex
