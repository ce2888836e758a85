#pragma once

#include <map>
#include <set>
#include <string>
#include <vector>

#include "engine/base/text.h"
#include "engine/sender/dns_query.h"

namespace Quellex {

// For tests: a name system without a network, for one thread. A name that it wasn't told of doesn't
// exist; its cache is always empty.
class TestDns : public DnsSource {
 public:
  // One record, in the form that it has in answerText.
  void add(int type, const std::string& name, std::string record) {
    records_[{type, name}].push_back(std::move(record));
  }

  std::set<std::string> silent;                  // names that get no answer
  std::vector<std::vector<std::string>> rounds;  // the names that were sent together

  std::unique_ptr<DnsRound> send(std::span<QXDnsQuery> queries, platform::Timeout, bool cacheOnly,
                                 bool) override {
    if (cacheOnly) return nullptr;
    std::vector<std::string> sent;
    for (QXDnsQuery& query : queries) {
      if (query.state != QXDnsQuery::open) continue;
      sent.push_back(query.queryName);
      if (!silent.contains(query.queryName)) answer(query);
    }
    if (!sent.empty()) rounds.push_back(std::move(sent));
    return nullptr;
  }

  bool useTunnel(std::span<const QXDnsQuery>) const override { return false; }

  int listRetryDelay(std::span<QXDnsQuery> queries, int, bool& stillOpen) const override {
    stillOpen = false;
    for (const QXDnsQuery& query : queries) stillOpen |= query.state == QXDnsQuery::open;
    return 0;
  }

 private:
  void answer(QXDnsQuery& query) {
    query.state = QXDnsQuery::answered;
    const auto& records = records_[{query.type, query.queryName}];
    joinStrings(query.answerText, records, query.type == QXDnsQuery::txt ? "" : " ");
    for (const std::string& record : records) {
      if (query.type == QXDnsQuery::txt) query.txtStrings.push_back(record);
      if (query.type == QXDnsQuery::a) query.addresses.push_back(ipFromString(record));
      if (query.type == QXDnsQuery::aaaa) query.addresses.push_back(1);
    }
  }

  std::map<std::pair<int, std::string>, std::vector<std::string>> records_;
};

}  // namespace Quellex
