#pragma once

#include <array>
#include <atomic>
#include <cstdint>
#include <memory>
#include <string_view>
#include <vector>

#include "engine/base/statistics.h"
#include "engine/base/text.h"
#include "engine/rules/history.h"
#include "engine/rules/word_table.h"

namespace Quellex {

// How often each word occurred in ham and in spam.
class QXWordHistory : public StoredHistory<WordTable> {
 public:
  explicit QXWordHistory(QXLog& log) : StoredHistory(log, "qxwh.bin.full"), log_(log) {}

  // The global history, which comes with the rules: it has no file of its own and is never trained. Null
  // when the text is not that of a history's file.
  static std::shared_ptr<const QXWordHistory> fromText(std::string_view text, QXLog& log);
  bool isGlobal() const { return isGlobal_; }

  bool train(const LearntMessage& message, MessageKind kind, int weight, int score) override;
  MessageTotals totals() const override;

  // How many words a person may teach before the first go; see WordTable::trim. Below 1,000 none do, and the
  // log raises an alarm.
  void setWordLimit(int32_t words);

  // With wanted mail of this message's sort.
  Familiarity familiarity(const LearntMessage& message) const {
    return reader().senders().familiarity(message);
  }

  struct KnownWord {
    const WordSet::Word* word;
    Tally tally;       // whole messages with the word
    uint16_t lastWay;  // as in WordTable::Entry
  };
  struct Lookup {
    std::array<Tally, kWordPlaces> places;  // of all words that a person taught there
    // Those that the history knows, in the order of the set, without what the receiver's own server writes.
    // What a way may have written itself has an empty tally: it must not speak against who writes there.
    std::vector<KnownWord> words;
  };

  // Waits for no lesson, and may see a part of one. The words point into the message.
  Lookup lookUp(const LearntMessage& message) const;

  // Adds to the products how probable each word makes spam, but not the excluded ones that speak for it. The
  // log, when there is one, tells each.
  void accumulate(ProbabilityProducts& products, const WordSet& words, const TextSet& excluded,
                  QXLog* log = nullptr) const;

 private:
  WordTable::Reader reader() const { return WordTable::Reader(store_.whileLearning()); }

  QXLog& log_;
  bool isGlobal_ = false;
  std::atomic<int32_t> wordLimit_{50000};
};

}  // namespace Quellex
