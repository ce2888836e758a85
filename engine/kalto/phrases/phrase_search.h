// Finds all phrases of an index in a stream of words, in one pass.
//
//   for each word:
//     phr_search_feed(search, word, record);
//     while (phr_search_result(search, result) > 0) ...
//
// A search belongs to one thread; once it has run for a while it allocates nothing. After a failure,
// which tells a damaged file, reset it.
#pragma once

#include <span>
#include <string_view>
#include <vector>

#include "engine/kalto/phrases/phrase_index.h"

namespace Quellex {

// The beginning of some phrases that the last words have matched.
struct phr_condition {
  phr_node node;
  size_t words = 0;
  size_t uncovered_start = 0;
  size_t uncovered_count = 0;
  std::vector<uint32_t> coherency;
};

enum phr_option : uint8_t { PHR_ONLY_LONGEST = 1 };  // no phrase that another one continues

struct phr_search_ctx {
  const phr_storage_ctx& storage;
  uint8_t options = 0;

  std::vector<phr_condition> conditions{};  // the active ones first, the longest of them first
  size_t active = 0;
  std::vector<size_t> pending{};  // the conditions that are results, the next one last
  std::vector<uint32_t> words{};  // the last that were fed
};

// Its views last until the search is fed again or the next result is taken. Words are the positions of
// their records in the dictionary. An index that doesn't know its longest phrase gives no lists.
struct phr_result {
  uint32_t id = 0;
  std::string_view data;
  size_t word_count = 0;
  std::span<const uint32_t> words;
  // So that who wants to can count overlapping phrases once:
  std::span<const uint32_t> coherency;  // the ids of the phrases that were reported within it
  std::span<const uint32_t> uncovered;  // its words that belong to no earlier phrase
};

inline void phr_search_reset(phr_search_ctx& search) {
  search.active = 0;
  search.pending.clear();
}
// Returns how many phrases end with the word; LEX_WRONG_USE while results wait. `record` is that of
// the word, with position 0 when the dictionary doesn't have it.
int phr_search_feed(phr_search_ctx& search, std::string_view word, lex_record& record, bool may_start = true);
// The shortest phrase that waits. Returns how many waited, this one included.
int phr_search_result(phr_search_ctx& search, phr_result& result);

}  // namespace Quellex
