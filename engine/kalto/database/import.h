// Builds a lexeme database. Its files are not touched before lex_import_create_db, and then replaced only
// when all could be written; who has the old ones open goes on reading them.
#pragma once

#include <iosfwd>
#include <memory>
#include <string>
#include <string_view>

#include "engine/kalto/database/storage.h"
#include "engine/kalto/lexemes/ip_import.h"
#include "engine/kalto/phrases/phrase_import.h"

namespace Quellex {

struct lex_import_ctx {
  lex_import_ctx(lex_paths targets, const SpoolRoom& room)
      : paths(std::move(targets)), lexemes(room), keys(room), phrases(room) {}

  bool refuses_duplicates = true;  // among the lexemes

  lex_paths paths;
  Spool lexemes;  // key and data of each, as they came
  SpillingSort keys;
  phr_import_ctx phrases;
  ip_import_ctx ranges;
};

struct lex_import_options {
  std::string name{};       // of the database, see lex_make_paths
  std::string temporary{};  // folder; the current one when empty
  int sort_memory = 0;      // 1 to 21 MiB; 7 for any other number
};
// Null unless both folders are there.
std::unique_ptr<lex_import_ctx> lex_import_init_dir(const std::string& folder,
                                                    const lex_import_options& options = {});

// Adds a record as the first of these kinds that the key can be: address range, phrase, lexeme.
// LEX_INVALID when it can be none.
int lex_import_add(lex_import_ctx& import, int kinds, std::string_view key, std::string_view data);

// Reads lines of a key, a comma and a data text. A line whose key or data is no good is skipped with a
// warning; one of another form ends the reading, with a warning too.
int lex_import_scan_file(lex_import_ctx& import, std::istream& lines, const lex_converter& convert,
                         int first_line = 1);
// One line, with its number for the warnings.
int lex_import_scan_line(lex_import_ctx& import, std::string_view line, const lex_converter& convert,
                         int number);

// LEX_FAILED when a key came twice. The file of a kind that has no records is removed.
int lex_import_create_db(lex_import_ctx& import);

}  // namespace Quellex
