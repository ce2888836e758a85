// The phrase index of a database, "phi": a tree for each word that starts phrases, and behind all trees the
// data. The words themselves stand in the lexeme file, where a start word also points at its tree.
#pragma once

#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "engine/kalto/lexemes/lexeme_file.h"
#include "platform/mapped_file.h"

namespace Quellex {

inline constexpr size_t PHR_MAX_WORDS = 64;
inline constexpr size_t PHR_MAX_TEXT = 4096;

struct phr_header {
  static constexpr size_t kSize = 44;

  uint32_t version = lex_version();
  uint32_t created = 0;  // seconds since 1970
  uint32_t trees = 0;
  uint32_t max_words = 0;  // of any phrase; old files don't tell
  uint32_t data_area = 0;  // where the trees end
};
std::string phr_write_header(const phr_header& header);

// In a node: word (4), flags (1), number of children (2), the place of its data in the data area (4, only
// where a phrase ends), the position of each child (4) in the order of their words.
enum phr_node_flag : uint8_t {
  PHR_ENDS_PHRASE = 0x40,
  PHR_LENGTH_BYTES = 0x30,  // of the length before its data, less one
};

// Only mapped, and never changed: any number of threads may read it.
struct phr_storage_ctx {
  const lex_file& dictionary;
  platform::MappedFile file;
  phr_header header;
  std::unique_ptr<lex_file> own_dictionary{};  // null when it is lent
};

// The dictionary must outlive it. Null when the file can't be read or its header doesn't fit it.
std::unique_ptr<phr_storage_ctx> phr_storage_init_clone(const std::string& path, const lex_file& dictionary);
// The index by itself, with a dictionary of its own.
std::unique_ptr<phr_storage_ctx> phr_storage_init(const std::string& path,
                                                  const std::string& dictionary_path);
std::unique_ptr<phr_storage_ctx> phr_storage_init_dir(const std::string& folder,
                                                      const std::string& name = {});

struct phr_node {
  uint32_t position = 0;  // in the file; where a phrase ends it is that phrase's id
  uint32_t word = 0;
  bool ends_phrase = false;
  uint64_t data = 0;  // its position in the file
  uint8_t length_bytes = 0;
  std::string_view children;

  size_t child_count() const { return children.size() / 4; }
};

// These fail where the file is damaged.
int phr_read_node(const phr_storage_ctx& storage, uint32_t position, phr_node& node);
int phr_read_child(const phr_storage_ctx& storage, const phr_node& parent, size_t index, phr_node& child);
int phr_get_data(const phr_storage_ctx& storage, const phr_node& node, std::string_view& data);
// 1 when the word continues the phrase, else 0.
int phr_bsearch(const phr_storage_ctx& storage, const phr_node& parent, uint32_t word, phr_node& child);

// Keys are the words with a blank between them.
int phr_storage_export_ext(const phr_storage_ctx& storage, const lex_visitor& visit);
int phr_storage_export(const phr_storage_ctx& storage, std::ostream& lines, const lex_printer& print);

// The words between blanks, tabs and line ends.
std::vector<std::string_view> split_phrase(std::string_view text);

}  // namespace Quellex
