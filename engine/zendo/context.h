// The inside of a zendo context, for the kit's own sources. Everybody else sees
// it through zendo.h.
#pragma once

#include <cstddef>
#include <memory>
#include <string>

#include "engine/zendo/charset.h"
#include "engine/zendo/save_thread.h"
#include "engine/zendo/stat_table.h"
#include "engine/zendo/zendo.h"

namespace Quellex {

class ScannerPool;

// Options are written by the owner before messages are processed and only read
// afterwards; the members behind them guard themselves.
struct zendo_context {
  explicit zendo_context(int scanners);
  ~zendo_context();

  int scanner_count;

  zendo_token_callback token_callback = nullptr;
  zendo_token_callback_ext token_callback_ext = nullptr;
  zendo_field_chunk_callback field_chunk_callback = nullptr;
  zendo_body_chunk_callback body_chunk_callback = nullptr;
  zendo_body_callback body_callback = nullptr;
  zendo_text_callback text_callback = nullptr;
  zendo_hidden_text_callback hidden_text_callback = nullptr;
  zendo_html_tag_callback html_tag_callback = nullptr;
  zendo_html_attr_callback html_attr_callback = nullptr;
  zendo_decoder_error_callback decoder_error_callback = nullptr;
  zendo_registered_domain_callback registered_domain_callback = nullptr;
  void* registered_domain_data = nullptr;

  zendo_extension_hooks hooks;

  bool as_mail_programs = false;
  bool keep_body = false;
  size_t body_hard_limit = 0;  // 0: none
  size_t body_soft_limit = 0;  // 0: none

  size_t limit = 0;
  bool default_no_words = true;
  bool lowercase = false;
  bool registered_domain_only = true;
  bool line_shape = true;
  bool received_in_attachments = false;
  unsigned target_rate = 0;

  int max_phrase_length = 0;
  int min_phrase_length = 2;
  bool phrase_end_on_skip = true;

  zendo_charsets charsets;

  zendo_stat_options statistics;
  std::unique_ptr<StatTable> main_table;   // null: messages are not counted
  std::unique_ptr<StatTable> local_table;  // null: the main table takes all types
  std::string statistics_folder;           // of zendo_start_savethread
  std::unique_ptr<SaveThread> save_thread;

  std::unique_ptr<ScannerPool> scanners;
};

// Where the registrable part of a host name starts: the context's callback, else
// zendo_get_registered_domain. Non-zero when the host has none.
int zendo_registered_domain(const zendo_context& context, std::string_view host, size_t& offset);

}  // namespace Quellex
