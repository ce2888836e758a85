#include "engine/rules/word_table.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <functional>
#include <limits>
#include <tuple>
#include <utility>

#include "engine/base/php_serialize.h"
#include "engine/rules/calibration.h"
#include "engine/rules/way.h"

namespace Quellex {
namespace {

// A word with a higher rank stays longer. From the highest bit down: whether a person taught it, whether it
// was seen more than once, the minute since 1970 in which it was seen last, and where its text lies: the
// later it came, the higher.
uint64_t rankOf(const WordTable::Counts& counts, int32_t minute, size_t offset) {
  const int64_t taught = int64_t{counts.all(WordTable::kHam)} + counts.all(WordTable::kSpam);
  const int64_t own = int64_t{counts.all(WordTable::kOwnHam)} + counts.all(WordTable::kOwnSpam);
  return uint64_t{taught > 0} << 63 | uint64_t{taught + own > kCountsPerMessage} << 62 |
         static_cast<uint64_t>(minute) << 32 | offset;
}
bool isTaught(uint64_t rank) { return rank >> 63; }
int32_t minuteOf(uint64_t rank) { return static_cast<int32_t>(rank >> 32 & INT32_MAX >> 1); }
uint32_t offsetOf(uint64_t rank) { return static_cast<uint32_t>(rank); }
constexpr uint64_t kFree = UINT64_MAX;  // the rank of an entry without a word

struct [[gnu::packed]] Label {
  uint32_t index;  // of the entry that has the text, or had it
  uint16_t length;
};

Label labelAt(const platform::LargeText& texts, size_t offset) {
  Label label;
  std::memcpy(&label, &texts[offset], sizeof label);
  return label;
}

// The rank that has so many below it.
uint64_t nthRank(std::vector<uint64_t> ranks, size_t n) {
  if (n >= ranks.size()) return kFree;
  std::ranges::nth_element(ranks, ranks.begin() + static_cast<ptrdiff_t>(n));
  return ranks[n];
}

WordTable::Amounts unsavedOf(const WordTable::Counts& counts) {
  WordTable::Amounts amounts;
  for (size_t column = 0; column < amounts.size(); ++column) amounts[column] = counts.unsaved(column);
  return amounts;
}

// Seven bits a byte, the lowest first; the eighth says that more follow.
void pack(platform::LargeText& bytes, int32_t number) {
  auto rest = static_cast<uint32_t>(number);
  for (; rest > 0x7F; rest >>= 7) bytes += static_cast<char>(rest | 0x80);
  bytes += static_cast<char>(rest);
}

int32_t unpack(const char*& bytes) {
  uint32_t number = 0;
  for (int shift = 0;; shift += 7) {
    const auto byte = static_cast<uint8_t>(*bytes++);
    number |= uint32_t{byte & 0x7Fu} << shift;
    if (byte <= 0x7F) return static_cast<int32_t>(number);
  }
}

// Two ways seldom share an id. None is a key from 0 to 6, so in the file it can take the place of one.
uint16_t newWay(const WordSet& spam) {
  uint64_t hash = 0;
  for (const auto& word : spam.words()) hash ^= word.hash;
  return static_cast<uint16_t>(hash | 8);
}

// In the file, a word's number of spams has the way of the last one as its key, where that is known. Older
// releases pass over the keys, so they can still read the file.
constexpr size_t kSpamNumber = 1;

// A word has ham, spam and the minute, then its two sorts of ham, then what the engine learnt alone. Zeros at
// the end are left out, but not of a word that was taught as less than a message: see `amountsOf`.
void writeWord(QXPhpWriter& php, std::string_view text, const WordTable::Amounts& counts, int32_t minute,
               uint16_t lastWay) {
  const auto [ham, spam, plain, html, ownHam, ownSpam] = counts;
  const std::array numbers = {ham, spam, minute, plain, html, ownHam, ownSpam};
  const bool isWhole = ownHam == 0 && ownSpam == 0 && ham + spam >= kCountsPerMessage;
  const size_t count = !isWhole ? numbers.size() : plain || html ? 5 : 3;
  php.writeString(text);
  php.open(count);
  for (size_t i = 0; i < count; ++i) {
    php.writeInt(i == kSpamNumber && lastWay != 0 ? lastWay : static_cast<int32_t>(i));
    php.writeInt(numbers[i]);
  }
  php.close();
}

struct WordOfFile {
  std::string_view text;
  uint64_t hash;
  std::array<int32_t, 7> numbers;
  size_t count;
  uint16_t lastWay;
};

// Older files don't tell what the engine learnt alone: they take as taught what counts as a whole message.
WordTable::Amounts amountsOf(const WordOfFile& word) {
  const auto [ham, spam, minute, plain, html, ownHam, ownSpam] = word.numbers;
  if (word.count < word.numbers.size() && ham + spam < kCountsPerMessage) return {0, 0, 0, 0, ham, spam};
  return {ham, spam, plain, html, ownHam, ownSpam};
}

bool readWord(QXPhpReader& php, WordOfFile& word) {
  if (!php.readString(word.text) || word.text.size() > std::numeric_limits<uint16_t>::max() ||
      !php.open(word.count) || word.count > word.numbers.size()) {
    return false;
  }
  word.hash = WordSet::hash(word.text);
  word.numbers = {};
  word.lastWay = 0;
  for (size_t i = 0; i < word.count; ++i) {
    int32_t key;
    if (!php.readInt(key) || !php.readInt(word.numbers[i])) return false;
    if (i == kSpamNumber && key != kSpamNumber) word.lastWay = static_cast<uint16_t>(key);
  }
  return php.close();
}

// Older files have what the reader's provider found among the traits of the build.
constexpr std::string_view kBuild = "build:";
bool isOldFinding(std::string_view word) {
  return word.starts_with(kBuild) && isOfProvider(word.substr(kBuild.size()));
}

bool readKey(QXPhpReader& php, std::string_view key) {
  std::string_view found;
  return php.readString(found) && found == key;
}

}  // namespace

// ---- Places

template <class Word>
void WordTable::prefetch(const std::vector<Word>& words) const {
  for (const Word& word : words) __builtin_prefetch(&buckets_[bucketOf(word.hash)]);
  for (const Word& word : words) {
    const uint32_t first = buckets_[bucketOf(word.hash)].get();
    if (first == kNone) continue;
    __builtin_prefetch(&entries_[first].hash);
    __builtin_prefetch(entries_[first].counts.back());
  }
}

void WordTable::Reader::prefetch(const WordSet& words) const { table_.prefetch(words.words()); }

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
  constexpr size_t kRoomForText = 48;
  const auto alone = places_.claim(QXMutex::Exclusive);
  ranks_.reserve(words);
  texts_.reserve(words * kRoomForText);
  entries_.reserve(words);  // after the ranks, for its capacity speaks for both
  buckets_.assign(std::bit_ceil(words * 2), Watched(kNone));
  for (uint32_t index = 0; index < entries_.size(); ++index) {
    if (ranks_[index] != kFree) link(index);
  }
}

