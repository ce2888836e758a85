#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "engine/rules/count.h"
#include "engine/rules/store_file.h"
#include "engine/rules/word_set.h"

namespace Quellex {

// Words with their counts: hundreds of thousands in a few megabytes. A Content of SharedStore.
class WordTable {
 public:
  struct Entry {
    uint64_t hash;  // of the text, as WordSet::hash gives it; stands for the word
    uint32_t offset;
    int32_t length;
    Count ham;  // in fifteenths of a message, as spam
    Count spam;
    int32_t lastSeen;  // minutes since 1970
  };

  // Of all messages.
  Count ham;
  Count spam;

  // Null when there is no such word.
  const Entry* find(uint64_t hash) const;
  // Who finds many words is faster when all of them have been announced before: most of the
  // time is waiting for memory.
  void announce(const std::vector<WordSet::Word>& words) const;

  // The entry of a word, which appears without counts when it is not there.
  Entry& operator()(uint64_t hash, std::string_view text);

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

  std::string_view text(const Entry& entry) const {
    return {texts_.data() + entry.offset, static_cast<size_t>(entry.length)};
  }
  size_t slotOf(uint64_t hash) const;
  void index(size_t slots);

  std::string texts_;
  std::vector<Entry> entries_;
  std::vector<Slot> slots_;  // found by the hash; a power of two
};

}  // namespace Quellex
