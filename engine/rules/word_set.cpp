#include "engine/rules/word_set.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <limits>
#include <random>

#include "engine/base/text.h"

namespace Quellex {
namespace {

// Stored in the histories; in the order of WordPlace.
constexpr std::array<std::string_view, kWordPlaces> kPlaces = {
    "text:", "pair:", "subject:", "sender:", "recipient:", "relay:", "field:", "charset:", "link:", "build:"};

constexpr size_t kFirstWords = 1024;  // enough for most messages
constexpr size_t kFirstBytes = 12 * kFirstWords;
constexpr size_t kSlotsPerWord = 4;  // so that most words find theirs at the first try
constexpr size_t kBlock = 16;

// In whole blocks, each of which is a few instructions. So up to a block behind the text is changed too.
void lowerBlocks(char* text, size_t length) {
  for (char* block = text; block < text + length; block += kBlock) {
    for (size_t i = 0; i < kBlock; ++i) block[i] = lowerCase(block[i]);
  }
}

uint64_t eightBytesAt(const char* bytes) {
  uint64_t number;
  std::memcpy(&number, bytes, sizeof number);
  return number;
}

// Every bit of the number reaches every bit of the result.
uint64_t mixed(uint64_t number) {
  const auto product = __extension__ static_cast<unsigned __int128>(number) * 0x9E3779B97F4A7C15;
  return static_cast<uint64_t>(product) ^ static_cast<uint64_t>(product >> 64);
}

// Another one in each process: else a sender could choose words that all share one place in a table.
uint64_t randomNumber() {
  std::random_device random;
  return uint64_t{random()} << 32 | random();
}
const uint64_t kStart = randomNumber();

}  // namespace

// Eight bytes at a time; the last eight may overlap those before.
uint64_t WordSet::hash(std::string_view text) {
  uint64_t sum = mixed(kStart ^ text.size());
  uint64_t last = 0;
  if (text.size() < sizeof last) {
    for (const char c : text) last = last << 8 | static_cast<uint8_t>(c);
  } else {
    const size_t lastAt = text.size() - sizeof last;
    for (size_t at = 0; at < lastAt; at += sizeof last) sum = mixed(sum ^ eightBytesAt(&text[at]));
    last = eightBytesAt(&text[lastAt]);
  }
  return mixed(mixed(sum ^ last));
}

WordPlace WordSet::placeOf(std::string_view text) {
  const auto found =
      std::ranges::find_if(kPlaces, [&](std::string_view place) { return text.starts_with(place); });
  return found == kPlaces.end() ? WordPlace::text : static_cast<WordPlace>(found - kPlaces.begin());
}

// Behind the words that are kept.
std::string_view WordSet::spell(WordPlace place, std::string_view text, std::string_view second) {
  const std::string_view prefix = kPlaces[static_cast<size_t>(place)];
  const size_t room = used_ + prefix.size() + text.size() + 1 + second.size() + kBlock;
  if (room > texts_.size()) texts_.resize(std::max(2 * room, kFirstBytes));
  char* const start = &texts_[used_];
  char* end = std::copy(text.begin(), text.end(), std::copy(prefix.begin(), prefix.end(), start));
  if (!second.empty()) {
    *end++ = ' ';
    end = std::copy(second.begin(), second.end(), end);
  }
  const std::string_view word(start, end);
  lowerBlocks(start, word.size());
  return word;
}

void WordSet::add(WordPlace place, std::string_view text, std::string_view second) {
  const std::string_view word = spell(place, text, second);
  if (word.size() > std::numeric_limits<uint16_t>::max()) return;
  const uint64_t wordHash = hash(word);

  if (words_.size() * kSlotsPerWord >= slots_.size()) grow();
  size_t slot = wordHash & (slots_.size() - 1);
  for (; slots_[slot]; slot = (slot + 1) & (slots_.size() - 1)) {
    if (words_[slots_[slot] - 1].hash == wordHash) return;
  }
  words_.push_back({wordHash, static_cast<uint32_t>(used_), static_cast<uint16_t>(word.size()), place});
  used_ += word.size();
  slots_[slot] = static_cast<uint32_t>(words_.size());
}

void WordSet::grow() {
  words_.reserve(std::max(2 * words_.size(), kFirstWords));
  slots_.assign(std::max(2 * slots_.size(), kFirstWords * kSlotsPerWord), 0);
  for (size_t i = 0; i < words_.size(); ++i) {
    size_t slot = words_[i].hash & (slots_.size() - 1);
    while (slots_[slot]) slot = (slot + 1) & (slots_.size() - 1);
    slots_[slot] = static_cast<uint32_t>(i + 1);
  }
}

}  // namespace Quellex
