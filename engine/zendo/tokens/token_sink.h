// Where the tokens of one message go: to the callbacks and, with their leave,
// into phrases and the message's statistics.
#pragma once

#include <optional>
#include <string_view>

#include "engine/zendo/statistics/message_tokens.h"
#include "engine/zendo/tokens/phrase_window.h"
#include "engine/zendo/tokens/token_options.h"

namespace Quellex {

class TokenSink {
 public:
  TokenSink(const zendo_token_options& options, const Statistics& statistics, scanninfo* scanner);

  void start(void* user);
  void* user() const { return user_; }

  // No more tokens are taken: a callback said so, or one failed.
  bool halted() const { return stopped_ || error_ != 0; }
  int error() const { return error_; }
  // Keeps the first error.
  void fail(int code) {
    if (error_ == 0) error_ = code;
  }
  bool aborted() const { return aborted_; }
  void abort() { aborted_ = true; }
  void stop() { stopped_ = true; }
  zendo_message_class& messageClass() { return class_; }

  // Shows a token to the callbacks and stores it if it is a feature; a text that is too
  // long is cut. True when it was taken, so that what follows from it may be posted too.
  bool post(zendo_token token);
  bool post(int code, std::string_view text) { return post(zendo_token{code, text, text}); }
  // Posts a token that comes in between: it does not end a run of words.
  bool insert(zendo_token token);
  // A token of one byte: never stored, shown to the extended callback alone.
  void postCharacter(int code, std::string_view text);
  // A place in the message. Returns what the callbacks want to happen, done already
  // but for ZENDO_SKIP.
  zendo_action postPlace(int code, std::string_view text = {});
  // The end of the message: the callbacks see it and can't answer.
  void postEnd();

  // Adds the message to the statistics, unless it was aborted.
  int count() { return collects_ && !aborted_ ? tokens_->count() : ZENDO_OK; }
  // Chooses whether the features of this message are kept for the statistics.
  void setCollects(bool on) { collects_ = on && tokens_; }
  // The features that are kept; null when none are.
  MessageTokens* kept() { return collects_ ? &*tokens_ : nullptr; }

  void endPhrase();

  // Does what a callback asks for. False when the token must not be stored.
  bool apply(zendo_action action);

 private:
  bool show(const zendo_token& token, zendo_action& action);
  void store(int code, std::string_view text) {
    if (collects_) takeResult(tokens_->add(code, text));
  }
  void takeResult(int stored) {
    if (stored != ZENDO_OK && stored != ZENDO_ALTERNATIVE) fail(stored);
  }
  void postPhrase(std::string_view phrase, size_t words);

  const zendo_token_options& options_;
  scanninfo* const scanner_;
  void* user_ = nullptr;
  bool stopped_ = false;
  bool aborted_ = false;
  int error_ = 0;
  zendo_message_class class_;
  PhraseWindow phrases_;
  std::optional<MessageTokens> tokens_;  // none where nothing is counted
  bool collects_ = false;
};

}  // namespace Quellex
