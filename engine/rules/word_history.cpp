#include "engine/rules/word_history.h"

#include <algorithm>

#include "engine/base/clock.h"

namespace Quellex {

bool QXWordHistory::train(const LearntMessage& message, MessageKind kind, int weight, int score) {
  if (scope_ == Scope::global) return false;
  const auto now = static_cast<int32_t>(getTimeOfDay().seconds / 60);
  const auto limit = static_cast<size_t>(std::max(wordLimit_.load(), 0));
  return learn(kind, countsFor(weight, score), [&](WordTable& table, int32_t ham, int32_t spam) {
    table.ham.add(ham);
    table.spam.add(spam);
    for (const auto& word : message.words.words()) {
      auto& entry = table(word.hash, message.words.text(word));
      entry.ham.add(ham);
      entry.spam.add(spam);
      entry.lastSeen = now;
    }
    table.trim(limit);
  });
}

MessageTotals QXWordHistory::totals() const {
  const auto table = store_.read();
  return {wholeMessages(table->ham.all()), wholeMessages(table->spam.all())};
}

QXWordHistory::Lookup QXWordHistory::lookUp(const WordSet& words) const {
  Lookup result;
  result.words.reserve(words.size());
  const auto table = store_.read();
  result.totals = {wholeMessages(table->ham.all()), wholeMessages(table->spam.all())};
  table->announce(words.words());
  for (const auto& word : words.words()) {
    if (const auto* entry = table->find(word.hash)) {
      result.words.push_back({&word, wholeMessages(entry->ham.all()), wholeMessages(entry->spam.all())});
    }
  }
  return result;
}

}  // namespace Quellex
