/*
 * Judges whether a message is a bounce and of which sort, from its wording, sender, status fields
 * and quoted headers. token() passes each token on to structure(), phrase(), word() or a field
 * reader; header(), part() and colon() report the rest, and all of them leave their findings in
 * seen_. WordingShare measures how much of a subject or body is bounce wording, and verdict()
 * weighs the findings. A phrase has to come after the words it consists of, and reset() between
 * messages.
 */
#include "engine/kalto/classes/bounce_detector.h"

#include <algorithm>
#include <utility>

#include "engine/base/blowfish_cbc.h"
#include "engine/base/text.h"
#include "engine/kalto/classes/bounce_token.h"

namespace Quellex {
namespace {

constexpr int kThreshold = 50;

int classOfWording(int type) {
  switch (type) {
    case CNT_TYPE_GENERAL:
    case CNT_TYPE_REPORT:
      return CNT_BOUNCE_GENERAL;
    case CNT_TYPE_SPAM:
      return CNT_BOUNCE_SPAM;
    case CNT_TYPE_TRANSIENT:
      return CNT_BOUNCE_TRANSIENT;
    case CNT_TYPE_BLOCKED:
      return CNT_BOUNCE_BLOCK;
    case CNT_TYPE_DELIVERED:
      return CNT_BOUNCE_SUCCESS;
    default:
      return CNT_NOT_BOUNCE;
  }
}

// 5.1.1 passes; 5.1 and 5..1 don't.
bool isStatusCode(std::string_view text) {
  const auto numbers = splitViews(text, ".");
  return numbers.size() == 3 && std::ranges::all_of(numbers, [](std::string_view number) {
           return !number.empty() && std::ranges::all_of(number, isDigit);
         });
}

}  // namespace

void WordingShare::restart() { *this = WordingShare(size_); }

void WordingShare::addWord(bool isWording) {
  if (size_ > 0) {
    // The slot to be reused holds the oldest word, whose mark moves into hits_ before it is
    // overwritten. With a ring of 4, the fifth word takes slot 0. The newest words stay in the
    // ring, where mark() can still reach them.
    last_ = words_ % size_;
    hits_ += ring_[last_];
    ring_[last_] = isWording;
  }
  ++words_;
}

// Setting a bit twice changes nothing, so overlapping phrases count a word once within the ring.
// Without a ring the lengths of the phrases are added up.
void WordingShare::mark(size_t words) {
  if (size_ == 0) hits_ += words;
  // Goes back from the newest word: with a ring of 4 and last_ at 1, three words are slots 1, 0
  // and 3. For size_ 0 the body doesn't run, so there is no modulo by zero.
  for (size_t back = 0; back < std::min(words, size_); ++back) ring_.set((last_ + size_ - back) % size_);
}

// A phrase may hold tokens that were not counted as words.
int WordingShare::percent() const {
  return words_ ? static_cast<int>(std::min(hits_ + ring_.count(), words_) * 100 / words_) : 0;
}

BounceDetector::BounceDetector(size_t ring, std::string_view key, std::string_view tag)
    : tag_(tag.substr(0, ZENDO_LONGEST_TOKEN)), share_(std::min(ring, WordingShare::kLargestRing)) {
  // Without a key or a tag key_ stays null, and header() then finds no token.
  if (!key.empty() && !tag.empty()) key_ = std::make_shared<const BlowfishCipher>(blowfish_set_key(key));
}

void BounceDetector::reset() {
  share_.restart();
  seen_ = {};
}

// ---- Reading

void BounceDetector::token(const cnt_token& token, cnt_state state) {
  if (token.code < ZENDO_FEATURE_BASE) return structure(token.code, state);
  if (token.words > 1) return phrase(token, state);
  if (token.words != 0 || token.text.empty()) return;
  // Words and addresses of a returned message must not pass for those of the report; its fields
  // are still read below.
  if (!seen_.inReturnedText) {
    word(token, state);
    sender(token);
  }
  if (seen_.part == Part::status) {
    statusField(token);
  } else if (state >= cnt_state::body) {
    quotedField(token.type);
  }
}

void BounceDetector::structure(int code, cnt_state state) {
  if (code == ZENDO_BODY_START) ++seen_.depth;
  // Takes back the step of a body start, so a body that merely contains others adds no depth.
  if (code == ZENDO_MULTIPART_START) --seen_.depth;
  switch (state) {
    case cnt_state::subject:
    case cnt_state::body:
      if (code == ZENDO_BODY_START || code == ZENDO_SUBJECT_START) share_.restart();
      break;
    case cnt_state::behindSubject:
      if (code != ZENDO_SUBJECT_END || seen_.subjectShare) break;
      // If the words before the first colon were all wording, a subject with 1 such word in 4
      // counts as 100 instead of 25. Later subjects don't replace the first one.
      seen_.subjectShare = share_.percent() > 0 && seen_.labelIsWording == true ? 100 : share_.percent();
      break;
    case cnt_state::preamble:
      if (code == ZENDO_MULTIPART_START) seen_.inReturnedText = false;
      break;
    case cnt_state::behindBody:
      // The first part that ends gives the body's share. The part is over in either case, hence
      // the fall through.
      if (code == ZENDO_PART_END && !seen_.bodyShare) seen_.bodyShare = share_.percent();
      [[fallthrough]];
    case cnt_state::behindAttached:
      seen_.part = Part::other;
      break;
    case cnt_state::attachedHeader:
      seen_.part = Part::returnedMessage;
      seen_.isReport = true;
      break;
    default:
      break;
  }
}

bool BounceDetector::countsWords(cnt_state state) const {
  return (state == cnt_state::subject || state == cnt_state::body) && seen_.part != Part::status;
}

void BounceDetector::word(const cnt_token& token, cnt_state state) {
  if (!countsWords(state) || !(cnt_is_script_word(token.code) || token.code == ZENDO_LatinDigit)) return;
  // Spam wording doesn't raise the share; in the subject it is noted apart for spamScore().
  share_.addWord(cnt_is_bounce_wording(token.type) && token.type != CNT_TYPE_SPAM);
  seen_.spamSubject |= state == cnt_state::subject && token.type == CNT_TYPE_SPAM;
}

void BounceDetector::phrase(const cnt_token& token, cnt_state state) {
  // Stands before inReturnedText is set below, so the phrase that announces the returned text
  // still counts.
  if (cnt_is_bounce_wording(token.type) && !seen_.inReturnedText)
    share_.mark(countsWords(state) ? token.words : 1);
  if (const int id = classOfWording(token.type); id != CNT_NOT_BOUNCE) ++phrasesOf(id);
  if (token.type == CNT_TYPE_REPORT) {
    seen_.inReturnedText = seen_.isReport = true;
    seen_.part = Part::returnedMessage;
  }
  if (token.type == CNT_TYPE_TOKEN_FIELD) seen_.next = Next::tokenField;
  if (token.type == CNT_TYPE_SPAM_FIELD) seen_.next = Next::spamField;
}

void BounceDetector::sender(const cnt_token& token) {
  // Depth 1 is the message itself, and what lies deeper is inside it. verdict() compares the outer
  // recipient with the inner sender.
  const bool isOuter = seen_.depth == 1;
  if (token.code == ZENDO_FROMUSER && isOuter && token.type == CNT_TYPE_MACHINE) seen_.machineSender = true;
  if (token.code == ZENDO_HRTOEMAIL && isOuter) seen_.recipient = token.text;
  if (token.code == ZENDO_FROMEMAIL && seen_.depth > 1) seen_.innerSender = token.text;
  if (token.code == ZENDO_SMTPFROMEMAIL && token.text == "<>") seen_.emptySender = true;
}

void BounceDetector::statusField(const cnt_token& token) {
  const std::string_view text = token.text;
  // Each token sets seen_.next anew at the end, so a value counts only directly behind its name,
  // as 5.1.1 behind "status".
  if (seen_.next == Next::status && token.code == ZENDO_XNUMBER && isStatusCode(text)) status(text);
  if (seen_.next == Next::action && token.code == ZENDO_LatinBasic) {
    const bool isOther = text == "failed" || text == "delayed" || text == "relayed" || text == "expanded";
    seen_.action = text == "delivered" ? Action::delivered : isOther ? Action::other : Action::none;
  }
  seen_.next = text == "status" ? Next::status : text == "action" ? Next::action : Next::anything;
}

// A field of the returned message, in the text of the report.
void BounceDetector::quotedField(int type) {
  // One token uses up the expectation, whether it fits or not. Behind a token field nothing else
  // happens, so its value isn't taken for the name of another field.
  const Next expected = std::exchange(seen_.next, Next::anything);
  if (expected == Next::spamField) {
    seen_.inReturnedText = true;
    seen_.spamField |= type == CNT_TYPE_SPAM;
  } else if (expected == Next::anything) {
    if (type == CNT_TYPE_TOKEN_FIELD) seen_.next = Next::tokenField;
    if (type == CNT_TYPE_SPAM_FIELD) seen_.next = Next::spamField;
  }
}

// The code tells success, delay or failure; the wording so far tells which sort of it.
void BounceDetector::status(std::string_view code) {
  if (phrasesOf(CNT_BOUNCE_SPAM) > 0) {
    // Both get the sum: 3 spam and 2 block phrases become 5 each, so together they can outweigh
    // general wording.
    const int both =
        std::min(phrasesOf(CNT_BOUNCE_SPAM) + phrasesOf(CNT_BOUNCE_BLOCK), 1 << 20);  // it doubles
    phrasesOf(CNT_BOUNCE_SPAM) = phrasesOf(CNT_BOUNCE_BLOCK) = both;
  }
  if (int& transient = phrasesOf(CNT_BOUNCE_TRANSIENT); transient > 1) {
    // From two hits on, transient wording gets the general ones on top: 2 and 3 make 5, so the 3
    // don't prevail.
    transient = std::min(transient + phrasesOf(CNT_BOUNCE_GENERAL), 1 << 20);
  }
  // On a tie the lower id wins, so with no phrase at all this is CNT_BOUNCE_GENERAL.
  const int dominant =
      CNT_BOUNCE_GENERAL + static_cast<int>(std::ranges::max_element(seen_.phrases) - seen_.phrases.begin());
  switch (leadingInt(code)) {
    case 2:
      seen_.statusClass = code == "2.1.5" ? CNT_BOUNCE_SUCCESS : dominant;
      break;
    case 4:
      seen_.statusClass = dominant == CNT_BOUNCE_TRANSIENT ? CNT_BOUNCE_TRANSIENT : CNT_BOUNCE_SOFT;
      break;
    case 5:
      seen_.statusClass =
          dominant == CNT_BOUNCE_BLOCK || dominant == CNT_BOUNCE_SPAM ? CNT_BOUNCE_BLOCK : CNT_BOUNCE_HARD;
      break;
  }
}

void BounceDetector::header(int nameType, int valueType, std::string_view value) {
  if (nameType == CNT_TYPE_TOKEN_FIELD) seen_.foundToken = key_ && bounce_token_check(value, *key_, tag_);
  if (nameType == CNT_TYPE_SPAM_FIELD && valueType == CNT_TYPE_SPAM) seen_.spamField = true;
}

void BounceDetector::part(int kind) {
  if (seen_.part == Part::returnedMessage) return;
  seen_.part = cnt_is_file(kind)                    ? Part::file
               : kind == ZENDO_KIND_DELIVERY_STATUS ? Part::status
                                                    : Part::other;
}

void BounceDetector::colon() {
  // The first colon settles this for good, as false fills the optional too.
  if (!seen_.labelIsWording) seen_.labelIsWording = share_.percent() == 100;
}

// ---- Judging

// Wording weighs 2, of which the subject has the larger part unless the body says more; each sign of
// the sender weighs 1.
int BounceDetector::wordingScore() const {
  const int subject = seen_.subjectShare.value_or(0), body = seen_.bodyShare.value_or(share_.percent());
  if (subject == 0 && body == 0) return 0;
  const auto signs = static_cast<float>(seen_.machineSender + seen_.emptySender);
  const float all = signs + 2;
  // Subject 50, body 20 and one sign give 20 + 5.3 + 33.3, cut to 58. Without the sign it is 30 +
  // 8 = 38.
  float subjectWeight = 1.2f / all, bodyWeight = 0.8f / all;
  if (subject > 0 && subject < body) std::swap(subjectWeight, bodyWeight);
  // A subject with no wording in the body weighs half: 100 without signs gives 30.
  if (body == 0) subjectWeight /= 2;
  return static_cast<int>(static_cast<float>(subject) * subjectWeight +
                          static_cast<float>(body) * bodyWeight + 100 * signs / all);
}

int BounceDetector::spamScore() const {
  if (seen_.foundToken) return 0;
  const bool hasFile = seen_.part == Part::file;
  // An unset subjectShare compares as less than 0, so this needs a subject that was measured.
  if (hasFile && seen_.depth <= 2 && seen_.subjectShare > 0) return 90;
  const int base = hasFile ? 60 : 0, rest = 100 - base;
  const bool hasWording = seen_.phrases[CNT_BOUNCE_SPAM - CNT_BOUNCE_GENERAL] > 0;
  // Without a file, the spam field adds 57, wording 28 and the subject 14, so the field alone
  // passes the threshold and the other two together don't. With a file the base of 60 is enough.
  return base + hasWording * 2 * rest / 7 + seen_.spamField * 4 * rest / 7 + seen_.spamSubject * rest / 7;
}

cnt_verdict BounceDetector::verdict() const {
  const int wording = wordingScore();
  const bool returnsOwnMessage =
      seen_.isReport && !seen_.recipient.empty() && seen_.recipient == seen_.innerSender;
  // A status class without an action lasts only if no later branch applies: with wording above 50
  // it gives way to CNT_BOUNCE_GENERAL.
  cnt_verdict verdict{seen_.statusClass, wording};
  if (seen_.statusClass != CNT_NOT_BOUNCE && seen_.action != Action::none) {
    verdict.confidence = wording > kThreshold ? 100 : 60;
  } else if (seen_.action == Action::delivered) {
    verdict = {CNT_BOUNCE_SUCCESS, std::max(wording, kThreshold + 1)};
  } else if (wording > kThreshold || returnsOwnMessage) {
    verdict = {CNT_BOUNCE_GENERAL, std::max(wording, kThreshold + 1)};
  } else if (spamScore() > kThreshold) {
    // A confidence of 10 lies below the range for suspects, so this class stands.
    verdict = {CNT_BOUNCE_SPAM, 10};
  }
  if (verdict.confidence == 0) verdict.id = CNT_NOT_BOUNCE;
  // Scores from 26 to 50 end as suspect, whatever class the status code gave.
  if (verdict.confidence > kThreshold / 2 && verdict.confidence <= kThreshold)
    verdict.id = CNT_BOUNCE_SUSPECT;
  return verdict;
}

}  // namespace Quellex
