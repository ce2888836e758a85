// Reads the same text as the word lexer and posts the domains and telephone numbers that are
// written so that it won't find them. Plain ones are left to the lexer.
#pragma once

#include <string>
#include <string_view>

#include "engine/zendo/disguise/disguised_address.h"
#include "engine/zendo/tokens/text_tokens.h"

namespace Quellex {

class obf_scanner final : public LineReader {
 public:
  obf_scanner(const zendo_token_options& options, TokenSink& sink) : options_(options), sink_(sink) {}

  void readLine(std::string_view line) override;

 private:
  // Each takes what begins at a word, and returns how much that is; 0 when it is nothing for it.
  size_t takeDomain(std::string_view text, bool behindScheme);
  size_t takePhone(std::string_view line, size_t word);

  const zendo_token_options& options_;
  TokenSink& sink_;
  obf_address address_;
  const char* noPhoneBefore_ = nullptr;
};

}  // namespace Quellex
