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
  // and report: any other client is answered 1001.
  std::string ProcessMessage(std::string_view request, const platform::Socket& client);

  // True for functions that only look something up in memory or in a folder.
  static bool isQuick(std::string_view request);

 private:
  struct Function {
    std::string_view name;
    std::string (DaemonProtocol::*run)(const RequestView&);
    bool quick = false;
    bool ownerOnly = false;
  };
  static const Function* findFunction(const RequestView& request);
  std::string answer(const RequestView& request, const platform::Socket& client);

  std::string score2(const RequestView& request);
  std::string addMessage2(const RequestView& request);
  std::string addReportSender2(const RequestView& request);
  std::string reportSenders(const RequestView& request);
  std::string score3(const RequestView& request);
  std::string getRuleVersion(const RequestView& request);
  std::string updateNetcheckTotals(const RequestView& request);
  std::string getLastRuleUpdateTime(const RequestView& request);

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
