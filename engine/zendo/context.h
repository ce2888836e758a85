// The inside of a zendo context, for the kit's own sources. Everybody else sees
// it through zendo.h.
#pragma once

#include <cstddef>
#include <memory>

#include "engine/zendo/mime/charset.h"
#include "engine/zendo/statistics/stat_table.h"
#include "engine/zendo/tokens/token_options.h"
#include "engine/zendo/zendo.h"

namespace Quellex {

class ScannerPool;

// Options are written by the owner before messages are processed and only read
// afterwards; the members behind them guard themselves.
struct zendo_context {
  explicit zendo_context(int scanners);
  ~zendo_context();

  int scanner_count;

  zendo_field_chunk_callback field_chunk_callback = nullptr;
  zendo_body_chunk_callback body_chunk_callback = nullptr;
  zendo_body_callback body_callback = nullptr;
  zendo_text_callback text_callback = nullptr;
  zendo_hidden_text_callback hidden_text_callback = nullptr;
  zendo_html_tag_callback html_tag_callback = nullptr;
  zendo_html_attr_callback html_attr_callback = nullptr;
  zendo_decoder_error_callback decoder_error_callback = nullptr;
  zendo_extension_hooks hooks;

  bool as_mail_programs = false;
  bool keep_body = false;
  size_t body_hard_limit = 0;  // 0: none
  size_t body_soft_limit = 0;  // 0: none

  size_t limit = 0;
  bool default_no_words = true;
  bool received_in_attachments = false;
  unsigned target_rate = 0;

  zendo_charsets charsets;

  zendo_token_options tokens;
  Statistics statistics;

  std::unique_ptr<ScannerPool> scanners;
};

}  // namespace Quellex
