// A lexeme database as a whole: up to three files that give data for words, phrases and addresses.
#pragma once

#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "engine/kalto/lexemes/ip_storage.h"
#include "engine/kalto/phrases/phrase_search.h"

namespace Quellex {

// Any number of threads may search it, each with a search of its own. What it lacks is null.
struct lex_storage {
  std::unique_ptr<lex_file> lexemes;
  std::unique_ptr<phr_storage_ctx> phrases;
  std::unique_ptr<ip_storage_ctx> ranges;
  uint32_t version = 0;
};

// Opening only maps. Null when none of the files is there, one is damaged, or their versions don't go
// together.
std::unique_ptr<lex_storage> lex_storage_init(const lex_paths& paths);
std::unique_ptr<lex_storage> lex_storage_init_dir(const std::string& folder, const std::string& name = {});

// Visits the records of these kinds that have data: lexemes, then phrases, then address ranges.
int lex_storage_export_ext(const lex_storage& storage, int kinds, const lex_visitor& visit);
// The same as the lines of an import.
int lex_storage_export(const lex_storage& storage, int kinds, std::ostream& lines, const lex_printer& print);

// Belongs to one thread. The storage must outlive it, and what it finds.
struct lex_search {
  explicit lex_search(const lex_storage& searched);

  const lex_storage& storage;
  std::optional<phr_search_ctx> phrases;
};

// A lexeme or, by its kind, an address: 1 when it has data, else 0. Of an address the record holds only
// data and position; where nothing was found its position is 0.
inline int lex_search_lookup(const lex_search& search, int kind, std::string_view key, lex_record& record) {
  const lex_storage& storage = search.storage;
  record = {};
  if (key.empty() || (kind != LEX_LEXEME && kind != LEX_IP)) return LEX_INVALID;
  if (kind == LEX_IP)
    return storage.ranges ? ip_search(*storage.ranges, key, record.data, record.position) : 0;
  const int found = storage.lexemes ? lex_search_common(*storage.lexemes, key, record) : 0;
  return found > 0 ? (record.flags & LEX_HAS_DATA) != 0 : found;
}
// The same for the next word of a text. Returns the number of phrases that it completes, plus 1 when the
// database knows the word at all. An address ends all open phrases.
int lex_search_phrase_lookup(lex_search& search, int kind, std::string_view key, lex_record& record);
// See phr_search_result.
int lex_search_phrase_result(lex_search& search, phr_result& result);
// Another text begins.
inline void lex_search_phrase_reset(lex_search& search) {
  if (search.phrases) phr_search_reset(*search.phrases);
}
// 1 when the whole text is one phrase, else 0.
int lex_search_phrase_text(lex_search& search, std::string_view text, phr_result& result);

}  // namespace Quellex
