/*
 * Takes a raw message through the engine: it is read into a record, judged, and the results are
 * kept for later questions. Both scoring calls end in judgeMessage(), which reads the text, runs
 * the checks over a Hearing that refers to record_ and learnt_, and stores the verdict before the
 * counting and learning steps use it. Client address and envelope must be set before a reading,
 * because scan() hands them to the mail reader. A new reading replaces record_ and learnt_ but
 * leaves verdict_ alone, so questions about a scored message belong before the next reading.
 */
#include "engine/message/message.h"

#include <algorithm>
#include <array>
#include <ctime>
#include <optional>

#include "engine/base/caller_buffer.h"
#include "engine/base/limit.h"
#include "engine/base/log.h"
#include "engine/base/result.h"
#include "engine/base/text.h"
#include "engine/message/checks/bulk_check.h"
#include "engine/message/checks/checks.h"
#include "engine/message/checks/fixed_score.h"
#include "engine/message/checks/sender_checks.h"
#include "engine/message/reading/learnt_words.h"
#include "engine/message/reading/mail_reader.h"
#include "engine/message/reading/qx_fuzzy.h"
#include "engine/message/reading/traits.h"
#include "engine/options/settings.h"
#include "engine/sender/sender_services.h"

namespace Quellex {
namespace {

constexpr size_t kLongestSummary = usualOrSmall(900, 40);  // it becomes a header line

// Gives a text to a caller outside; see QXMessage::getExtraInfo.
int copyOut(std::string_view value, char* buffer, unsigned* length) {
  // The terminating zero needs a byte too, hence <=: a text of 5 characters needs 6 bytes, and a
  // buffer of 5 gets only its beginning. This has to come first, because *length afterwards holds
  // the size needed and no longer the size of the buffer.
  if (buffer && *length <= value.size()) copyStringTruncate(buffer, *length, value);
  return copyToCaller(value, buffer, *length);
}

void logVerdict(const Verdict& verdict, QXLog& log) {
  // Leaves early so that the texts below are not built for a log that would drop them.
  if (log.verboseLevel() < 3) return;
  for (const Evidence& reason : verdict.reasons) {
    const std::string name = printable(reason.source + (reason.name.empty() ? "" : ":") + reason.name);
    debugLog(log, 8, "addScore %s %d\r\n", name.c_str(), reason.points);
  }
  debugLog(log, 3, "SUMMARY,%u,%s\n", verdict.score, summaryOf(verdict, kLongestSummary).c_str());
}

// Whether a setting needs the fuzzy digests. They cost a twentieth of a scoring, and only offsets and servers
// know a message by them.
bool needsDigests(const EngineSettings& settings, const SenderPolicy& policy) {
  return settings.learning.use_score_offsets || settings.rules.enable_fingerprint_cache ||
         settings.server.networkChecks || policy.lbl.hasServers();
}

std::string customRulesOf(const Findings& findings) {
  std::string texts;
  for (const Findings::Phrase& phrase : findings.phrases) {
    if (phrase.isCustom) texts.append(texts.empty() ? "" : ",").append(phrase.text);
  }
  return texts;
}

// Whether one of the addresses is on a list of addresses and user names.
bool names(const CommaList& list, const std::vector<std::string>& addresses) {
  return std::ranges::any_of(addresses, [&](std::string_view address) {
    return std::ranges::any_of(list.items, [&](std::string_view item) {
      return item == address || item == address.substr(0, address.rfind('@'));
    });
  });
}

}  // namespace

std::string joinMessage(const char* headers, std::string_view body) {
  // Line breaks at the end of the headers are trimmed so that a single empty line ends the header.
  // Otherwise extra empty lines would become part of the body.
  std::string text(trimmed(headers));
  text += "\r\n\r\n";
  text += body;
  return text;
}

// The threshold is copied here. Later changes of the engine's settings don't reach this object;
// setOption() changes it for this object alone.
QXMessage::QXMessage(EngineServices& engine)
    : engine_(engine), spamThreshold_(engine.settings()->analysis.spam_threshold) {
  debugLog(engine.log(), 5, "Reliability : Inside QXMessage::QXMessage\n");
  engine.messageMade();
}

// ---- Reading

MessageRecord QXMessage::scan(std::string_view text, const EngineSettings& settings, bool withDigests) const {
  // The digester exists only when digests are wanted; a null pointer tells the reader to go
  // without. Nothing is stored here, so blueprint() can scan again without disturbing record_.
  std::optional<QXFuzzy> fuzzy;
  if (withDigests) fuzzy.emplace(settings, engine_.log());
  return engine_.mailReader()->read({text, envelope_, clientAddress_}, fuzzy ? &*fuzzy : nullptr);
}

void QXMessage::read(std::string_view whole, const EngineSettings& settings, const SenderPolicy& policy,
                     const RuleCopy& rules) {
  // Zero and negative settings mean no limit. With 1000, a message of 5000 bytes is read up to
  // byte 1000 and marked as cut.
  const auto limit = static_cast<size_t>(std::max(settings.analysis.message_readsize, 0));
  const std::string_view text = limit > 0 ? whole.substr(0, limit) : whole;
  const bool withDigests = needsDigests(settings, policy);
  record_ = scan(text, settings, withDigests);
  // Keeps a copy of the text for blueprint(), which makes the digests up later if asked. It is the
  // limited text, so late digests cover the same bytes as early ones would. With digests at hand
  // the copy is emptied, which also removes the one of an earlier message.
  undigested_ = withDigests ? std::string_view() : text;
  // The header of a letter to hundreds of people is longer than what is read. Also a message without an end
  // of its header counts so: a program may have cut it before it came here.
  record_.headerGoesOn = headerLength(text) == text.size();
  record_.isCut = record_.headerGoesOn || text.size() < whole.size();
  // Leaving out and cutting must come before the traits, the phrases and the learnable content
  // below, or these would still see text that the settings exclude.
  if (!settings.analysis.use_both_mimesections) {
    record_.leaveOut([](const MessagePart& part) { return part.isReplaced; });
  }
  if (!settings.analysis.scan_attachments) {
    record_.leaveOut([](const MessagePart& part) { return part.isAttached; });
  }
  if (const int32_t bytes = settings.analysis.message_scansize; bytes > 0)
    record_.cutText(static_cast<size_t>(bytes));
  record_.traits = traitsOf(record_);
  rules.pseudoDomains.addTo(record_, engine_.log());
  rules.phrases.read(record_, settings.kits.enable_phrase_msg_detect, engine_.log());
  // This scan gets the whole message, not just the part within message_readsize.
  if (settings.kits.enable_kalto) rules.kalto.scan(whole, record_.findings, engine_.log());
  // Taken while record_.sendingHosts is still complete. The ignored hosts are dropped only
  // afterwards, so what is learnt is gathered from all hosts, while the checks see the shorter
  // list.
  learnt_ = learnableContent(record_, !settings.learning.bayesian_ignore_easyheaders);
  dropIgnoredHosts(policy, rules);
}

// Reads a message without scoring it.
void QXMessage::readAlone(std::string_view text) {
  // The objects that these calls return live until the end of the statement, so the references
  // into them hold throughout read().
  read(text, *engine_.settings(), *engine_.senders().policy(), *engine_.rules());
}

void QXMessage::dropIgnoredHosts(const SenderPolicy& policy, const RuleCopy& rules) {
  std::erase_if(record_.sendingHosts, [&](const SendingHost& host) {
    // A host with ipv4 0 has no address to look up and stays. For the others one hit is enough:
    // the policy's list, the rules' ranges or the relays that the engine has noted itself.
    return host.ipv4 != 0 && (policy.ignoredIps.contains(host.ipv4) || rules.ipRanges.lookup(host.ipv4) ||
                              engine_.senders().autoIgnore().ignores(host.ipv4));
  });
}

int QXMessage::preparse(const char* text, int length) {
  // Has to come before the cast, which would turn -1 into the largest size_t.
  if (length < 0) return QX_ERR_NULL_HANDLE;
  readAlone({text, static_cast<size_t>(length)});
  // Clears the findings of an earlier message, so that getExtraInfo() doesn't mix them with this
  // one. Only the countries are filled in again; the verdict remains that of the last scoring.
  senderFindings_ = {};
  senderFindings_.countries = lookupCountries(record_, engine_);
  return QX_OK;
}

std::string QXMessage::getFingerprint(const char* text, unsigned length) {
  readAlone({text, length});
  // The message is read in either case, so record_ and learnt_ change even when the result is
  // empty.
  return engine_.ready() ? learnt_.fingerprint : std::string();
}

std::string QXMessage::getUrlFingerprint() const {
  return engine_.ready() ? urlFingerprintOf(record_) : std::string();
}

// ---- Scoring

int QXMessage::computeScore(const char* text, unsigned length, unsigned* score, bool autoTrain) {
  if (!engine_.ready()) return QX_ERR_NULL_HANDLE;
  return judgeMessage({text, length}, Purpose::scoring, autoTrain, score);
}

int QXMessage::computeScoreForTraining(const char* text, unsigned length, unsigned* score, bool autoTrain) {
  // Nothing is read or judged here and *score keeps the caller's value, so the caller should set
  // it beforehand.
  if (engine_.settings()->analysis.dbg_engine_disable) return QX_OK;
  return judgeMessage({text, length}, Purpose::training, autoTrain, score);
}

int QXMessage::judgeMessage(std::string_view text, Purpose purpose, bool autoTrain, unsigned* score) {
  // A text of 3 bytes ends here unread: record_ and verdict_ still describe the message before it.
  if (text.size() < kShortestMessage) {
    *score = 0;
    return QX_ERR_TOO_SHORT;
  }
  // Settings, rules and policy are fetched once and held to the end. The Hearing refers into them,
  // so they must outlive it, and all steps work with the same state even if the engine gets new
  // ones meanwhile.
  const auto settings = engine_.settings();
  const RuleSnapshot rules = engine_.rules();
  // Started before the reading, so that the time for reading counts against the budget too.
  const TimeBudget time(settings->analysis.max_scoring_time, settings->analysis.target_throughput);
  const auto policy = engine_.senders().policy();
  read(text, *settings, *policy, *rules);

  // The values are matched to the members by position alone. The two neighbouring bools, words
  // trained and for training, could be swapped without an error from the compiler.
  Hearing hearing{record_,
                  learnt_,
                  engine_,
                  *settings,
                  *rules,
                  time,
                  engine_.wordHistoryReady(),
                  purpose == Purpose::training,
                  *policy,
                  text,
                  spamThreshold_};
  auto fixed = fixedScore(record_, learnt_, *policy, engine_);
  // The classes found in the text are asked only when fixedScore() has not decided.
  if (!fixed) fixed = verdictByClass(record_.findings, rules->contentWeights);
  hearing.mayTeach = autoTrain;
  // The checks run even when the verdict is fixed: the findings about the sender, the phishing
  // mark and the assertions come from them.
  hearing.fixed = fixed.has_value();
  hearing.limits.content = settings->analysis.max_content_score;
  runChecks(hearing);
  phishing_ = hearing.phishing;
  senderFindings_ = std::move(hearing.senderFindings);
  // What others say of a sender must not teach the engine that his words are spam.
  const int32_t ownScore = scoreOf(hearing.evidence, {.content = hearing.limits.content}, Origin::sender);
  // The evidence may be moved away here, so ownScore has to be computed before. A fixed verdict
  // replaces the collected evidence entirely.
  verdict_ = fixed ? std::move(*fixed) : judge(std::move(hearing.evidence), hearing.limits);
  *score = verdict_.score;

  // From here on verdict_ must be in place: the log, the statistics, isSpam() and teachEngine()
  // read it.
  postAssertions(hearing);
  logVerdict(verdict_, engine_.log());
  if (purpose == Purpose::training) countForStatistics(*settings);
  if (autoTrain && purpose == Purpose::scoring && !isSpam()) noteRelay();
  if (autoTrain) teachEngine(*settings, ownScore);
  // Unanswered questions don't spoil the score; *score and verdict_ are valid with either code.
  return hearing.networkIncomplete ? QX_ERR_NETWORK : QX_OK;
}

void QXMessage::postAssertions(const Hearing& hearing) {
  // Nothing is recorded when the language was not asked for or could not be told.
  if (hearing.isEnglish) engine_.recordAssertion(Assertion::messageNotEnglish, *hearing.isEnglish);
  for (const auto& [what, met] : hearing.assertions) engine_.recordAssertion(what, met);
  engine_.recordAssertion(Assertion::domainInBody, !record_.links.empty());
  // The flag says whether the message is as it should be, not whether the named thing happened: a
  // message with a From field passes true.
  engine_.recordAssertion(Assertion::fromMissing, record_.header("From") != nullptr);
  engine_.recordAssertion(Assertion::scoredWithinOneSecond, hearing.time.spentMicros() < 1'000'000);
}

void QXMessage::noteRelay() const {
  const auto& hosts = record_.sendingHosts;
  // Needs two hosts: the first is noted as a relay, together with the address of the one behind
  // it. Ignored hosts are already gone from the list, so a relay that is ignored by now is not
  // noted again.
  if (hosts.size() > 1 && hosts[0].ipv4 != 0)
    engine_.senders().autoIgnore().note(hosts[0].ipv4, hosts[1].address, std::time(nullptr));
}

// Only messages that the user sorts are counted, by what the engine thought of them.
void QXMessage::countForStatistics(const EngineSettings& settings) const {
  // Uses the thresholds of the statistics, not spamThreshold_. With 20 for ham and 80 for spam, a
  // score of 50 counts as neither.
  const auto score = static_cast<int32_t>(verdict_.score);
  const auto& recipients = learnt_.recipients;
  const zendo_message_class kind{
      .nonexistent_recipient = names(settings.sender.nonexistent_user_list, recipients),
      .spam_bait = names(settings.sender.spambait_user_list, recipients),
      .spam = score >= settings.kits.zendo_spam_threshold,
      .ham = score <= settings.kits.zendo_ham_threshold};
  engine_.countMessage(record_, kind);
}

// The engine learns by itself from messages of which it is sure.
void QXMessage::teachEngine(const EngineSettings& settings, int32_t score) {
  const ScoreWindow& undecided = settings.learning.auto_training_threshold;
  // A window with low above high switches this learning off. A fixed verdict teaches nothing,
  // since it doesn't rest on points.
  if (undecided.low > undecided.high || verdict_.fixed || !settings.learning.enable_training_updates) return;
  if (!engine_.wordHistoryReady()) return;
  // The bounds themselves teach: with a window of 10 to 90, a score of 10 is learnt as ham, 90 as
  // spam, and 11 to 89 not at all. If both bounds are equal, that score counts as ham. The score
  // is the engine's own, which may differ from verdict_.score.
  if (score <= undecided.low) {
    engine_.trainHistories(learnt_, false, static_cast<unsigned>(score));
  } else if (score >= undecided.high) {
    engine_.trainHistories(learnt_, true, static_cast<unsigned>(score));
  }
}

// ---- Questions afterwards

// "1:fc5e...,3:0bd2..."
std::string QXMessage::blueprint() const {
  // Scans the kept text again if the digests were skipped at reading time. The result is not
  // stored, so each such call costs another scan.
  const auto digests =
      undigested_.empty() ? record_.digests : scan(undigested_, *engine_.settings(), true).digests;
  std::string text;
  for (const auto& [metric, hex] : digests)
    text += (text.empty() ? "" : ",") + intToString(metric) + ':' + hex;
  return text;
}

int QXMessage::getExtraInfo(const char* name, char* buffer, unsigned* length) const {
  if (!name || !length) return QX_ERR_BAD_ARGUMENT;
  using Item = std::string (*)(const QXMessage&);
  // The size must match the list. If it were larger, the remaining entries would have an empty
  // name and a null function, and asking for "" would call it. The lambdas capture nothing, as
  // they must to become plain function pointers.
  static constexpr std::array<std::pair<std::string_view, Item>, 21> kItems = {{
      {"scoring_summary", [](const QXMessage& m) { return summaryOf(m.verdict_, kLongestSummary); }},
      {"scoring_summary_short",
       [](const QXMessage& m) { return summaryOf(m.verdict_, kLongestSummary, false); }},
      {"scoring_explanation", [](const QXMessage& m) { return explanationOf(m.verdict_); }},
      {"scoring_category", [](const QXMessage& m) { return categoriesOf(m.record_.findings); }},
      {"rbl_summary", [](const QXMessage& m) { return printable(m.senderFindings_.rblSummary); }},
      {"countries", [](const QXMessage& m) { return m.senderFindings_.countryList(); }},
      {"charsets",
       [](const QXMessage& m) {
         std::string charsets;
         joinStrings(charsets, m.record_.charsets, ",");
         return printable(charsets);
       }},
      {"phishing_status", [](const QXMessage& m) { return std::string(m.phishing_ ? "yes" : "no"); }},
      {"phish_target_spam_status",
       [](const QXMessage& m) { return std::string(m.phishing_ && m.isSpam() ? "yes" : "no"); }},
      {"spf_status", [](const QXMessage& m) { return m.senderFindings_.spfStatus; }},
      {"dns_info", [](const QXMessage& m) { return m.senderFindings_.dnsInfo(); }},
      {"custom_rules", [](const QXMessage& m) { return customRulesOf(m.record_.findings); }},
      {"dkim_info", [](const QXMessage& m) { return m.senderFindings_.dkimInfo; }},
      {"empty_body",
       [](const QXMessage& m) {
         // Parts whose text was left out at reading count as blank, and a message without parts
         // counts as empty.
         const bool empty =
             std::ranges::all_of(m.record_.parts, [](const auto& part) { return isBlank(part.text); });
         return std::string(empty ? "yes" : "no");
       }},
      {"msbl", [](const QXMessage& m) { return printable(m.senderFindings_.lblSummary); }},
      {"msgbl", [](const QXMessage& m) { return m.senderFindings_.digestTotal; }},
      {"msgbl_type_zero", [](const QXMessage& m) { return m.senderFindings_.digestOfTypeZero; }},
      {"msgbl_type_three", [](const QXMessage& m) { return m.senderFindings_.digestOfTypeThree; }},
      {"blueprint", [](const QXMessage& m) { return m.blueprint(); }},
      {"md5_5k", [](const QXMessage& m) { return m.learnt_.fingerprint; }},
      {"x-quellex-score",
       [](const QXMessage& m) { return intToString(static_cast<int32_t>(m.verdict_.score)); }},
  }};
  const auto found =
      std::ranges::find_if(kItems, [name](const auto& item) { return equalNoCase(item.first, name); });
  // Only the item asked for is built, but it is built in full even for a call that just wants the
  // size.
  return found == kItems.end() ? int{QX_ERR_BAD_ARGUMENT} : copyOut(found->second(*this), buffer, length);
}

int QXMessage::setOption(const char* name, const char* value) {
  // Unlike the names in getExtraInfo(), this one must match in case.
  if (!name || !value || std::string_view(name) != "spam_threshold") return QX_ERR_BAD_ARGUMENT;
  int32_t threshold;
  // A bad value such as "101" leaves the old threshold in force. A good one acts at once on
  // isSpam(), so "phish_target_spam_status" can change without a new scoring.
  if (stringToLong(value, threshold) != 0 || threshold < 0 || threshold > 100) return QX_ERR_INVALID_VALUE;
  spamThreshold_ = threshold;
  return QX_OK;
}

int QXMessage::getOption(const char* name, char* buffer, unsigned* length) const {
  if (!name || !length || std::string_view(name) != "spam_threshold") return QX_ERR_BAD_ARGUMENT;
  return copyOut(intToString(spamThreshold_), buffer, length);
}

int QXMessage::setSmtpIPaddr(const char* address) {
  if (!address) return QX_ERR_NULL_HANDLE;
  // Copied, so the caller may free the text. It takes effect with the next reading; an empty text
  // removes the address.
  clientAddress_ = address;
  return QX_OK;
}

int QXMessage::setSmtpEnvelope(const char* envelope) {
  if (!envelope) return QX_ERR_NULL_HANDLE;
  envelope_ = envelope;
  return QX_OK;
}

// ---- Beside the score

int QXMessage::greylistCheck() {
  const auto settings = engine_.settings();
  // Comes before the test for host and envelope, so callers without either still pass when
  // greylisting is off.
  if (!settings->greylisting.enable_greylisting) return qxGreylist::passed;
  if (clientAddress_.empty() || envelope_.empty()) return QX_ERR_NULL_HANDLE;
  // Parses just the envelope, with no text and no client address, into a temporary record. No
  // message has to be read first, and record_ stays as it is.
  const Envelope envelope = engine_.mailReader()->read({{}, envelope_, {}}).envelope;
  debugLog(engine_.log(), 8, "Scoring triplet in greylists\n");
  return engine_.senders().greylist().scoreTriplet(clientAddress_, envelope.sender, envelope.recipient,
                                                   settings->greylisting, std::time(nullptr));
}

int QXMessage::newsletterCheck(const char* text, unsigned length, int* result) {
  if (!engine_.ready()) return QX_ERR_NULL_HANDLE;
  readAlone({text, length});
  // Without a sending host the check gets 0 as the address. Ignored hosts have been dropped by the
  // reading, so this is the first host that remains.
  const uint32_t client = record_.senderHost() ? record_.senderHost()->ipv4 : 0;
  // A view, valid only until record_ changes. Without a From address the sender of the envelope
  // takes its place.
  const std::string_view from = record_.fromAddress();
  *result = engine_.rules()
                ->senders.newsletters->checkFromIp(client, from.empty() ? record_.envelope.sender : from)
                .value_or(0);
  return QX_OK;
}

int QXMessage::dkimSign(const char* text, unsigned length, const char* privateKey, const char* selector,
                        const char* domain, unsigned relaxedHeader, unsigned relaxedBody, unsigned sha256,
                        int bodyLimit, char* buffer, int* size) {
  // Signs the text it is given and neither uses nor changes the message held here; only
  // dkim_fixed_time comes from the engine.
  return QXDkimGlue::sign(text, length, privateKey, selector, domain, relaxedHeader, relaxedBody, sha256,
                          bodyLimit, buffer, size, engine_.settings()->sender.dkim_fixed_time);
}

}  // namespace Quellex
