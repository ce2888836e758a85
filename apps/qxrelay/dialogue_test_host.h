/*
 * Stands in for the session in tests of a Dialogue. A test feeds bytes through clientSays and
 * serverSays, the dialogue answers through the overridden methods, and the test then reads the
 * collected text and flags. Once ended is set, nothing more is added to what the peers heard.
 */
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "apps/qxrelay/dialogue.h"
#include "apps/qxrelay/webmail/test_service.h"

namespace Quellex {

// A session without sockets: keeps what a dialogue says. Peers speak in pieces of any size.
class TestHost : public DialogueHost {
 public:
  void toClient(std::string_view bytes) override {
    if (!ended) client += bytes;
  }
  void toServer(std::string_view bytes) override {
    if (!ended) server += bytes;
  }
  bool connectServer(const std::string& host, int32_t port) override {
    // Noted before the answer, so failed attempts count, too.
    connected.push_back(host + ":" + std::to_string(port));
    return reachable;
  }
  std::string clientAddress() const override { return "192.0.2.7"; }
  WebmailAccess webmail() override { return service.access(); }
  // Numbers the marks, "Mark: 1" for the first message, so a test can tell which scoring a line
  // came from. scoringText holds the latest text only.
  Marks score(const HeaderFields&, std::string_view text) override {
    scoringText = text;
    if (!ended) ++scored;
    return {.score = nextScore, .subjectPrefix = "", .lines = "Mark: " + std::to_string(scored) + "\r\n"};
  }
  void info(const std::string& text) override { log.push_back(text); }
  void end() override { ended = true; }
  void hangUp() override { ended = true; }

  // With pieceSize 4, "QUIT\r\n" arrives as "QUIT" and "\r\n". The size must not be 0, or the loop
  // would never end. The default passes everything in one piece.
  void clientSays(Dialogue& dialogue, std::string_view text) const {
    for (; !text.empty(); text.remove_prefix(std::min(pieceSize, text.size()))) {
      dialogue.fromClient(text.substr(0, pieceSize));
    }
  }
  void serverSays(Dialogue& dialogue, std::string_view text) const {
    for (; !text.empty(); text.remove_prefix(std::min(pieceSize, text.size()))) {
      dialogue.fromServer(text.substr(0, pieceSize));
    }
  }
  // What was said to a peer since the last call.
  std::string heardByClient() { return std::exchange(client, {}); }
  std::string heardByServer() { return std::exchange(server, {}); }

  size_t pieceSize = std::string::npos;
  TestService service;
  bool reachable = true;
  int32_t nextScore = 1;
  int scored = 0;
  bool ended = false;
  std::string client, server, scoringText;
  std::vector<std::string> connected, log;
};

}  // namespace Quellex
