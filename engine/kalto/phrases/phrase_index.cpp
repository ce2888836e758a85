/*
 * Opens a phrase index as a mapped file and reads its trees, in the present big-endian layout or
 * the old little-endian one, as the version in the header decides. A lookup starts with
 * phr_read_node at an entry point from the dictionary, goes down with phr_bsearch and ends with
 * phr_get_data. The export visits the start words of the dictionary and walks their trees with the
 * same readers.
 */
#include "engine/kalto/phrases/phrase_index.h"

#include <unordered_map>

#include "engine/base/text.h"

namespace Quellex {
namespace {

constexpr std::string_view kSignature = "\x69\x36\xF7\xAD\x22\xF2\x16\x71\x51\xB9\x2A\x99\x34\x0F\xFA\x92";
constexpr size_t kSmallestNode = 7;

// An old node is little-endian: word (4), number of children (2), a spare byte, flags (1), the data itself.
constexpr size_t kOldHeader = 40;
constexpr size_t kOldData = 4;
constexpr uint8_t kOldEndsPhrase = 0x80;

bool isOld(const phr_storage_ctx& storage) { return lex_is_old(storage.header.version); }

int readHeader(std::string_view bytes, phr_header& header) {
  if (bytes.size() < phr_header::kSize || bytes.size() > UINT32_MAX) {
    return LEX_FAIL(LEX_FILE_ERROR, "Unable to get database file size");
  }
  if (!bytes.starts_with(kSignature)) return LEX_FAIL(LEX_FAILED, "PHI signature is invalid");
  const uint32_t version = readBigEndian(bytes, 20);
  if (lex_is_old(version)) {
    header = {version, readLittleEndian(bytes, 28), readLittleEndian(bytes, 32), 0,
              readLittleEndian(bytes, 36)};
  } else {
    header = {version, readBigEndian(bytes, 28), readBigEndian(bytes, 32), readBigEndian(bytes, 36),
              readBigEndian(bytes, 40)};
  }
  // The search is sure to hold only the last 64 words, so a larger max_words would let it ask for
  // words it has dropped. The zero of an old file passes.
  const bool fits = header.data_area <= bytes.size() && header.max_words <= PHR_MAX_WORDS;
  return fits ? LEX_OK : LEX_FAIL(LEX_FAILED, "PHI header does not fit the file");
}

class PhraseExport {
 public:
  // A file can't hold more nodes than this: 7,000 bytes allow 1,000 visits, counted over all trees
  // together.
  PhraseExport(const phr_storage_ctx& storage, const lex_visitor& visit)
      : storage_(storage), visit_(visit), nodesLeft_(storage.file.bytes().size() / kSmallestNode) {}

  int run() {
    // Old nodes name a word by number, not by the position of its record. The map must be complete
    // before the first tree is walked, as a tree may need a word from anywhere in the dictionary.
    if (isOld(storage_)) {
      const int failure = lex_each_record(storage_.dictionary, [this](const lex_record& record) {
        if (record.flags & LEX_PHRASE_WORD) oldWords_.emplace(record.word, record.key);
        return LEX_OK;
      });
      if (failure) return failure;
    }
    return lex_each_record(storage_.dictionary, [this](const lex_record& record) {
      if (!(record.flags & LEX_STARTS_PHRASE)) return int{LEX_OK};
      phr_node root;
      const int failure = phr_read_node(storage_, record.entry_point, root);
      return failure ? failure : phr_print_tree(root, {});
    });
  }

 private:
  int phr_get_word(uint32_t word, std::string_view& text) const {
    if (isOld(storage_)) {
      const auto found = oldWords_.find(word);
      if (found == oldWords_.end()) return LEX_FAIL(LEX_FAILED, "Word for passed id not found in dictionary");
      text = found->second;
      return LEX_OK;
    }
    lex_record record;
    const int failure = lex_search_at(storage_.dictionary, word, record);
    text = record.key;
    return failure;
  }

