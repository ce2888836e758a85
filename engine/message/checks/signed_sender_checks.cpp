/*
 * Finds out by SPF and DKIM whether a domain stands behind the message, and turns the answers into
 * findings and points. Both checks put their first DNS questions into the caller's list while they
 * are constructed, before either waits for an answer. SPF may need more rounds: evaluate feeds it
 * the answers and asks again until there is a result. Its judge gives points that DkimCheck::judge
 * can take back, so SPF has to be judged first.
 */
#include "engine/message/checks/signed_sender_checks.h"

#include <algorithm>
#include <utility>

#include "engine/base/log.h"
#include "engine/sender/sender_services.h"

namespace Quellex {

// ---- SPF

SpfCheck::SpfCheck(Hearing& hearing, bool wanted, std::vector<QXDnsQuery>& queries) : hearing_(hearing) {
  if (wanted && hearing.settings.sender.enable_spf && choosePolicy()) {
    run(queries);
  } else {
    // choosePolicy may already have made check_ when it says no. Were it kept, evaluate would go
    // on to check a domain that the options leave alone.
    check_.reset();
  }
}

// False when there is nothing to check, or the options leave this domain alone.
bool SpfCheck::choosePolicy() {
  const MessageRecord& record = hearing_.record;
  const auto& options = hearing_.settings.sender;
  if (!record.senderHost() || record.senderHost()->ipv4 == 0) return false;
  if (!options.enable_all_spf && hearing_.policy.spfList.unused() && hearing_.rules.senders.spf->unused())
    return false;
  const std::string helo = record.heloName();
  // Bounces have an empty envelope sender, so the HELO name is all that is left to check; without
  // that either, there is no domain to ask about.
  if (record.envelope.sender.empty()) identity_ = SpfIdentity::helo;
  if (identity_ == SpfIdentity::helo && helo.empty()) return false;
  check_.emplace(record.senderHost()->ipv4, helo, record.envelope.sender, options.spf_recursion_depth);

  // The policy's list goes before that of the rules. An entry found there is judged by its own
  // record even with enable_realtime_spf, as published_ can only be set where the policy knows
  // nothing of the domain.
  auto entries = hearing_.policy.spfList.lookup(check_->domain());
  if (entries.empty()) {
    entries = hearing_.rules.senders.spf->lookup(check_->domain());
    published_ = entries.empty() || options.enable_realtime_spf;
  }
  if (!entries.empty()) entry_ = std::move(entries.back());
  return !entries.empty() || options.enable_all_spf;
}

void SpfCheck::run(std::vector<QXDnsQuery>& queries) {
  if (published_) {
    result_ = check_->spf_check_domain();
  } else {
    // An entry with an empty record gives `none` at once. Otherwise its record replaces the
    // published one, though its terms may still lead to questions.
    result_ = entry_.record.empty() ? SpfResult::none : check_->spf_check_domain(entry_.record);
  }
  // While the result is still open, these are the questions it waits for; they are added behind
  // those already in the list.
  addSpfQueries(*check_, queries);
}

void SpfCheck::evaluate(DnsInquiry& inquiry, DnsInquiry::Batch first) {
  std::span<QXDnsQuery> level = first.queries;
  // The span is taken before the batch is moved away, and the questions are copied only after
  // finish, so that the copies hold the answers.
  inquiry.finish(std::move(first));
  asked_.assign(level.begin(), level.end());
  while (check_ && !result_) {
    takeSpfAnswers(*check_, level);
    const size_t before = asked_.size();
    run(asked_);
    // Only the questions of this round. The span must be made anew after run, since asked_ may
    // have moved its elements as it grew.
    level = std::span(asked_).subspan(before);
    inquiry.ask(level);
  }
}

int32_t SpfCheck::judge(std::vector<QXDnsQuery>& queries) {
  if (!result_) return 0;
  const int32_t points = entry_.weight(*result_, identity_, hearing_.settings.sender);
  std::string text = (identity_ == SpfIdentity::helo ? "HELO " : "") + check_->domain();
  if (!check_->term().empty()) text += " says " + check_->term().substr(0, 60);
  hearing_.senderFindings.spfStatus = spfStatusName(*result_);
  hearing_.add("spf", hearing_.senderFindings.spfStatus, points, std::move(text));
  if (QXLog& log = hearing_.engine.log(); log.verboseLevel() >= 8) {
    debugLog(log, 8, "%s\n", printable(check_->receivedSpf(*result_) + ' ' + check_->explanation()).c_str());
    debugLog(log, 8, "%s\n", printable(check_->message(*result_)).c_str());
  }

  const auto open = std::ranges::find_if(
      asked_, [](const QXDnsQuery& query) { return query.state != QXDnsQuery::answered; });
  // Names just the first question left open. This has to come before the questions are moved out
  // of asked_, which would take their names along.
  if (open != asked_.end()) hearing_.addUnanswered("spf", open->name);
  hearing_.assertions.emplace_back(Assertion::spfFailure, result_ != SpfResult::temperror);
  std::ranges::move(asked_, std::back_inserter(queries));
  // Other results may have points too, but they aren't passed on: a DKIM signature can make up
  // only for a fail or softfail.
  return result_ == SpfResult::fail || result_ == SpfResult::softfail ? points : 0;
}

// ---- DKIM

DkimCheck::DkimCheck(Hearing& hearing, bool wanted, std::vector<QXDnsQuery>& queries) : hearing_(hearing) {
  if (!wanted || !hearing.settings.sender.enable_dkim) return;
  verification_ = hearing.engine.senders().dkim().begin(hearing.rawText);
  for (const std::string& name : verification_->keyNames()) {
    // The name goes in as tag and `this` as user data; keyOf finds the answer again by these two.
    if (!hearing.policy.dkimKeys.contains(name) && isDnsName(name))
      queries.emplace_back(name, "", QXDnsQuery::plain, QXDnsQuery::txt, name, this);
  }
}

dkim_status DkimCheck::keyOf(const std::string& name, const std::vector<QXDnsQuery>& queries,
                             std::string& record) const {
  // A key from the policy wins and needs no DNS. The name comes in lower case, so a key stored
  // with capitals would not be found.
  if (const auto known = hearing_.policy.dkimKeys.find(name); known != hearing_.policy.dkimKeys.end()) {
    record = known->second;
    return DKIM_OK;
  }
  const auto query = std::ranges::find_if(
      queries, [&](const QXDnsQuery& asked) { return asked.userData == this && asked.tag == name; });
  return query == queries.end() ? DKIM_NO_KEY : dkim_key_query_answer(*query, record);
}

void DkimCheck::judge(const std::vector<QXDnsQuery>& queries, int32_t spfPoints) {
  constexpr int32_t kBrokenSignature = 5;
  if (!verification_) return;
  const auto findings = verification_->verify([&](const dkim_sig& signature, std::string& record) {
    return keyOf(lowered(signature.dkim_key_query_name()), queries, record);
  });
  const std::string_view from = hearing_.record.fromAddress();
  // The leading dot makes domains match at whole labels only: for author "mail.example.com", a
  // signature by "example.com" counts as the author's, while for "badexample.com" it does not.
  const std::string author = '.' + std::string(from.substr(from.rfind('@') + 1));
  // A mailing list changes the text and signs it anew.
  int32_t brokenPoints =
      std::ranges::count(findings, DKIM_OK, &DkimVerification::Finding::status) > 0 ? 0 : kBrokenSignature;

  std::string& info = hearing_.senderFindings.dkimInfo;
  for (const auto& [status, domain] : findings) {
    const std::string item(
        trimmed(std::string(dkimStatusTag(status)) + ' ' + printable(domain.substr(0, 255))));
    (info += info.empty() ? "" : ",") += item;
    if (status == DKIM_SYNTAX)
      debugLog(hearing_.engine.log(), 5, "Error while retreiving domainSelector - %d\n", status);
    const bool ofAuthor = !from.empty() && author.ends_with('.' + domain);
    if (status == DKIM_KEY_FAILED) {
      hearing_.addUnanswered("dkim", item);
    } else if (ofAuthor && status == DKIM_OK && spfPoints > 0) {
      // The exchange gives the points back once. If SPF gave 30, the first good signature of the
      // author adds -30, and a second one falls through to the branch below and adds 0.
      hearing_.add("dkim", item, -std::exchange(spfPoints, 0), "signed by its author, so it was forwarded");
    } else {
      hearing_.add("dkim", item,
                   ofAuthor && status == DKIM_BAD_SIGNATURE ? std::exchange(brokenPoints, 0) : 0,
                   dkim_get_result_text(status));
    }
  }
  if (findings.empty()) info = dkimStatusTag(DKIM_NO_SIGNATURE);
}

}  // namespace Quellex
