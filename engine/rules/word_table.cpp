#include "engine/rules/word_table.h"

#include <algorithm>
#include <bit>
#include <limits>
#include <tuple>
#include <utility>

#include "engine/base/php_serialize.h"

namespace Quellex {
namespace {

// A word with a higher rank stays longer. From the highest bit down: whether it was seen more than once,
// the minute since 1970 in which it was seen last, and the number of its arrival in the table.
uint64_t rankOf(const WordTable::Counts& counts, int32_t minute, uint32_t arrival) {
  const int64_t seen = int64_t{counts[WordTable::kHam].all()} + counts[WordTable::kSpam].all();
  return uint64_t{seen > kCountsPerMessage} << 63 | static_cast<uint64_t>(minute) << 32 | arrival;
}
int32_t minuteOf(uint64_t rank) { return static_cast<int32_t>(rank >> 32 & INT32_MAX); }
uint32_t arrivalOf(uint64_t rank) { return static_cast<uint32_t>(rank); }
constexpr uint64_t kFree = UINT64_MAX;  // the rank of an entry without a word

// The rank that has so many below it.
uint64_t nthRank(std::vector<uint64_t> ranks, size_t n) {
  if (n >= ranks.size()) return kFree;
  std::ranges::nth_element(ranks, ranks.begin() + static_cast<ptrdiff_t>(n));
  return ranks[n];
}

WordTable::Amounts unsavedOf(const WordTable::Counts& counts) {
  WordTable::Amounts amounts;
  std::ranges::transform(counts, amounts.begin(), &Count::unsaved);
  return amounts;
}

bool readKey(QXPhpReader& php, std::string_view key) {
  std::string_view found;
  return php.readString(found) && found == key;
}

}  // namespace

// ---- Places

void WordTable::announce(const WordSet& words) const {
  for (const auto& word : words.words()) __builtin_prefetch(&buckets_[bucketOf(word.hash)]);
  for (const auto& word : words.words()) {
    const uint32_t first = buckets_[bucketOf(word.hash)].get();
    if (first == kNone) continue;
    __builtin_prefetch(&entries_[first].hash);
    __builtin_prefetch(&entries_[first].length);
  }
}

// Readers find the entry from here on, so it must be whole.
void WordTable::link(uint32_t index) {
  auto& first = buckets_[bucketOf(entries_[index].hash)];
  entries_[index].next.set(first.get());
  first.set(index);
}

// A Reader who stands on the entry still finds his way from there.
void WordTable::unlink(uint32_t index) {
  auto* link = &buckets_[bucketOf(entries_[index].hash)];
  while (link->get() != index) link = &entries_[link->get()].next;
  link->set(entries_[index].next.get());
}

void WordTable::makeRoom(size_t words) {
  constexpr size_t kRoomForText = 32;
  const auto alone = places_.claim(QXMutex::Exclusive);
  entries_.reserve(words);
  ranks_.reserve(words);
  texts_.reserve(words * kRoomForText);
  buckets_.assign(std::bit_ceil(words * 2), Watched(kNone));
  for (uint32_t index = 0; index < entries_.size(); ++index) {
    if (ranks_[index] != kFree) link(index);
  }
}

uint32_t WordTable::findOrMake(uint64_t hash, std::string_view text, WordPlace place) {
  uint32_t index = find(hash);
  if (index != kNone) return index;
  if (free_.empty()) {
    if (entries_.size() == entries_.capacity()) makeRoom(std::bit_ceil(entries_.size() + 1000));
    index = static_cast<uint32_t>(entries_.size());
    entries_.emplace_back();
    ranks_.emplace_back();
  } else {
    index = free_.back();
    free_.pop_back();
  }
  entries_[index] = {hash, {}, static_cast<uint32_t>(texts_.size()), {}, static_cast<uint16_t>(text.size()),
                     place};
  ranks_[index] = rankOf({}, 0, arrivals_++);
  texts_ += text;
  link(index);
  return index;
}

// ---- Learning

void WordTable::count(uint32_t index, const Amounts& amounts, int32_t minute, Sums& change) {
  Entry& entry = entries_[index];
  for (size_t column = 0; column < kColumns; ++column) {
    if (amounts[column] == 0) continue;
    Count& count = entry.counts[column];
    const int64_t before = count.all();  // it may be at its limit
    count.add(amounts[column]);
    change[static_cast<size_t>(entry.place)][column] += count.all() - before;
  }
  uint64_t& rank = ranks_[index];
  rank = rankOf(entry.counts, std::max(minuteOf(rank), minute), arrivalOf(rank));
}

void WordTable::addToSums(const Sums& change) {
  for (size_t place = 0; place < kWordPlaces; ++place) {
    for (size_t column = 0; column < kColumns; ++column)
      sums_[place][column].set(sums_[place][column].get() + change[place][column]);
  }
}

void WordTable::add(const WordSet& words, const Amounts& amounts, int32_t minute) {
  ham_.add(amounts[kHam]);
  spam_.add(amounts[kSpam]);
  Sums change{};
  announce(words);
  for (const auto& word : words.words())
    count(findOrMake(word.hash, words.text(word), word.place), amounts, minute, change);
  addToSums(change);
}

void WordTable::addSender(MailSort sort, std::string_view address) {
  const auto alone = places_.claim(QXMutex::Exclusive);
  senders_.add(sort, address);
}

// ---- Forgetting

// So many entries, of those that have a word.
std::vector<uint32_t> WordTable::lowestRanking(size_t count) const {
  const auto upTo = [this](uint64_t limit) {
    std::vector<uint32_t> found;
    for (uint32_t index = 0; index < ranks_.size(); ++index) {
      if (ranks_[index] <= limit && ranks_[index] != kFree) found.push_back(index);
    }
    return found;
  };
  // A sample nearly always spares the sorting of all others.
  constexpr size_t kStep = 61;
  std::vector<uint64_t> ranks;
  for (size_t index = 0; index < ranks_.size(); index += kStep) ranks.push_back(ranks_[index]);
  std::vector<uint32_t> lowest = upTo(nthRank(ranks, (count + count / 4) / kStep + 1));
  if (lowest.size() < count) lowest = upTo(kFree);

  ranks.clear();
  for (const uint32_t index : lowest) ranks.push_back(ranks_[index]);
  const uint64_t staying = nthRank(std::move(ranks), count);
  std::erase_if(lowest, [&](uint32_t index) { return ranks_[index] >= staying; });
  return lowest;
}

void WordTable::trim(size_t limit) {
  if (size() <= limit) return;
  const std::vector<uint32_t> going = lowestRanking(size() - (limit - limit / 10));
  Sums change{};
  for (const uint32_t index : going) {
    const Entry& entry = entries_[index];
    __builtin_prefetch(&buckets_[bucketOf(entry.hash)]);
    for (size_t column = 0; column < kColumns; ++column)
      change[static_cast<size_t>(entry.place)][column] -= entry.counts[column].all();
    forgottenText_ += entry.length;
    ranks_[index] = kFree;
  }
  for (const uint32_t index : going) unlink(index);
  addToSums(change);

  places_.claim(QXMutex::Exclusive).release();  // whoever could still see them has left
  free_.insert(free_.end(), going.rbegin(), going.rend());
  if (forgottenText_ * 3 > texts_.size()) packTexts();
}

void WordTable::packTexts() {
  platform::LargeText packed;
  packed.reserve(texts_.capacity());
  for (uint32_t index = 0; index < entries_.size(); ++index) {
    if (ranks_[index] == kFree) continue;
    Entry& entry = entries_[index];
    packed += text(entry);
    entry.offset = static_cast<uint32_t>(packed.size() - entry.length);
  }
  texts_ = std::move(packed);
  forgottenText_ = 0;
}

// ---- Sharing a file

void WordTable::addUnsaved(const WordTable& learnt) {
  ham_.add(learnt.ham_.unsaved());
  spam_.add(learnt.spam_.unsaved());
  senders_.addAll(learnt.senders_);
  Sums change{};
  for (uint32_t index = 0; index < learnt.entries_.size(); ++index) {
    const Entry& entry = learnt.entries_[index];
    const uint64_t rank = learnt.ranks_[index];
    const Amounts unsaved = unsavedOf(entry.counts);
    if (rank != kFree && unsaved != Amounts())
      count(findOrMake(entry.hash, learnt.text(entry), entry.place), unsaved, minuteOf(rank), change);
  }
  addToSums(change);
}

void WordTable::forgetSaved(const Snapshot& saved) {
  ham_.forget(saved.ham_.unsaved());
  spam_.forget(saved.spam_.unsaved());
  for (const Snapshot::Word& word : saved.words_) {
    // Its place may have gone to another word since.
    if (arrivalOf(ranks_[word.index]) != word.arrival || unsavedOf(word.counts) == Amounts()) continue;
    for (size_t column = 0; column < kColumns; ++column)
      entries_[word.index].counts[column].forget(word.counts[column].unsaved());
  }
}

void WordTable::swap(WordTable& other) {
  const auto parts = [](WordTable& table) {
    return std::tie(table.ham_, table.spam_, table.senders_, table.entries_, table.buckets_, table.sums_,
                    table.ranks_, table.free_, table.arrivals_, table.texts_, table.forgottenText_);
  };
  const auto alone = places_.claim(QXMutex::Exclusive);
  auto theirs = parts(other);
  parts(*this).swap(theirs);
}

// ---- The file. A word has ham, spam and the minute, then its two sorts of ham unless both are 0.

WordTable::Snapshot::Snapshot(const WordTable& table)
    : ham_(table.ham_), spam_(table.spam_), senders_(table.senders_), texts_(table.texts_) {
  words_.reserve(table.size());
  for (uint32_t index = 0; index < table.entries_.size(); ++index) {
    const Entry& entry = table.entries_[index];
    if (const uint64_t rank = table.ranks_[index]; rank != kFree)
      words_.push_back({index, arrivalOf(rank), minuteOf(rank), entry.offset, entry.length, entry.counts});
  }
}

void WordTable::Snapshot::writeWord(QXPhpWriter& php, const Word& word) const {
  const auto& [ham, spam, plain, html] = word.counts;
  const std::array numbers = {ham.all(), spam.all(), word.lastSeen, plain.all(), html.all()};
  const size_t count = plain.all() || html.all() ? numbers.size() : 3;
  php.writeString({texts_.data() + word.offset, word.length});
  php.open(count);
  for (size_t i = 0; i < count; ++i) {
    php.writeInt(static_cast<int32_t>(i));
    php.writeInt(numbers[i]);
  }
  php.close();
}

void WordTable::Snapshot::write(const TextSink& sink) const {
  // In the order of their arrival, which the file has no other place for.
  platform::LargeVector<std::pair<uint32_t, uint32_t>> order;
  order.reserve(words_.size());
  for (uint32_t i = 0; i < words_.size(); ++i) order.emplace_back(words_[i].arrival, i);
  std::ranges::sort(order);

  constexpr size_t kPiece = 1 << 16;
  std::string text;
  QXPhpWriter php(text);
  php.open(4);
  php.writeString("ham");
  php.writeInt(ham_.all());
  php.writeString("spam");
  php.writeInt(spam_.all());
  php.writeString("words");
  php.open(words_.size());
  for (const auto& [arrival, i] : order) {
    writeWord(php, words_[i]);
    if (text.size() >= kPiece) {
      sink(text);
      text.clear();
    }
  }
  php.close();
  php.writeString("senders");
  senders_.write(php);
  php.close();
  sink(text);
}

bool WordTable::readHead(QXPhpReader& php) {
  constexpr size_t kMostBelieved = 1 << 18;
  size_t count;
  int32_t ham, spam;
  if (!php.open(count) || !readKey(php, "ham") || !php.readInt(ham) || !readKey(php, "spam") ||
      !php.readInt(spam) || !readKey(php, "words") || !php.open(count)) {
    return false;
  }
  ham_ = Count(ham);
  spam_ = Count(spam);
  makeRoom(std::bit_ceil(std::min(count, kMostBelieved)));
  return true;
}

bool WordTable::readWord(QXPhpReader& php, Sums& change) {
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
  if (!php.close()) return false;

  const auto [ham, spam, minute, plain, html] = numbers;
  const uint32_t index = findOrMake(WordSet::hash(word), word, WordSet::placeOf(word));
  this->count(index, {ham, spam, plain, html}, minute, change);
  for (Count& saved : entries_[index].counts) saved.forget(saved.unsaved());
  return true;
}

bool WordTable::readTail(QXPhpReader& php) {
  if (!php.close()) return false;
  if (php.close()) return true;  // older files have no senders
  return readKey(php, "senders") && senders_.read(php) && php.close();
}

bool WordTable::read(const TextSource& source) {
  std::string rest;  // begins with what could not be read: it is cut off, or the tail, or damaged
  bool headRead = false;
  Sums change{};
  const bool whole = source([&](std::string_view piece) {
    QXPhpReader php(rest += piece);
    if (!headRead && !(headRead = readHead(php))) return;
    size_t done = php.position();
    while (readWord(php, change)) done = php.position();
    rest.erase(0, done);
  });
  addToSums(change);
  QXPhpReader php(rest);
  return whole && headRead && readTail(php);
}

}  // namespace Quellex
