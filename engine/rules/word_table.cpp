#include "engine/rules/word_table.h"

#include <algorithm>
#include <utility>

#include "engine/base/php_serialize.h"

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

WordTable::Entry& WordTable::operator()(uint64_t hash, std::string_view text) {
  if (entries_.size() * 3 >= slots_.size() * 2) index(std::max<size_t>(slots_.size() * 2, 1024));
  Slot& slot = slots_[slotOf(hash)];
  if (!slot.entry) {
    entries_.push_back(
        {hash, static_cast<uint32_t>(texts_.size()), static_cast<int32_t>(text.size()), {}, {}, 0});
    texts_ += text;
    slot = {tagOf(hash), static_cast<uint32_t>(entries_.size())};
  }
  return entries_[slot.entry - 1];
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
    const bool firstOnce = int64_t{first.ham.all()} + first.spam.all() <= kCountsPerMessage;
    const bool secondOnce = int64_t{second.ham.all()} + second.spam.all() <= kCountsPerMessage;
    if (firstOnce != secondOnce) return secondOnce;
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
    end += static_cast<size_t>(entry.length);
    entries_[i] = entry;
  }
  entries_.resize(kept);
  texts_.resize(end);
  index(slots_.size());
}

void WordTable::addUnsaved(const WordTable& learnt) {
  ham.add(learnt.ham.unsaved());
  spam.add(learnt.spam.unsaved());
  for (const Entry& entry : learnt.entries_) {
    if (entry.ham.unsaved() == 0 && entry.spam.unsaved() == 0) continue;
    Entry& own = (*this)(entry.hash, learnt.text(entry));
    own.ham.add(entry.ham.unsaved());
    own.spam.add(entry.spam.unsaved());
    own.lastSeen = std::max(own.lastSeen, entry.lastSeen);
  }
}

void WordTable::forgetSaved(const WordTable& saved) {
  ham.forget(saved.ham.unsaved());
  spam.forget(saved.spam.unsaved());
  for (const Entry& entry : saved.entries_) {
    if (entry.ham.unsaved() == 0 && entry.spam.unsaved() == 0) continue;
    if (const Entry* own = find(entry.hash)) {
      Entry& known = entries_[static_cast<size_t>(own - entries_.data())];
      known.ham.forget(entry.ham.unsaved());
      known.spam.forget(entry.spam.unsaved());
    }
  }
}

void WordTable::write(const TextSink& sink) const {
  constexpr size_t kPiece = 1 << 16;
  std::string text;
  QXPhpWriter php(text);
  php.open(3);
  php.writeString("ham");
  php.writeInt(ham.all());
  php.writeString("spam");
  php.writeInt(spam.all());
  php.writeString("words");
  php.open(entries_.size());
  for (const Entry& entry : entries_) {
    php.writeString(this->text(entry));
    php.open(3);
    for (int32_t i = 0; const int32_t number : {entry.ham.all(), entry.spam.all(), entry.lastSeen}) {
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

bool WordTable::read(std::string_view text) {
  QXPhpReader php(text);
  std::string_view name;
  size_t count;
  int32_t hamSeen, spamSeen;
  if (!php.open(count) || !php.readString(name) || name != "ham" || !php.readInt(hamSeen) ||
      !php.readString(name) || name != "spam" || !php.readInt(spamSeen) || !php.readString(name) ||
      name != "words" || !php.open(count)) {
    return false;
  }
  ham = Count(hamSeen);
  spam = Count(spamSeen);
  while (!php.close()) {
    int32_t index, lastSeen;
    if (!php.readString(name) || !php.open(count) || !php.readInt(index) || !php.readInt(hamSeen) ||
        !php.readInt(index) || !php.readInt(spamSeen) || !php.readInt(index) || !php.readInt(lastSeen) ||
        !php.close()) {
      return false;
    }
    Entry& entry = (*this)(WordSet::hash(name), name);
    entry.ham = Count(hamSeen);
    entry.spam = Count(spamSeen);
    entry.lastSeen = lastSeen;
  }
  return php.close();
}

}  // namespace Quellex
