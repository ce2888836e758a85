/*
 * Collects phrases with their data and writes them as one index: a header, the trees of words,
 * then the data records. Adding puts the phrase into a sort, its data into a spool and its words
 * into the dictionary. Creating the index visits the phrases in order, so those with the same
 * first word arrive together and only one tree is in memory at a time. The trees store word
 * positions, so these must be in the dictionary before phr_import_create_db, which in turn leaves
 * there the entry point of each tree.
 */
#include "engine/kalto/phrases/phrase_import.h"

#include <algorithm>
#include <map>

#include "engine/base/clock.h"

namespace Quellex {
namespace {

// What is sorted: the words with a blank behind each, so that the phrases of one start word come together,
// then the place of the data (4), the bytes of its length (1) and the number of the addition (4).
constexpr size_t kSortedTail = 9;

// Flags of 0 mean that no phrase ends here and the node only leads on to longer ones.
struct TreeNode {
  uint8_t flags = 0;
  uint32_t data = 0;
  std::map<uint32_t, TreeNode> children;  // by word
};

// Gets the sorted phrases, and holds one tree at a time.
class TreeWriter {
 public:
  explicit TreeWriter(phr_import_ctx& import) : dictionary_(import.dictionary), trees_(import.room) {}

  int add_phrase(std::string_view sorted) {
    const size_t tail = sorted.size() - kSortedTail;
    // Drops the blank behind the last word too: "big red " with its tail has 17 bytes, so tail is
    // 8 and the phrase takes 7.
    const std::string_view phrase = sorted.substr(0, tail - 1);
    const auto words = split_phrase(phrase);
    phr_word* start = &dictionary_.find(words[0])->second;
    if (start != start_) {
      // Must come before start_ changes, since the finished tree is written under the old start
      // word.
      if (const int failure = flush_phrase()) return failure;
      start_ = start;
    }
    TreeNode* node = &root_;
    for (size_t i = 1; i < words.size(); ++i)
      node = &node->children[dictionary_.find(words[i])->second.position];
    if (node->flags) {
      return LEX_FAIL(LEX_FAILED, "Error in iteration %u, phrase \"%s\": the same phrase exists twice",
                      readBigEndian(sorted, tail + 5), std::string(phrase).c_str());
    }
    // The length of the data has 1 byte or more, stored as one less: 2 bytes give 1 << 4 = 0x10.
    node->flags = static_cast<uint8_t>(PHR_ENDS_PHRASE | (sorted[tail + 4] - 1) << 4);
    node->data = readBigEndian(sorted, tail);
    header_.max_words = std::max(header_.max_words, static_cast<uint32_t>(words.size()));
    return LEX_OK;
  }

  int finish(Spool& data, platform::FileReplacement& file) {
    // No further start word comes to push out the last tree.
    if (const int failure = flush_phrase()) return failure;
    // Offsets were cut to 32 bits on the way. Both areas only grow, so if the final sum fits, each
    // earlier offset did.
    if (end() + data.size() > UINT32_MAX) return LEX_FAIL(LEX_FAILED, "Too many phrases for one index");
    header_.created = static_cast<uint32_t>(getTimeOfDay().seconds);
    header_.data_area = static_cast<uint32_t>(end());
    const auto trees = trees_.bytes(), records = data.bytes();
    const bool written = trees && records && file.write(phr_write_header(header_)) && file.write(*trees) &&
                         file.write(*records);
    return written ? LEX_OK : LEX_FAIL(LEX_FILE_ERROR, "Unable to write phrase to DB");
  }

 private:
  uint64_t end() const { return phr_header::kSize + trees_.size(); }

  int flush_phrase() {
    if (!start_) return LEX_OK;
    std::string tree;
    if (const int failure = write_phrase_tree(start_->position, root_, tree)) return failure;
    // Has to precede the append, which moves end(). The positions inside the tree count from the
    // same end().
    start_->entry_point = static_cast<uint32_t>(end());
    trees_.append(tree);
    ++header_.trees;
    root_ = {};
    return LEX_OK;
  }

  // Writes a node, a gap for the positions of its children, then the children, whose places are
  // known only once those before them are written. A node without flags and with two children has
  // 7 bytes and a gap of 8, so at end() 1000 the first child is at 1015. If that is a leaf of 11
  // bytes, the second is at 1026.
  int write_phrase_tree(uint32_t word, const TreeNode& node, std::string& tree) const {
    if (node.children.size() > UINT16_MAX)
      return LEX_FAIL(LEX_FAILED, "Too many phrases begin with the same words");
    appendBigEndian(tree, word);
    appendBigEndian(tree, node.flags, 1);
    appendBigEndian(tree, node.children.size(), 2);
    if (node.flags) appendBigEndian(tree, node.data);
    const size_t list = tree.size();
    tree.append(4 * node.children.size(), '\0');
    std::string positions;
    for (const auto& [childWord, child] : node.children) {
      appendBigEndian(positions, end() + tree.size());
      if (const int failure = write_phrase_tree(childWord, child, tree)) return failure;
    }
    tree.replace(list, positions.size(), positions);
    return LEX_OK;
  }

