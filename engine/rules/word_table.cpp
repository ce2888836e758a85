#include "engine/rules/word_table.h"

#include <algorithm>
#include <limits>
#include <utility>

#include "engine/base/php_serialize.h"

namespace Quellex {
namespace {

WordTable::Amounts unsavedOf(const WordTable::Entry& entry) {
  WordTable::Amounts amounts;
  std::ranges::transform(entry.counts, amounts.begin(), &Count::unsaved);
  return amounts;
}

bool isSeenOnce(const WordTable::Entry& entry) {
  return int64_t{entry.counts[WordTable::kHam].all()} + entry.counts[WordTable::kSpam].all() <=
         kCountsPerMessage;
}

bool readKey(QXPhpReader& php, std::string_view key) {
  std::string_view found;
  return php.readString(found) && found == key;
}

}  // namespace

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

void WordTable::announce(const std::vector<WordSet::Word>& words) const {
  if (slots_.empty()) return;
  const size_t mask = slots_.size() - 1;
  for (const auto& word : words) __builtin_prefetch(&slots_[word.hash & mask]);
  for (const auto& word : words) {
    size_t slot = word.hash & mask;
    while (slots_[slot].entry && slots_[slot].tag != tagOf(word.hash)) slot = (slot + 1) & mask;
    if (slots_[slot].entry) __builtin_prefetch(&entries_[slots_[slot].entry - 1]);
  }
}

WordTable::Entry& WordTable::entryOf(uint64_t hash, std::string_view text) {
  if (entries_.size() * 3 >= slots_.size() * 2) index(std::max<size_t>(slots_.size() * 2, 1024));
  Slot& slot = slots_[slotOf(hash)];
  if (!slot.entry) {
    entries_.push_back({hash, static_cast<uint32_t>(texts_.size()), static_cast<uint16_t>(text.size()),
                        WordSet::placeOf(text)});
    texts_ += text;
    slot = {tagOf(hash), static_cast<uint32_t>(entries_.size())};
  }
  return entries_[slot.entry - 1];
}

void WordTable::add(uint64_t hash, std::string_view text, const Amounts& amounts, int32_t minute) {
  Entry& entry = entryOf(hash, text);
  entry.lastSeen = std::max(entry.lastSeen, minute);
  Sums& sums = sums_[static_cast<size_t>(entry.place)];
  for (size_t i = 0; i < kColumns; ++i) {
    sums[i] -= entry.counts[i].all();  // a count may be at its limit
    entry.counts[i].add(amounts[i]);
    sums[i] += entry.counts[i].all();
  }
}

void WordTable::sumUp() {
  sums_ = {};
  for (const Entry& entry : entries_) {
    for (size_t i = 0; i < kColumns; ++i) sums_[static_cast<size_t>(entry.place)][i] += entry.counts[i].all();
  }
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
  const auto goesLater = [this](uint32_t a, uint32_t b) {
    const Entry& first = entries_[a];
    const Entry& second = entries_[b];
    if (isSeenOnce(first) != isSeenOnce(second)) return isSeenOnce(second);
    if (first.lastSeen != second.lastSeen) return first.lastSeen > second.lastSeen;
    return a > b;  // within a minute: what was learnt later
  };
  std::vector<uint32_t> order(entries_.size());
  for (size_t i = 0; i < order.size(); ++i) order[i] = static_cast<uint32_t>(i);
  const size_t kept = limit - limit / 10;
  std::nth_element(order.begin(), order.begin() + static_cast<ptrdiff_t>(kept), order.end(), goesLater);
  order.resize(kept);
  std::sort(order.begin(), order.end());

  // In place: every entry and every text moves towards the front.
  size_t end = 0;
  for (size_t i = 0; i < kept; ++i) {
    Entry entry = entries_[order[i]];
    std::copy_n(texts_.begin() + entry.offset, entry.length, texts_.begin() + static_cast<ptrdiff_t>(end));
    entry.offset = static_cast<uint32_t>(end);
    end += entry.length;
    entries_[i] = entry;
  }
  entries_.resize(kept);
  texts_.resize(end);
  index(slots_.size());
  sumUp();
}

void WordTable::addUnsaved(const WordTable& learnt) {
  ham.add(learnt.ham.unsaved());
  spam.add(learnt.spam.unsaved());
  senders.addAll(learnt.senders);
  for (const Entry& entry : learnt.entries_) {
    const Amounts unsaved = unsavedOf(entry);
    if (unsaved != Amounts()) add(entry.hash, learnt.text(entry), unsaved, entry.lastSeen);
  }
}

void WordTable::forgetSaved(const WordTable& saved) {
  ham.forget(saved.ham.unsaved());
  spam.forget(saved.spam.unsaved());
  for (const Entry& entry : saved.entries_) {
    const Amounts amounts = unsavedOf(entry);
    if (amounts == Amounts() || !find(entry.hash)) continue;
    Entry& own = entryOf(entry.hash, saved.text(entry));
    for (size_t i = 0; i < kColumns; ++i) own.counts[i].forget(amounts[i]);
  }
}

// ---- The file. A word has ham, spam and the minute, then its two sorts of ham unless both are 0.

void WordTable::writeEntry(QXPhpWriter& php, const Entry& entry) const {
  const auto& [allHam, allSpam, plain, html] = entry.counts;
  const std::array numbers = {allHam.all(), allSpam.all(), entry.lastSeen, plain.all(), html.all()};
  const size_t count = plain.all() || html.all() ? numbers.size() : 3;
  php.writeString(text(entry));
  php.open(count);
  for (size_t i = 0; i < count; ++i) {
    php.writeInt(static_cast<int32_t>(i));
    php.writeInt(numbers[i]);
  }
  php.close();
}

bool WordTable::readEntry(QXPhpReader& php) {
  std::string_view word;
  size_t count;
  std::array<int32_t, 5> numbers{};
  if (!php.readString(word) || word.size() > std::numeric_limits<uint16_t>::max() || !php.open(count) ||
      count > numbers.size()) {
    return false;
  }
  for (size_t i = 0; i < count; ++i) {
    int32_t index;
    if (!php.readInt(index) || !php.readInt(numbers[i])) return false;
  }
  const auto [allHam, allSpam, minute, plain, html] = numbers;
  Entry& entry = entryOf(WordSet::hash(word), word);
  entry.counts = {Count(allHam), Count(allSpam), Count(plain), Count(html)};
  entry.lastSeen = minute;
  return php.close();
}

void WordTable::write(const TextSink& sink) const {
  constexpr size_t kPiece = 1 << 16;
  std::string text;
  QXPhpWriter php(text);
  php.open(4);
  php.writeString("ham");
  php.writeInt(ham.all());
  php.writeString("spam");
  php.writeInt(spam.all());
  php.writeString("words");
  php.open(entries_.size());
  for (const Entry& entry : entries_) {
    writeEntry(php, entry);
    if (text.size() >= kPiece) {
      sink(text);
      text.clear();
    }
  }
  php.close();
  php.writeString("senders");
  senders.write(php);
  php.close();
  sink(text);
}

bool WordTable::read(std::string_view text) {
  QXPhpReader php(text);
  size_t count;
  int32_t hamSeen, spamSeen;
  if (!php.open(count) || !readKey(php, "ham") || !php.readInt(hamSeen) || !readKey(php, "spam") ||
      !php.readInt(spamSeen) || !readKey(php, "words") || !php.open(count)) {
    return false;
  }
  ham = Count(hamSeen);
  spam = Count(spamSeen);
  while (!php.close()) {
    if (!readEntry(php)) return false;
  }
  sumUp();
  if (php.close()) return true;  // older files have no senders
  return readKey(php, "senders") && senders.read(php) && php.close();
}

}  // namespace Quellex
