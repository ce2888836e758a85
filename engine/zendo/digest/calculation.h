// Fuzzy digests: four hashes of a message's tokens, of which some stay the same in a near copy.
//
//   fl_calculation_init(calculation, "((filter_subject;filter_body)|md5)");
//   fl_start_calculation(calculation, mask);      // for each message
//   fl_process_token(calculation, code, text);    // for each token
//   fl_finish_calculation(calculation);
//   fl_get_multi_results(calculation), fl_get_mask_for_verified_results(calculation)
//
// ZENDO_MULTIPART_END is taken to stand where the first part of a multipart begins. A calculation
// serves one thread at a time.
#pragma once

#include <array>
#include <cstdint>
#include <cstdio>
#include <string>
#include <string_view>

#include "engine/zendo/digest/filter.h"
#include "engine/zendo/digest/metrics.h"

namespace Quellex {

enum fl_metric_id : unsigned {
  FL_METRIC_ALL,  // words, domains, phone numbers, and who sent the message
  FL_METRIC_WORDS,
  FL_METRIC_HTML,    // tags and attributes
  FL_METRIC_WINDOW,  // see fl_window_metric
  FL_METRICS
};

enum fl_result : int { FL_OK = 0, FL_BAD_EXPRESSION = 5, FL_WRONG_STATE = 7 };

using fl_results = std::array<fl_metric_result, FL_METRICS>;

struct fl_calculation {
  // What a token of each class adds to the quality of a digest; a word adds it for each byte.
  std::array<uint32_t, FL_CLASSES> token_quality_weights = {1, 6, 8, 10, 4, 3};
  // The quality that each digest needs to be verified.
  std::array<uint32_t, FL_METRICS> content_quality_thresholds = {30, 50, 600, 100};
  fl_filter filter;
  // Print mode: the scanner's tokens are written here as the digests would see them, and none is made.
  std::FILE* print_to = nullptr;

  struct Message {
    uint32_t metric_mask = ~0u;
    bool calculating = false;
    bool stopped = false;  // by ZENDO_LIMIT_REACHED
    fl_part part = FL_HEADER;
    std::array<fl_metric, FL_METRIC_WINDOW> metrics = {};
    fl_window_metric window = {};
    fl_results results = {};
  } message;
};

constexpr unsigned fl_version() { return 0x01020000; }
constexpr int fl_build_number() { return 10883; }

// Why an expression is bad goes to `error`, or without one to the standard error stream.
int fl_calculation_init(fl_calculation& calculation, std::string_view expression,
                        std::string* error = nullptr);
// An index above 3 is ignored.
void fl_set_content_quality_threshold(fl_calculation& calculation, unsigned index, uint32_t value);

// Bit i of the mask turns metric i on.
void fl_start_calculation(fl_calculation& calculation, uint32_t mask);
inline bool fl_is_metric_active(const fl_calculation& calculation, unsigned index) {
  return calculation.message.metric_mask >> index & 1;
}

// Letter case does not count. kind: FLIB_TOKEN_TYPE.
void fl_process_zendo_token(fl_calculation& calculation, int code, std::string_view text, int kind);
inline void fl_process_token(fl_calculation& calculation, int code, std::string_view text) {
  fl_process_zendo_token(calculation, code, text, FL_SCANNER_TOKEN);
}
int fl_finish_calculation(fl_calculation& calculation);

// From the finish to the next start.
inline const fl_results& fl_get_multi_results(const fl_calculation& calculation) {
  return calculation.message.results;
}
// Bit i: metric i is on and has hashed enough to be believed.
uint32_t fl_get_mask_for_verified_results(const fl_calculation& calculation);

}  // namespace Quellex