uint32_t WordTable::findOrMake(std::string_view text) {
  return findOrMake(WordSet::hash(text), text, WordSet::placeOf(text));
}

uint32_t WordTable::findOrMake(uint64_t hash, std::string_view text, WordPlace place) {
  uint32_t index = find(hash);
  if (index != kNone) return index;
  if (size() == entries_.capacity()) makeRoom(std::bit_ceil(size() + 1000));
  const size_t offset = texts_.size();
  texts_.resize(offset + sizeof(Label) + text.size());  // the last thing that may lack memory

  if (free_.empty()) {
    index = static_cast<uint32_t>(entries_.size());
    entries_.emplace_back();
    ranks_.emplace_back();
  } else {
    index = free_.back();
    free_.pop_back();
  }
  const Label label{index, static_cast<uint16_t>(text.size())};
  entries_[index] = {hash, {}, {}, place, {}};
  ranks_[index] = rankOf({}, 0, offset);
  std::memcpy(&texts_[offset], &label, sizeof label);
  text.copy(&texts_[offset + sizeof label], text.size());
  link(index);
  return index;
}

// `visit(index, text)`, in the order of arrival.
template <class Visit>
void WordTable::forEachWord(Visit visit) const {
  Label label;
  for (size_t offset = 0; offset < texts_.size(); offset += sizeof label + label.length) {
    label = labelAt(texts_, offset);
    if (offsetOf(ranks_[label.index]) == offset)
      visit(uint32_t{label.index}, std::string_view(texts_.data() + offset + sizeof label, label.length));
  }
}

