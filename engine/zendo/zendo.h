// The zendo kit: turns one raw mail message into the text that a person would
// see and into a stream of tokens. It is the engine's only mail reader.
//
//   zendo_context* kit = zendo_init(10);
//   zendo_set_token_callback_ext(kit, onToken);
//   zendo_set_text_callback(kit, onText);
//   if (zendo_prepare(kit) != ZENDO_OK) ...
//
//   scanninfo* scanner = zendo_start_process_message(kit, message);  // any thread
//   zendo_process_chunk(scanner, rawText);                           // as often as needed
//   zendo_process_chunk(scanner, {});                                // the end of the message
//   zendo_end_process_message(scanner, true);                        // true: not counted in the statistics
//
//   zendo_free(kit);
//
// Setters are for the owner, before zendo_prepare or while no message is being
// processed. After zendo_prepare any number of threads may process messages; a
// scanner belongs to one thread from its start to its end. Callbacks run on
// that thread, inside the calls above. No function throws.
//
// Our programs need about half of this (see MailReader); the rest is for who embeds the kit.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string_view>

#include "engine/kit/result.h"
#include "engine/zendo/mime/content_kind.h"
#include "engine/zendo/text/address.h"
#include "engine/zendo/text/token.h"

namespace Quellex {

struct zendo_context;

// The text of a code of the decoder, 0 to -14; the sign is ignored.
const char* zendo_decoder_result_text(int code);

constexpr unsigned zendo_version() { return 0x03010000; }
constexpr int zendo_build_number() { return 10883; }

// ---- What the callbacks get ------------------------------------------------

// The time carried by a token marked "time", in seconds since 1970; -1 when the
// text is no time value (a Date field that could not be read).
int64_t zendo_token_time(std::string_view text);

// These too get the scanner and the user pointer of their message, and return 0 or a code that ends it.

// start: a header field begins, text is its name. Then its value follows as
// UTF-8, unfolded, in one or more pieces, and one empty text at its end. The value is as the sender wrote it,
// also with what people don't see.
using zendo_field_chunk_callback = int (*)(scanninfo*, void* user, bool start, std::string_view text);
// A piece of a part's body, freed of its transfer encoding but in its own
// charset; once more with no data at the part's end. Also for attachments.
using zendo_body_chunk_callback = int (*)(scanninfo*, void* user, std::string_view data,
                                          const zendo_part_info& part, zendo_action& action);
// The whole body of a part at its end; truncated when it passed the hard limit.
// Empty unless zendo_set_keep_body is on.
using zendo_body_callback = int (*)(scanninfo*, void* user, std::string_view body, bool truncated,
                                    const zendo_part_info& part, zendo_action& action);
// The text that a person sees: UTF-8, with LF between lines, HTML without its
// tags, and no characters that don't show. A text may be cut anywhere, also inside a
// character. ZENDO_BODY_START comes before the first piece of a part, ZENDO_PART_END
// after its last. written: the same piece with what people don't see, and with its letters as they are. In
// place of each tag in the middle of a word it has ZENDO_TAG_IN_WORD (disguised_words.h).
using zendo_text_callback = int (*)(scanninfo*, void* user, std::string_view utf8, std::string_view written);
// The number of letters that HTML holds, but doesn't show, in comments and in text that a style hides. It
// comes piece by piece, and such letters give no text and no tokens. Only with zendo_set_as_mail_programs.
using zendo_hidden_text_callback = void (*)(scanninfo*, void* user, size_t letters);
// A tag was read (number: html_grammar.h). match_length also counts the
// character behind the name.
using zendo_html_tag_callback = int (*)(scanninfo*, void* user, int tag, std::string_view name,
                                        size_t match_length, bool end_tag);
// An attribute with a value was read.
using zendo_html_attr_callback = int (*)(scanninfo*, void* user, int attribute, std::string_view name);
// A part or an encoded word could not be decoded; the scan goes on behind it.
using zendo_decoder_error_callback = int (*)(scanninfo*, void* user, std::string_view charset, int encoding,
                                             int code);
// ---- Context ---------------------------------------------------------------

// Makes a context with this many scanners: so many messages at a time. None
// makes a context for statistics alone. Null when memory is short.
zendo_context* zendo_init(int scanner_count);
// Builds what the options ask for. On failure only zendo_free is left.
int zendo_prepare(zendo_context* context);
// No message may be in progress. Accepts null and a context that is not prepared.
int zendo_free(zendo_context* context);

// Opens the kits' log (kit_log.h) and counts its lines as ERROR features of the context; null for none.
bool zendo_log_open(const char* source, zendo_context* context);

void zendo_set_token_callback(zendo_context* context, zendo_token_callback callback);
void zendo_set_token_callback_ext(zendo_context* context, zendo_token_callback_ext callback);
void zendo_set_field_chunk_callback(zendo_context* context, zendo_field_chunk_callback callback);
void zendo_set_body_chunk_callback(zendo_context* context, zendo_body_chunk_callback callback);
void zendo_set_body_part_callback(zendo_context* context, zendo_body_callback callback);
void zendo_set_text_callback(zendo_context* context, zendo_text_callback callback);
void zendo_set_hidden_text_callback(zendo_context* context, zendo_hidden_text_callback callback);
void zendo_set_html_tag_callback(zendo_context* context, zendo_html_tag_callback callback);
void zendo_set_html_attr_callback(zendo_context* context, zendo_html_attr_callback callback);
void zendo_set_decoder_body_callback(zendo_context* context, zendo_decoder_error_callback callback);
// Replaces zendo_get_registered_domain.
void zendo_set_registered_domain_callback(zendo_context* context, zendo_registered_domain_callback callback,
                                          void* data);

// Read mail as mail programs do, where the kit is stricter: blanks behind a boundary or
// behind the name of a field, and foreign characters anywhere in Base64, hide nothing. What
// stands before the first boundary counts only when no part follows. Where no blank line
// comes, the body starts at the first line that is no field. A part of a digest without a
// type is a message. Of types, file names, encodings and charsets those count that mail programs
// know; text in any other charset stays as it is.
// People read bold, wide and circled letters as plain ones, and a word that mixes Latin letters with
// Cyrillic or Greek ones of the same look as a Latin word. Characters without a width are not there.
// HTML gives the text that browsers show: also in the wrong place, such as directly in a table, but no
// titles and nothing that a style hides. What a style sheet of the page might show again is seen, at the
// latest at the end of the page. HTML can't say of itself that it is UTF-16.
// Off. Only before zendo_prepare.
void zendo_set_as_mail_programs(zendo_context* context, bool on);
// Keep the decoded body of every part for the body callback. Off.
void zendo_set_keep_body(zendo_context* context, bool on);
// The kept body is cut at hard bytes; its buffer shrinks to initial between parts. 0, 0: no limits.
void zendo_set_body_buffer_limits(zendo_context* context, size_t hard, size_t initial);
// Report ZENDO_LIMIT_REACHED behind this many bytes of a message. 0: never.
void zendo_set_limit(zendo_context* context, size_t bytes);
// Leave out words and numbers (types 7 to 9, 11 to 83, 112, 114). On; the value for new messages.
void zendo_set_default_no_words(zendo_context* context, bool on);
bool zendo_get_default_no_words(const zendo_context* context);
// Lower-case the text of words. Off.
void zendo_set_lowercase(zendo_context* context, bool on);
// Cut domains to their registrable part. On.
void zendo_set_registered_domain_only(zendo_context* context, bool on);
// Report text written in columns as COLUMN. On.
void zendo_set_line_shape(zendo_context* context, bool on);
// Tell the extended token callback of single bytes between tokens, as SKIPPED_BYTE. On.
void zendo_set_skipped_bytes(zendo_context* context, bool on);
// Evaluate the Received fields of attached messages too. Off.
void zendo_set_received_in_attachments(zendo_context* context, bool on);
bool zendo_get_received_in_attachments(const zendo_context* context);
// Messages per second to keep up with: parts, then whole messages, are left
// unread when the kit falls behind. 0: read all. 7 above 65,535.
int zendo_set_target_rate(zendo_context* context, unsigned rate);

// Phrases: runs of min to max words are reported as PHRASE. Off until max is
// set; 7 for a length below 2.
int zendo_set_max_phrase_length(zendo_context* context, int words);
int zendo_set_min_phrase_length(zendo_context* context, int words);
// A word that a callback refuses ends the phrase. On.
void zendo_set_phrase_end_on_skip(zendo_context* context, bool on);

// Comma-separated charsets that are converted (only these; all but these).
int zendo_set_allowed_charsets(zendo_context* context, std::string_view names);
int zendo_set_denied_charsets(zendo_context* context, std::string_view names);
void zendo_free_charset_lists(zendo_context* context);

// Reads parts that the kit can't read, such as documents: it gets their body and
// gives their text. Each scanner keeps one state for it, null between parts.
struct zendo_extension_hooks {
  // Called by the setter, and when other hooks replace these or the context goes.
  void (*start)(const zendo_extension_hooks& hooks) = nullptr;
  void (*finish)() = nullptr;
  // Whether parts of this kind are to be decoded.
  bool (*claims)(const zendo_part_info& part) = nullptr;
  // The body is complete. True, with the state set, when there is text in it.
  bool (*decode)(zendo_context*, void* user, const zendo_part_info& part, std::string_view body,
                 void*& state) = nullptr;
  // The next piece of the text, as UTF-8; 0 at its end.
  size_t (*read)(void* state, char* buffer, size_t room) = nullptr;
  // The text was read. release: the scanner goes and never got that far.
  void (*end)(void*& state) = nullptr;
  void (*release)(void*& state) = nullptr;
};
void zendo_set_extension_hooks(zendo_context* context, const zendo_extension_hooks& hooks);

// ---- Messages --------------------------------------------------------------

enum zendo_scan_mode : int {
  ZENDO_SCAN_MESSAGE = 0,
  // The SMTP lines HELO, MAIL FROM, RCPT TO and DATA come first.
  ZENDO_SCAN_ENVELOPE = 1,
  // The text is the HTML of one body, without headers.
  ZENDO_SCAN_HTML = 2,
};

// Lends a scanner; waits while all are in use. Null on failure.
scanninfo* zendo_start_process_message(zendo_context* context, void* user,
                                       zendo_scan_mode mode = ZENDO_SCAN_MESSAGE);
// Reads the next piece of the message; an empty one marks its end. Returns 10
// for data behind the end, else 0 or the code of what failed; the message can
// still be ended.
int zendo_process_chunk(scanninfo* scanner, std::string_view data);
// Finishes the message and gives the scanner back. abort: leave the message out
// of the statistics, as for every message that is not trained on.
int zendo_end_process_message(scanninfo* scanner, bool abort);
// The same without giving the scanner back: it can take another message after
// zendo_restart_message, and still has to be ended.
int zendo_finish_message(scanninfo* scanner, bool abort);
int zendo_restart_message(scanninfo* scanner, void* user, zendo_scan_mode mode = ZENDO_SCAN_MESSAGE);

void zendo_set_message_class(scanninfo* scanner, const zendo_message_class& flags);

// All of the above for one whole message.
int zendo_process_message(zendo_context* context, void* user, std::string_view data,
                          const zendo_message_class& flags);

// What the scanners have done so far; a message counts once its scanner is given back.
struct zendo_timing {
  uint64_t messages = 0;
  uint64_t aborted = 0;  // of these, left out of the statistics
  uint64_t parts = 0;    // bodies that were read
  uint64_t skipped_parts = 0;
  // Measured only with zendo_set_target_rate: the time of all messages, and how many
  // one scanner got through in a second, over eight messages at a time.
  int64_t microseconds = 0;
  int64_t lowest_rate = 0;
  int64_t highest_rate = 0;
};
zendo_timing zendo_timing_statistics(const zendo_context* context);

// This message only; see zendo_set_default_no_words.
void zendo_set_no_words(scanninfo* scanner, bool on);
bool zendo_get_no_words(const scanninfo* scanner);

// Adds a token of the caller's own: the callbacks see it, then it is stored.
// ZENDO_SENDER_IP is the address of the connecting host, stored as IP.
int zendo_stat_post_token(scanninfo* scanner, int code, std::string_view text);
// Tells who sent the message, in place of its Received fields. time 0 is now;
// the names may be empty. 7 when the address is not public or a sender is known.
int zendo_set_sender_ip(scanninfo* scanner, std::string_view address, int64_t time, std::string_view name1,
                        std::string_view name2);

// For parts of this message: whether characters that don't belong into an encoded
// body are passed over (they are), and the charset of text that names none. 7 for
// a name above 62 bytes.
int zendo_set_lenient(scanninfo* scanner, bool on);
int zendo_set_default_charset(scanninfo* scanner, std::string_view name);

// Where the link stands that was posted last; null for no scanner.
const zendo_link_info* zendo_token_html_context(const scanninfo* scanner);

void* zendo_get_user_data(const scanninfo* scanner);
// Name of the header field being read, empty outside of fields.
std::string_view zendo_get_field_name(const scanninfo* scanner);
// A number of the caller's own, -1 at the start of a message.
void zendo_set_user_value(scanninfo* scanner, int value);
int zendo_get_user_value(const scanninfo* scanner);

}  // namespace Quellex
