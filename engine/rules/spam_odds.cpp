#include "engine/rules/spam_odds.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "engine/base/log.h"
#include "engine/base/text.h"
#include "engine/rules/calibration.h"

namespace Quellex {
namespace {

constexpr size_t kGroups = calibration::kPointsPerLogOdds.size();

// In the order of WordPlace.
constexpr std::array<EvidenceGroup, kWordPlaces> kGroupOfPlace = {
    EvidenceGroup::text,   EvidenceGroup::pairs,  EvidenceGroup::header, EvidenceGroup::header,
    EvidenceGroup::header, EvidenceGroup::relays, EvidenceGroup::form,   EvidenceGroup::form,
    EvidenceGroup::links,  EvidenceGroup::build};

// The items of one message that belong to one group.
class Group {
 public:
  struct Item {
    double odds;
    const WordSet::Word* word;  // null for a rule
    int32_t rule;
  };

  // All that was learnt in this group, which an item's counts are a share of. Wanted mail is longer than
  // spam: as a share of the messages, every ordinary word would speak for it.
  void addLearnt(const Tally& tally) {
    learnt_.ham += tally.ham;
    learnt_.spam += tally.spam;
    learnt_.hamOfSort += tally.hamOfSort;
  }

  // Returns the item; null when it says nothing.
  const Item* weigh(const Tally& tally, const WordSet::Word* word, int32_t rule) {
    using namespace calibration;
    const double odds = oddsOf(tally);
    if (odds < kLeastOdds && odds > 1 / kLeastOdds) return nullptr;
    return &items_.emplace_back(Item{std::clamp(odds, 1 / kHighestOdds, kHighestOdds), word, rule});
  }

  bool empty() const { return items_.empty(); }

  // The items are not independent: twice the words are not twice the evidence.
  double logOdds() const {
    double sum = 0;
    for (const Item& item : items_) sum += std::log(item.odds);
    return sum / std::sqrt(static_cast<double>(items_.size()) + calibration::kSilentItems);
  }

  std::vector<std::string> strongest(bool forSpam, const WordSet& words) const {
    constexpr size_t kItemsToName = 4;
    std::vector<Item> best(std::min(items_.size(), kItemsToName));
    std::ranges::partial_sort_copy(items_, best, [forSpam](const Item& a, const Item& b) {
      return forSpam ? a.odds > b.odds : a.odds < b.odds;
    });
    std::vector<std::string> names;
    for (const Item& item : best) {
      names.push_back(item.word ? std::string(words.text(*item.word)) : intToString(item.rule));
    }
    return names;
  }

 private:
  // How many times likelier the item is in spam. The counts get the same small addition before they are
  // compared, so an item of which little is known says little, and one that a large collection of ham never
  // had says more than one that a small collection never had.
  double oddsOf(const Tally& item) const {
    const auto share = [](double count, double all) {
      return (std::max(count, 0.0) + calibration::kUnseen) / std::max(all, 1.0);
    };
    double inHam = share(item.ham, learnt_.ham);
    // What receipts say must not be drowned by a thousand letters that never say it.
    if (item.hamOfSort > 0) inHam = std::max(inHam, share(item.hamOfSort, learnt_.hamOfSort));
    const double odds = share(item.spam, learnt_.spam) / inHam;
    // Where little was learnt of one kind, the addition alone would speak for it.
    return (odds > 1 ? item.spam : item.ham) > 0 ? odds : 1;
  }

