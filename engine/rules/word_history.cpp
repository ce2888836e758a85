#include "engine/rules/word_history.h"

#include <algorithm>
#include <cmath>

#include "engine/base/clock.h"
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

// A list adds its header fields and its footer to each mail. As long as too few people are known who write
// there, they would turn the `spam` that came through it on all of them. So many spams a word may have from
// the list.
double spamOfList(double spam, const Familiarity& list, const Tally& sender) {
  using namespace calibration;
  const bool isKnown = list.share() == 1 || spam <= kSpamForWriter * static_cast<double>(list.senders);
  return isKnown || sender.spam > kMostSpamOfSender ? 0 : spam;
}

Tally withoutList(Tally tally, double spamOfList) {
  const bool isOfList = tally.spam > spamOfList / 2;  // it stands in most of that spam
  if (isOfList) tally.spam = std::max(tally.spam - spamOfList, 0.0);
  return tally;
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
    if (isTaught && ham > 0) table.addSender(message);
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
  const auto tallyOfWord = [&](WordPlace place, const std::string& word) {
    const auto* counts = table.find(WordSet::hash(word));
    return counts ? tallyAt(place, *counts) : Tally();
  };
  const double ofList = message.isOfPeopleOnList()
                            ? spamOfList(tallyOfWord(WordPlace::field, "field:list " + message.list).spam,
                                         table.senders().familiarity(message),
                                         tallyOfWord(WordPlace::sender, "sender:" + message.from))
                            : 0;
  table.prefetch(message.words);
  for (const auto& word : message.words.words()) {
    const auto* counts = table.find(word.hash);
    if (!counts) continue;
    if (isOfReceiver(word.place, *counts, table.spam())) continue;
    result.words.push_back({&word, withoutList(tallyAt(word.place, *counts), ofList)});
  }
  return result;
}

}  // namespace Quellex
