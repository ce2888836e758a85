#include "engine/rules/word_history.h"

#include <algorithm>

#include "engine/base/clock.h"

namespace Quellex {

bool QXWordHistory::train(const LearntMessage& message, MessageKind kind, int weight, int score) {
  if (scope_ == Scope::global) return false;
  const auto now = static_cast<int32_t>(getTimeOfDay().seconds / 60);
  const auto limit = static_cast<size_t>(std::max(wordLimit_.load(), 0));
  return learn(kind, countsFor(weight, score), [&](WordCounts& counts, int32_t ham, int32_t spam) {
    for (const auto& word : message.words.words()) {
      counts.words.count(word.hash, message.words.text(word), ham, spam, now);
    }
    counts.words.trim(limit);
  });
}

QXWordHistory::Lookup QXWordHistory::lookUp(const WordSet& words) const {
  Lookup result;
  result.words.reserve(words.size());
  const auto known = store_.read();
  result.totals = {wholeMessages(known->ham), wholeMessages(known->spam)};
  for (const auto& word : words.words()) known->words.prefetch(word.hash);
  for (const auto& word : words.words()) {
    if (const auto* entry = known->words.find(word.hash)) {
      result.words.push_back({&word, wholeMessages(entry->ham), wholeMessages(entry->spam)});
    }
  }
  return result;
}

}  // namespace Quellex