  TextMap<phr_word>& dictionary_;
  Spool trees_;
  phr_header header_;
  phr_word* start_ = nullptr;  // of the tree that is open
  TreeNode root_;
};

}  // namespace

int phr_import_add(phr_import_ctx& import, std::string_view phrase, std::string_view data) {
  if (phrase.size() > PHR_MAX_TEXT) {
    return LEX_FAIL(LEX_INVALID, "Too long phrase (length : %zu, max: %zu) in iteration %u", phrase.size(),
                    PHR_MAX_TEXT, import.count);
  }
  if (data.size() > LEX_MAX_DATA) {
    return LEX_FAIL(LEX_INVALID, "Too huge data (size: %zu, max: %zu) in iteration %u", data.size(),
                    LEX_MAX_DATA, import.count);
  }
  const auto words = split_phrase(phrase);
  const auto isTooLong = [](std::string_view word) { return word.size() > MAX_LEX; };
  if (words.size() < 2 || words.size() > PHR_MAX_WORDS || std::ranges::any_of(words, isTooLong))
    return LEX_INVALID;

  std::string sorted;
  // Only at the first word is sorted still empty, which marks it as a start. The |= keeps a mark
  // from an earlier phrase.
  for (const std::string_view word : words) {
    import.dictionary[std::string(word)].starts_phrase |= sorted.empty();
    sorted.append(word) += ' ';
  }
  // 300 bytes need two: 300 >> 8 is 1 and 300 >> 16 is 0. Empty data still gets one.
  size_t lengthBytes = 1;
  while (data.size() >> 8 * lengthBytes) ++lengthBytes;
  // The size before the append below is where this record will begin.
  appendBigEndian(sorted, import.data.size());
  appendBigEndian(sorted, lengthBytes, 1);
  appendBigEndian(sorted, import.count++);
  import.phrases.add(sorted);

  std::string record;
  appendBigEndian(record, data.size(), lengthBytes);
  import.data.append(record.append(data));
  return LEX_OK;
}

void phr_import_scan_line(phr_import_ctx& import, std::string_view phrase, std::string_view text, int line,
                          const lex_converter& convert) {
  std::string data;
  if (phrase.size() >= PHR_MAX_TEXT) {
    ZENDO_LOG_WARNING("In line %d too long phrase - ignored\n", line);
  } else if (text.size() >= LEX_MAX_DATA_TEXT) {
    ZENDO_LOG_WARNING("In line %d too long data string, skipping\n", line);
  } else if (!convert(text, data)) {
    ZENDO_LOG_WARNING("Data conversion for line %d failed with error %d, skipping", line, LEX_FAILED);
  } else if (phr_import_add(import, phrase, data) != LEX_OK) {
    ZENDO_LOG_WARNING("Skipping phrase in line %d", line);
  }
}

int phr_import_scan_file(phr_import_ctx& import, std::istream& lines, const lex_converter& convert,
                         int first_line) {
  return lex_read_lines(lines, first_line, [&](std::string_view phrase, std::string_view text, int line) {
    phr_import_scan_line(import, phrase, text, line, convert);
    // A refused line has only been warned about, so reading goes on.
    return LEX_OK;
  });
}

// Start words come first, each group in byte order. The views point to the keys of the dictionary
// and last only as long as those.
std::vector<std::string_view> phr_import_get_dic(const phr_import_ctx& import) {
  std::vector<std::string_view> starts, others;
  for (const auto& [text, word] : import.dictionary) (word.starts_phrase ? starts : others).push_back(text);
  std::ranges::sort(starts);
  std::ranges::sort(others);
  starts.insert(starts.end(), others.begin(), others.end());
  return starts;
}

int phr_import_create_db(phr_import_ctx& import, platform::FileReplacement& file) {
  TreeWriter writer(import);
  const int failure =
      import.phrases.visit([&](std::string_view sorted) { return writer.add_phrase(sorted); });
  // The file is touched only after every phrase has found its place in a tree.
  return failure ? failure : writer.finish(import.data, file);
}

}  // namespace Quellex
