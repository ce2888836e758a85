// Lexeme databases as the engine uses them: the data of every word, address and phrase is a trust class
// with its three bytes. All failures are -1, with the reason in the kit's log.
#pragma once

#include <iosfwd>
#include <memory>
#include <string>
#include <string_view>

#include "engine/kalto/database/import.h"
#include "engine/zendo/text/text.h"

namespace Quellex {

// ---- Building and exporting. A line is a key and its trust class: "cheap pills,SPAM,01,02,85".

std::string lexemes_pack_trust_class(const zendo_trust_class& record);
bool lexemes_import_trust_class(std::string_view text, std::string& data);  // a lex_converter

int lexemes_create_database(const std::string& csv_path, const std::string& folder,
                            const lex_import_options& options = {});
int lexemes_create_database_from_stream(std::istream& text, const std::string& folder,
                                        const lex_import_options& options = {});
int lexemes_create_database_from_stdin(const std::string& folder, const lex_import_options& options = {});
int lexemes_export_database(const std::string& folder, int kinds, std::ostream& text);

// ---- Opening

// Three different names are those of the files; else each gets its extension. With an empty one, the
// folder's files without a name are opened.
std::unique_ptr<lex_storage> lexemes_storage_open(const std::string& folder, const lex_paths& names = {});
inline std::unique_ptr<lex_storage> lexemes_storage_open_name(const std::string& folder,
                                                              const std::string& name) {
  return lexemes_storage_open(folder, {name, name, name});
}
// Tells an old phrase index how long its phrases can be. Before any search; -1 without an index.
int lexemes_set_max_phrase_words(lex_storage& storage, uint32_t words);

// ---- Searching. The feature type of a token tells whether it is an IP address.

// The record of a word that only phrases have.
inline constexpr zendo_trust_class LEXEMES_PHRASE_WORD = {0xFF, 0xFF, 0xFF, 0xFF};

struct lexemes_match {
  zendo_trust_class record{};
  uint32_t position = 0;  // of a token: in its file
};

// 1 found, 0 not found. Ends all open phrases.
int lexemes_lookup(lex_search& search, int feature_type, std::string_view token, lexemes_match& match);
// The next token of a text. Returns the number of phrases that it completes, plus 1 when it is known
// itself. These phrases must be taken before the next token.
int lexemes_search_token(lex_search& search, int feature_type, std::string_view token, lexemes_match& match);
// Returns how many phrases waited, this one included; 0 when none did.
int lexemes_next_phrase(lex_search& search, zendo_trust_class& record, phr_result& phrase);
// See phr_option; -1 without a phrase index.
int lexemes_set_phrase_options(lex_search& search, uint8_t options);
// 1 when the whole text is one phrase, else 0.
int lexemes_lookup_phrase(lex_search& search, std::string_view text, zendo_trust_class& record);

}  // namespace Quellex
