#include "engine/rules/rule_history.h"

#include "engine/base/php_serialize.h"
#include "engine/base/text.h"
#include "engine/rules/rule.h"

namespace Quellex {

void RuleCounts::add(const RuleCounts& learnt) {
  ham = addCounts(ham, learnt.ham);
  spam = addCounts(spam, learnt.spam);
  for (const auto& [id, counts] : learnt.hits) {
    auto& own = hits[id];
    for (size_t i = 0; i < counts.size(); ++i) own[i] = addCounts(own[i], counts[i]);
  }
}

void RuleCounts::write(const TextSink& sink) const {
  std::string text;
  QXPhpWriter php(text);
  php.open(3);
  php.writeString("ham");
  php.writeInt(ham);
  php.writeString("spam");
  php.writeInt(spam);
  php.writeString("rules");
  php.open(hits.size());
  for (const auto& [id, counts] : hits) {
    php.writeString(intToString(id));
    php.open(counts.size());
    for (size_t i = 0; i < counts.size(); ++i) {
      php.writeInt(static_cast<int32_t>(i));
      php.writeInt(counts[i]);
    }
    php.close();
  }
  php.close();
  php.close();
  sink(text);
}

bool RuleCounts::read(std::string_view text) {
  QXPhpReader php(text);
  std::string_view name;
  size_t count;
  if (!php.open(count) || !php.readString(name) || name != "ham" || !php.readInt(ham) ||
      !php.readString(name) || name != "spam" || !php.readInt(spam) || !php.readString(name) ||
      name != "rules" || !php.open(count)) {
    return false;
  }
  while (!php.close()) {
    int32_t id, index;
    if (!php.readString(name) || stringToLong(name, id) != 0 || !php.open(count)) return false;
    for (int32_t& counter : hits[id]) {
      if (!php.readInt(index) || !php.readInt(counter)) return false;
    }
    if (!php.close()) return false;
  }
  return php.close();
}

bool QXRuleHistory::train(const LearntMessage& message, MessageKind kind, int weight, int score) {
  const size_t third = static_cast<size_t>(std::clamp(score, 0, 100) * 3 / 101);
  return learn(kind, countsFor(weight, score), [&](RuleCounts& counts, int32_t ham, int32_t spam) {
    for (const int32_t id : message.ruleIds) {
      auto& hits = counts.hits[id];
      hits[third] = addCounts(hits[third], ham);
      hits[3 + third] = addCounts(hits[3 + third], spam);
    }
  });
}

std::optional<QXRuleHistory::Counters> QXRuleHistory::find(int32_t ruleId) const {
  const auto known = store_.read();
  const auto found = known->hits.find(ruleId);
  if (found == known->hits.end()) return {};
  const auto& hits = found->second;
  return Counters{hits[0], hits[1], hits[2], hits[3], hits[4], hits[5], known->spam, known->ham};
}

std::optional<MessageTotals> QXRuleHistory::hits(int32_t ruleId) const {
  const auto counters = find(ruleId);
  if (!counters) return {};
  const auto& [ham1, ham2, ham3, spam1, spam2, spam3, allSpam, allHam] = *counters;
  return MessageTotals{wholeMessages(addCounts(addCounts(ham1, ham2), ham3)),
                       wholeMessages(addCounts(addCounts(spam1, spam2), spam3))};
}

double QXRuleHistory::updateRuleHitProbability(QXRule& rule, int hamHits, int spamHits, int totalHam,
                                               int totalSpam) {
  return rule.setHitProbability(hamHits, spamHits, totalHam, totalSpam);
}

}  // namespace Quellex
