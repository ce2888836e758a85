#include <dlfcn.h>
#include <gtest/gtest.h>

#include <new>
#include <utility>

#include "engine/rules/word_table.h"

namespace {
thread_local int allocationsUntilFailure = 0;  // none fails at 0
}

// Lets one allocation fail. All others go to the operator that this one hides, which may be a sanitizer's.
void* operator new(std::size_t bytes) {
  static const auto hidden = reinterpret_cast<void* (*)(std::size_t)>(::dlsym(RTLD_NEXT, "_Znwm"));
  if (allocationsUntilFailure > 0 && --allocationsUntilFailure == 0) throw std::bad_alloc();
  return hidden(bytes);
}

namespace Quellex {
namespace {

constexpr int kWords = 700;

// The words are long, so that the texts grow at other times than the entries. The header tells a way.
WordSet wordsOf(int lesson) {
  WordSet words;
  for (const char* field : {"a", "b", "c", "d"}) words.add(WordPlace::field, field);
  words.add(WordPlace::sender, "shop.example");
  for (int i = 0; i < kWords; ++i)
    words.add(WordPlace::text, std::to_string(lesson * kWords + i) + std::string(60, 'x'));
  return words;
}

// Learns the lessons while one allocation fails. False when they need fewer allocations.
bool learnAndFail(WordTable& table, const std::vector<WordSet>& lessons, int failingAllocation) {
  allocationsUntilFailure = failingAllocation;
  for (const WordSet& words : lessons) {
    try {
      table.add(words, {0, 15}, 1);
      table.trim(2 * kWords);
    } catch (const std::bad_alloc&) {
    }
  }
  return std::exchange(allocationsUntilFailure, 0) == 0;
}

TEST(WordTable, StaysWholeWhereverMemoryRunsOut) {
  const std::vector lessons = {wordsOf(0), wordsOf(1), wordsOf(2), wordsOf(3)};
  for (int failing = 1;; ++failing) {
    SCOPED_TRACE(failing);
    WordTable table, again;
    if (!learnAndFail(table, lessons, failing)) {
      EXPECT_GT(failing, 10);
      break;
    }
    std::string text;
    WordTable::Snapshot(table).write([&](std::string_view piece) { text += piece; });
    ASSERT_TRUE(again.read(sourceOf(text)));
    ASSERT_EQ(again.size(), table.size());
    {
      const WordTable::Reader reader(table);
      ASSERT_EQ(reader.find(WordSet::hash("field:a"))->counts.all(WordTable::kSpam), reader.spam());
    }
    table.trim(0);
    ASSERT_EQ(WordTable::Reader(table).sums(static_cast<size_t>(WordPlace::text))[WordTable::kSpam], 0);
  }
}

}  // namespace
}  // namespace Quellex
