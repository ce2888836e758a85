/*
 * Adds each learnt message to a row for all messages and to one for each rule it hit, then reads
 * these rows back as evidence about the rules. `train` is the writer; the readers sum the thirds
 * of a row and take a row that is absent as zeros or as nothing. `find` answers in fifteenths of a
 * message, the other readers in whole messages.
 */
#include "engine/rules/rule_history.h"

#include <algorithm>

#include "engine/base/text.h"
#include "engine/rules/rule.h"

namespace Quellex {
namespace {

// The row with this name counts all messages. The others are named by the ids of rules.
constexpr std::string_view kAll = "all";

// The counts of a row: ham and spam, each from all thirds of the score range.
MessageTotals sumOf(const std::array<Count, 6>* row) {
  if (!row) return {};
  const auto& r = *row;
  return {r[0].all() + r[1].all() + r[2].all(), r[3].all() + r[4].all() + r[5].all()};
}

// Takes sums, not single thirds: 7 fifteenths in one third and 8 in another make a message only
// once they are added.
MessageTotals inMessages(MessageTotals counts) {
  return {wholeMessages(counts.ham), wholeMessages(counts.spam)};
}

// Any sort but html is named plain, so callers rule out conversations first.
std::string nameInSort(MailSort sort, std::string_view name) {
  return std::string(sort == MailSort::html ? "html " : "plain ").append(name);
}

}  // namespace

bool QXRuleHistory::train(const LearntMessage& message, MessageKind kind, int weight, int score) {
  // Dividing by 101 keeps a score of 100 in the last third: 33 gives 99 / 101 = 0, 34 and 67 give
  // 1, and 100 gives 300 / 101 = 2.
  const size_t third = static_cast<size_t>(std::clamp(score, 0, 100) * 3 / 101);
  return learn(message, kind, countsFor(weight, score),
               [&](NamedCounts<6>& counts, int32_t ham, int32_t spam) {
                 const auto add = [&](std::string_view name) {
                   auto& row = counts[name];
                   row[third].add(ham);
                   row[3 + third].add(spam);
                   if (ham > 0 && message.sort != MailSort::conversation)
                     counts[nameInSort(message.sort, name)][third].add(ham);
                 };
                 add(kAll);
                 for (const int32_t id : message.ruleIds) add(intToString(id));
               });
}

MessageTotals QXRuleHistory::totals() const { return inMessages(sumOf(store_.read()->find(kAll))); }

std::optional<QXRuleHistory::Counters> QXRuleHistory::find(int32_t ruleId) const {
  const auto counts = store_.read();
  const auto* row = counts->find(intToString(ruleId));
  if (!row) return {};
  const MessageTotals all = sumOf(counts->find(kAll));
  Counters result{};
  std::ranges::transform(*row, result.begin(), &Count::all);
  // The row has filled the first six places. The totals follow with spam ahead of ham, the reverse
  // of the row's order.
  result[6] = all.spam;
  result[7] = all.ham;
  return result;
}

std::optional<MessageTotals> QXRuleHistory::hits(int32_t ruleId) const {
  const auto counts = store_.read();
  const auto* row = counts->find(intToString(ruleId));
  if (!row) return {};
  return inMessages(sumOf(row));
}

QXRuleHistory::Lookup QXRuleHistory::lookUp(const LearntMessage& message) const {
  const auto counts = store_.read();
  const auto tallyOf = [&](std::string_view name) {
    // A rule without a row gets zeros, so `hits` has one entry for each rule id and both can be
    // walked by the same index.
    const MessageTotals all = inMessages(sumOf(counts->find(name)));
    Tally tally{static_cast<double>(all.ham), static_cast<double>(all.spam)};
    if (all.ham > 0 && message.sort != MailSort::conversation) {
      tally.hamOfSort = wholeMessages(sumOf(counts->find(nameInSort(message.sort, name))).ham);
    }
    return tally;
  };
  Lookup result{tallyOf(kAll), {}};
  result.hits.reserve(message.ruleIds.size());
  for (const int32_t id : message.ruleIds) result.hits.push_back(tallyOf(intToString(id)));
  return result;
}

void QXRuleHistory::updateRuleHitProbability(QXRule& rule, int hamHits, int spamHits, int totalHam,
                                             int totalSpam) {
  rule.setHitProbability(hamHits, spamHits, totalHam, totalSpam);
}

}  // namespace Quellex
