// Random text for all that looks through disguises and for the language profiles. The first line is
// the rules' words, a filter expression and a profile; the rest is the text.

#include <cstdint>
#include <cstdlib>

#include "engine/base/text.h"
#include "engine/message/content/language_guesser.h"
#include "engine/rules/word_matcher.h"
#include "engine/zendo/digest/calculation.h"
#include "engine/zendo/disguise/obfuscation_scanner.h"
#include "engine/zendo/text/address.h"

namespace Quellex {
namespace {

void scanAddresses(std::string_view text) {
  zendo_token_options options;
  options.token_callback_ext = [](scanninfo*, void*, const zendo_token& token, zendo_action&) {
    const bool isPlain = token.code == ZENDO_PHONE
                             ? token.text.find_first_not_of("x0123456789") == token.text.npos
                             : zendo_is_host_name(token.text);
    if (!isPlain || token.text.empty() || token.raw.empty() || token.disguise->amount < 0 ||
        token.disguise->kind < 0)
      std::abort();
    return 0;
  };
  options.line_shape = false;
  const Statistics none;
  TokenSink sink(options, none, nullptr);
  sink.start(nullptr);
  obf_scanner(options, sink).readLine(text);
}

void matchWords(std::string_view words, std::string_view text) {
  QXWordMatcher matcher;
  for (const std::string_view word : splitViews(words, "\t")) {
    matcher.addMisspelt(word, 0);
    matcher.addLookAlike(word, 1);
  }
  std::vector<uint32_t> rules;
  matcher.match(text, rules);
}

void digest(std::string_view expression, std::string_view text) {
  fl_calculation calculation;
  std::string error;
  fl_calculation_init(calculation, expression, &error);
  fl_start_calculation(calculation, 15);
  for (const std::string_view word : splitViews(text, " "))
    fl_process_token(calculation, word.size() == 1 ? 3000 + (word[0] & 15) : ZENDO_LatinBasic, word);
  fl_finish_calculation(calculation);
}

}  // namespace
}  // namespace Quellex

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  using namespace Quellex;
  const std::string_view input(reinterpret_cast<const char*>(data), size);
  const std::string_view first = input.substr(0, input.find('\n')), text = input.substr(first.size());
  scanAddresses(input);
  matchWords(first, text);
  digest(first, text);
  QXLanguageGuesser guesser;
  guesser.load(std::string(first));
  guesser.rankLanguages(text);
  return 0;
}
