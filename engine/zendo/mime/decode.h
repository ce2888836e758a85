// The decoder: from the raw bytes of a message to header lines, field values and
// bodies in UTF-8. It keeps the MIME structure and finds the boundaries; the
// scanner reads the headers and says what comes next:
//
//   zendo_decode_start_message          the header block of the message follows
//   zendo_decode_next_utf8_chunk        one header line a call
//     zendo_decode_start_field          ... its value is wanted: read it to its END,
//     zendo_decode_next_part            ... then the next header line follows
//     zendo_decode_push_part            a blank line: the entity is known now;
//     zendo_decode_start_body           ... read its body to its END
//     or zendo_decode_start_headers     ... or, for an attached message, its header block
//   zendo_decode_next_part              behind a boundary: the next part's header block
//
// One decoder serves one thread and any number of messages. Its memory is fixed, but for
// attached messages that are encoded, which it holds whole, and the body that it keeps on request.
#pragma once

#include <cstddef>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "engine/base/limit.h"
#include "engine/zendo/mime/charset.h"
#include "engine/zendo/mime/decode_result.h"
#include "engine/zendo/mime/text_client.h"
#include "engine/zendo/text/text_room.h"

namespace Quellex {

constexpr size_t ZENDO_LONGEST_BOUNDARY = usualOrSmall(256, 40);

enum zendo_transfer_encoding : int {
  ZENDO_ENCODING_NONE = 0,
  ZENDO_ENCODING_BASE64 = 2,
  ZENDO_ENCODING_QUOTED_PRINTABLE = 3,
  ZENDO_ENCODING_UUENCODE = 4,
  ZENDO_ENCODING_PERHAPS_BASE64 = 5,  // the body tells
};

struct zendo_decode_options {
  // Which pieces the client wants to hear of.
  bool field_chunks = false;
  bool body_chunks = false;
  bool as_mail_programs = false;  // see zendo_set_as_mail_programs
  // Keep the decoded body of each part for zendo_decode_get_body.
  bool keep_body = false;
  size_t body_hard_limit = 0;  // cut it here; 0: no limit
  size_t body_soft_limit = 0;  // shrink its buffer to this between parts; 0: no limit
};

// One open level of the MIME structure.
struct zendo_part {
  int kind = 0;  // zendo_content_kind
  int encoding = ZENDO_ENCODING_NONE;
  std::string charset;  // as its header names it, upper case, or inherited
  bool charset_inherited = false;
  std::string boundary;  // multiparts only
};

struct zendo_decoder;
void zendo_decode_free(zendo_decoder* decoder);
struct zendo_decoder_deleter {
  void operator()(zendo_decoder* decoder) const { zendo_decode_free(decoder); }
};
using zendo_decoder_ptr = std::unique_ptr<zendo_decoder, zendo_decoder_deleter>;

// Both must outlive the decoder.
zendo_decoder_ptr zendo_decode_init(zendo_charsets& charsets, zendo_text_client& client);

void zendo_decode_start_message(zendo_decoder& decoder, const zendo_decode_options& options);
// Closes every part. A message may end anywhere.
void zendo_decode_end_message(zendo_decoder& decoder);

// Hands in the next raw piece; an empty one is the end of the message. The bytes
// must stay until zendo_decode_next_utf8_chunk asks for more.
void zendo_decode_set_input(zendo_decoder& decoder, std::string_view chunk);

// Fills the output, which is empty and has room for at least 16 bytes, with the next text.
//
// In a header block: one raw line with its line end, so that it begins the
// output; a line longer than the room comes in pieces. In a field and in a body:
// UTF-8 with LF between lines, never cut inside a character, and always with a
// LF at its end.
//
// OK with text; NEED_INPUT when all input is used; END when the field, the body
// or the header block is over (there a boundary or the end of the message cut it
// off). FULL for too little room; FAILED, OUTSIDE and NO_MEMORY end the message.
int zendo_decode_next_utf8_chunk(zendo_decoder& decoder, TextRoom& output);

// Looks ahead from the header line delivered last: whether a blank line ends its block,
// within 16 KB. Nothing when more input is needed to tell; the line then comes again.
std::optional<bool> zendo_decode_blank_line_follows(zendo_decoder& decoder);

// These three say what follows a header line. `position` counts the bytes of the line, as delivered last,
// that are dealt with. They return 0, or 7 for a position behind the line.
int zendo_decode_start_field(zendo_decoder& decoder, size_t position);
int zendo_decode_start_body(zendo_decoder& decoder, size_t position);
// Starts the headers of an attached message. With `as_mail_programs` that may be encoded as a whole.
int zendo_decode_start_headers(zendo_decoder& decoder, size_t position);

// After an END: the next header line behind a field, the next header block
// behind a boundary. Behind a closing boundary it pops the multipart, and what
// stands there up to the next boundary is passed over. Parts still open above
// the boundary's multipart are popped too. 0, or 15 when the message is over.
int zendo_decode_next_part(zendo_decoder& decoder);

// Opens a part: the entity whose headers were read, before its body is started.
// A text part without a charset takes that of the parts around it, up to an
// attached message, else the default. Inside of 100 open parts one more can be
// pushed and popped, but nothing of it is read.
// OK, or BAD_ARGUMENT for a boundary above 256 bytes (nothing is pushed then).
int zendo_decode_push_part(zendo_decoder& decoder, int kind, int encoding, std::string_view charset,
                           std::string_view boundary);
void zendo_decode_pop_part(zendo_decoder& decoder);

// The innermost open part, null when there is none.
const zendo_part* zendo_decode_top_part(const zendo_decoder& decoder);
// After an END: the multipart whose boundary was found; all parts above it are
// over. Null when the message is.
const zendo_part* zendo_decode_boundary_part(const zendo_decoder& decoder);
// The top part's charset, empty when it has none.
std::string_view zendo_decode_top_charset(const zendo_decoder& decoder);
// Whether the body just started comes as UTF-8: not where its charset is missing, unknown
// or refused.
bool zendo_decode_is_utf8(zendo_decoder& decoder);
bool zendo_decode_as_mail_programs(const zendo_decoder& decoder);
size_t zendo_decode_depth(const zendo_decoder& decoder);
// After an END: it was a closing boundary, the multipart is complete.
bool zendo_decode_at_closing_boundary(const zendo_decoder& decoder);

// For the body just started: deliver nothing of it; leave its charset as it is.
void zendo_decode_discard(zendo_decoder& decoder);
void zendo_decode_no_conversion(zendo_decoder& decoder);

// Tolerates characters that don't belong into Base64 and quoted-printable text, unless it is switched off.
void zendo_decode_set_lenient(zendo_decoder& decoder, bool on);
// Sets the charset for text that names none, until the end of the message. Returns 7 for a name above 62
// bytes.
int zendo_decode_set_default_charset(zendo_decoder& decoder, std::string_view name);

// The body of the part that ended, freed of its transfer encoding but in its own
// charset; empty unless keep_body is set. Valid until the next body starts.
std::string_view zendo_decode_get_body(const zendo_decoder& decoder, bool& truncated);

}  // namespace Quellex
