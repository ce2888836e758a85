#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "engine/rules/store_file.h"

namespace Quellex {

// Words with their counts: hundreds of thousands in a few megabytes.
class WordTable {
 public:
  struct Entry {
    uint64_t hash;  // of the text, as WordSet::hash gives it; stands for the word
    uint32_t offset;
    int32_t length;
    int32_t ham;  // in fifteenths of a message, as spam
    int32_t spam;
    int32_t lastSeen;  // minutes since 1970
  };

  // Null when there is no such word.
  const Entry* find(uint64_t hash) const;
  // Fetches what `find` will look at. Most of its time is waiting for memory.
  void prefetch(uint64_t hash) const {
    if (!slots_.empty()) __builtin_prefetch(&slots_[hash & (slots_.size() - 1)]);
  }

  // Adds to the word's counts; a new word begins with none.
  void count(uint64_t hash, std::string_view text, int32_t ham, int32_t spam, int32_t now);

  // When there are more words than the limit, leaves nine tenths of it: words seen once
  // go first, the oldest before others.
  void trim(size_t limit);

  const std::vector<Entry>& entries() const { return entries_; }
  std::string_view text(const Entry& entry) const {
    return {texts_.data() + entry.offset, static_cast<size_t>(entry.length)};
  }
  size_t size() const { return entries_.size(); }

 private:
  struct Slot {
    uint32_t tag = 0;    // part of the hash, so that most strangers are told apart here
    uint32_t entry = 0;  // its index + 1; 0: free
  };
  static uint32_t tagOf(uint64_t hash) { return static_cast<uint32_t>(hash >> 32); }

  size_t slotOf(uint64_t hash) const;
  void index(size_t slots);

  std::string texts_;
  std::vector<Entry> entries_;
  std::vector<Slot> slots_;  // found by the hash; a power of two
};

// What the word history holds; a Content of SharedStore.
struct WordCounts {
  int32_t ham = 0;  // all messages, in fifteenths
  int32_t spam = 0;
  WordTable words;

  void add(const WordCounts& learnt);
  void write(const TextSink& sink) const;
  bool read(std::string_view text);
};

}  // namespace Quellex
