#include "engine/rules/word_set.h"

#include <algorithm>
#include <array>
#include <functional>
#include <limits>

#include "engine/base/text.h"

namespace Quellex {
namespace {

// Stored in the histories; in the order of WordPlace.
constexpr std::array<std::string_view, kWordPlaces> kPlaces = {
    "text:", "pair:", "subject:", "sender:", "recipient:", "relay:", "field:", "charset:", "link:", "build:"};

constexpr size_t kFirstSlots = 1024;  // enough for most messages

}  // namespace

WordSet::WordSet() : slots_(kFirstSlots) {
  words_.reserve(kFirstSlots / 2);
  texts_.reserve(kFirstSlots * 8);
}

uint64_t WordSet::hash(std::string_view text) { return std::hash<std::string_view>()(text); }

WordPlace WordSet::placeOf(std::string_view text) {
  const auto found =
      std::ranges::find_if(kPlaces, [&](std::string_view place) { return text.starts_with(place); });
  return found == kPlaces.end() ? WordPlace::text : static_cast<WordPlace>(found - kPlaces.begin());
}

void WordSet::add(WordPlace place, std::string_view text, std::string_view second) {
  const size_t offset = texts_.size();
  texts_ += kPlaces[static_cast<size_t>(place)];
  texts_ += text;
  if (!second.empty()) {
    texts_ += ' ';
    texts_ += second;
  }
  for (size_t i = offset; i < texts_.size(); ++i) texts_[i] = lowerCase(texts_[i]);
  const std::string_view word = std::string_view(texts_).substr(offset);
  const uint64_t wordHash = hash(word);

  size_t slot = wordHash & (slots_.size() - 1);
  for (; slots_[slot]; slot = (slot + 1) & (slots_.size() - 1)) {
    if (words_[slots_[slot] - 1].hash == wordHash) {
      texts_.resize(offset);
      return;
    }
  }
  if (word.size() > std::numeric_limits<uint16_t>::max()) {
    texts_.resize(offset);
    return;
  }
  words_.push_back({wordHash, static_cast<uint32_t>(offset), static_cast<uint16_t>(word.size()), place});
  slots_[slot] = static_cast<uint32_t>(words_.size());
  if (words_.size() * 2 > slots_.size()) grow();
}

void WordSet::grow() {
  slots_.assign(slots_.size() * 2, 0);
  for (size_t i = 0; i < words_.size(); ++i) {
    size_t slot = words_[i].hash & (slots_.size() - 1);
    while (slots_[slot]) slot = (slot + 1) & (slots_.size() - 1);
    slots_[slot] = static_cast<uint32_t>(i + 1);
  }
}

}  // namespace Quellex
