// Lexeme databases. An input that begins with "i" is an import text, whose database must survive an export
// and a second import. Any other damages the files of a good database, four bytes for each change, and is
// tried as a value pack and as the text of each field type. Faster with TMPDIR on a memory file system.

#include <array>
#include <cstdlib>
#include <fstream>
#include <sstream>

#include "engine/base/files.h"
#include "engine/base/test_folder.h"
#include "engine/kalto/database/lexemes.h"
#include "engine/kalto/lexemes/value_pack.h"
#include "engine/zendo/text/feature_types.h"

namespace Quellex {
namespace {

constexpr const char* kFiles[] = {"cdb", "phi", "ips"};

bool build(const TestFolder& folder, const std::string& lines) {
  std::istringstream text(lines);
  return lexemes_create_database_from_stream(text, folder.path()) == 0;
}

std::string exported(const TestFolder& folder, int kinds) {
  std::ostringstream text;
  lexemes_export_database(folder.path(), kinds, text);
  return text.str();
}

void importTwice(const TestFolder& folder, std::string_view lines) {
  if (!build(folder, std::string(lines))) return;
  exported(folder, LEX_ALL);
  const std::string first = exported(folder, LEX_LEXEME | LEX_IP);
  if (!build(folder, first) || exported(folder, LEX_ALL) != first) std::abort();
}

void search(const lex_storage& storage) {
  lex_search search(storage);
  lexemes_match match;
  for (const std::string_view word : split_phrase("a b c a c a a a b word other")) {
    if (lexemes_search_token(search, ZENDO_WORD, word, match) < 0) lex_search_phrase_reset(search);
    for (phr_result phrase; lexemes_next_phrase(search, match.record, phrase) > 0;) {
      lex_record record;
      for (const uint32_t position : phrase.uncovered) lex_search_at(*storage.lexemes, position, record);
    }
  }
  lexemes_lookup_phrase(search, "a b c", match.record);
  for (const char* address : {"0.0.0.0", "10.1.1.1", "255.255.255.255"})
    lexemes_lookup(search, ZENDO_IP, address, match);
}

void damage(const TestFolder& folder, std::string_view changes) {
  static const std::array<std::string, 3> good = [&] {
    build(folder,
          "word,SPAM,1,2,85\na,HAM,0,0,1\na b,HAM,0,0,2\na b c,HAM,0,0,3\na c,HAM,0,0,4\nb c,HAM,0,0,5\n"
          "a a,HAM,0,0,6\n10.0.0.0/8,SPAM,0,0,7\n200.1.1.1,SPAM,0,0,8\n");
    return std::array{*readFile(folder / kFiles[0]), *readFile(folder / kFiles[1]),
                      *readFile(folder / kFiles[2])};
  }();
  auto files = good;
  for (; changes.size() >= 4; changes.remove_prefix(4)) {
    std::string& file = files[readBigEndian(changes, 0, 1) % files.size()];
    if (file.empty()) continue;
    const size_t at = file.size() - 1 - readBigEndian(changes, 1, 2) % file.size();
    file[at] = changes[3];
    if (readBigEndian(changes, 0, 1) > 250) file.resize(at);
  }
  for (size_t i = 0; i < files.size(); ++i) std::ofstream(folder / kFiles[i], std::ios::binary) << files[i];
  exported(folder, LEX_ALL);
  if (const auto storage = lexemes_storage_open(folder.path())) {
    search(*storage);
    if (lexemes_set_max_phrase_words(*storage, 3) == 0) search(*storage);
  }
}

void readFields(std::string_view input) {
  std::string unpacked, other;
  size_t used;
  for (const lexpk_field_info& type : LEXPK_FIELD_INFO) {
    if (type.parse(input, unpacked, used) == LEX_OK) type.pack(unpacked, other);
  }
  lexpk_unpacker unpacker;
  if (lexpk_unpacker_set_data(unpacker, input) != LEX_OK) return;
  do {
    for (; unpacker.field != LEXPK_NO_FIELD; lexpk_unpacker_next_field(unpacker)) {
      if (lexpk_unpacker_unpack(unpacker, unpacked) == LEX_OK)
        LEXPK_FIELD_INFO[unpacker.field].print(unpacked, other);
    }
  } while (lexpk_unpacker_next_section(unpacker) > 0);
}

}  // namespace
}  // namespace Quellex

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  using namespace Quellex;
  static const TestFolder folder;
  const std::string_view input(reinterpret_cast<const char*>(data), size);
  if (input.starts_with('i')) {
    importTwice(folder, input.substr(1));
  } else {
    damage(folder, input);
    readFields(input);
  }
  return 0;
}
