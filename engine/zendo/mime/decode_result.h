#pragma once

namespace Quellex {

// What decoding a piece of mail text came to. The numbers reach the caller's
// decoder-error callback; zendo_decoder_result_text has their texts.
enum zendo_decode_result : int {
  ZENDO_DECODE_OK = 0,
  ZENDO_DECODE_FULL = -1,        // no room left in the output
  ZENDO_DECODE_FAILED = -2,      // a fault in here
  ZENDO_DECODE_OUTSIDE = -3,     // a callback or the converter failed
  ZENDO_DECODE_NEED_INPUT = -4,  // more of the message is needed to go on
  ZENDO_DECODE_END = -5,         // the field or part ends here
  ZENDO_DECODE_PADDING = -6,     // the data of a Base64 part ended, the rest of it is left out
  ZENDO_DECODE_BAD_BASE64 = -7,
  ZENDO_DECODE_BAD_CHARSET = -8,   // unknown, refused or too long
  ZENDO_DECODE_BAD_ENCODING = -9,  // an encoded word that is neither B nor Q
  ZENDO_DECODE_NO_MEMORY = -10,
  ZENDO_DECODE_BAD_QUOTED = -11,  // quoted-printable
  ZENDO_DECODE_NO_CONVERTER = -12,
  ZENDO_DECODE_BAD_WORD = -13,  // an encoded word without its question marks
  ZENDO_DECODE_BAD_ARGUMENT = -14,
  ZENDO_DECODE_TEXT_BREAK = -15,  // html_read: a run of text ends here
};

}  // namespace Quellex
