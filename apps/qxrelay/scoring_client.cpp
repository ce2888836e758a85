#include "apps/qxrelay/scoring_client.h"

#include <cstdio>
#include <optional>

#include "apps/common/installation.h"
#include "apps/common/tcp_socket.h"
#include "platform/settings_store.h"
#include "platform/socket.h"

namespace Quellex {

ScoreReply ScoringClient::score_message(std::string_view scoringText, platform::Timeout timeout, bool trace) {
  const std::string request = EngineRequest("qx_score3").addMail(scoringText).text();
  std::string reply;
  std::string problem = query_scoring_daemon(request, timeout, trace, reply);
  const std::optional<ScoreReply> verdict = readScoreReply(reply);
  if (problem.empty() && !verdict) problem = "its reply holds none";
  const bool answered = problem.empty();
  if (answers_.exchange(answered) != answered) {
    logger_.log(answered ? Logger::Level::information : Logger::Level::warning,
                answered
                    ? "qxserve answers again."
                    : "No score from qxserve: " + problem + ". Until it answers, mail passes with score 1.");
  }
  return verdict.value_or(ScoreReply{.score = 1, .summary = "None", .phish = false});
}

std::string ScoringClient::query_scoring_daemon(const std::string& request, platform::Timeout timeout,
                                                bool trace, std::string& reply) {
  const platform::Deadline deadline(timeout);
  const uint32_t port = platform::SettingsKey(kProductKey).readNumber("qxserve_port").value_or(0);
  if (trace) std::printf("nPort = %u\n127.0.0.1:%u\nConnecting to remote host...\n", port, port);

  platform::Socket socket = platform::Socket::tcp();
  const platform::Endpoint daemon{platform::kLoopbackAddress, static_cast<uint16_t>(port)};
  if (!socket || !socket.connect(daemon, deadline.remaining()))
    return winsock_error_string("connect to server");

  if (trace) {
    std::printf("connected, socket %d.\nSending message (%zu bytes)...\n", socket.descriptor(),
                request.size());
  }
  socket.setTimeouts(deadline.remaining(), deadline.remaining());
  if (socket.send(request) < 0) {
    logger_.report("Error: Unable to connect to qxserve");
    return winsock_error_string("send request");
  }

  const ReplyEnd end = receiveReply(socket, reply, deadline.remaining());
  if (end == ReplyEnd::complete) {
    if (trace) std::printf("response::%s\n", reply.c_str());
    return {};
  }
  const std::string problem = end == ReplyEnd::closedEarly ? "Server unexpectedly closed the connection"
                                                           : winsock_error_string("read reply");
  logger_.report(problem);
  return problem;
}

}  // namespace Quellex
