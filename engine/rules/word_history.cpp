#include "engine/rules/word_history.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <map>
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

// The spams with this text; none when wanted mail has had it, too.
Spams spamsAlone(const std::vector<KnownWord>& words, const std::string& text) {
  const auto hashOf = [](const KnownWord& known) { return known.word->hash; };
  const auto known = std::ranges::find(words, WordSet::hash(text), hashOf);
  return known == words.end() || known->tally.ham > 0 ? Spams() : spamsOf(*known);
}

// Whether the message came by a list on which people write, and nothing but spam of it was sorted. A
// spammer's own list is none of these: all its spam has the sender's domain.
bool isOfUnknownList(const std::vector<KnownWord>& words, const LearntMessage& message) {
  if (!message.isOfPeopleOnList()) return false;
  const Spams ofList = spamsAlone(words, "field:list " + message.list);
  const std::string domain = message.from.substr(message.from.find('@') + 1);
  return ofList != Spams() && ofList != spamsAlone(words, "sender:" + domain);
}

// What hands mail on, such as a list, a website's form or a club's address, adds words of its own to each
// message. As long as a person has sorted nothing but spam of it, they would mark whoever writes there. But
// words that only the same spams have had are one witness, however many they are. So they say nothing when
// they stand all over the header, unless the message is that spam again.
void silenceFrames(std::vector<KnownWord>& words, const WordTable::Reader& table,
                   const LearntMessage& message) {
  const bool isOfList = isOfUnknownList(words, message);
  const auto isSuspect = [isOfList](const KnownWord& known) {
    // Older files don't tell the last spam. What they hold is silent on lists alone, as it was before.
    const bool isOfFew = known.lastSpam != 0 && known.tally.spam <= calibration::kFewSpams;
    return known.tally.ham == 0 && (isOfList || isOfFew);
  };
  std::map<Spams, uint32_t> places;  // of the header, a bit for each
  for (const KnownWord& known : words) {
    const WordPlace place = known.word->place;
    if (isOfHeader(place) && isSuspect(known)) places[spamsOf(known)] |= 1U << static_cast<int>(place);
  }
  for (const auto& [spams, ofFrame] : places) {
    if (std::popcount(ofFrame) < calibration::kPlacesOfFrame) continue;
    const uint16_t spam = spams.first;
    const auto repeated = std::ranges::count_if(words, [spam](const KnownWord& known) {
      return known.lastSpam == spam && isPhrase(known.word->place);
    });
    if (static_cast<double>(repeated) > calibration::kPartOfRepeated * table.phrasesOf(spam)) continue;
    for (KnownWord& known : words) {
      if (known.lastSpam == spam && isSuspect(known)) known.tally = {};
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
  silenceFrames(result.words, table, message);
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