  Tally learnt_;
  std::vector<Item> items_;
};

using Groups = std::array<Group, kGroups>;

// Who gets most of his spam in a language in which few people write to him finds all its words in spam. This
// is the part of a word's spams that counts beside that. The commonest words tell a language, and they weigh
// most in the sums. Of a language of which wanted mail has had too few words all spams count.
double partBesideLanguage(const QXWordHistory::Lookup& known) {
  int words = 0, wanted = 0;
  Tally sum;
  for (const auto& [word, tally, lastWay] : known.words) {
    if (word->place != WordPlace::text) continue;
    ++words;
    wanted += tally.ham > 0;
    sum.ham += tally.ham;
    sum.spam += tally.spam;
  }
  const Tally& all = known.places[static_cast<size_t>(WordPlace::text)];
  const double inHam = sum.ham * all.spam, inSpam = sum.spam * all.ham;  // shares of a common whole
  if (wanted < std::max(calibration::kWordsOfLanguage, calibration::kPartOfLanguage * words) || inSpam == 0)
    return 1;
  return std::min(1.0, calibration::kOddsOfSubject * inHam / inSpam);
}

void weighWords(Groups& groups, const QXWordHistory& history, const LearntMessage& message, QXLog& log) {
  const QXWordHistory::Lookup known = history.lookUp(message);
  const auto groupOf = [&](size_t place) -> Group& {
    return groups[static_cast<size_t>(kGroupOfPlace[place])];
  };
  for (size_t place = 0; place < kWordPlaces; ++place) groupOf(place).addLearnt(known.places[place]);
  const bool isLogged = log.verboseLevel() >= 8;
  const double besideLanguage = partBesideLanguage(known);
  for (const auto& [word, counted, lastWay] : known.words) {
    Tally tally = counted;
    if (isOfLanguage(word->place)) tally.spam *= besideLanguage;
    const Group::Item* item = groupOf(static_cast<size_t>(word->place)).weigh(tally, word, 0);
    if (item && isLogged) {
      debugLog(log, 8, "%s Word hit --%s-- %g\n", history.isGlobal() ? "Global" : "Local",
               std::string(message.words.text(*word)).c_str(), item->odds / (1 + item->odds));
    }
  }
}

// Rule files change, so their hits are a share of the messages.
void weighRules(Group& group, const QXRuleHistory::Lookup& known, const std::vector<int32_t>& ids) {
  group.addLearnt(known.all);
  for (size_t i = 0; i < ids.size(); ++i) group.weigh(known.hits[i], nullptr, ids[i]);
}

}  // namespace

std::vector<Judgement> judgeByHistory(const QXWordHistory& words, const QXRuleHistory* rules,
                                      const LearntMessage& message, QXLog& log) {
  Groups groups;
  weighWords(groups, words, message, log);
  if (rules) {
    weighRules(groups[static_cast<size_t>(EvidenceGroup::rules)], rules->lookUp(message), message.ruleIds);
  }

  std::vector<Judgement> judgements;
  for (size_t i = 0; i < kGroups; ++i) {
    if (groups[i].empty()) continue;
    const double logOdds = groups[i].logOdds();
    judgements.push_back(
        {static_cast<EvidenceGroup>(i), logOdds, groups[i].strongest(logOdds >= 0, message.words)});
  }
  return judgements;
}

double likenessToSpam(const QXWordHistory& words, const LearntMessage& message) {
  constexpr double kFewPhrases = 20;  // with fewer, some alike may be chance, unless they came as often
  const std::vector<WordSet::Word>& all = message.words.words();
  // A picture is known by its subject: its links may be new each time.
  const bool hasText = std::ranges::find(all, WordPlace::pair, &WordSet::Word::place) != all.end();
  const auto counts = [hasText](WordPlace place) {
    return isPhrase(place) || (!hasText && place == WordPlace::subject);
  };
  double like = 0, timesInSpam = 0;
  for (const auto& [word, tally, lastWay] : words.lookUp(message).words) {
    if (!counts(word->place)) continue;
    like += (tally.spam > 0) - (tally.ham > 0);
    if (tally.ham == 0) timesInSpam = std::max(timesInSpam, tally.spam);
  }
  const auto phrases =
      std::max(1.0, static_cast<double>(std::ranges::count_if(all, counts, &WordSet::Word::place)));
  const double part = like / std::max(phrases, kFewPhrases - timesInSpam);
  using namespace calibration;
  return std::clamp((part - kPartOfLikeness) / (kPartOfCopy - kPartOfLikeness), 0.0, 1.0);
}

}  // namespace Quellex
