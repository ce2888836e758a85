#include "engine/rules/word_table.h"

#include <algorithm>
#include <limits>

#include "engine/base/php_serialize.h"
#include "engine/rules/counters.h"
#include "engine/rules/word_set.h"

namespace Quellex {

size_t WordTable::slotOf(uint64_t hash) const {
  size_t slot = hash & (slots_.size() - 1);
  while (slots_[slot].entry &&
         (slots_[slot].tag != tagOf(hash) || entries_[slots_[slot].entry - 1].hash != hash)) {
    slot = (slot + 1) & (slots_.size() - 1);
  }
  return slot;
}

const WordTable::Entry* WordTable::find(uint64_t hash) const {
  if (slots_.empty()) return nullptr;
  const uint32_t found = slots_[slotOf(hash)].entry;
  return found ? &entries_[found - 1] : nullptr;
}

void WordTable::count(uint64_t hash, std::string_view text, int32_t ham, int32_t spam, int32_t now) {
  if (entries_.size() * 3 >= slots_.size() * 2) index(std::max<size_t>(slots_.size() * 2, 1024));
  Slot& slot = slots_[slotOf(hash)];
  if (!slot.entry) {
    if (texts_.size() + text.size() > std::numeric_limits<uint32_t>::max()) return;
    entries_.push_back(
        {hash, static_cast<uint32_t>(texts_.size()), static_cast<int32_t>(text.size()), 0, 0, now});
    texts_ += text;
    slot = {tagOf(hash), static_cast<uint32_t>(entries_.size())};
  }
  Entry& entry = entries_[slot.entry - 1];
  entry.ham = addCounts(entry.ham, ham);
  entry.spam = addCounts(entry.spam, spam);
  entry.lastSeen = std::max(entry.lastSeen, now);
}

void WordTable::index(size_t slots) {
  slots_.assign(slots, {});
  for (size_t i = 0; i < entries_.size(); ++i) {
    const uint64_t hash = entries_[i].hash;
    slots_[slotOf(hash)] = {tagOf(hash), static_cast<uint32_t>(i + 1)};
  }
}

void WordTable::trim(size_t limit) {
  if (entries_.size() <= limit) return;
  // Later entries were learnt later, which settles the order within one minute.
  std::vector<uint32_t> order(entries_.size());
  for (size_t i = 0; i < order.size(); ++i) order[i] = static_cast<uint32_t>(i);
  const auto goesLater = [this](uint32_t a, uint32_t b) {
    const Entry& first = entries_[a];
    const Entry& second = entries_[b];
    const bool firstOnce = first.ham + int64_t{first.spam} <= kCountsPerMessage;
    const bool secondOnce = second.ham + int64_t{second.spam} <= kCountsPerMessage;
    if (firstOnce != secondOnce) return secondOnce;
    if (first.lastSeen != second.lastSeen) return first.lastSeen > second.lastSeen;
    return a > b;
  };
  const size_t kept = limit - limit / 10;
  std::nth_element(order.begin(), order.begin() + static_cast<ptrdiff_t>(kept), order.end(), goesLater);
  order.resize(kept);
  std::sort(order.begin(), order.end());

  WordTable rest;
  rest.entries_.reserve(limit);
  for (const uint32_t i : order) {
    Entry entry = entries_[i];
    const std::string_view word = text(entry);
    entry.offset = static_cast<uint32_t>(rest.texts_.size());
    rest.texts_ += word;
    rest.entries_.push_back(entry);
  }
  rest.index(slots_.size());
  *this = std::move(rest);
}

void WordCounts::add(const WordCounts& learnt) {
  ham = addCounts(ham, learnt.ham);
  spam = addCounts(spam, learnt.spam);
  for (const auto& entry : learnt.words.entries()) {
    words.count(entry.hash, learnt.words.text(entry), entry.ham, entry.spam, entry.lastSeen);
  }
}

void WordCounts::write(const TextSink& sink) const {
  constexpr size_t kPiece = 1 << 16;
  std::string text;
  QXPhpWriter php(text);
  php.open(3);
  php.writeString("ham");
  php.writeInt(ham);
  php.writeString("spam");
  php.writeInt(spam);
  php.writeString("words");
  php.open(words.size());
  for (const auto& entry : words.entries()) {
    php.writeString(words.text(entry));
    php.open(3);
    for (int32_t i = 0; const int32_t number : {entry.ham, entry.spam, entry.lastSeen}) {
      php.writeInt(i++);
      php.writeInt(number);
    }
    php.close();
    if (text.size() >= kPiece) {
      sink(text);
      text.clear();
    }
  }
  php.close();
  php.close();
  sink(text);
}

bool WordCounts::read(std::string_view text) {
  QXPhpReader php(text);
  std::string_view name;
  size_t count;
  if (!php.open(count) || !php.readString(name) || name != "ham" || !php.readInt(ham) ||
      !php.readString(name) || name != "spam" || !php.readInt(spam) || !php.readString(name) ||
      name != "words" || !php.open(count)) {
    return false;
  }
  while (!php.close()) {
    std::string_view word;
    int32_t index, wordHam, wordSpam, lastSeen;
    if (!php.readString(word) || !php.open(count) || !php.readInt(index) || !php.readInt(wordHam) ||
        !php.readInt(index) || !php.readInt(wordSpam) || !php.readInt(index) || !php.readInt(lastSeen) ||
        !php.close()) {
      return false;
    }
    words.count(WordSet::hash(word), word, wordHam, wordSpam, lastSeen);
  }
  return php.close();
}

}  // namespace Quellex
