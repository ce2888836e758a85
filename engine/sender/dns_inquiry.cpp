/*
 * Takes the DNS questions of one message through several attempts under one deadline, carries
 * questions and answers between an SPF check and the name system, and rests lists that stay
 * silent. What send() starts, finish() waits for and repeats while answers are missing and
 * attempts are left. SilentLists keeps its counts from message to message: holdBack() belongs
 * before the sending, note() after the waiting.
 */
#include "engine/sender/dns_inquiry.h"

#include <algorithm>
#include <thread>

#include "engine/base/text.h"

namespace Quellex {

using std::chrono::seconds;

// ---- One message

// The option counts the look into the cache as an attempt.
DnsInquiry::DnsInquiry(DnsSource& source, const EngineSettings::Dns& options, platform::Timeout limit)
    : source_(source),
      deadline_(limit),
      attempts_(std::clamp(options.dns_server_retries - 1, 1, 10)),
      tunnelFirst_(options.orvel_override == "yes" && source.useTunnel({})) {}

DnsInquiry::Batch DnsInquiry::send(std::span<QXDnsQuery> queries) {
  if (queries.empty()) return {};
  // An attempt gets an equal share of the time left: with 20 seconds and four attempts the first
  // may take 5.
  return {queries, source_.send(queries, deadline_.remaining() / attempts_, false, tunnelFirst_)};
}

std::pair<DnsInquiry::Batch, DnsInquiry::Batch> DnsInquiry::send(std::span<QXDnsQuery> queries,
                                                                 size_t split) {
  // The split must not be larger than the number of questions, as first() and subspan() require.
  if (!tunnelFirst_) return {send(queries.first(split)), send(queries.subspan(split))};
  // The tunnel has answered when it returns, so all go in one request.
  return {Batch{queries.first(split), nullptr}, Batch{queries.subspan(split), send(queries).round}};
}

void DnsInquiry::finish(Batch batch) {
  if (batch.round) batch.round->wait();
  batch.round.reset();
  // With three attempts, left runs 2, 1, 0: the questions are repeated with half of the remaining
  // time, then with all of it, and the last pass only settles them.
  for (int left = attempts_ - 1; left >= 0; --left) {
    // At the last attempt a provisional answer has to do.
    const auto remaining = left == 0 ? seconds(0) : std::chrono::floor<seconds>(deadline_.remaining());
    bool stillOpen = false;
    const seconds delay(
        source_.listRetryDelay(batch.queries, static_cast<int>(remaining.count()), stillOpen));
    // The check for 0 also keeps the division below from dividing by zero.
    if (!stillOpen || left == 0) return;
    std::this_thread::sleep_for(std::min(delay, remaining));
    source_.resolve(batch.queries, deadline_.remaining() / left, false, source_.useTunnel(batch.queries));
  }
}

// ---- SPF

void addSpfQueries(QXSpfCheck& check, std::vector<QXDnsQuery>& queries) {
  // The name goes in twice because the constructor trims the one to ask; the tag comes back
  // unchanged and tells the check which question was answered.
  for (const auto& [type, name] : check.takeQuestions())
    queries.emplace_back(name, "", QXDnsQuery::plain, type, name);
}

void takeSpfAnswers(QXSpfCheck& check, std::span<const QXDnsQuery> queries) {
  for (const QXDnsQuery& query : queries) {
    std::vector<std::string> records = query.txtStrings;
    if (records.empty() && !query.answerText.empty())
      records = splitString(query.answerText, query.type == QXDnsQuery::txt ? "" : " ");
    // Null says that the look-up failed, an empty list that there are no such records.
    check.answer({static_cast<SpfQuestion::Type>(query.type), query.tag},
                 query.state == QXDnsQuery::answered ? &records : nullptr);
  }
}

// ---- Silent lists

void SilentLists::holdBack(std::span<QXDnsQuery> queries, Time now) const {
  const std::lock_guard lock(mutex_);
  for (QXDnsQuery& query : queries) {
    const auto found = zones_.find(query.zone);
    // Questions already answered from the cache keep their answer, even if the list is resting.
    if (found != zones_.end() && now < found->second.restsUntil && query.state == QXDnsQuery::open)
      query.state = QXDnsQuery::failed;
  }
}

void SilentLists::note(std::span<const QXDnsQuery> queries, Time now) {
  constexpr int kPatience = 3;
  constexpr seconds kRest(60);
  std::map<std::string, bool> spoke;
  for (const QXDnsQuery& query : queries) {
    // A cached answer doesn't show that the list is alive now.
    if (query.zone.empty() || query.fromCache) continue;
    // Failed questions are left out, so those that holdBack() stopped don't count as new silence.
    // One answer is enough for the zone.
    if (query.state == QXDnsQuery::answered || query.state == QXDnsQuery::open)
      spoke[query.zone] |= query.state == QXDnsQuery::answered;
  }
  if (spoke.empty()) return;
  const std::lock_guard lock(mutex_);
  for (const auto& [zone, answered] : spoke) {
    if (answered) {
      // The count stays at 3 after a rest, so a single further silent message starts the next
      // minute; an answer clears it.
      zones_.erase(zone);
    } else if (Silence& silence = zones_[zone]; ++silence.messages >= kPatience) {
      silence = {kPatience, now + kRest};
    }
  }
}

}  // namespace Quellex
