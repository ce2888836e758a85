#pragma once

#include <chrono>
#include <map>
#include <memory>
#include <mutex>
#include <span>
#include <string>
#include <vector>

#include "engine/options/settings.h"
#include "engine/sender/dns_query.h"
#include "engine/sender/spf/spf_check.h"

namespace Quellex {

// All questions of one message, with one deadline. The options tell how often they are tried, and by which
// way.
class DnsInquiry {
 public:
  // Questions that are under way; they must stay where they are until finish().
  struct Batch {
    std::span<QXDnsQuery> queries;
    std::unique_ptr<DnsRound> round;
  };

  DnsInquiry(DnsSource& source, const EngineSettings::Dns& options, platform::Timeout limit);

  // Sends them together. Those from `split` on can be waited for without the ones before.
  std::pair<Batch, Batch> send(std::span<QXDnsQuery> queries, size_t split);
  void finish(Batch batch);
  void ask(std::span<QXDnsQuery> queries) { finish(send(queries)); }

 private:
  Batch send(std::span<QXDnsQuery> queries);

  DnsSource& source_;
  const platform::Deadline deadline_;
  const int attempts_;
  const bool tunnelFirst_;
};

// The questions that an SPF check has now, and handing it their answers.
void addSpfQueries(QXSpfCheck& check, std::vector<QXDnsQuery>& queries);
void takeSpfAnswers(QXSpfCheck& check, std::span<const QXDnsQuery> queries);

// Keeps a dead list from costing every message its time limit: one that was silent for three messages in a
// row is not asked for a minute. Any thread may call anything.
class SilentLists {
 public:
  using Time = std::chrono::steady_clock::time_point;

  // Marks the open questions of resting lists as failed.
  void holdBack(std::span<QXDnsQuery> queries, Time now) const;
  // The questions of one message, when the waiting is over.
  void note(std::span<const QXDnsQuery> queries, Time now);

 private:
  struct Silence {
    int messages = 0;
    Time restsUntil;
  };

  mutable std::mutex mutex_;
  std::map<std::string, Silence> zones_;
};

}  // namespace Quellex
