#include "engine/rules/word_history.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "engine/base/clock.h"
#include "engine/base/log.h"
#include "engine/rules/calibration.h"
#include "engine/rules/way.h"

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

// Whether the message says nothing of its own: spam has had all its pairs of words. Its links may be new, but
// not all that it says.
bool isSpamAgain(const std::vector<KnownWord>& words, const LearntMessage& message) {
  const auto pairs = std::ranges::count(message.words.words(), WordPlace::pair, &WordSet::Word::place);
  int pairsOfSpam = 0, linksOfSpam = 0;
  for (const auto& [word, tally, lastWay] : words) {
    pairsOfSpam += tally.spam > 0 && word->place == WordPlace::pair;
    linksOfSpam += tally.spam > 0 && word->place == WordPlace::link;
  }
  return pairsOfSpam == pairs && pairsOfSpam + linksOfSpam > 0;
}

// Whether much spam and nothing else came by the way, always in the same name. What hands mail on names the
// writer, too, or his domain.
bool isSpammer(const Way& way, const std::vector<KnownWord>& words, const LearntMessage& message) {
  if (way.spams <= calibration::kFewSpams) return false;
  const auto isNameOrDomain = [&message](const WordSet::Word& word) {
    return word.place == WordPlace::sender && message.words.text(word).find('@') == std::string::npos;
  };
  auto otherNames = std::ranges::count_if(message.words.words(), isNameOrDomain);
  for (const auto& [word, tally, lastWay] : words) {
    if (!isNameOrDomain(*word)) continue;
    // A first name vouches for nobody: many share it.
    if (tally.ham > 0 && message.words.text(*word).find('.') != std::string::npos) return false;
    otherNames -= way.mayWrite(lastWay, tally.spam);
  }
  return otherNames == 0;
}

// Where a person has sorted little but spam that came by a way, what it writes into each message would mark
// whoever writes there. So that says nothing. Where headers differ, a way is told twice, by the words of all
// its spams and by those of a few, and the second counts even when the first looks like a spammer.
void silenceWays(std::vector<Way> ways, std::vector<KnownWord>& words, const LearntMessage& message,
                 double odds) {
  if (isSpamAgain(words, message)) return;
  std::erase_if(ways, [&](const Way& way) { return isSpammer(way, words, message); });
  for (KnownWord& known : words) {
    const auto mayWriteIt = [&known](const Way& way) {
      return way.mayWrite(known.lastWay, known.tally.spam);
    };
    if (speaksForSpam(known.tally.spam, known.tally.ham, odds) && std::ranges::any_of(ways, mayWriteIt))
      known.tally = {};
  }
}

// Whether the list has brought wanted mail, too.
bool bringsWanted(const WordTable::Reader& table, const std::string& list, double odds) {
  const WordTable::Entry* entry = list.empty() ? nullptr : table.find(WordSet::hash("field:list " + list));
  return entry &&
         !speaksForSpam(entry->counts.all(WordTable::kSpam), entry->counts.all(WordTable::kHam), odds);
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
  const double odds = table.oddsOfWay();
  std::vector<WayWord> header;
  for (const auto& word : message.words.words()) {
    const WordTable::Entry* entry = table.find(word.hash);
    if (!entry) continue;
    const Tally tally = tallyAt(word.place, entry->counts);
    const uint16_t lastWay = entry->lastWay.get();
    // Older files don't tell the way. What they hold is silent on lists alone, as it was before.
    if (tellsWay(word.place) && speaksForSpam(tally.spam, tally.ham, odds) &&
        (lastWay != 0 || message.isOfPeopleOnList()))
      header.push_back({lastWay, tally.spam, word.place});
    // What nearly all spam has may tell a way, but says nothing itself.
    if (!isOfReceiver(word.place, entry->counts, table.spam()))
      result.words.push_back({&word, tally, lastWay});
  }
  std::vector<Way> ways = waysOf(header);
  // Wanted mail has shown what such a list writes. What else is its own, as the fields of new software are,
  // is in most of its spams, and rarer words are a spammer's.
  if (ways.size() > 1 && bringsWanted(table, message.list, odds))
    ways = {std::ranges::max(ways, {}, &Way::spams)};
  silenceWays(std::move(ways), result.words, message, odds);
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
