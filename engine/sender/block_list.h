#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "engine/dns/payload/sbl_protocol.h"
#include "engine/options/settings.h"
#include "engine/sender/dns_query.h"
#include "engine/sender/lists/host_lists.h"

namespace Quellex {

// One zone of a checker, and what its answers count.
struct QXRblServer {
  std::string zone;                          // in lower case
  std::map<std::string, int32_t> responses;  // by dotted address, or "*" for any
  bool ofMaker = false;
  bool packed = false;           // questions and answers are those of sbl_protocol.h
  bool lastOctetOffset = false;  // an answer's offset is its last number less 100
  bool skipFirstIp = false;      // the packed list answers for the sender's IP already

  bool hasOffsetInRange(int32_t low, int32_t high) const;
};

// What a checker makes of its answers.
struct ListVerdict {
  struct Hit {
    std::string text;  // what was asked, where, and the answer
    int32_t offset;
  };
  struct Shape {
    std::vector<uint32_t> addresses;  // of one answer
    bool asExpected;                  // they are as many as its list should give
  };

  int32_t total() const;
  // As summaryOf, but "neutral" when what the answers say adds up to nothing.
  std::string summary() const;
  void addUnanswered(const std::string& zone);

  std::vector<Hit> hits;
  std::vector<std::string> unanswered;  // zones, each once
  bool evaluated = false;               // some answer had a meaning, be it 0 points
  std::vector<Shape> shapes;

  // What only the maker's lists tell.
  std::vector<std::string> countries;
  std::vector<std::string> pinkDomains;
  std::map<std::string, bool> unknownDomains;  // of each domain that they answered for
  bool listFlag = false;
  bool verdictFlag = false;
  bool digestWanted = false;
  int authentication = -1;
};

// The hits with ";" between them; else "error" when a question got no answer; else "none".
std::string summaryOf(std::initializer_list<const ListVerdict*> verdicts);

// A checker of block lists: it makes the questions for its zones, and reads their answers and no others.
// It never changes, so any thread may use it. Without zones it asks nothing.
class QXDnsBlockList {
 public:
  using Queries = std::vector<QXDnsQuery>;

  struct Options {
    int32_t maxCount = 10;  // addresses or links that are asked
    ScoreWindow window = {1, 99};
    bool multiHit = false;  // more than one hit counts
  };

  QXDnsBlockList() = default;
  // Items "zone", "zone:answer" or "zone:answer:offset" with commas between them. The answer is "*" and
  // the offset 100 unless given.
  QXDnsBlockList(std::string_view servers, const Options& options, std::string_view makersDomain);

  bool hasServers() const { return !servers_.empty(); }
  bool hasMakersServer() const;
  void setServerSkipFlag(bool skip);  // of the maker's zones

  // The sending addresses, the sender's first. A zone is passed over when none of its offsets can bring
  // the score back into the window.
  void addRblQueries(const std::vector<std::string>& addresses, const IpList& lblSkip, int32_t score,
                     Queries& queries) const;
  void addLblQueries(const std::string& address, const IpList& lblSkip, std::string_view sender1,
                     std::string_view sender2, int32_t sblMode, Queries& queries) const;
  // Each domain once. Questions beyond the limit are answered only from the cache.
  void addDnsblQueries(const std::vector<std::string>& domains, int32_t score, Queries& queries) const;
  void addMsgblQuery(std::vector<sblp_digest> digests, Queries& queries) const;

  // Other addresses than the sender's can only add points.
  ListVerdict rblResult(std::span<const QXDnsQuery> queries, std::string_view sender) const;
  // A sender who logged in may sit anywhere: his address can only take points off.
  ListVerdict lblResult(std::span<const QXDnsQuery> queries, bool authenticated) const;
  // The sender chooses the order of his links: where one hit counts, it is the highest.
  ListVerdict dnsblResult(std::span<const QXDnsQuery> queries) const;
  ListVerdict msgblResult(std::span<const QXDnsQuery> queries) const;

 private:
  void readRblServerList(std::string_view text);
  QXDnsQuery& ask(Queries& queries, std::string_view name, const QXRblServer& server, int mode,
                  std::string tag) const;
  // The zone of a question of ours whose answer can be read. Null for others; one without answer is noted.
  const QXRblServer* answering(const QXDnsQuery& query, ListVerdict& verdict) const;

  std::vector<QXRblServer> servers_;
  Options options_;
  std::string makersDomain_;
};

}  // namespace Quellex
