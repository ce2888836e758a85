// Collects phrases in any order and writes their index. In between, who writes the lexeme file tells the
// dictionary where each word will stand; afterwards the dictionary knows the entry points for that file.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "engine/base/text.h"
#include "engine/kalto/lexemes/spool.h"
#include "engine/kalto/phrases/phrase_index.h"
#include "platform/file.h"

namespace Quellex {

struct phr_word {
  bool starts_phrase = false;
  uint32_t position = 0;  // of its record in the lexeme file
  uint32_t entry_point = 0;
};

struct phr_import_ctx {
  explicit phr_import_ctx(const SpoolRoom& spoolRoom) : room(spoolRoom), phrases(room), data(room) {}

  SpoolRoom room;
  TextMap<phr_word> dictionary;
  SpillingSort phrases;
  Spool data;
  uint32_t count = 0;
};

// LEX_INVALID when it is no phrase of 2 to 64 words, or too long.
int phr_import_add(phr_import_ctx& import, std::string_view phrase, std::string_view data);
// A line of an import. One that is no good is skipped with a warning.
void phr_import_scan_line(phr_import_ctx& import, std::string_view phrase, std::string_view text, int line,
                          const lex_converter& convert);
// A text of such lines alone.
int phr_import_scan_file(phr_import_ctx& import, std::istream& lines, const lex_converter& convert,
                         int first_line = 1);

// The words in the order in which a lexeme file holds them: those that start phrases, then the others.
std::vector<std::string_view> phr_import_get_dic(const phr_import_ctx& import);

// LEX_FAILED when a phrase was added twice.
int phr_import_create_db(phr_import_ctx& import, platform::FileReplacement& file);

}  // namespace Quellex
