#pragma once

#include <algorithm>
#include <array>
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "engine/base/data_file.h"
#include "engine/base/mutex.h"
#include "engine/rules/count.h"
#include "engine/rules/store_file.h"
#include "engine/rules/wanted_senders.h"
#include "engine/rules/word_set.h"
#include "platform/large_blocks.h"

namespace Quellex {

// Words with their counts: hundreds of thousands in a few megabytes. A Content of SharedStore.
//
// One thread at a time may use it, and beside that one any number of Readers. They go on while it learns
// and forgets, and may see a part of a lesson.
class WordTable {
 public:
  // What a person taught stands apart from what the engine learnt alone. His wanted mail that is no
  // conversation counts twice: as ham, and in the column of its sort.
  enum Column { kHam, kSpam, kPlainHam, kHtmlHam, kOwnHam, kOwnSpam, kColumns };
  using Amounts = std::array<int32_t, kColumns>;  // in fifteenths of a message

  // Of a word. There are so many that all but the first two columns are small: after two thousand messages of
  // a sort, or thirty thousand lessons of the engine's own, one more says nothing new.
  class Counts {
   public:
    int32_t all(size_t column) const {
      return column < kLarge ? large_[column].all() : small_[column - kLarge].all();
    }
    int32_t unsaved(size_t column) const {
      return column < kLarge ? large_[column].unsaved() : small_[column - kLarge].unsaved();
    }
    void add(size_t column, int32_t amount) {
      column < kLarge ? large_[column].add(amount) : small_[column - kLarge].add(amount);
    }
    void shrinkTo(double part, size_t column) {
      column < kLarge ? large_[column].shrinkTo(part) : small_[column - kLarge].shrinkTo(part);
    }
    void forget(size_t column, int32_t saved) {
      column < kLarge ? large_[column].forget(saved) : small_[column - kLarge].forget(saved);
    }
    const void* back() const { return &small_.back(); }

   private:
    static constexpr size_t kLarge = 2;
    std::array<Count, kLarge> large_;
    std::array<SmallCount, kColumns - kLarge> small_;
  };

  struct Entry {
    uint64_t hash;              // of the text, as WordSet::hash gives it; stands for the word
    Watched<uint32_t> next;     // in its bucket
    Watched<uint16_t> lastWay;  // by which the last spam with it came that a person sorted; 0: not known
    WordPlace place;
    Counts counts;
  };

  // While one lives, nothing moves and no word takes another's place. Keep it as short as a lock.
  class Reader {
   public:
    explicit Reader(const WordTable& table) : table_(table), claim_(table.places_.claim(QXMutex::Shared)) {}

    // Of all messages.
    int32_t ham() const { return table_.ham_.all(); }
    int32_t spam() const { return table_.spam_.all(); }
    const WantedSenders& senders() const { return table_.senders_; }
    double oddsOfWay() const { return table_.oddsOfWay(); }
    // Of all words of this place that the table holds.
    std::array<int64_t, kColumns> sums(size_t place) const {
      std::array<int64_t, kColumns> sums;
      std::ranges::transform(table_.sums_[place], sums.begin(), &Watched<int64_t>::get);
      return sums;
    }

    // Brings the words near the processor. Who finds many is faster after it: most of the time is
    // waiting for memory.
    void prefetch(const WordSet& words) const;
    // Null when there is no such word.
    const Entry* find(uint64_t hash) const {
      const uint32_t index = table_.find(hash);
      return index == kNone ? nullptr : &table_.entries_[index];
    }

   private:
    const WordTable& table_;
    QXMutex::Claim claim_;
  };

  // Counts a message and its words, which appear when they are not there. When memory runs out, nothing is
  // counted.
  void add(const WordSet& words, const Amounts& amounts, int32_t minute);
  // Of wanted mail that the engine learnt alone, only those count who write to a known list.
  void addSender(const LearntMessage& wanted, bool isTaught = true);

