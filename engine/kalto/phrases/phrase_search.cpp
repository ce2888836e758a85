/*
 * Follows all phrases that the latest words may belong to, one condition for each possible start,
 * kept as a node in its tree. Feeding a word moves the conditions on, drops those it doesn't
 * continue and may open a new one. Conditions that reach the end of a phrase go into pending by
 * index, and phr_search_result takes them from there. They must all be taken before the next word,
 * which reorders the conditions.
 */
#include "engine/kalto/phrases/phrase_search.h"

#include <utility>

namespace Quellex {
namespace {

int walk_through_conditions(phr_search_ctx& search, const lex_record& word) {
  const uint32_t mostWords = search.storage.header.max_words;
  // Survivors are counted anew from 0. A word the dictionary doesn't have ends the loop at once,
  // and so drops all conditions.
  const size_t before = std::exchange(search.active, 0);
  for (size_t i = 0; i < before && word.position != 0; ++i) {
    phr_node child;
    const int found = phr_bsearch(search.storage, search.conditions[i].node, word.word, child);
    if (found < 0) return LEX_FAIL(LEX_FAILED, "Phrase continuation search error");
    if (found == 0) continue;

    phr_condition& condition = search.conditions[search.active];
    // Closes the gap and keeps the order: when B of A, B, C fails, C moves to 1. Swapping keeps
    // B's coherency buffer for a later condition.
    if (i != search.active) std::swap(condition, search.conditions[i]);
    // A path longer than the longest phrase shows damage. A maximum of 0 never matches, as words
    // starts at 1.
    if (condition.words == mostWords) return LEX_FAIL(LEX_FAILED, "Not enough coherency frame");
    condition.node = child;
    ++condition.words;
    if (child.ends_phrase && !(search.options & PHR_ONLY_LONGEST && child.child_count() > 0)) {
      condition.uncovered_count = condition.words - condition.uncovered_start;
      // Indexes go in from the longest phrase to the shortest, so the back is the shortest.
      search.pending.push_back(search.active);
    }
    ++search.active;
  }
  return LEX_OK;
}

int add_condition(phr_search_ctx& search, uint32_t entryPoint) {
  if (search.active == search.conditions.size()) search.conditions.emplace_back();
  phr_condition& condition = search.conditions[search.active];
  if (phr_read_node(search.storage, entryPoint, condition.node) != LEX_OK) return LEX_INVALID;
  // The first word alone is never put into pending, even if its node ends a phrase.
  condition.words = 1;
  condition.uncovered_start = condition.uncovered_count = 0;
  condition.coherency.clear();
  ++search.active;
  return LEX_OK;
}

void rememberWord(phr_search_ctx& search, uint32_t position) {
  auto& words = search.words;
  // Drops 64 at once, so the last 64 stay available and the rest moves only once in 64 words.
  if (words.size() == 2 * PHR_MAX_WORDS) words.erase(words.begin(), words.begin() + PHR_MAX_WORDS);
  words.push_back(position);
}

// All conditions end with the same word, so those that are no shorter hold the phrase.
void store_coherency(phr_search_ctx& search, const phr_condition& reported) {
  // Copied first, because the loop also changes the reported condition.
  const size_t covered = reported.uncovered_count;
  for (phr_condition& condition : std::span(search.conditions).first(search.active)) {
    if (condition.words >= reported.words) condition.coherency.push_back(reported.node.position);
    if (condition.uncovered_count > covered) {
      condition.uncovered_count -= covered;
    } else {
      condition.uncovered_count = 0;
      condition.uncovered_start = condition.words;
    }
  }
}

}  // namespace

int phr_search_feed(phr_search_ctx& search, std::string_view word, lex_record& record, bool may_start) {
  record = {};
  if (!search.pending.empty()) return LEX_WRONG_USE;
  if (word.empty()) return LEX_INVALID;
  if (const int found = lex_search_common(search.storage.dictionary, word, record); found < 0) return found;
  // Comes before add_condition, or a new condition would be moved on by its own first word.
  if (const int failure = walk_through_conditions(search, record)) return failure;
  if (may_start && record.entry_point != 0) {
    if (const int failure = add_condition(search, record.entry_point)) return failure;
  }
  if (search.active > 0) rememberWord(search, record.position);
  return static_cast<int>(search.pending.size());
}

int phr_search_result(phr_search_ctx& search, phr_result& result) {
  result = {};
  const int waiting = static_cast<int>(search.pending.size());
  if (waiting == 0) return 0;
  const phr_condition& condition = search.conditions[search.pending.back()];
  if (const int failure = phr_get_data(search.storage, condition.node, result.data)) return failure;
  search.pending.pop_back();
  result.id = condition.node.position;
  result.word_count = condition.words;
  // Without a known maximum a phrase may be longer than the words remembered.
  if (search.storage.header.max_words == 0) return waiting;

  result.words = std::span(search.words).last(condition.words);
  result.uncovered = result.words.subspan(condition.uncovered_start, condition.uncovered_count);
  store_coherency(search, condition);
  result.coherency = std::span(condition.coherency).first(condition.coherency.size() - 1);  // without itself
  return waiting;
}

}  // namespace Quellex
