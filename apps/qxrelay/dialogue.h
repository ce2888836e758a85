#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "apps/qxrelay/line_splitter.h"
#include "apps/qxrelay/score_tagger.h"
#include "apps/qxrelay/webmail/pop3_gateway.h"

namespace Quellex {

// What a dialogue asks of the session that carries it. What goes to a peer that is gone is dropped;
// the session then ends by itself.
class DialogueHost {
 public:
  virtual ~DialogueHost() = default;

  virtual void toClient(std::string_view bytes) = 0;
  virtual void toServer(std::string_view bytes) = 0;
  // Asked once in a session, and again only after a failure. False when the server can't be reached.
  virtual bool connectServer(const std::string& host, int32_t port) = 0;
  virtual std::string clientAddress() const = 0;
  virtual WebmailAccess webmail() = 0;
  virtual Marks score(const HeaderFields& header, std::string_view scoringText) = 0;
  virtual void info(const std::string& text) = 0;
  // Ends the session once the client has got what was said to it. What is sent later goes nowhere.
  virtual void end() = 0;
  // Ends the session at once.
  virtual void hangUp() = 0;
};

// One conversation between a mail client and a mail server, as the proxy between them follows it.
// Bytes come in as they arrive, in pieces of any size.
class Dialogue {
 public:
  virtual ~Dialogue() = default;

  virtual void fromClient(std::string_view bytes) = 0;
  virtual void fromServer(std::string_view bytes) = 0;
  // The server says nothing more: passes on what it left unfinished.
  virtual void serverFinished() = 0;
  // True while the client waits for an answer that the server's greeting holds up.
  virtual bool awaitsGreeting() const { return false; }
  // False while the client's next bytes can't be understood before the server has answered.
  virtual bool hearsClient() const { return true; }
};

// The first word of a command in capital letters: "RETR" of " retr 1".
std::string commandWord(std::string_view line);

// Whether a client's first line comes from a web browser. A page can make one send mail commands to any port
// of this machine, but only below a line of its own.
bool isWebRequest(const LinePiece& firstLine);

}  // namespace Quellex