// ---- Learning

void WordTable::count(uint32_t index, const Amounts& amounts, int32_t minute, uint16_t lastWay,
                      Sums& change) {
  Entry& entry = entries_[index];
  Counts& counts = entry.counts;
  for (size_t column = 0; column < kColumns; ++column) {
    if (amounts[column] == 0) continue;
    const int64_t before = counts.all(column);  // it may be at its limit
    counts.add(column, amounts[column]);
    change[static_cast<size_t>(entry.place)][column] += counts.all(column) - before;
  }
  if (lastWay != 0) entry.lastWay.set(lastWay);
  uint64_t& rank = ranks_[index];
  const bool wasTaught = isTaught(rank);
  rank = rankOf(counts, std::max(minuteOf(rank), minute), offsetOf(rank));
  taught_ += isTaught(rank) && !wasTaught;
  newest_ = std::max(newest_, minute);
}

void WordTable::setBackTo(int32_t minute) {
  if (newest_ <= minute) return;
  for (uint64_t& rank : ranks_) {
    if (rank != kFree && minuteOf(rank) > minute)
      rank -= static_cast<uint64_t>(minuteOf(rank) - minute) << 32;
  }
  newest_ = minute;
}

void WordTable::addToSums(const Sums& change) {
  for (size_t place = 0; place < kWordPlaces; ++place) {
    for (size_t column = 0; column < kColumns; ++column)
      sums_[place][column].set(sums_[place][column].get() + change[place][column]);
  }
}

// Most people sort more wanted mail than spam. There one wanted mail tells less, and fewer spams outweigh it.
// Letters that a person sent teach no headers, so only what arrived counts: all of it has this field.
double WordTable::oddsOfWay() const {
  using calibration::kOddsOfWay;
  const uint32_t index = find(WordSet::hash("field:from"));
  if (index == kNone) return kOddsOfWay;
  const Counts& arrived = entries_[index].counts;
  return std::clamp(kOddsOfWay * arrived.all(kSpam) / std::max(1, arrived.all(kHam)), 1.0, kOddsOfWay);
}

// The one that its header repeats, or a new one. Of several the rarest tells most, and the reader's provider,
// who is no sender, nothing: all mail comes by him.
uint16_t WordTable::wayOf(const WordSet& spam, const std::vector<uint32_t>& indexes) const {
  const double odds = oddsOfWay();
  std::vector<WayWord> header;
  for (const uint32_t index : indexes) {
    const Entry& entry = entries_[index];
    const double spams = entry.counts.all(kSpam);
    if (tellsWay(entry.place) && speaksForSpam(spams, entry.counts.all(kHam), odds) &&
        entry.lastWay.get() != 0)
      header.push_back({entry.lastWay.get(), spams, entry.place});
  }
  std::vector<Way> ways = waysOf(header);
  std::erase_if(ways, [](const Way& way) { return !way.isSender; });
  return ways.empty() ? newWay(spam) : std::ranges::min(ways, {}, &Way::spams).id;
}

