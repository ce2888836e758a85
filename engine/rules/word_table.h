#pragma once

#include <array>
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "engine/rules/count.h"
#include "engine/rules/store_file.h"
#include "engine/rules/wanted_senders.h"
#include "engine/rules/word_set.h"

namespace Quellex {

// Words with their counts: hundreds of thousands in a few megabytes. A Content of SharedStore.
class WordTable {
 public:
  // Wanted mail that is no conversation counts twice: as ham, and in the column of its sort.
  enum Column { kHam, kSpam, kPlainHam, kHtmlHam, kColumns };
  using Amounts = std::array<int32_t, kColumns>;  // in fifteenths of a message
  using Sums = std::array<int64_t, kColumns>;

  struct Entry {
    uint64_t hash;  // of the text, as WordSet::hash gives it; stands for the word
    uint32_t offset;
    uint16_t length;
    WordPlace place;
    int32_t lastSeen = 0;  // minutes since 1970
    std::array<Count, kColumns> counts{};
  };

  // Of all messages.
  Count ham;
  Count spam;
  WantedSenders senders;

  // Null when there is no such word.
  const Entry* find(uint64_t hash) const;
  // Who finds many words is faster when all of them have been announced before: most of the
  // time is waiting for memory.
  void announce(const std::vector<WordSet::Word>& words) const;

  // Counts a word, which appears when it is not there.
  void add(uint64_t hash, std::string_view text, const Amounts& amounts, int32_t minute);

  // The counts of all words of this place that the table holds.
  const Sums& sums(WordPlace place) const { return sums_[static_cast<size_t>(place)]; }

  // When there are more words than the limit, leaves nine tenths of it: words seen once
  // go first, the oldest before others.
  void trim(size_t limit);

  size_t size() const { return entries_.size(); }

  void addUnsaved(const WordTable& learnt);
  void forgetSaved(const WordTable& saved);
  void write(const TextSink& sink) const;
  bool read(std::string_view text);

 private:
  struct Slot {
    uint32_t tag = 0;    // part of the hash, so that most strangers are told apart here
    uint32_t entry = 0;  // its index + 1; 0: free
  };
  static uint32_t tagOf(uint64_t hash) { return static_cast<uint32_t>(hash >> 32); }

  std::string_view text(const Entry& entry) const { return {texts_.data() + entry.offset, entry.length}; }
  Entry& entryOf(uint64_t hash, std::string_view text);
  void writeEntry(QXPhpWriter& php, const Entry& entry) const;
  bool readEntry(QXPhpReader& php);
  void sumUp();
  size_t slotOf(uint64_t hash) const;
  void index(size_t slots);

  std::string texts_;
  std::vector<Entry> entries_;
  std::vector<Slot> slots_;               // found by the hash; a power of two
  std::array<Sums, kWordPlaces> sums_{};  // follow from the entries, so no file has to hold them
};

}  // namespace Quellex