  // Goes depth first, so a phrase comes before those that continue it. The limit on the text also
  // bounds the recursion, since each level below the root adds at least a blank.
  int phr_print_tree(const phr_node& node, std::string phrase) {
    // In a damaged file branches can lead to the same nodes, on more ways than can be walked.
    if (nodesLeft_-- == 0) return LEX_FAIL(LEX_FAILED, "Invalid entry point");
    std::string_view word, data;
    if (const int failure = phr_get_word(node.word, word)) return failure;
    phrase += word;
    if (phrase.size() > PHR_MAX_TEXT) return LEX_FAIL(LEX_FAILED, "Too long phrase");
    if (node.ends_phrase) {
      if (const int failure = phr_get_data(storage_, node, data)) return failure;
      // A phrase the visitor turns down is only skipped; those that continue it still follow.
      if (!visit_(phrase, data))
        ZENDO_LOG_WARNING("Data exporting error, skipping phrase \"%s\"", phrase.c_str());
    }
    for (size_t i = 0; i < node.child_count(); ++i) {
      phr_node child;
      if (const int failure = phr_read_child(storage_, node, i, child)) return failure;
      if (const int failure = phr_print_tree(child, phrase + ' ')) return failure;
    }
    return LEX_OK;
  }

  const phr_storage_ctx& storage_;
  const lex_visitor& visit_;
  size_t nodesLeft_;
  std::unordered_map<uint32_t, std::string_view> oldWords_;
};

}  // namespace

// Signature (16) and seven numbers (4 each) make up kSize, with the version at 20 and data_area at
// 40, where readHeader looks for them. All are big-endian, so the version must not be an old one.
std::string phr_write_header(const phr_header& header) {
  constexpr uint32_t kMark = 0x03010000;  // 259, lowest byte first
  std::string bytes(kSignature);
  for (const uint32_t number :
       {kMark, header.version, 1u, header.created, header.trees, header.max_words, header.data_area}) {
    appendBigEndian(bytes, number);
  }
  return bytes;
}

std::unique_ptr<phr_storage_ctx> phr_storage_init_clone(const std::string& path, const lex_file& dictionary) {
  platform::MappedFile file(path);
  phr_header header;
  if (!file) {
    ZENDO_LOG_ERROR(LEX_INVALID, "Database file %s are invalid or inaccessible", path.c_str());
  } else if (readHeader(file.bytes(), header) == LEX_OK) {
    return std::make_unique<phr_storage_ctx>(phr_storage_ctx{dictionary, std::move(file), header});
  }
  return nullptr;
}

std::unique_ptr<phr_storage_ctx> phr_storage_init(const std::string& path,
                                                  const std::string& dictionary_path) {
  auto dictionary = lex_file_open(dictionary_path);
  if (!dictionary) {
    ZENDO_LOG_ERROR(LEX_INVALID, "Dictionary file %s is invalid or inaccessible", dictionary_path.c_str());
    return nullptr;
  }
  auto storage = phr_storage_init_clone(path, *dictionary);
  // Moving the pointer leaves the lex_file where it is, so the reference the storage already holds
  // stays valid.
  if (storage) storage->own_dictionary = std::move(dictionary);
  return storage;
}

std::unique_ptr<phr_storage_ctx> phr_storage_init_dir(const std::string& folder, const std::string& name) {
  if (!lex_is_folder(folder)) {
    ZENDO_LOG_ERROR(LEX_INVALID, "DB directory is invalid or inaccessible");
    return nullptr;
  }
  const lex_paths paths = lex_make_paths(folder, name);
  return phr_storage_init(paths.phi, paths.cdb);
}

// In a present node at 100 with flags 0x50 and 2 children, the place of the data stands at 107,
// the children at 111 to 118, and the data has 2 length bytes. After a failure the node may be
// half filled.
int phr_read_node(const phr_storage_ctx& storage, uint32_t position, phr_node& node) {
  const bool old = isOld(storage);
  // Present nodes must end before the data area. Old ones carry their data within, so they may
  // reach to the end of the file.
  const std::string_view trees =
      storage.file.bytes().substr(0, old ? std::string_view::npos : storage.header.data_area);
  const size_t fixed = old ? 8 : kSmallestNode;
  if (position < (old ? kOldHeader : phr_header::kSize) || !holdsBytes(trees, position, fixed)) {
    return LEX_FAIL(LEX_FAILED, "Invalid entry point");
  }
  const std::string_view bytes = trees.substr(position);
  const auto flags = static_cast<uint8_t>(bytes[old ? 7 : 4]);
  const size_t children = 4 * size_t{old ? readLittleEndian(bytes, 4, 2) : readBigEndian(bytes, 5, 2)};
  node.position = position;
  node.word = old ? readLittleEndian(bytes, 0) : readBigEndian(bytes, 0);
  node.ends_phrase = flags & (old ? kOldEndsPhrase : uint8_t{PHR_ENDS_PHRASE});
  const size_t firstChild = fixed + (node.ends_phrase ? 4 : 0);
  if (!holdsBytes(bytes, firstChild, children)) return LEX_FAIL(LEX_FAILED, "Invalid entry point");
  node.children = bytes.substr(firstChild, children);
  // Otherwise data and length_bytes keep what the node held before, as when phr_bsearch reuses
  // one, so ask ends_phrase first.
  if (node.ends_phrase) {
    // Added in 64 bits, since data_area plus the offset can exceed 32; phr_get_data checks the sum
    // against the file.
    node.data = old ? position + fixed : uint64_t{storage.header.data_area} + readBigEndian(bytes, fixed);
    node.length_bytes = old ? 0 : ((flags & PHR_LENGTH_BYTES) >> 4) + 1;
  }
  return LEX_OK;
}

// The index must be below child_count(). Positions have to grow on the way down, so a damaged file
// can't send a walk in circles.
int phr_read_child(const phr_storage_ctx& storage, const phr_node& parent, size_t index, phr_node& child) {
  const uint32_t position = isOld(storage) ? readLittleEndian(parent.children, 4 * index)
                                           : readBigEndian(parent.children, 4 * index);
  if (position <= parent.position) return LEX_FAIL(LEX_FAILED, "Invalid entry point");
  return phr_read_node(storage, position, child);
}

int phr_get_data(const phr_storage_ctx& storage, const phr_node& node, std::string_view& data) {
  if (!node.ends_phrase) return LEX_FAIL(LEX_FAILED, "No data for this phrase ID");
  const std::string_view bytes = storage.file.bytes();
  if (holdsBytes(bytes, node.data, node.length_bytes)) {
    // With the length bytes 01 2C, 300 bytes of data follow. Old data has no length in front.
    const size_t length = isOld(storage) ? kOldData : readBigEndian(bytes, node.data, node.length_bytes);
    data = bytes.substr(node.data + node.length_bytes, length);
    // substr stops at the end of the file, so a shorter piece means that the length was too large.
    if (data.size() == length) return LEX_OK;
  }
  return LEX_FAIL(LEX_FAILED, "Invalid internal data pointer for phrase ID");
}

// Needs the children sorted by word, and reads a child's node at each step because the word stands
// there. With 5 children, a word beyond the one at 2 leaves 3 and 4, and 4 is tried next. After a
// 0, child is no match, only the last one tried.
int phr_bsearch(const phr_storage_ctx& storage, const phr_node& parent, uint32_t word, phr_node& child) {
  for (size_t low = 0, high = parent.child_count(); low < high;) {
    const size_t middle = (low + high) / 2;
    if (const int failure = phr_read_child(storage, parent, middle, child)) return failure;
    if (child.word == word) return 1;
    if (child.word < word) {
      low = middle + 1;
    } else {
      high = middle;
    }
  }
  return 0;
}

int phr_storage_export_ext(const phr_storage_ctx& storage, const lex_visitor& visit) {
  return PhraseExport(storage, visit).run();
}

int phr_storage_export(const phr_storage_ctx& storage, std::ostream& lines, const lex_printer& print) {
  return lex_write_lines(lines, print,
                         [&](const lex_visitor& visit) { return phr_storage_export_ext(storage, visit); });
}

std::vector<std::string_view> split_phrase(std::string_view text) {
  std::vector<std::string_view> words = splitViews(text, " \t\r\n");
  // Blanks in a row leave empty pieces; a text of blanks alone gives no words.
  std::erase(words, std::string_view());
  return words;
}

}  // namespace Quellex
