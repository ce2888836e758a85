// The lexeme file of a database, "cdb": a constant database from each word to its record. It is also the
// dictionary of the phrase index.
#pragma once

#include <cdb.h>

#include <functional>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "engine/kalto/lexemes/common.h"

namespace Quellex {

// The first byte of a record's value. The entry point follows where there is one, then the data.
enum lex_flag : uint8_t { LEX_HAS_DATA = 0x40, LEX_PHRASE_WORD = 0x20, LEX_STARTS_PHRASE = 0x10 };

inline constexpr std::string_view LEX_VERSION_KEY{"\0\0\0\0", 4};
inline constexpr uint32_t LEX_FIRST_RECORD = 2048;
inline constexpr uint32_t LEX_RECORD_HEADER = 8;

// Its views point into the mapped file.
struct lex_record {
  std::string_view key;
  std::string_view data;     // empty without LEX_HAS_DATA
  uint32_t position = 0;     // in the file
  uint32_t word = 0;         // what the phrase index calls it: the position, in old files a number of its own
  uint32_t entry_point = 0;  // in the phrase index, of the phrases that it starts
  uint8_t flags = 0;
};

// Only mapped, and never changed: any number of threads may read it.
struct lex_file {
  lex_file() = default;
  lex_file(const lex_file&) = delete;
  lex_file& operator=(const lex_file&) = delete;
  ~lex_file();

  cdb table{};
  uint32_t version = LEX_OLD_VERSION;
  // Of a small file: a mark for the outline of each key. It turns most words of a text away at a glance.
  std::vector<bool> outlines;
};

// Null when the file can't be read or is none.
std::unique_ptr<lex_file> lex_file_open(const std::string& path);

// 1 found, 0 not found, or a failure.
int lex_search_common(const lex_file& file, std::string_view key, lex_record& record);
int lex_search_at(const lex_file& file, uint32_t position, lex_record& record);
// Visits all records in file order, until the visitor answers with a failure.
int lex_each_record(const lex_file& file, const std::function<int(const lex_record&)>& visit);

}  // namespace Quellex
