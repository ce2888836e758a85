#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "platform/clock.h"

namespace Quellex {

// One question to the name system, and what came of it.
struct QXDnsQuery {
  // How the name that is asked is made.
  enum Mode : int {
    plain = 0,        // the name as it is
    addressList = 1,  // its labels reversed, then the zone; always of type a
    domainList = 2,   // the name, then the zone; always of type a
  };
  // Any other number is asked as a. For ptr the name is a dotted address or its name under in-addr.arpa.
  enum Type : int { a = 1, ns = 2, cname = 5, ptr = 12, mx = 15, txt = 16, srv = 33, aaaa = 38 };
  enum State : int {
    open = 0,      // no answer yet
    answered = 1,  // without records: there is none
    failed = 2,    // it could not be asked, or the answer is not to be believed
    skipped = 3,   // set by the caller: only the cache is tried
  };

  explicit QXDnsQuery(std::string_view nameToAsk, std::string listZone = {}, int nameMode = plain,
                      int recordType = a, std::string label = {}, const void* owner = nullptr);

  const void* userData;  // who asked; like the tag it is only handed back
  std::string name;      // trimmed
  std::string tag;
  std::string queryName;  // what is asked
  std::string zone;
  int mode;
  int type;

  std::vector<uint32_t> addresses;  // the first number in the highest byte; 1 for each IPv6 address
  // The records with blanks between them: addresses (IPv6 in brackets) or names. Texts have nothing
  // between them.
  std::string answerText;
  std::vector<std::string> txtStrings;  // one for each record
  int state = open;
  bool fromCache = false;
  int retryAfter = 0;     // seconds for which the last address is good
  int64_t startTime = 0;  // platform::monotonicMicroseconds() when it was last sent
  int elapsedMicros = 0;
};

// Questions that are under way. They must stay where they are for as long as it lives. Destroyed
// without wait(), it leaves them as they are; their answers still reach the cache.
class DnsRound {
 public:
  virtual ~DnsRound() = default;
  // Returns when all are answered or the time given to send() is over, with the answers in the
  // questions. Call it once.
  virtual void wait() = 0;
};

// Whoever answers questions: QXDnsClient, or a stand-in in a test. Any thread may call it with
// questions of its own. Nothing fails but a question, and its state tells.
class DnsSource {
 public:
  virtual ~DnsSource() = default;

  // Fills in what is known already and sends the open questions. Null when there is nothing to wait
  // for. The time counts from now. The tunnel has no halves: its whole exchange happens here.
  [[nodiscard]] virtual std::unique_ptr<DnsRound> send(std::span<QXDnsQuery> queries, platform::Timeout wait,
                                                       bool cacheOnly, bool viaTunnel) = 0;

  // Both halves in one.
  void resolve(std::span<QXDnsQuery> queries, platform::Timeout wait, bool cacheOnly = false,
               bool viaTunnel = false) {
    if (const auto round = send(queries, wait, cacheOnly, viaTunnel)) round->wait();
  }

  // Whether the next attempt should go through the tunnel.
  virtual bool useTunnel(std::span<const QXDnsQuery> queries) const = 0;

  // The seconds after which the maker's lists want their open questions asked again. One with a
  // provisional answer that outlasts the remaining time counts as answered.
  virtual int listRetryDelay(std::span<QXDnsQuery> queries, int remainingSeconds, bool& stillOpen) const = 0;
};

}  // namespace Quellex