void WordTable::add(const WordSet& words, const Amounts& amounts, int32_t minute) {
  std::vector<uint32_t> indexes;
  indexes.reserve(words.size());
  prefetch(words.words());
  for (const auto& word : words.words())
    indexes.push_back(findOrMake(word.hash, words.text(word), word.place));

  const uint16_t lastWay = amounts[kSpam] > 0 ? wayOf(words, indexes) : 0;
  ham_.add(amounts[kHam] + amounts[kOwnHam]);
  spam_.add(amounts[kSpam] + amounts[kOwnSpam]);
  Sums change{};
  for (const uint32_t index : indexes) count(index, amounts, minute, lastWay, change);
  addToSums(change);
  if (amounts[kOwnHam] > 0) ageOwn(kOwnHam, kHam);
  if (amounts[kOwnSpam] > 0) ageOwn(kOwnSpam, kSpam);
}

// What servers wrote stays: it is compared with the number of all messages, to know the receiver's own.
void WordTable::ageOwn(Column own, Column taught) {
  const auto ages = [](WordPlace place) { return !isOfServers(place); };
  int64_t ofEngine = 0, ofPerson = 0;
  for (size_t place = 0; place < kWordPlaces; ++place) {
    if (!ages(static_cast<WordPlace>(place))) continue;
    ofEngine += sums_[place][own].get();
    ofPerson += sums_[place][taught].get();
  }
  const double most = calibration::kMostOwn * static_cast<double>(ofPerson);
  if (most > 0 && static_cast<double>(ofEngine) > most) shrinkTo(0.5, own, ages);
}

// In the places that it concerns. Other processes hear of it by the file alone, so none does it twice.
template <class Concerns>
void WordTable::shrinkTo(double part, Column column, Concerns concerns) {
  Sums change{};
  for (uint32_t index = 0; index < entries_.size(); ++index) {
    Entry& entry = entries_[index];
    const int64_t before = entry.counts.all(column);
    if (before == 0 || ranks_[index] == kFree || !concerns(entry.place)) continue;
    entry.counts.shrinkTo(part, column);
    change[static_cast<size_t>(entry.place)][column] += entry.counts.all(column) - before;
  }
  addToSums(change);
}

