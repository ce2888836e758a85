#pragma once

#include <string>
#include <string_view>

#include "apps/common/log_file.h"
#include "apps/qxserve/engine_host.h"
#include "apps/qxserve/product_values.h"
#include "apps/qxserve/request_reader.h"
#include "platform/socket.h"

namespace Quellex {

// Answers requests by calling the engine. Any number of threads may do so at once.
class DaemonProtocol {
 public:
  DaemonProtocol(EngineHost& host, ProductValues& values, LogFile& log)
      : host_(host), values_(values), log_(log) {}

  // The reply to one request, at most kMaxEngineReply bytes. Failures of the engine are told in
  // it; a function that doesn't exist gets no byte. Only the daemon's own user and root may teach
  // and report: any other client is answered 1001. Only they are told what the engine has learnt, unless
  // they ask for somebody else (`kForOthers`).
  std::string ProcessMessage(std::string_view request, const platform::Socket& client);

  // True for functions that only look something up in memory or in a folder.
  static bool isQuick(std::string_view request);

 private:
  struct Request : RequestView {
    const platform::Socket& client;

    bool isOwners() const;
    // How the engine scores for this client. From a stranger's message it learns nothing, for he must not
    // teach it. And he isn't told what was learnt: else he could find out the user's mail by guessing words.
    int scoreFlags() const;
  };
  struct Function {
    std::string_view name;
    std::string (DaemonProtocol::*run)(const Request&);
    bool quick = false;
    bool ownerOnly = false;
  };
  static const Function* findFunction(const RequestView& request);
  std::string answer(const Request& request);

  std::string score2(const Request& request);
  std::string addMessage2(const Request& request);
  std::string addReportSender2(const Request& request);
  std::string reportSenders(const Request& request);
  std::string score3(const Request& request);
  std::string getRuleVersion(const Request& request);
  std::string updateNetcheckTotals(const Request& request);
  std::string getLastRuleUpdateTime(const Request& request);

  // Runs one of the engine's scoring functions, with its time and result counted. `failure` begins
  // the log entry about a result other than QX_OK.
  template <class Score>
  unsigned countedScore(const char* failure, int64_t& seconds, Score score);
  std::string resultCode(int result, const char* failure);

  EngineHost& host_;
  ProductValues& values_;
  LogFile& log_;
};

}  // namespace Quellex
