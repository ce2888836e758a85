#include "apps/qxrelay/smtp_dialogue.h"

#include <algorithm>
#include <utility>

#include "engine/base/limit.h"
#include "engine/base/text.h"

namespace Quellex {

namespace {

constexpr std::string_view kNoEsmtp = "502 Quellex Proxy not configured with ESMTP support\r\n";
constexpr std::string_view kSpam = "550 Requested action not taken: excessive spam content\r\n";
constexpr std::string_view kNotCarried = "502 Command not implemented\r\n";
constexpr std::string_view kTooLong = "500 Line too long\r\n";
constexpr std::string_view kUnsound = "500 Syntax error\r\n";

// False for extensions with which the mail would not pass as plain lines of text.
bool isCarried(std::string_view extension) {
  const std::string name = commandWord(extension);
  return name != "STARTTLS" && name != "CHUNKING" && name != "BINARYMIME";
}

constexpr size_t kLongestName = usualOrSmall(256, 20);

// The argument of HELO or EHLO when it is a host name, else "unknown".
std::string heloOf(std::string_view command) {
  const std::string_view name = trimmed(trimmed(command).substr(4));
  const auto fits = [](char c) { return isLetter(c) || isDigit(c) || c == '.' || c == '-' || c == '_'; };
  const bool isHost =
      name.size() < kLongestName && std::ranges::all_of(name, fits) && std::ranges::any_of(name, isLetter);
  return std::string(isHost ? name : "unknown");
}

// The address of a MAIL line, as far as it can stand in a header field.
std::string senderOf(std::string_view command) {
  std::string_view path = trimmed(command.substr(command.find(':') + 1));
  // A quoted name may hold ">" and blanks.
  const bool angled = path.starts_with('<');
  if (angled) path.remove_prefix(1);
  std::string address;
  bool quoted = false;
  for (size_t i = 0; i < path.size() && (quoted || path[i] != (angled ? '>' : ' ')); ++i) {
    if (path[i] == '"' && (i == 0 || path[i - 1] != '\\')) quoted = !quoted;
    if (path[i] > ' ' && path[i] <= '~') address += path[i];
  }
  // Of a long address the end is kept, where the domain is.
  return address.erase(0, address.size() - std::min(address.size(), kLongestName));
}

}  // namespace

std::string rewriteRecipient(std::string_view line, std::string_view strip, std::string_view add) {
  const size_t addressEnd = std::min(line.find('>'), line.find_last_not_of("\r\n") + 1);
  const size_t at = line.substr(0, addressEnd).rfind('@');
  if (at == std::string_view::npos) return std::string(line);

  std::string domain(line.substr(at + 1, addressEnd - at - 1));
  const std::string ending = "." + std::string(strip);
  if (domain.size() <= ending.size() || !equalNoCase(domain.substr(domain.size() - ending.size()), ending)) {
    return std::string(line);
  }
  domain.resize(domain.size() - ending.size());
  if (!add.empty() && domain.find('.') == std::string::npos) domain += "." + std::string(add);
  return std::string(line.substr(0, at + 1)) + domain + std::string(line.substr(addressEnd));
}

// ---- The client's side

void SmtpDialogue::fromClient(std::string_view bytes) {
  while (!bytes.empty()) {
    if (awaitsData_) {
      early_ += bytes;
      return;
    }
    if (message_) {
      if (message_->take(bytes)) finishMessage();
    } else if (const auto line = clientLines_.next(bytes)) {
      handleCommand(*line);
    }
  }
}

void SmtpDialogue::handleCommand(const LinePiece& line) {
  if (std::exchange(isFirstLine_, false) && isWebRequest(line)) return host_.hangUp();
  if (!line.begins) return;  // the rest of a line that was refused
  if (!line.ends) return answer(kTooLong);

  std::string command(line.text);
  // Some servers take what stands before a zero byte or a carriage return for the whole line, and so
  // see DATA where we don't.
  if (trimmed(command).find_first_of(std::string_view("\0\r", 2)) != std::string_view::npos)
    return answer(kUnsound);

  const std::string word = commandWord(command);
  Due due;
  if (word == "EHLO") {
    if (!config_.esmtp_mode) return answer(kNoEsmtp);
    due = {Due::To::ehlo, heloOf(command)};
  } else if (word == "HELO") {
    due = {Due::To::helo, heloOf(command)};
  } else if (word == "STARTTLS" || word == "BDAT") {
    return answer(kNotCarried);
  } else if (word == "MAIL") {
    due = {Due::To::mail, senderOf(command)};
  } else if (word == "RCPT") {
    if (!config_.strip_rcpt_domain.empty()) {
      host_.info("Original RCPT line: " + command);
      command = rewriteRecipient(command, config_.strip_rcpt_domain, config_.strip_rcpt_defdomain);
      host_.info("Rewrote RCPT line: " + command);
    }
    due = {Due::To::recipient, std::string(trimmed(command.substr(command.find(':') + 1)))};
  } else if (word == "DATA") {
    due.to = Due::To::data;
    awaitsData_ = true;
    dataEndedInCrLf_ = command.ends_with("\r\n");
  }
  due_.push_back(std::move(due));
  host_.toServer(command);
}

// Answers in the server's place, but not before the server has answered what came earlier.
void SmtpDialogue::answer(std::string_view reply) {
  due_.push_back({Due::To::ourselves, std::string(reply)});
  sendOwnAnswers();
}

void SmtpDialogue::sendOwnAnswers() {
  while (!due_.empty() && due_.front().to == Due::To::ourselves) {
    host_.toClient(due_.front().text);
    due_.pop_front();
  }
}

void SmtpDialogue::finishMessage() {
  const bool refused = message_->refused();
  message_.reset();
  if (refused) {
    // The server waits for a message that never comes: only the end of its connection helps.
    host_.toClient(kSpam);
    host_.end();
    return;
  }
  due_.push_back({Due::To::message});
}

// ---- The server's side

void SmtpDialogue::fromServer(std::string_view bytes) {
  while (const auto line = serverLines_.next(bytes)) handleReply(*line);
}

void SmtpDialogue::handleReply(const LinePiece& line) {
  const bool last = line.text.size() < 4 || line.text[3] != '-';
  if (!due_.empty() && due_.front().to == Due::To::ehlo) {
    passExtension(line, last);
  } else {
    host_.toClient(line.text);
  }
  if (line.begins && last) handleResult(line.text.substr(0, 3));
}

// One line of the answer to EHLO. Each is held until the next one shows whether it is the last.
void SmtpDialogue::passExtension(const LinePiece& line, bool last) {
  if (extension_.empty() || !line.begins ||
      isCarried(line.text.substr(std::min<size_t>(4, line.text.size())))) {
    host_.toClient(std::exchange(extension_, std::string(line.text)));
  }
  if (!last) return;
  if (extension_.size() > 3 && extension_[3] == '-') extension_[3] = ' ';
  host_.toClient(std::exchange(extension_, {}));
}

void SmtpDialogue::handleResult(std::string_view code) {
  if (message_) return;  // such as a server that shuts down
  if (code == "354") return startMessage();
  if (due_.empty()) return;
  const Due answered = std::move(due_.front());
  due_.pop_front();

  const bool positive = code.starts_with('2');
  if ((answered.to == Due::To::helo || answered.to == Due::To::ehlo) && positive) helo_ = answered.text;
  if (answered.to == Due::To::mail && positive) {
    sender_ = answered.text;
    recipients_.clear();
  }
  if (answered.to == Due::To::recipient && positive) recipients_.push_back(answered.text);
  if (answered.to == Due::To::message && positive) {
    const std::string kilobytes = std::to_string(messageSize_ / 1024 + 1);
    for (const std::string& recipient : recipients_) host_.info("delivered " + recipient + " " + kilobytes);
  }
  sendOwnAnswers();
  if (answered.to == Due::To::data) goOn();
}

// The server takes a message now, whatever we thought it would answer: it may pass over empty lines, or
// know a command like DATA that we don't know.
void SmtpDialogue::startMessage() {
  due_.clear();
  messageSize_ = 0;
  message_.emplace(
      MessageEnd(MessageEnd::Rule::smtp, dataEndedInCrLf_),
      [this](const HeaderFields& header, std::string_view text) {
        return host_.score(header, (traceFields() += text).substr(0, MessageMarker::kScoringTextSize - 1));
      },
      [this](std::string_view out) {
        messageSize_ += out.size();
        host_.toServer(out);
      },
      config_.spam_reject);
  goOn();
}

// What the server behind us will write on top of the message. All that it holds so far is the sender's word.
std::string SmtpDialogue::traceFields() const {
  return "Return-Path: <" + sender_ + ">\r\nReceived: from " + helo_ + " ([" + host_.clientAddress() +
         "]) by quellex\r\n";
}

// DATA is answered.
void SmtpDialogue::goOn() {
  awaitsData_ = false;
  fromClient(std::exchange(early_, {}));
}

}  // namespace Quellex
