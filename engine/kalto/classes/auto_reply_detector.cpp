/*
 * Gathers the wording and header signs of a message and scores them for several kinds of automatic
 * mail, of which verdict() takes the highest. token() and header() collect counts and flags, which
 * score() and newsletterScore() combine. The end of a subject has to reach token() after the
 * subject's words, as it turns their counts into percentages.
 */
#include "engine/kalto/classes/auto_reply_detector.h"

#include <algorithm>
#include <cstdint>

namespace Quellex {

void AutoReplyDetector::token(const cnt_token& token, cnt_state state) {
  if (token.words == 0 && cnt_is_script_word(token.code)) ++words_;
  if (token.code == ZENDO_SUBJECT_END) {
    for (Wording& wording : wording_) wording.subject = percentOfWords(wording.subject);
  }
  weakSignal_ |= token.code == ZENDO_FROMUSER && token.type == CNT_TYPE_MACHINE;
  if (!cnt_is_automatic_wording(token.type)) return;

  automaticWords_ += token.words;
  safelistDomain_ |= token.code == ZENDO_DOMAIN && token.type == CNT_TYPE_SAFELIST;
  if (token.type != CNT_TYPE_ANY_AUTOMATIC) {
    // The types from CNT_TYPE_VACATION to CNT_TYPE_SAFELIST index the array, so a type outside
    // that range must not get here.
    Wording& wording = wording_[token.type - CNT_TYPE_VACATION];
    if (state >= cnt_state::body) ++wording.body;
    if (state == cnt_state::subject) wording.subject += token.words;
  } else if (state == cnt_state::subject) {
    // General wording in the subject speaks for each kind alike; in the body it counts in
    // automaticWords_ alone.
    for (Wording& wording : wording_) wording.subject += token.words;
    weakSignal_ = true;
  }
}

void AutoReplyDetector::header(int nameType, int valueType) {
  const bool isDenied = valueType == CNT_TYPE_NOT_AUTOMATIC;
  weakSignal_ |= nameType == CNT_TYPE_WEAK_AUTOMATIC_FIELD && !isDenied;
  strongSignal_ |= nameType == CNT_TYPE_AUTOMATIC_FIELD && !isDenied;
  bulkField_ |= nameType == CNT_TYPE_BULK_FIELD && valueType == CNT_TYPE_BULK_FIELD;
  listField_ |= nameType == CNT_TYPE_LIST_FIELD;
}

int AutoReplyDetector::percentOfWords(int count) const {
  // The subject of each attached message divides again, which lets the number grow where words are few.
  constexpr int64_t kHighest = 1'000'000;
  return words_ ? static_cast<int>(std::min(int64_t{count} * 100 / words_, kHighest)) : 0;
}

// Wording needs a signal of the header beside it, unless `release` says that it is much.
int AutoReplyDetector::score(int type, int release) const {
  const auto [subject, body] = of(type);
  int base = 0;
  if (subject > 0) {
    base = body > 0 ? 80 : 40;
  } else if (body > 0 && percentOfWords(automaticWords_) >= 6) {
    base = body > 1 ? 50 : 30;
  }
  // A strong signal adds three quarters of what is missing to 100, the others one quarter. Subject
  // wording alone has 40, with a weak signal 55, with a strong one 85.
  const int signal = (strongSignal_ ? 3 : hasSignal()) * (100 - base) / 4;
  return (base > 0 && signal > 0) || release >= 30 ? base + signal : 0;
}

int AutoReplyDetector::newsletterScore() const {
  // With a list field 20 remain, of which a bulk field adds 8 and wording 12. Without it they add
  // 40 and 60.
  const int base = listField_ ? 80 : 0, rest = 100 - base;
  return base + bulkField_ * 2 * rest / 5 + (of(CNT_TYPE_NEWSLETTER).all() > 0) * 3 * rest / 5;
}

cnt_verdict AutoReplyDetector::verdict() const {
  const cnt_verdict candidates[] = {
      {CNT_AUTO_RPL, hasSignal() ? 51 : 0},
      {CNT_VACATION, score(CNT_TYPE_VACATION, of(CNT_TYPE_VACATION).subject)},
      {CNT_CHALLENGE, score(CNT_TYPE_CHALLENGE, of(CNT_TYPE_CHALLENGE).subject)},
      {CNT_CONFIRMATION, score(CNT_TYPE_CONFIRMATION, of(CNT_TYPE_CHALLENGE).all())},
      {CNT_NEWSLETTER, newsletterScore()},
  };
  // On a tie the earlier candidate wins. A vacation base of 30 with a weak signal makes 30 + 17 =
  // 47 and yields to CNT_AUTO_RPL at 51.
  cnt_verdict best = std::ranges::max(candidates, {}, &cnt_verdict::confidence);
  if (best.id != CNT_NEWSLETTER) return best;
  const int safelist = of(CNT_TYPE_SAFELIST).all();
  if (safelist > 0 || safelistDomain_) best.id = CNT_SAFELIST;
  if (of(CNT_TYPE_CONFIRMATION).all() > of(CNT_TYPE_NEWSLETTER).all() + safelist) best.id = CNT_CONFIRMATION;
  return best;
}

}  // namespace Quellex
