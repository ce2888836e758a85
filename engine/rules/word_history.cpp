#include "engine/rules/word_history.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "engine/base/clock.h"
#include "engine/base/log.h"
#include "engine/rules/calibration.h"

namespace Quellex {
namespace {

// With fewer words nothing could be learnt. Who sets such a limit has slipped, and must not lose his lessons.
constexpr int32_t kLeastWordLimit = 1000;

// By how much counts what the engine learnt alone.
struct OwnWeight {
  double ham = 0;
  double spam = 0;
};

// It comes on top of what a person taught, as the same part of that for both kinds. Else whatever is new
// would speak for the kind of which the engine learns more. And no more than a part, or whoever sends enough
// mail would choose what counts. `sums` is a place's, by column.
template <class Sums>
OwnWeight ownWeightOf(const Sums& sums) {
  const auto partOf = [&](size_t own, size_t taught) {
    return sums[taught] > 0 ? static_cast<double>(sums[own]) / static_cast<double>(sums[taught]) : 0;
  };
  const double ham = partOf(WordTable::kOwnHam, WordTable::kHam);
  const double spam = partOf(WordTable::kOwnSpam, WordTable::kSpam);
  if (ham <= 0 || spam <= 0) return {};
  const double part = std::min({ham, spam, calibration::kOwnPart});
  return {part / ham, part / spam};
}

// `amount(column)` gives counts.
template <class Amount>
Tally tallyOf(MailSort sort, OwnWeight own, Amount amount) {
  const auto messages = [&](size_t column) {
    return static_cast<double>(amount(column)) / kCountsPerMessage;
  };
  Tally tally{messages(WordTable::kHam) + own.ham * messages(WordTable::kOwnHam),
              messages(WordTable::kSpam) + own.spam * messages(WordTable::kOwnSpam)};
  if (sort == MailSort::html) tally.hamOfSort = messages(WordTable::kHtmlHam);
  if (sort == MailSort::plain) tally.hamOfSort = messages(WordTable::kPlainHam);
  return tally;
}

// What is less than half a message is chance. Not std::round, which would be three calls for each word.
Tally inWholeMessages(const Tally& tally) {
  const auto whole = [](double messages) {
    return static_cast<double>(static_cast<int64_t>(messages + 0.5));
  };
  return {whole(tally.ham), whole(tally.spam), whole(tally.hamOfSort)};
}

// What nearly all spam carries was added by the receiver's own server. Wanted mail that was sorted before he
// moved there lacks it, so it would speak against all that arrives.
bool isOfReceiver(WordPlace place, const WordTable::Counts& counts, int32_t spam) {
  const int32_t inSpam = counts.all(WordTable::kSpam) + counts.all(WordTable::kOwnSpam);
  return isOfServers(place) && inSpam > calibration::kPartOfReceiver * spam;
}

using KnownWord = QXWordHistory::KnownWord;

// The last spam with a word and their number. Words that agree in both have had the same spams.
using Spams = std::pair<uint16_t, double>;
Spams spamsOf(const KnownWord& known) { return {known.lastSpam, known.tally.spam}; }

// The spams from the domain of the message's sender; none when wanted mail came from there, too.
Spams spamsOfSender(const std::vector<KnownWord>& words, const LearntMessage& message) {
  const uint64_t domain = WordSet::hash("sender:" + message.from.substr(message.from.find('@') + 1));
  const auto known = std::ranges::find_if(words, [&](const KnownWord& w) { return w.word->hash == domain; });
  return known == words.end() || known->tally.ham > 0 ? Spams() : spamsOf(*known);
}

// Whether the message says nothing of its own: spam has had all its pairs of words. Its links may be new, but
// not all that it says.
bool isSpamAgain(const std::vector<KnownWord>& words, const LearntMessage& message) {
  const auto pairs = std::ranges::count(message.words.words(), WordPlace::pair, &WordSet::Word::place);
  int pairsOfSpam = 0, linksOfSpam = 0;
  for (const auto& [word, tally, lastSpam] : words) {
    pairsOfSpam += tally.spam > 0 && word->place == WordPlace::pair;
    linksOfSpam += tally.spam > 0 && word->place == WordPlace::link;
  }
  return pairsOfSpam == pairs && pairsOfSpam + linksOfSpam > 0;
}

// What hands mail on, such as a website's form, a mailing list or the reader's own provider, writes words of
// its own into each message. Where a person has sorted little but spam that came this way, they would mark
// whoever writes there. So they say nothing:
//
// 1. A way is known by several words that the same spams have had, in at least two of three places: among the
//    senders, the recipients and the header's fields. But who has sent much spam and nothing else hands
//    nothing on: a spammer's newsletters would pass for ever.
// 2. Its own may be what came with the last of these spams, or with no more spams than the way. A way that is
//    no sender, such as the reader's provider, writes nothing into the text.
void silenceWays(std::vector<KnownWord>& words, const LearntMessage& message) {
  if (isSpamAgain(words, message)) return;
  const auto speaksForSpam = [&message](const KnownWord& known) {
    // Older files don't tell the last spam. What they hold is silent on lists alone, as it was before.
    return known.tally.spam > known.tally.ham && (known.lastSpam != 0 || message.isOfPeopleOnList());
  };
  std::vector<std::pair<Spams, WordPlace>> header;
  for (const KnownWord& known : words) {
    if (tellsWay(known.word->place) && speaksForSpam(known))
      header.emplace_back(spamsOf(known), known.word->place);
  }
  std::ranges::sort(header);  // so the words of a way stand together, and its senders come first

  const Spams ofSender = spamsOfSender(words, message);  // before any word is silent
  for (auto way = header.begin(), next = way; way != header.end(); way = next) {
    const auto [spams, firstPlace] = *way;
    const auto [last, count] = spams;
    next = std::ranges::upper_bound(way, header.end(), spams, {}, &std::pair<Spams, WordPlace>::first);
    if (next - way < calibration::kWordsOfWay || std::prev(next)->second == firstPlace) continue;
    if (count > calibration::kFewSpams && spams == ofSender) continue;
    const bool writesText = firstPlace == WordPlace::sender;
    for (KnownWord& known : words) {
      const bool cameWithLast = last != 0 && known.lastSpam == last;
      const bool mayBeItsOwn = cameWithLast || known.tally.spam <= count;
      if (mayBeItsOwn && speaksForSpam(known) && (writesText || !isSaid(known.word->place))) known.tally = {};
    }
  }
}

}  // namespace

std::shared_ptr<const QXWordHistory> QXWordHistory::fromText(std::string_view text, QXLog& log) {
  auto history = std::make_shared<QXWordHistory>(log);
  history->isGlobal_ = true;
  bool good = false;
  history->store_.learn([&](WordTable& table) { good = table.read(sourceOf(text)); });
  return good ? history : nullptr;
}

bool QXWordHistory::train(const LearntMessage& message, MessageKind kind, int weight, int score) {
  const auto now = static_cast<int32_t>(getTimeOfDay().seconds / 60);
  const int32_t limit = wordLimit_;
  return learn(message, kind, countsFor(weight, score), [&](WordTable& table, int32_t ham, int32_t spam) {
    const bool isTaught = weight >= kCountsPerMessage;
    WordTable::Amounts amounts{};
    amounts[isTaught ? WordTable::kHam : WordTable::kOwnHam] = ham;
    amounts[isTaught ? WordTable::kSpam : WordTable::kOwnSpam] = spam;
    if (isTaught && message.sort == MailSort::html) amounts[WordTable::kHtmlHam] = ham;
    if (isTaught && message.sort == MailSort::plain) amounts[WordTable::kPlainHam] = ham;
    table.setBackTo(now);
    table.add(message.words, amounts, now);
    if (ham > 0) table.addSender(message, isTaught);
    table.trim(limit < kLeastWordLimit ? std::max(table.taught(), size_t{kLeastWordLimit})
                                       : static_cast<size_t>(limit));
  });
}

void QXWordHistory::setWordLimit(int32_t words) {
  if (wordLimit_.exchange(words) == words || words >= kLeastWordLimit) return;
  log_.alarm("max_word_entries = " + std::to_string(words) +
             " is too low. The engine keeps what it was taught.");
}

MessageTotals QXWordHistory::totals() const {
  const auto table = reader();
  return {wholeMessages(table.ham()), wholeMessages(table.spam())};
}

QXWordHistory::Lookup QXWordHistory::lookUp(const LearntMessage& message) const {
  Lookup result;
  result.words.reserve(message.words.size());
  const auto table = reader();
  std::array<OwnWeight, kWordPlaces> own;
  for (size_t place = 0; place < kWordPlaces; ++place) {
    const auto sums = table.sums(place);
    own[place] = ownWeightOf(sums);
    result.places[place] = tallyOf(message.sort, {}, [&](size_t column) { return sums[column]; });
  }
  const auto tallyAt = [&](WordPlace place, const WordTable::Counts& counts) {
    return inWholeMessages(tallyOf(message.sort, own[static_cast<size_t>(place)],
                                   [&](size_t column) { return counts.all(column); }));
  };
  table.prefetch(message.words);
  for (const auto& word : message.words.words()) {
    const WordTable::Entry* entry = table.find(word.hash);
    if (!entry || isOfReceiver(word.place, entry->counts, table.spam())) continue;
    result.words.push_back({&word, tallyAt(word.place, entry->counts), entry->lastSpam.get()});
  }
  silenceWays(result.words, message);
  return result;
}

void QXWordHistory::accumulate(ProbabilityProducts& products, const WordSet& words, const TextSet& excluded,
                               QXLog* log) const {
  constexpr double kSilent = 0.1 + 1e-12;  // a word of 0.4 or 0.6 says nothing, whatever was rounded
  const auto table = reader();
  const auto countOf = [](const WordTable::Counts& counts, size_t taught, size_t own) {
    return wholeMessages(counts.all(taught) + counts.all(own));
  };
  for (const auto& word : words.words()) {
    const WordTable::Entry* entry = table.find(word.hash);
    if (!entry) continue;
    const double p = robinsonProbability(countOf(entry->counts, WordTable::kHam, WordTable::kOwnHam),
                                         countOf(entry->counts, WordTable::kSpam, WordTable::kOwnSpam),
                                         wholeMessages(table.ham()), wholeMessages(table.spam()));
    if (std::fabs(p - 0.5) < kSilent) continue;
    const bool isExcluded = p > 0.5 && excluded.contains(words.text(word));
    if (!isExcluded) accumulateProbability(products, p);
    if (!log || log->verboseLevel() < 8) continue;
    const char* label = isGlobal() ? "Global" : "Local";
    const std::string text(words.text(word));
    if (isExcluded) {
      debugLog(*log, 8, "Excluding %s Word hit --%s-- %g\n", label, text.c_str(), p);
    } else {
      debugLog(*log, 8, "%s Word hit --%s-- %g, P %g, PExp %d, Q %g, QExp %d\n", label, text.c_str(), p,
               products.hamProduct, products.hamExponent, products.spamProduct, products.spamExponent);
    }
  }
}

}  // namespace Quellex
