#include "engine/zendo/zendo.h"

#include <algorithm>
#include <cstdlib>
#include <new>

#include "engine/kit/kit_log.h"
#include "engine/kit/no_throw.h"
#include "engine/zendo/context.h"
#include "engine/zendo/message_scanner.h"
#include "engine/zendo/scanner_pool.h"
#include "engine/zendo/statistics.h"
#include "engine/zendo/text/address.h"

namespace Quellex {
namespace {

constexpr const char* kDecoderTexts[] = {
    "ZENDO decoder function finished successfuly",
    "ZENDO decoder failed because no space left in decoder output buffer",
    "ZENDO decoder failed because of unspecified internal error",
    "ZENDO decoder failed because of unspecified external error",
    "ZENDO decoder failed because not enough input data for decoding",
    "ZENDO decoder detected boundary",
    "ZENDO decoder failed because of padding occured in current base64 part",
    "ZENDO decoder failed because of ivalid symbol or padding for base64",
    "ZENDO decoder failed because of troubles with charset or its length, used for rfc2047",
    "ZENDO decoder failed because of invalid encoding",
    "ZENDO decoder failed because can't allocate enough memory",
    "ZENDO decoder failed because of invalid symbol in current quoted-printable part",
    "ZENDO decoder failed because of converter failed",
    "ZENDO decoder failed because of an error in format of encoded part",
    "ZENDO decoder failed because of one or more input parameters are invalid",
};

constexpr unsigned kHighestRate = 65535;

}  // namespace

const char* zendo_decoder_result_text(int code) {
  return code >= -14 && code <= 14 ? kDecoderTexts[std::abs(code)] : nullptr;
}

// ---- Context ---------------------------------------------------------------

zendo_context::zendo_context(int scanners_wanted) : scanner_count(scanners_wanted) {
  statistics.long_indexes = scanners_wanted > 0;
  statistics.options.partition_base = static_cast<unsigned>(std::clamp(scanners_wanted, 0, 4));
}
zendo_context::~zendo_context() {
  scanners.reset();
  if (hooks.finish) hooks.finish();
}

zendo_context* zendo_init(int scanner_count) {
  zendo_context* context = nullptr;
  noThrow([&] {
    context = new zendo_context(scanner_count);
    return int{ZENDO_OK};
  });
  return context;
}

int zendo_prepare(zendo_context* context) {
  return noThrow([&] {
    zendo_stat_options& options = context->statistics.options;
    const unsigned threads = options.partition_base;
    if (options.main.units > 0)
      context->statistics.main_table =
          std::make_unique<StatTable>(options.main, threads, options.highest_range);
    if (options.local_tables && options.local.units > 0)
      context->statistics.local_table = std::make_unique<StatTable>(options.local, 1, options.highest_range);
    if (context->statistics.main_table)
      options.highest_range = context->statistics.main_table->partition(0).read()->records.highestRange();
    if (options.message_highest_range == 0)
      options.message_highest_range = MessageTokens::rangesFor(options.message_units);
    if (context->scanner_count > 0)
      context->scanners = std::make_unique<ScannerPool>(*context, context->scanner_count);
    return int{ZENDO_OK};
  });
}

int zendo_free(zendo_context* context) {
  if (!context) return ZENDO_OK;
  zendo_log_detach(context);
  zendo_stop_savethread(context);
  delete context;
  return ZENDO_OK;
}

#define ZENDO_SETTER(function, type, member) \
  void function(zendo_context* context, type value) { context->member = value; }

ZENDO_SETTER(zendo_set_token_callback, zendo_token_callback, tokens.token_callback)
ZENDO_SETTER(zendo_set_token_callback_ext, zendo_token_callback_ext, tokens.token_callback_ext)
ZENDO_SETTER(zendo_set_field_chunk_callback, zendo_field_chunk_callback, field_chunk_callback)
ZENDO_SETTER(zendo_set_body_chunk_callback, zendo_body_chunk_callback, body_chunk_callback)
ZENDO_SETTER(zendo_set_body_part_callback, zendo_body_callback, body_callback)
ZENDO_SETTER(zendo_set_text_callback, zendo_text_callback, text_callback)
ZENDO_SETTER(zendo_set_hidden_text_callback, zendo_hidden_text_callback, hidden_text_callback)
ZENDO_SETTER(zendo_set_html_tag_callback, zendo_html_tag_callback, html_tag_callback)
ZENDO_SETTER(zendo_set_html_attr_callback, zendo_html_attr_callback, html_attr_callback)
ZENDO_SETTER(zendo_set_decoder_body_callback, zendo_decoder_error_callback, decoder_error_callback)
void zendo_set_as_mail_programs(zendo_context* context, bool on) {
  context->as_mail_programs = context->charsets.as_mail_programs = on;
}
ZENDO_SETTER(zendo_set_keep_body, bool, keep_body)
ZENDO_SETTER(zendo_set_limit, size_t, limit)
ZENDO_SETTER(zendo_set_default_no_words, bool, default_no_words)
ZENDO_SETTER(zendo_set_lowercase, bool, tokens.lowercase)
ZENDO_SETTER(zendo_set_registered_domain_only, bool, tokens.registered_domain_only)
ZENDO_SETTER(zendo_set_line_shape, bool, tokens.line_shape)
ZENDO_SETTER(zendo_set_skipped_bytes, bool, tokens.skipped_bytes)
ZENDO_SETTER(zendo_set_received_in_attachments, bool, received_in_attachments)
ZENDO_SETTER(zendo_set_phrase_end_on_skip, bool, tokens.phrase_end_on_skip)

#undef ZENDO_SETTER

void zendo_set_registered_domain_callback(zendo_context* context, zendo_registered_domain_callback callback,
                                          void* data) {
  context->tokens.registered_domain_callback = callback;
  context->tokens.registered_domain_data = data;
}

void zendo_set_body_buffer_limits(zendo_context* context, size_t hard, size_t initial) {
  context->body_hard_limit = hard;
  context->body_soft_limit = initial;
}

bool zendo_get_default_no_words(const zendo_context* context) { return context->default_no_words; }
bool zendo_get_received_in_attachments(const zendo_context* context) {
  return context && context->received_in_attachments;
}

void zendo_set_extension_hooks(zendo_context* context, const zendo_extension_hooks& hooks) {
  if (context->hooks.finish) context->hooks.finish();
  context->hooks = hooks;
  if (hooks.start) hooks.start(hooks);
}

int zendo_set_target_rate(zendo_context* context, unsigned rate) {
  if (rate > kHighestRate) return ZENDO_BAD_PARAMETER;
  context->target_rate = rate;
  return ZENDO_OK;
}

int zendo_set_max_phrase_length(zendo_context* context, int words) {
  if (words < 2) return ZENDO_BAD_PARAMETER;
  context->tokens.max_phrase_length = words;
  return ZENDO_OK;
}

int zendo_set_min_phrase_length(zendo_context* context, int words) {
  if (words < 2) return ZENDO_BAD_PARAMETER;
  context->tokens.min_phrase_length = words;
  return ZENDO_OK;
}

int zendo_set_allowed_charsets(zendo_context* context, std::string_view names) {
  return zendo_create_allowed_charset_list(context->charsets, names);
}
int zendo_set_denied_charsets(zendo_context* context, std::string_view names) {
  return zendo_create_denied_charset_list(context->charsets, names);
}
void zendo_free_charset_lists(zendo_context* context) { zendo_clean_charset_list(context->charsets); }

// ---- Messages --------------------------------------------------------------

scanninfo* zendo_start_process_message(zendo_context* context, void* user, zendo_scan_mode mode) {
  if (!context || !context->scanners) return nullptr;
  scanninfo* scanner = nullptr;
  noThrow([&] {
    scanner = context->scanners->lock();
    return int{ZENDO_OK};
  });
  if (!scanner) return nullptr;
  if (zendo_restart_message(scanner, user, mode) == ZENDO_OK) return scanner;
  ZENDO_LOG_ERROR(ZENDO_FAILED, "critical error in zendo_start_process_message()");
  context->scanners->unlock(scanner);
  return nullptr;
}

int zendo_restart_message(scanninfo* scanner, void* user, zendo_scan_mode mode) {
  if (!scanner) return ZENDO_WRONG_SEQUENCE;
  return noThrow([&] {
    scanner->start(user, mode);
    return int{ZENDO_OK};
  });
}

int zendo_process_chunk(scanninfo* scanner, std::string_view data) {
  if (!scanner) return ZENDO_WRONG_SEQUENCE;
  return noThrow([&] { return scanner->feed(data); });
}

int zendo_finish_message(scanninfo* scanner, bool abort) {
  if (!scanner) return ZENDO_WRONG_SEQUENCE;
  return noThrow([&] { return scanner->finish(abort); });
}

int zendo_end_process_message(scanninfo* scanner, bool abort) {
  if (!scanner) return ZENDO_WRONG_SEQUENCE;
  int result = zendo_finish_message(scanner, abort);
  scanner->context().scanners->unlock(scanner);
  return result;
}

int zendo_process_message(zendo_context* context, void* user, std::string_view data,
                          const zendo_message_class& flags) {
  scanninfo* scanner = zendo_start_process_message(context, user);
  if (!scanner) return ZENDO_FAILED;
  zendo_set_message_class(scanner, flags);
  int result = zendo_process_chunk(scanner, data);
  int ended = zendo_end_process_message(scanner, result != ZENDO_OK);
  return result != ZENDO_OK ? result : ended;
}

zendo_timing zendo_timing_statistics(const zendo_context* context) {
  return context && context->scanners ? context->scanners->timing() : zendo_timing();
}

void zendo_set_message_class(scanninfo* scanner, const zendo_message_class& flags) {
  scanner->sink().messageClass() = flags;
}

void zendo_set_no_words(scanninfo* scanner, bool on) { scanner->text().setNoWords(on); }
bool zendo_get_no_words(const scanninfo* scanner) { return scanner->text().noWords(); }

int zendo_stat_post_token(scanninfo* scanner, int code, std::string_view text) {
  constexpr size_t kRuleIdLength = 4;
  if (!scanner) return ZENDO_WRONG_SEQUENCE;
  if (code == ZENDO_RULE && text.size() != kRuleIdLength) return ZENDO_BAD_PARAMETER;
  return noThrow([&] {
    scanner->sink().insert({code, text, text});
    return scanner->sink().error();
  });
}

int zendo_set_sender_ip(scanninfo* scanner, std::string_view address, int64_t time, std::string_view name1,
                        std::string_view name2) {
  if (!scanner) return ZENDO_WRONG_SEQUENCE;
  return noThrow([&] { return scanner->fields().setSender(address, time, name1, name2); });
}

int zendo_set_lenient(scanninfo* scanner, bool on) {
  if (!scanner) return ZENDO_WRONG_SEQUENCE;
  zendo_decode_set_lenient(scanner->decoder(), on);
  return ZENDO_OK;
}

int zendo_set_default_charset(scanninfo* scanner, std::string_view name) {
  return scanner ? zendo_decode_set_default_charset(scanner->decoder(), name) : ZENDO_WRONG_SEQUENCE;
}

const zendo_link_info* zendo_token_html_context(const scanninfo* scanner) {
  return scanner ? &scanner->text().link() : nullptr;
}

void* zendo_get_user_data(const scanninfo* scanner) { return scanner->user; }
std::string_view zendo_get_field_name(const scanninfo* scanner) { return scanner->fieldName(); }
void zendo_set_user_value(scanninfo* scanner, int value) { scanner->userValue = value; }
int zendo_get_user_value(const scanninfo* scanner) { return scanner->userValue; }

}  // namespace Quellex
