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
#pragma once

#include <cstddef>
#include <cstdint>
#include <string_view>

#include "engine/zendo/feature_types.h"

namespace Quellex {

struct zendo_context;
// One message on its way through the kit.
struct scanninfo;

enum zendo_result : int {
  ZENDO_OK = 0,
  ZENDO_FAILED = 1,
  ZENDO_NO_MEMORY = 2,
  ZENDO_CANT_OPEN = 3,
  ZENDO_CANT_WRITE = 4,
  ZENDO_TRUNCATED_FILE = 5,
  ZENDO_BAD_FILE_FORMAT = 6,
  ZENDO_BAD_PARAMETER = 7,
  ZENDO_FILE_LOCKED = 8,
  ZENDO_EMPTY_FILE = 9,
  ZENDO_WRONG_SEQUENCE = 10,
  ZENDO_CANT_CLOSE = 11,
  ZENDO_TIMEOUT = 12,
  ZENDO_IO_FAILED = 13,
  ZENDO_NOTHING_TO_DO = 14,
  // Done, but the caller should treat the case differently (skipped, refused, busy).
  ZENDO_ALTERNATIVE = 15,
  ZENDO_NOT_MAIL = 16,
  ZENDO_BREAK = 17,
};

// The text of a result code, null for a number that is none.
const char* zendo_result_text(int code);
// The same for the codes of the decoder, 0 to -14; the sign is ignored.
const char* zendo_decoder_result_text(int code);

constexpr unsigned zendo_version() { return 0x03010000; }
constexpr int zendo_build_number() { return 10883; }

// ---- What the callbacks get ------------------------------------------------

// Token codes below 4096 tell where in the message the scan stands, or carry
// facts of its Received fields. Codes from 4097 are features (feature_types.h).
// Those marked "time" carry 8 bytes, read with zendo_token_time.
enum zendo_token_code : int {
  ZENDO_MESSAGE_END = 3000,  // the last token of every message
  ZENDO_BODY_START = 3001,   // a header block ended, its body starts
  ZENDO_PART_END = 3002,     // a body part ended
  ZENDO_SUBJECT_START = 3003,
  ZENDO_SUBJECT_END = 3004,
  ZENDO_SENDER_IP = 3005,    // address of the host that handed the message over
  ZENDO_SENDER_TIME = 3006,  // time: when it did
  ZENDO_MULTIPART_START = 3007,
  ZENDO_MULTIPART_END = 3008,  // its closing boundary was seen
  ZENDO_PHRASE_KILL = 3009,    // a run of words ended
  ZENDO_RECEIVED_START = 3010,
  ZENDO_SKIPPED_BYTE = 3011,  // a byte between tokens, in Subject and bodies
  ZENDO_SKIPPED_CHAR = 3012,  // a character of several bytes between tokens
  ZENDO_NO_SENDER_IP = 3013,  // a Received field without an address
  ZENDO_RECEIVED_BY_IP = 3014,
  ZENDO_RECEIVED_BY_HOST = 3015,
  ZENDO_RECEIVED_VIA = 3016,
  ZENDO_RECEIVED_WITH = 3017,
  ZENDO_RECEIVED_ID = 3018,
  ZENDO_RECEIVED_FOR = 3019,
  ZENDO_FIELD_START = 3020,  // a header field starts; its name
  ZENDO_FIELD_END = 3021,
  ZENDO_RECEIVED_BY_OTHER = 3022,
  ZENDO_ATTACHED_MESSAGE_START = 3023,
  ZENDO_ATTACHED_MESSAGE_END = 3024,
  ZENDO_MESSAGE_ID = 3025,  // without its angle brackets
  ZENDO_XRECEIVED_HAS_IP = 3026,
  ZENDO_XRECEIVED_NO_IP = 3027,
  ZENDO_XRECEIVED_DOMAIN1 = 3028,
  ZENDO_XRECEIVED_DOMAIN2 = 3029,
  ZENDO_XRECEIVED_TIME = 3030,  // time
  ZENDO_XRECEIVED_BY_IP = 3031,
  ZENDO_XRECEIVED_BY_HOST = 3032,
  ZENDO_XRECEIVED_BY_OTHER = 3033,
  ZENDO_XRECEIVED_FOR = 3034,
  ZENDO_XRECEIVED_VIA = 3035,
  ZENDO_XRECEIVED_WITH = 3036,
  ZENDO_XRECEIVED_ID = 3037,
  ZENDO_BEEN_THERE = 3038,     // an address of the X-BeenThere field
  ZENDO_RECEIVED_TIME = 3039,  // time: of a Received field that gave no sender
  ZENDO_DATE = 3040,           // time: the Date field; its text when it makes no sense
  ZENDO_LIMIT_REACHED = 3041,  // the first zendo_set_limit bytes of the message are through
  ZENDO_SENDER_IP6 = 3044,
};

// The time carried by a token marked "time", in seconds since 1970; -1 when the
// text is no time value (a Date field that could not be read).
int64_t zendo_token_time(std::string_view text);

// What a callback wants to happen; it finds ZENDO_CONTINUE.
enum zendo_action : uint8_t {
  ZENDO_CONTINUE = 0,
  ZENDO_MARK_HAM = 1,
  ZENDO_MARK_SPAM = 2,
  // Don't store this token, don't count the message, take no more tokens.
  ZENDO_ABORT = 3,
  // Don't store this token. As the answer to ZENDO_MULTIPART_START: skip the multipart.
  ZENDO_SKIP = 4,
  // Take no more tokens from this message.
  ZENDO_STOP = 5,
};

// How much a PHONE token looks like a telephone number.
struct zendo_phone_info {
  int score1 = 0;
  int score2 = 0;
  int confidence = 0;    // 0 to 100
  int country_code = 0;  // 0 when the number has none
};

// Where in the HTML a link stands. The kind tells the attribute, see html_grammar.h.
struct zendo_link_info {
  int kind = 255;
  int attribute = 0;
};

// One token. The views live until the callback returns. The text has at most
// ZENDO_LONGEST_TOKEN bytes; raw is what stood in the message (empty where nothing did).
struct zendo_token {
  int code = 0;
  std::string_view text;
  std::string_view raw;
  const zendo_phone_info* phone = nullptr;  // PHONE only
  const zendo_link_info* link = nullptr;    // links of an HTML part only
};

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

// Every callback gets the scanner and the user pointer of its message. It
// returns 0; anything else ends the call that feeds the scanner with that code.

using zendo_token_callback = int (*)(scanninfo*, void* user, int code, std::string_view text,
                                     zendo_action& action);
using zendo_token_callback_ext = int (*)(scanninfo*, void* user, const zendo_token& token,
                                         zendo_action& action);
// start: a header field begins, text is its name. Then its value follows as
// UTF-8, unfolded, in one or more pieces, and one empty text at its end.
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
// after its last.
using zendo_text_callback = int (*)(scanninfo*, void* user, std::string_view utf8);
// With this callback HTML is read as browsers show it. Text in the wrong place, such as directly in
// a table, is seen. Titles and what a style hides are not: they give no text and no tokens. The
// letters of hidden text and of comments are counted here, piece by piece.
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
// Finds where the registrable part of a host name starts; non-zero when it has none.
using zendo_registered_domain_callback = int (*)(void* data, std::string_view host, size_t& offset);

// ---- Context ---------------------------------------------------------------

// Makes a context with this many scanners: so many messages at a time. None
// makes a context for statistics alone. Null when memory is short.
zendo_context* zendo_init(int scanner_count);
// Builds what the options ask for. On failure only zendo_free is left.
int zendo_prepare(zendo_context* context);
// No message may be in progress. Accepts null and a context that is not prepared.
int zendo_free(zendo_context* context);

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

// Read MIME as mail programs do, where the kit is stricter: blanks behind a boundary or
// behind the name of a field, and foreign characters anywhere in Base64, hide nothing. Off.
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

struct zendo_message_class {
  bool nonexistent_recipient = false;
  bool spam_bait = false;
  bool trusted_source = false;
  bool spam = false;
  bool ham = false;  // wins over spam
};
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

void* zendo_get_user_data(const scanninfo* scanner);
// Name of the header field being read, empty outside of fields.
std::string_view zendo_get_field_name(const scanninfo* scanner);
// A number of the caller's own, -1 at the start of a message.
void zendo_set_user_value(scanninfo* scanner, int value);
int zendo_get_user_value(const scanninfo* scanner);

}  // namespace Quellex