  // For a clock that was ahead: no word was seen after this minute. Else what was learnt meanwhile would stay
  // for good, and push out what comes now.
  void setBackTo(int32_t minute);

  // When a person taught more words than the limit, leaves nine tenths of it: words seen once go first, the
  // oldest before others. The engine's own words have the room that his leave, or a tenth of the limit.
  // The same holds for the bytes of a file, which could not be read again beyond gzbf::maxText.
  void trim(size_t limit, size_t mostBytes = gzbf::maxText / 5 * 4);

  size_t size() const { return entries_.size() - free_.size(); }
  size_t taught() const { return taught_; }  // words that a person taught

  // What a file needs of a table, at one moment.
  class Snapshot {
   public:
    explicit Snapshot(const WordTable& table);
    void write(const TextSink& sink) const;

   private:
    friend class WordTable;
    struct Word;

    template <class Visit>
    void forEachWord(Visit visit) const;

    Count ham_, spam_;
    WantedSenders senders_;
    size_t size_;
    platform::LargeText words_;  // packed, for a second table would double the program's memory
  };

  void addUnsaved(const WordTable& learnt);
  void forgetSaved(const Snapshot& saved);
  // Into a new table, which has no Readers yet.
  bool read(const TextSource& source, std::string* behind = nullptr);
  // `other` has no Readers.
  void swap(WordTable& other);

 private:
  static constexpr uint32_t kNone = UINT32_MAX;
  using Sums = std::array<std::array<int64_t, kColumns>, kWordPlaces>;

  size_t bucketOf(uint64_t hash) const { return hash & (buckets_.size() - 1); }
  uint32_t find(uint64_t hash) const {
    uint32_t index = buckets_[bucketOf(hash)].get();
    while (index != kNone && entries_[index].hash != hash) index = entries_[index].next.get();
    return index;
  }
  template <class Word>
  void prefetch(const std::vector<Word>& words) const;

  // How many times more spam than wanted mail must have had a word by which a way is known.
  double oddsOfWay() const;
  uint16_t wayOf(const WordSet& spam, const std::vector<uint32_t>& indexes) const;
  uint32_t findOrMake(uint64_t hash, std::string_view text, WordPlace place);
  uint32_t findOrMake(std::string_view text);
  void count(uint32_t index, const Amounts& amounts, int32_t minute, uint16_t lastWay, Sums& change);
  void addToSums(const Sums& change);
  // Halves what the engine learnt alone when that is much beside what a person taught. Else each new message
  // would say less than the one before, and a new wave of spam nothing.
  void ageOwn(Column own, Column taught);
  template <class Concerns>
  void shrinkTo(double part, Column column, Concerns concerns);
  void link(uint32_t index);
  void unlink(uint32_t index);
  void makeRoom(size_t words);
  std::vector<uint32_t> lowestRanking(size_t count) const;
  template <class Visit>
  void forEachWord(Visit visit) const;
  void packTexts();

  bool readHead(QXPhpReader& php);
  size_t readWords(QXPhpReader& php);
  bool readTail(QXPhpReader& php);
  void findConversations();
  void forgetSentLetters();

  // ---- What Readers see
  mutable QXMutex places_;  // theirs together; claimed alone to move anything, or to know that they have left
  Count ham_, spam_;
  WantedSenders senders_;
  platform::LargeVector<Entry> entries_;
  // The first entry of each; a power of two.
  platform::LargeVector<Watched<uint32_t>> buckets_{1, Watched(kNone)};
  // These follow from the entries, so no file has to hold them.
  std::array<std::array<Watched<int64_t>, kColumns>, kWordPlaces> sums_{};

  // ---- What they don't
  platform::LargeVector<uint64_t> ranks_;  // of the entries, and apart from them, for trimming reads them all
  std::vector<uint32_t> free_;             // entries without a word
  platform::LargeText texts_;              // in the order of their arrival, each behind a Label
  size_t forgottenText_ = 0;               // bytes of them
  size_t taught_ = 0;
  int32_t newest_ = 0;  // the last minute of any word
};

}  // namespace Quellex
