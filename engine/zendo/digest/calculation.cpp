/*
 * Carries one message's digests from start to finish. A start clears what the previous message
 * left, tokens are then classed and shown to the filter, and those let in are hashed into the
 * metrics that the mask turns on. The finish turns the running hashes into results, which the
 * verified mask holds against the thresholds. Filter, weights and thresholds outlive a message;
 * hashes, part and results do not.
 */
#include "engine/zendo/digest/calculation.h"

#include <algorithm>
#include <cstdio>

#include "engine/zendo/text/text.h"
#include "engine/zendo/text/token.h"

namespace Quellex {
namespace {

using TokenBuffer = std::array<char, ZENDO_LONGEST_TOKEN + 1>;

// The result may point into buffer, which therefore has to live as long as the view is used. If
// the call leaves a length of 0, the text comes back unchanged.
std::string_view lowered(int code, std::string_view text, TokenBuffer& buffer) {
  // Most words come in lower case.
  if (std::ranges::all_of(text, [](char c) { return c >= 'a' && c <= 'z'; }))
    return text.substr(0, ZENDO_LONGEST_TOKEN);
  size_t length = buffer.size();
  zendo_token_to_lower(code, text, buffer.data(), length);
  return length > 0 ? std::string_view(buffer.data(), length) : text;
}

void hash(fl_calculation& calculation, fl_metric_id metric, const fl_token& token) {
  if (fl_is_metric_active(calculation, metric)) calculation.message.metrics[metric].add(token);
}

}  // namespace

int fl_calculation_init(fl_calculation& calculation, std::string_view expression, std::string* error) {
  // Weights, thresholds and print_to go back to their defaults too, so they have to be set after
  // the init.
  calculation = {};
  std::string why;
  if (fl_construct_filter_from_in_string(expression, calculation.filter, error ? *error : why)) return FL_OK;
  std::fputs(why.c_str(), stderr);
  return FL_BAD_EXPRESSION;
}

void fl_set_content_quality_threshold(fl_calculation& calculation, unsigned index, uint32_t value) {
  if (index < FL_METRICS) calculation.content_quality_thresholds[index] = value;
}

void fl_start_calculation(fl_calculation& calculation, uint32_t mask) {
  calculation.filter.reset();
  calculation.message = {.metric_mask = mask, .calculating = true};
}

void fl_process_zendo_token(fl_calculation& calculation, int code, std::string_view text, int kind) {
  fl_calculation::Message& message = calculation.message;
  if (message.stopped) return;
  bool passes = false;
  if (kind == FL_SCANNER_TOKEN) {
    // Part and filter move on before the class is looked at, because codes that open or close a
    // part must reach them even when they have no class.
    message.part = fl_next_part(message.part, code);
    message.stopped = code == ZENDO_LIMIT_REACHED;
    passes = calculation.filter.test(code);
  }
  const fl_class found = fl_token_class(kind, code);
  if (found == FL_NO_CLASS) return;

  TokenBuffer buffer;
  fl_token token{message.part, kind, code,
                 lowered(kind == FL_SCANNER_TOKEN ? code : ZENDO_LatinBasic, text, buffer),
                 calculation.token_quality_weights[found]};
  if (calculation.print_to) {
    if (code == ZENDO_SENDER_TIME) token.text = {};  // its bytes are no text
    if (kind == FL_SCANNER_TOKEN) fl_print_token(token, calculation.print_to);
    return;
  }
  // The size is that of the text as given: "Hello" weighs 1 * 5 = 5.
  if (found == FL_DICT_WORD) token.weight *= static_cast<uint32_t>(text.size());
  if (kind != FL_SCANNER_TOKEN) return hash(calculation, FL_METRIC_HTML, token);

  // Cut from the original bytes, since lowering could change them: "1234abcd" goes in as "1234".
  if (code == ZENDO_SENDER_TIME) token.text = text.substr(0, 4);
  if (found == FL_SERVICE) hash(calculation, FL_METRIC_ALL, token);  // whatever the filter says
  if (!passes) return;
  hash(calculation, FL_METRIC_ALL, token);
  if (found != FL_DICT_WORD) return;
  hash(calculation, FL_METRIC_WORDS, token);
  if (token.part == FL_BODY && fl_is_metric_active(calculation, FL_METRIC_WINDOW)) message.window.add(token);
}

int fl_finish_calculation(fl_calculation& calculation) {
  fl_calculation::Message& message = calculation.message;
  if (!message.calculating) {
    std::fprintf(stderr, "Error in %s: logical - calculation isn't in process...\n", __func__);
    return FL_WRONG_STATE;
  }
  // Finalising uses the hashes up, so a second finish without a new start must end in
  // FL_WRONG_STATE.
  std::ranges::transform(message.metrics, message.results.begin(), &fl_metric::finish);
  message.results[FL_METRIC_WINDOW] = message.window.finish();
  message.calculating = false;
  return FL_OK;
}

uint32_t fl_get_mask_for_verified_results(const fl_calculation& calculation) {
  uint32_t mask = 0;
  for (unsigned i = 0; i < FL_METRICS; ++i) {
    // A metric without a digest has quality 0, which still reaches a threshold of 0.
    const bool isGood = calculation.message.results[i].quality >= calculation.content_quality_thresholds[i];
    if (isGood && fl_is_metric_active(calculation, i)) mask |= 1u << i;
  }
  return mask;
}

}  // namespace Quellex