void WordTable::addSender(const LearntMessage& wanted, bool isTaught) {
  if (!isTaught && !wanted.isOfPeopleOnList()) return;
  const auto alone = places_.claim(QXMutex::Exclusive);
  isTaught ? senders_.add(wanted) : senders_.addWriter(wanted);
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

void WordTable::trim(size_t limit, size_t mostBytes) {
  constexpr size_t kMostNumbers = 150;  // what a file says of one word beside its text, in bytes
  const size_t bytes = texts_.size() - forgottenText_ + size() * kMostNumbers;
  if (bytes > mostBytes) limit = std::min(limit, size() * mostBytes / bytes);
  const auto mostOf = [](size_t room) { return room - room / 10; };
  const size_t room = std::max(limit - std::min(taught_, limit), limit / 10);
  const size_t staying = taught_ > limit           ? mostOf(limit)
                         : size() - taught_ > room ? taught_ + mostOf(room)
                                                   : size();
  if (size() <= staying) return;
  const std::vector<uint32_t> going = lowestRanking(size() - staying);
  free_.reserve(free_.size() + going.size());  // while nothing has changed yet
  Sums change{};
  for (const uint32_t index : going) {
    const Entry& entry = entries_[index];
    __builtin_prefetch(&buckets_[bucketOf(entry.hash)]);
    for (size_t column = 0; column < kColumns; ++column)
      change[static_cast<size_t>(entry.place)][column] -= entry.counts.all(column);
    forgottenText_ += sizeof(Label) + labelAt(texts_, offsetOf(ranks_[index])).length;
    taught_ -= isTaught(ranks_[index]);
    ranks_[index] = kFree;
  }
  for (const uint32_t index : going) unlink(index);
  addToSums(change);

  places_.claim(QXMutex::Exclusive).release();  // whoever could still see them has left
  free_.insert(free_.end(), going.rbegin(), going.rend());
  if (forgottenText_ * 5 > texts_.size()) packTexts();
}

// In place: every text moves towards the front.
void WordTable::packTexts() {
  size_t end = 0;
  forEachWord([&](uint32_t index, std::string_view text) {
    uint64_t& rank = ranks_[index];
    std::memmove(&texts_[end], &texts_[offsetOf(rank)], sizeof(Label) + text.size());
    rank -= offsetOf(rank) - end;
    end += sizeof(Label) + text.size();
  });
  texts_.resize(end);
  forgottenText_ = 0;
}

// ---- Snapshots

struct WordTable::Snapshot::Word {
  std::string_view text;
  int32_t lastSeen;
  uint16_t lastWay;
  Amounts all, unsaved;
};

WordTable::Snapshot::Snapshot(const WordTable& table)
    : ham_(table.ham_), spam_(table.spam_), senders_(table.senders_), size_(table.size()) {
  words_.reserve(table.texts_.size() * 2);
  table.forEachWord([&](uint32_t index, std::string_view text) {
    pack(words_, static_cast<int32_t>(text.size()));
    words_ += text;
    pack(words_, minuteOf(table.ranks_[index]));
    pack(words_, table.entries_[index].lastWay.get());
    const Counts& counts = table.entries_[index].counts;
    for (size_t column = 0; column < kColumns; ++column) {
      pack(words_, counts.all(column));
      pack(words_, counts.unsaved(column));
    }
  });
}

template <class Visit>
void WordTable::Snapshot::forEachWord(Visit visit) const {
  const char* bytes = words_.data();
  for (size_t i = 0; i < size_; ++i) {
    Word word;
    const auto length = static_cast<size_t>(unpack(bytes));
    word.text = {std::exchange(bytes, bytes + length), length};
    word.lastSeen = unpack(bytes);
    word.lastWay = static_cast<uint16_t>(unpack(bytes));
    for (size_t column = 0; column < kColumns; ++column) {
      word.all[column] = unpack(bytes);
      word.unsaved[column] = unpack(bytes);
    }
    visit(word);
  }
}

// ---- Sharing a file

void WordTable::addUnsaved(const WordTable& learnt) {
  ham_.add(learnt.ham_.unsaved());
  spam_.add(learnt.spam_.unsaved());
  senders_.addAll(learnt.senders_);
  Sums change{};
  learnt.forEachWord([&](uint32_t index, std::string_view text) {
    const Entry& entry = learnt.entries_[index];
    const Amounts unsaved = unsavedOf(entry.counts);
    if (unsaved == Amounts()) return;
    count(findOrMake(entry.hash, text, entry.place), unsaved, minuteOf(learnt.ranks_[index]),
          unsaved[kSpam] > 0 ? entry.lastWay.get() : uint16_t{0}, change);
  });
  addToSums(change);
}

void WordTable::forgetSaved(const Snapshot& saved) {
  ham_.forget(saved.ham_.unsaved());
  spam_.forget(saved.spam_.unsaved());
  saved.forEachWord([this](const Snapshot::Word& word) {
    const uint32_t index = word.unsaved == Amounts() ? kNone : find(WordSet::hash(word.text));
    if (index == kNone) return;
    Counts& counts = entries_[index].counts;  // they may have gone and come anew since
    for (size_t column = 0; column < kColumns; ++column)
      counts.forget(column, std::min(word.unsaved[column], counts.unsaved(column)));
  });
}

void WordTable::swap(WordTable& other) {
  const auto parts = [](WordTable& table) {
    return std::tie(table.ham_, table.spam_, table.senders_, table.entries_, table.buckets_, table.sums_,
                    table.ranks_, table.free_, table.texts_, table.forgottenText_, table.taught_,
                    table.newest_);
  };
  const auto alone = places_.claim(QXMutex::Exclusive);
  auto theirs = parts(other);
  parts(*this).swap(theirs);
}

// ---- The file

void WordTable::Snapshot::write(const TextSink& sink) const {
  constexpr size_t kPiece = 1 << 16;
  std::string text;
  QXPhpWriter php(text);
  php.open(4);
  php.writeString("ham");
  php.writeInt(ham_.all());
  php.writeString("spam");
  php.writeInt(spam_.all());
  php.writeString("words");
  php.open(size_);
  forEachWord([&](const Word& word) {
    writeWord(php, word.text, word.all, word.lastSeen, word.lastWay);
    if (text.size() < kPiece) return;
    sink(text);
    text.clear();
  });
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

// As many as the text holds whole; returns where they end. All are prefetched before the first is entered.
size_t WordTable::readWords(QXPhpReader& php) {
  std::vector<WordOfFile> words;
  size_t end = php.position();
  for (WordOfFile word; readWord(php, word); end = php.position()) words.push_back(word);
  prefetch(words);
  Sums change{};
  for (const WordOfFile& word : words) {
    const uint32_t index = isOldFinding(word.text)
                               ? findOrMake("field:" + std::string(word.text.substr(kBuild.size())))
                               : findOrMake(word.hash, word.text, WordSet::placeOf(word.text));
    count(index, amountsOf(word), word.numbers[2], word.lastWay, change);
    Counts& saved = entries_[index].counts;
    for (size_t column = 0; column < kColumns; ++column) saved.forget(column, saved.unsaved(column));
  }
  addToSums(change);
  return end;
}

bool WordTable::readTail(QXPhpReader& php) {
  if (!php.close()) return false;
  const bool isOld = php.close();
  if (!isOld && !(readKey(php, "senders") && senders_.read(php) && php.close())) return false;
  if (!senders_.knowsConversations()) findConversations();
  if (!senders_.knowsDrafts()) forgetSentLetters();
  return true;
}

// Older files don't tell letters that a person sent from mail that arrived. Where they are nearly all of his
// wanted mail, only what it says can be trusted.
void WordTable::forgetSentLetters() {
  const auto wantedWith = [this](std::string_view word) {
    const uint32_t index = find(WordSet::hash(word));
    return index == kNone ? 0 : entries_[index].counts.all(kHam);
  };
  if (wantedWith("field:received") * calibration::kLeastOdds >= wantedWith("field:from")) return;
  senders_ = {};
  for (const Column column : {kHam, kSpam, kPlainHam, kHtmlHam, kOwnHam, kOwnSpam})
    shrinkTo(0, column, [](WordPlace place) { return !isSaid(place); });
}

// For files that don't tell who wrote them: as few senders as can have written them all.
void WordTable::findConversations() {
  constexpr std::string_view kSender = "sender:";
  std::vector<std::pair<int32_t, std::string_view>> senders;
  int32_t conversations = 0;  // every message has some word in common with the others
  forEachWord([&](uint32_t index, std::string_view text) {
    const Counts& counts = entries_[index].counts;
    const int32_t count = counts.all(kHam) - counts.all(kPlainHam) - counts.all(kHtmlHam);
    conversations = std::max(conversations, count);
    if (count > 0 && text.starts_with(kSender) && text.find('@') != text.npos)
      senders.emplace_back(count, text);
  });
  std::ranges::sort(senders, std::greater());
  for (const auto& [count, text] : senders) {
    if (conversations <= 0) break;
    senders_.addFound(text.substr(kSender.size()));
    conversations -= count;
  }
}

bool WordTable::read(const TextSource& source, std::string* behind) {
  std::string rest;  // begins with what could not be read: it is cut off, or the tail, or damaged
  bool headRead = false;
  const bool whole = source([&](std::string_view piece) {
    QXPhpReader php(rest += piece);
    headRead = headRead || readHead(php);
    if (headRead) rest.erase(0, readWords(php));
  });
  QXPhpReader php(rest);
  if (!whole || !headRead || !readTail(php)) return false;
  if (behind) *behind = rest.substr(php.position());
  return true;
}

}  // namespace Quellex
