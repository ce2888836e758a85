// What the decoder and the HTML scanner ask of the scanner that they work for.
#pragma once

#include <string_view>

#include "engine/zendo/zendo.h"

namespace Quellex {

struct zendo_decoder;

zendo_context* scanner_context(scanninfo* scanner);
zendo_decoder* scanner_decoder(scanninfo* scanner);

// Ends the message: its decoder or its HTML scanner can't go on.
void scanner_set_failed(scanninfo* scanner);

// A piece of a body, freed of its transfer encoding, in the part's charset. 0,
// or the code of the callback that failed.
int scanner_body_chunk_callback(scanninfo* scanner, std::string_view data);
// A piece of a header field's value, as UTF-8.
int scanner_field_chunk_callback(scanninfo* scanner, std::string_view text);
// The charset that an encoded word names, in upper case.
int scanner_add_fieldcharset_to_stats(scanninfo* scanner, std::string_view charset);
// The field holds an encoded word whose text is UTF-8 from here on.
void scanner_decoded_text_state(scanninfo* scanner);
// A part or an encoded word that can't be decoded; a decoder code below 0.
void scanner_decoder_error(scanninfo* scanner, std::string_view charset, int encoding, int code);

// Whether the words of the body are told apart by their scripts. The request is
// refused (false) while words are left out and outside of bodies.
bool scanner_set_utf8_body(scanninfo* scanner, bool on);
bool scanner_utf8_body(const scanninfo* scanner);

}  // namespace Quellex
