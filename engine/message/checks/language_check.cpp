#include "engine/message/checks/language_check.h"

#include <algorithm>

#include "engine/base/log.h"
#include "engine/kalto/language/lang_detect.h"
#include "engine/options/settings.h"
#include "engine/zendo/text/feature_types.h"
#include "engine/zendo/text/utf8.h"

namespace Quellex {
namespace {

using Ranks = std::vector<QXLanguageGuesser::Rank>;

constexpr size_t kLongestText = 6500;

bool isShownWord(const MessageRecord::Token& token) {
  using Place = MessageRecord::Place;
  return zendo_is_word(token.code) && (token.place == Place::subject || token.place == Place::body);
}

// Whether more than a third of the letters are foreign to ASCII, but none is beyond Latin-1. Then they stand
// for others, in a character set that isn't named or not converted.
bool isUndecoded(const MessageRecord& record) {
  size_t letters = 0, undecoded = 0;
  for (const MessagePart& part : record.parts) {
    for (size_t at = 0; at < part.text.size();) {
      const size_t start = at;
      const char32_t character = zendo_read_char(part.text, at);
      const bool isByte = character >= 0x80 && at == start + 1;
      if (!isByte && !zendo_unichar_is_letter(character)) continue;
      ++letters;
      undecoded += character >= 0x80 && character < 0x100;
    }
  }
  return 3 * undecoded > letters;
}

Ranks detectLanguage(const Hearing& hearing) {
  const MessageRecord& record = hearing.record;
  std::string text;
  text.reserve(std::min(kLongestText, record.tokenTexts.size() + record.tokens.size()));
  for (const auto& token : record.tokens) {
    if (!isShownWord(token)) continue;
    if (text.size() + token.length >= kLongestText) break;
    text += record.text(token);
    text += ' ';
  }
  Ranks ranks = hearing.rules.languages.rankLanguages(text);
  if (!ranks.empty()) debugLog(hearing.engine.log(), 8, "lang is: %s\n", std::string(ranks[0].code).c_str());
  return ranks;
}

// Without data the kit tells only scripts, so what it says decides nothing.
void logScript(const MessageRecord& record, QXLog& log) {
  constexpr int kLevel = 8, kThreshold = 50;
  if (log.verboseLevel() < kLevel) return;
  static const auto detector = lang_init(1, {}, {});
  lang_session session(*detector);
  for (const auto& token : record.tokens) lang_process_token(session, token.code, record.text(token));
  int best, second;
  lang_get_result(lang_calculate(session), kThreshold, best, second);
  debugLog(log, kLevel, "First Possible Language: %s\n", std::string(lang_name(best)).c_str());
}

bool mayBe(const Ranks& ranks, std::string_view code) {
  return std::ranges::any_of(ranks, [code](const auto& rank) { return rank.isNear && rank.code == code; });
}

}  // namespace

void checkLanguage(Hearing& hearing) {
  constexpr int32_t kPoints = 20, kBlocked = 100;
  logScript(hearing.record, hearing.engine.log());
  const auto& analysis = hearing.settings.analysis;
  const auto& home = analysis.homeLanguages;
  // Mail in a language without a profile would always pass for foreign.
  if (home.empty() ||
      !std::ranges::all_of(home, [&](const auto& code) { return hearing.rules.languages.hasProfile(code); }))
    return;
  if (isUndecoded(hearing.record)) return;
  const Ranks ranks = detectLanguage(hearing);
  if (ranks.empty()) return;
  hearing.isEnglish = mayBe(ranks, "en");
  if (std::ranges::any_of(home, [&](const auto& code) { return mayBe(ranks, code); })) return;
  hearing.add("language", std::string(ranks[0].code), analysis.block_non_home_languages ? kBlocked : kPoints,
              "none of the languages that you read");
}

}  // namespace Quellex
