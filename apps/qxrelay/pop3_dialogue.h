#pragma once

#include <deque>
#include <optional>
#include <string>
#include <string_view>

#include "apps/qxrelay/dialogue.h"
#include "apps/qxrelay/line_splitter.h"
#include "apps/qxrelay/message_end.h"
#include "apps/qxrelay/message_marker.h"

namespace Quellex {

// POP3 between a mail client and the server that it names in its login: "USER ann#pop.example.org"
// or "USER ann#pop.example.org:1110". Every message that the client retrieves is scored and marked,
// also when it asks for many at once; everything else passes as it is. For the domain of a web-mail
// provider a Pop3Gateway takes the server's place.
class Pop3Dialogue : public Dialogue {
 public:
  // Greets the client.
  explicit Pop3Dialogue(DialogueHost& host);

  void fromClient(std::string_view bytes) override;
  void fromServer(std::string_view bytes) override;
  void serverFinished() override;
  bool awaitsGreeting() const override { return server_ == Server::greets; }
  // Nothing is read of the client before the greeting. Else the server would learn that the client has
  // finished before it gets the login that waits here.
  bool hearsClient() const override { return !awaitsGreeting(); }

 private:
  // What a positive reply to a command brings behind its status line.
  enum class Reply { statusOnly, list, message };
  enum class Server { unknown, greets, ready };

  static Reply replyTo(std::string_view command);

  void chooseServer(std::string_view command);
  void forward(const LinePiece& command);
  void askGateway(std::string_view command);
  void handleReply(const LinePiece& line);
  void handleGreeting(const LinePiece& line);
  void refuseLogin(std::string_view reason);

  DialogueHost& host_;
  Server server_ = Server::unknown;
  std::string beforeGreeting_;  // commands that wait until the server has greeted
  std::optional<Pop3Gateway> gateway_;

  LineSplitter clientLines_;
  LineSplitter serverLines_;
  std::deque<Reply> due_;                 // of the commands under way, the oldest first
  Reply begun_ = Reply::statusOnly;       // what follows the status line that is passing
  std::optional<MessageEnd> list_;        // of the list that is passing
  std::optional<MessageMarker> message_;  // the message that is passing
};

}  // namespace Quellex
