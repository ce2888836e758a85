#include "engine/zendo/tokens/token_sink.h"

#include "engine/kit/kit_log.h"

namespace Quellex {

TokenSink::TokenSink(const zendo_token_options& options, const Statistics& statistics, scanninfo* scanner)
    : options_(options), scanner_(scanner) {
  const bool counts = statistics.main_table || statistics.local_table;
  if (counts && statistics.options.message_units > 0) tokens_.emplace(statistics, scanner, class_);
}

void TokenSink::start(void* user) {
  user_ = user;
  stopped_ = false;
  aborted_ = false;
  error_ = 0;
  class_ = {};
  phrases_.configure(options_.min_phrase_length, options_.max_phrase_length);
  if (tokens_) tokens_->start(user);
  setCollects(true);
}

bool TokenSink::show(const zendo_token& token, zendo_action& action) {
  int result = 0;
  if (options_.token_callback)
    result = options_.token_callback(scanner_, user_, token.code, token.text, action);
  if (result == 0 && options_.token_callback_ext)
    result = options_.token_callback_ext(scanner_, user_, token, action);
  if (result == 0) return true;
  ZENDO_LOG_ERROR(result, "a token callback() returned %d", result);
  fail(result);
  return false;
}

bool TokenSink::apply(zendo_action action) {
  switch (action) {
    case ZENDO_CONTINUE:
      return true;
    case ZENDO_MARK_HAM:
      class_.ham = true;
      return true;
    case ZENDO_MARK_SPAM:
      class_.spam = true;
      return true;
    case ZENDO_ABORT:
      aborted_ = stopped_ = true;
      return false;
    case ZENDO_SKIP:
      return false;
    case ZENDO_STOP:
      stopped_ = true;
      return true;
  }
  return true;
}

bool TokenSink::post(zendo_token token) {
  // Addresses in between leave a phrase whole.
  if (!zendo_is_word(token.code) && token.code != ZENDO_IP && token.code != ZENDO_IP6) endPhrase();
  return insert(token);
}

bool TokenSink::insert(zendo_token token) {
  if (halted()) return false;
  token.text = token.text.substr(0, ZENDO_LONGEST_TOKEN);
  zendo_action action = ZENDO_CONTINUE;
  if (!show(token, action)) return false;
  bool word = zendo_is_word(token.code);
  if (!apply(action)) {
    if (word && options_.max_phrase_length > 0 && options_.phrase_end_on_skip) endPhrase();
    return false;
  }
  store(token.code, token.text);
  if (word)
    phrases_.add(token.text, [this](std::string_view phrase, size_t words) { postPhrase(phrase, words); });
  return !halted();
}

void TokenSink::postCharacter(int code, std::string_view text) {
  if (!options_.token_callback_ext || halted()) return;
  zendo_token token{code, text, text};
  zendo_action action = ZENDO_SKIP;
  if (int result = options_.token_callback_ext(scanner_, user_, token, action)) fail(result);
}

zendo_action TokenSink::postPlace(int code, std::string_view text) {
  endPhrase();
  zendo_action action = ZENDO_CONTINUE;
  if (halted() || !show({code, text, text}, action)) return ZENDO_STOP;
  if (collects_ && text.empty()) takeResult(tokens_->passPlace(code));
  apply(action);
  return action;
}

void TokenSink::postEnd() {
  zendo_action ignored = ZENDO_CONTINUE;
  show({ZENDO_MESSAGE_END, {}, {}}, ignored);
  if (collects_) takeResult(tokens_->passPlace(ZENDO_MESSAGE_END));
}

void TokenSink::endPhrase() {
  if (phrases_.empty()) return;
  bool words = phrases_.end([this](std::string_view phrase, size_t count) { postPhrase(phrase, count); });
  zendo_action action = ZENDO_CONTINUE;
  if (words && !halted() && show({ZENDO_PHRASE_KILL, {}, {}}, action)) apply(action);
}

void TokenSink::postPhrase(std::string_view phrase, size_t words) {
  zendo_action action = ZENDO_CONTINUE;
  if (halted() || !show({ZENDO_PHRASE, phrase, phrase}, action) || !apply(action)) return;
  if (words >= static_cast<size_t>(options_.min_phrase_length)) store(ZENDO_PHRASE, phrase);
}

}  // namespace Quellex
