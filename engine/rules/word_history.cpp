#include "engine/rules/word_history.h"

#include <algorithm>

#include "engine/base/clock.h"

namespace Quellex {
namespace {

// `amount(column)` gives messages.
template <class Amount>
Tally tallyOf(MailSort sort, Amount amount) {
  Tally tally{amount(WordTable::kHam), amount(WordTable::kSpam)};
  if (sort != MailSort::conversation) {
    tally.hamOfSort = amount(sort == MailSort::html ? WordTable::kHtmlHam : WordTable::kPlainHam);
  }
  return tally;
}

}  // namespace

std::shared_ptr<const QXWordHistory> QXWordHistory::fromText(std::string_view text, QXLog& log) {
  auto history = std::make_shared<QXWordHistory>(log);
  history->isGlobal_ = true;
  bool good = false;
  history->store_.learn([&](WordTable& table) { good = table.read(sourceOf(text)); });
  return good ? history : nullptr;
}

bool QXWordHistory::train(const LearntMessage& message, MessageKind kind, int weight, int score) {
  const auto now = static_cast<int32_t>(getTimeOfDay().seconds / 60);
  const auto limit = static_cast<size_t>(std::max(wordLimit_.load(), 0));
  return learn(kind, countsFor(weight, score), [&](WordTable& table, int32_t ham, int32_t spam) {
    const WordTable::Amounts amounts = {ham, spam, message.sort == MailSort::plain ? ham : 0,
                                        message.sort == MailSort::html ? ham : 0};
    table.add(message.words, amounts, now);
    if (ham > 0 && weight >= kCountsPerMessage) table.addSender(message.sort, message.from);
    table.trim(limit);
  });
}

MessageTotals QXWordHistory::totals() const {
  const auto table = reader();
  return {wholeMessages(table.ham()), wholeMessages(table.spam())};
}

QXWordHistory::Lookup QXWordHistory::lookUp(const LearntMessage& message) const {
  Lookup result;
  result.words.reserve(message.words.size());
  const auto table = reader();
  for (size_t place = 0; place < kWordPlaces; ++place) {
    result.places[place] = tallyOf(message.sort, [&](size_t column) {
      return static_cast<double>(table.sum(place, column)) / kCountsPerMessage;
    });
  }
  table.announce(message.words);
  for (const auto& word : message.words.words()) {
    const auto* counts = table.find(word.hash);
    if (!counts) continue;
    result.words.push_back({&word, tallyOf(message.sort, [&](size_t column) -> double {
                              return wholeMessages((*counts)[column].all());
                            })});
  }
  return result;
}

}  // namespace Quellex
