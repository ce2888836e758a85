/*
 * Gets a score for a message from the daemon on the loopback address, over a new connection for
 * each request. score_message builds the request, lets query_scoring_daemon connect, send and read
 * within one deadline, and turns any failure into a harmless verdict. Problems travel upward as
 * text, where an empty string means success. The only state that changes between requests is the
 * atomic flag that tells whether the last one was answered.
 */
#include "apps/qxrelay/scoring_client.h"

#include <cstdio>
#include <optional>
#include <thread>

#include "apps/common/installation.h"
#include "apps/common/tcp_socket.h"
#include "platform/settings_store.h"
#include "platform/socket.h"
#include "platform/socket_owner.h"

namespace Quellex {

namespace {

constexpr platform::Timeout kPause = std::chrono::milliseconds(10);
// The daemon finishes right behind its reply. One that doesn't must not hold up the mail.
constexpr platform::Timeout kClosingPatience = std::chrono::milliseconds(100);

// Gives what went wrong, or nothing.
std::string connectDaemon(platform::Socket& socket, const platform::Deadline& deadline, bool trace) {
  // Read anew at each try, so a daemon that records its port while we wait is still found.
  const uint32_t port = platform::SettingsKey(kProductKey).readNumber("qxserve_port").value_or(0);
  if (trace) std::printf("nPort = %u\n127.0.0.1:%u\nConnecting to remote host...\n", port, port);

  socket = platform::Socket::tcp();
  const platform::Endpoint daemon{platform::kLoopbackAddress, static_cast<uint16_t>(port)};
  if (!socket || !socket.connect(daemon, deadline.remaining()))
    return winsock_error_string("connect to server");

  // When the daemon was killed, a program of another user may listen on its port.
  auto owner = platform::peerOwner(socket);
  // The second way to learn the owner asks who listens on the port, for when the connection itself
  // doesn't tell. Both come before the first byte of mail is sent.
  if (!owner) owner = platform::listenerOwner(daemon);
  if (platform::isOwnUserOrRoot(owner)) return {};
  return "the program on port " + std::to_string(port) + " is not this user's";
}

// How the closing went is only traced. A reply that has been read completely counts even when the
// daemon is slow to finish.
void closeConnection(platform::Socket& socket, bool trace) {
  if (trace) std::puts("Shutting connection down...");
  const bool closed = graceful_close(socket, kClosingPatience);
  if (trace) std::puts(closed ? "Connection is down." : winsock_error_string("Shutdown connection").c_str());
}

}  // namespace

ScoreReply ScoringClient::score_message(std::string_view scoringText, platform::Timeout timeout, bool trace,
                                        bool forOthers) {
  EngineRequest scoring("qx_score3");
  if (forOthers) scoring.add(kForOthers, "yes");
  const std::string request = scoring.addMail(scoringText).text();
  std::string reply;
  std::string problem = query_scoring_daemon(request, timeout, trace, reply);
  const std::optional<ScoreReply> verdict = readScoreReply(reply);
  if (problem.empty() && !verdict) problem = "its reply holds none";
  const bool answered = problem.empty();
  // `exchange` gives the former state, so only a change is logged, and only by the one thread that
  // made it. Failure, failure, success gives one warning and one information. The flag starts as
  // true, so a first success is silent.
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
  platform::Socket socket;
  std::string unreachable = connectDaemon(socket, deadline, trace);
  // Tries again every 10 ms, but only while the daemon is starting and more than one pause is
  // left: with a timeout of 8 ms there is a single try. A port held by another user's program is
  // tried again too. Later tries aren't traced, or the same lines would repeat.
  while (!unreachable.empty() && daemon_.isUnderWay() && deadline.remaining() > kPause) {
    std::this_thread::sleep_for(kPause);
    unreachable = connectDaemon(socket, deadline, false);
  }
  if (!unreachable.empty()) return unreachable;

  if (trace) {
    std::printf("connected, socket %d.\nSending message (%zu bytes)...\n", socket.descriptor(),
                request.size());
  }
  // Waiting for the daemon has used up part of the time, so sending gets only what is left.
  // Reading below asks for the remainder once more.
  socket.setTimeouts(deadline.remaining(), deadline.remaining());
  if (socket.send(request) < 0) {
    logger_.report("Error: Unable to connect to qxserve");
    return winsock_error_string("send request");
  }

  const ReplyEnd end = receiveReply(socket, reply, deadline.remaining());
  if (end == ReplyEnd::complete) {
    if (trace) std::printf("response::%s\n", reply.c_str());
    closeConnection(socket, trace);
    return {};
  }
  const std::string problem = end == ReplyEnd::closedEarly ? "Server unexpectedly closed the connection"
                                                           : winsock_error_string("read reply");
  logger_.report(problem);
  if (end == ReplyEnd::closedEarly) closeConnection(socket, trace);
  return problem;
}

}  // namespace Quellex
