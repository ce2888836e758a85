#include "tools/qxdata_kalto.h"

#include <cstdio>
#include <iostream>
#include <span>

#include "engine/kalto/database/lexemes.h"
#include "engine/kalto/domains/hoster_language.h"
#include "engine/zendo/text/feature_types.h"

namespace Quellex {
namespace {

// Shows the problems that the kit logs, without the place in the source that stands before each.
void showKitProblems() {
  zendo_log_set_callbacks(
      [](const char*) { return true; }, [] { return 0; },
      [](int, const char* format, va_list arguments) {
        const std::string line = formatStringV(format, arguments);
        std::cerr << "qxdata: " << trimmed(std::string_view(line).substr(line.find(']') + 1)) << '\n';
      });
  zendo_log_set_level(ZENDO_LOG_LEVEL_WARNING);
  zendo_log_open("qxdata");
}

bool packLexemes(const std::string& input, const std::string& folder) {
  platform::createFolders(folder);
  return lexemes_create_database(input, folder, {.temporary = folder}) == 0;
}

int find(lex_search& search, std::string_view text, zendo_trust_class& record) {
  if (split_phrase(text).size() > 1) return lexemes_lookup_phrase(search, text, record);
  std::string_view behind = text;
  const bool isAddress = ip_take_address(behind) && behind.empty();
  lexemes_match match;
  const int found = lexemes_lookup(search, isAddress ? ZENDO_IP : ZENDO_WORD, text, match);
  record = match.record;
  return found > 0 && record == LEXEMES_PHRASE_WORD ? 0 : found;
}

bool findLexemes(const std::string& folder) {
  const auto storage = lexemes_storage_open(folder);
  if (!storage) return false;
  lex_search search(*storage);
  for (std::string line; std::getline(std::cin, line);) {
    if (line.ends_with('\r')) line.pop_back();
    zendo_trust_class record;
    const int found = line.empty() ? 0 : find(search, line, record);
    if (found < 0) return false;
    if (found > 0) std::cout << line << ',' << zendo_format_trust_class(record) << '\n';
  }
  return !std::cin.bad() && std::cout.flush();
}

bool showPseudoDomains(const std::string& file, std::span<const std::string> urls) {
  kaltodom_error error;
  const auto context = kaltodom_create(file, error);
  if (!context) {
    std::cerr << "qxdata: " << error.message << (error.line > 0 ? " in line " + intToString(error.line) : "")
              << '\n';
    return false;
  }
  for (const std::string& url : urls) {
    const kaltodom_result result = kaltodom_check_url(*context, url);
    std::cout << result.code << ' ' << result.domain << '\n';
  }
  return static_cast<bool>(std::cout.flush());
}

}  // namespace

std::optional<bool> runKaltoCommand(const std::vector<std::string>& words) {
  showKitProblems();
  std::ios::sync_with_stdio(false);
  if (words[0] == "packlex" && words.size() == 3) return packLexemes(words[1], words[2]);
  if (words[0] == "printlex" && words.size() == 2)
    return lexemes_export_database(words[1], LEX_ALL, std::cout) == 0;
  if (words[0] == "findlex" && words.size() == 2) return findLexemes(words[1]);
  if (words[0] == "pseudodomain" && words.size() >= 2)
    return showPseudoDomains(words[1], std::span(words).subspan(2));
  return {};
}

}  // namespace Quellex
