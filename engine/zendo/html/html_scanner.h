// The HTML scanner: from the body of a text/html part to the text that a person
// sees, and the links in it. It reads the part from the decoder itself.
//
//   html_start(html, decoder)
//   loop:
//     html_next_token(html)            goes on to the next event
//     html_read(html, ...) until it gives no more text: the text before the event
//     html_token_kind(html)            the event
//     html_token_consume(html)
//   until HTML_TOK_END
//   html_stop(html)
//
// Inline tags leave nothing that is seen in the text: b<b>ol</b>d is "bold". Other tags leave
// a line feed.
#pragma once

#include <cstddef>
#include <memory>
#include <string_view>

#include "engine/zendo/html/html_grammar.h"
#include "engine/zendo/mime/charset.h"
#include "engine/zendo/mime/text_client.h"
#include "engine/zendo/text/url.h"

namespace Quellex {

struct zendo_decoder;
struct html_scanner;

enum html_token : int {
  HTML_TOK_NONE = 103,     // nothing but text
  HTML_TOK_MORE = 121,     // the decoder needs more of the message
  HTML_TOK_FULL = 122,     // read the text, then go on
  HTML_TOK_END = 123,      // the part is over
  HTML_TOK_CHARSET = 127,  // the page names its charset: html_token_text, upper case
  HTML_TOK_URL = 128,      // a link: html_token_text is its canonical text
};

void html_scanner_free(html_scanner* scanner);
struct html_scanner_deleter {
  void operator()(html_scanner* scanner) const { html_scanner_free(scanner); }
};
using html_scanner_ptr = std::unique_ptr<html_scanner, html_scanner_deleter>;

// Charsets and client must outlive the scanner. With `asBrowsers` the text is what browsers show, and the
// client hears how much they hide. Else HTML 4.01 decides: text in the wrong place is none.
html_scanner_ptr html_scanner_new(zendo_charsets& charsets, zendo_text_client& client, bool asBrowsers);

// Starts a part; the decoder has to stand at the start of its body. Returns 0.
int html_start(html_scanner& scanner, zendo_decoder& decoder);
// Ends the part, wherever the scanner stands in it. Returns 0.
int html_stop(html_scanner& scanner);
bool html_is_active(const html_scanner& scanner);

// Goes on to the next event. Returns 0, or a code that ends the message: of a callback (above 0) or of the
// decoder.
int html_next_token(html_scanner& scanner);
// The kind of the event. HTML_TOK_NONE after html_token_consume and before the first event.
int html_token_kind(const html_scanner& scanner);
std::string_view html_token_text(const html_scanner& scanner);
void html_token_consume(html_scanner& scanner);

// Reads text in front of the event into an empty output: UTF-8 with LF between lines. Returns OK with text.
// Else none is left there: TEXT_BREAK when a word ends here, NEED_INPUT when it may go on, END when the part
// is over.
int html_read(html_scanner& scanner, TextRoom& output);
// The innermost tag that is open around the text read last, 0 without one.
int html_text_tag(const html_scanner& scanner);

// These describe the link that is the event: its parts, the tag and the attribute that hold it, and what is
// written there (empty above 1,023 bytes).
const zendo_url& html_url_record(const html_scanner& scanner);
int html_tag_id(const html_scanner& scanner);
int html_attr_id(const html_scanner& scanner);
std::string_view html_attr_value(const html_scanner& scanner);

}  // namespace Quellex
