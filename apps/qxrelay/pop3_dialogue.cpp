#include "apps/qxrelay/pop3_dialogue.h"

#include <algorithm>

#include "engine/base/text.h"

namespace Quellex {

namespace {

constexpr std::string_view kGreeting = "+OK POP3 Quellex Proxy Ready\r\n";

// The server that a login names behind the last "#" of the user name.
struct ServerName {
  std::string host;
  std::string port = "110";
};

// Takes the server's name out of a USER or APOP line; nothing when there is none.
std::optional<ServerName> takeServerName(std::string& line) {
  const size_t command = std::min(line.find_first_not_of(" \t"), line.size());
  const size_t account = line.find_first_not_of(' ', line.find(' ', command));
  if (account == std::string::npos) return std::nullopt;
  // A user name may hold blanks, but behind that of APOP stands a digest.
  const bool apop = commandWord(line) == "APOP";
  const std::string_view name =
      std::string_view(line).substr(0, apop ? line.find(' ', account) : line.size());
  const size_t mark = name.rfind('#');
  if (mark == std::string_view::npos || mark < account) return std::nullopt;

  const std::string_view server = trimmed(name.substr(mark + 1));
  ServerName result{.host = std::string(server)};
  toLower(result.host);
  if (const size_t colon = result.host.rfind(':'); colon != std::string::npos) {
    result.port = trimmed(std::string_view(result.host).substr(colon + 1));
    result.host.resize(colon);
  }
  const size_t end =
      server.empty() ? mark + 1 : static_cast<size_t>(server.data() - line.data()) + server.size();
  line.erase(mark, end - mark);
  return result;
}

}  // namespace

Pop3Dialogue::Pop3Dialogue(DialogueHost& host) : host_(host) { host_.toClient(kGreeting); }

// ---- The client's side

void Pop3Dialogue::fromClient(std::string_view bytes) {
  while (const auto line = clientLines_.next(bytes)) {
    if (gateway_) {
      if (line->begins && !gateway_->hasEnded()) askGateway(line->text);
      continue;
    }
    if (server_ != Server::unknown) {
      forward(*line);
      continue;
    }
    if (isWebRequest(*line)) return host_.hangUp();
    const std::string command = commandWord(line->text);
    if (command == "QUIT") {
      host_.toClient("+OK QUIT\r\n");
      host_.end();
      return;
    }
    if (command == "USER" || command == "APOP") {
      chooseServer(line->text);
    } else {
      host_.toClient("-ERR Command must be one of USER, APOP or QUIT\r\n");
    }
  }
}

void Pop3Dialogue::chooseServer(std::string_view command) {
  std::string login(command);
  if (login.find(' ') == std::string::npos) {
    host_.toClient("-ERR Missing argument\r\n");
    return;
  }
  const std::optional<ServerName> server = takeServerName(login);
  if (!server) {
    host_.toClient("-ERR Could not determine server from username\r\n");
    return;
  }
  if (WebmailAccess webmail = host_.webmail(); webmail.serves(server->host)) {
    gateway_.emplace(std::move(webmail));
    askGateway(command);
    return;
  }
  if (!host_.connectServer(server->host, leadingInt(server->port))) {
    host_.toClient("-ERR Failed connecting to server: " + server->host + " on port: " + server->port +
                   "\r\n");
    return;
  }
  server_ = Server::greets;
  due_.push_back(Reply::statusOnly);
  beforeGreeting_ = login;
}

Pop3Dialogue::Reply Pop3Dialogue::replyTo(std::string_view line) {
  const std::string command = commandWord(line);
  if (command == "RETR") return Reply::message;
  if (command == "TOP" || command == "CAPA") return Reply::list;
  const bool alone = trimmed(line).size() == command.size();
  return alone && (command == "LIST" || command == "UIDL") ? Reply::list : Reply::statusOnly;
}

void Pop3Dialogue::forward(const LinePiece& command) {
  std::string line(command.text);
  if (command.begins) {
    due_.push_back(replyTo(line));
    const std::string word = commandWord(line);
    // A second login goes to the server of the first.
    if (word == "USER" || word == "APOP") takeServerName(line);
    // Encrypted mail could not be marked. As XSTLS the server refuses the command, for it doesn't know it.
    if (word == "STLS") line.insert(0, "X");
  }
  if (server_ == Server::greets) {
    beforeGreeting_ += line;
  } else {
    host_.toServer(line);
  }
}

// The gateway's replies are handled like those of a server, in pieces, so that no large one is copied whole.
void Pop3Dialogue::askGateway(std::string_view command) {
  constexpr size_t kPiece = 65'536;
  due_.push_back(replyTo(command));
  const std::string reply = gateway_->dispatch(command);
  for (size_t at = 0; at < reply.size(); at += kPiece) fromServer(std::string_view(reply).substr(at, kPiece));
  if (gateway_->hasEnded()) host_.end();
}

// ---- The server's side

void Pop3Dialogue::fromServer(std::string_view bytes) {
  while (!bytes.empty()) {
    if (message_) {
      if (message_->take(bytes)) message_.reset();
    } else if (list_) {
      std::string lines;
      if (list_->take(bytes, lines)) list_.reset();
      host_.toClient(lines);
    } else if (const auto line = serverLines_.next(bytes)) {
      handleReply(*line);
    }
  }
}

void Pop3Dialogue::serverFinished() {
  const std::string_view rest = serverLines_.rest();
  if (server_ != Server::greets) return host_.toClient(rest);
  refuseLogin(rest.starts_with('-') ? rest
                                    : "-ERR The server sent no greeting. Its port may need TLS, which this "
                                      "proxy doesn't speak; most servers have port 110 without");
}

// The client has been greeted already, so it only hears of a server that doesn't want it.
void Pop3Dialogue::handleGreeting(const LinePiece& line) {
  if (line.begins && line.text.starts_with('-')) return refuseLogin(line.text);
  if (!line.ends) return;
  // Another proxy would take every client of ours for the user who runs this one, and serve it.
  if (line.text == kGreeting) return refuseLogin("-ERR The server is another proxy");
  server_ = Server::ready;
  host_.toServer(beforeGreeting_);
  beforeGreeting_.clear();
}

void Pop3Dialogue::refuseLogin(std::string_view reason) {
  host_.toClient(std::string(trimmed(reason)) + "\r\n");
  host_.end();
}

void Pop3Dialogue::handleReply(const LinePiece& line) {
  if (server_ == Server::greets) return handleGreeting(line);
  host_.toClient(line.text);

  if (line.begins) {
    begun_ = Reply::statusOnly;
    // A line without a status answers no command. It belongs to a reply that the proxy doesn't know.
    const bool status = line.text.starts_with('+') || line.text.starts_with('-');
    if (!status || due_.empty()) return;
    if (equalNoCase(trimmed(line.text.substr(0, 4)), "+OK")) begun_ = due_.front();
    due_.pop_front();
  }
  if (!line.ends || begun_ == Reply::statusOnly) return;

  const MessageEnd end(line.text.ends_with("\r\n") ? MessageEnd::Rule::pop3
                                                   : MessageEnd::Rule::pop3BareLineFeeds);
  if (begun_ == Reply::list) {
    list_.emplace(end);
  } else {
    message_.emplace(
        end, [this](const HeaderFields& header, std::string_view text) { return host_.score(header, text); },
        [this](std::string_view out) { host_.toClient(out); });
  }
}

}  // namespace Quellex
