#include "apps/qxrelay/webmail/pop3_gateway.h"

#include <algorithm>
#include <cstdio>

#include "engine/base/text.h"

namespace Quellex {

namespace {

constexpr const char* kNoSuchMessage = "-ERR No such message";

// Takes the text up to the next `end` off the front, and that character too.
std::string_view takeUntil(std::string_view& text, char end) {
  const std::string_view piece = text.substr(0, text.find(end));
  text.remove_prefix(std::min(piece.size() + 1, text.size()));
  return piece;
}

// The same for a line, whichever end it has.
std::string_view takeLine(std::string_view& text) {
  const size_t before = text.size();
  std::string_view line = takeUntil(text, '\n');
  if (line.size() < before && line.ends_with('\r')) line.remove_suffix(1);
  return line;
}

// Without a port.
std::string_view domainOf(std::string_view user) {
  const size_t at = user.rfind('@');
  const std::string_view domain = at == user.npos ? "" : trimmed(user.substr(at + 1));
  return domain.substr(0, domain.rfind(':'));
}

// The reply with the header and so many lines of the body. All lines end in CR LF: a dot behind a
// bare line feed would end the message early for some clients.
std::string cut_message(std::string_view text, int32_t lineCount) {
  std::string reply = "+OK Message follows\r\n";
  reply.reserve(text.size() + text.size() / 16 + 64);
  bool inBody = false;
  while (!text.empty() && (!inBody || lineCount-- > 0)) {
    const std::string_view line = takeLine(text);
    if (line.starts_with('.')) reply += '.';
    reply.append(line).append("\r\n");
    inBody |= line.empty();
  }
  reply += '.';
  return reply;
}

std::optional<std::string> message_size(const HttpMailMessage& message, size_t) {
  return intToString(message.size);
}

std::optional<std::string> message_id(const HttpMailMessage& message, size_t index) {
  if (!message.id.empty()) return message.id;
  std::fprintf(stderr, "msgUid is empty for seq %zu\n", index);
  return std::nullopt;
}

}  // namespace

bool WebmailAccess::serves(std::string_view domain) const {
  return equalNoCase(domain, site.domain1) || equalNoCase(domain, site.domain2);
}

std::string Pop3Gateway::dispatch(std::string_view line) {
  line = takeLine(line);
  std::string command(trimmed(takeUntil(line, ' ')));
  toUpper(command);
  Arguments arguments;
  arguments.all = line;
  arguments.first = takeUntil(line, ' ');
  arguments.second = takeUntil(line, ' ');
  return run(command, arguments) + "\r\n";
}

std::string Pop3Gateway::run(const std::string& command, const Arguments& arguments) {
  enum State { kAuthorization, kTransaction, kAny };
  static constexpr struct Command {
    std::string_view name;
    State state;
    std::string (Pop3Gateway::*handler)(const Arguments&);
  } kCommands[] = {
      {"USER", kAuthorization, &Pop3Gateway::cmd_user}, {"PASS", kAuthorization, &Pop3Gateway::cmd_pass},
      {"STAT", kTransaction, &Pop3Gateway::cmd_stat},   {"LIST", kTransaction, &Pop3Gateway::cmd_list},
      {"UIDL", kTransaction, &Pop3Gateway::cmd_uidl},   {"RETR", kTransaction, &Pop3Gateway::cmd_retr},
      {"TOP", kTransaction, &Pop3Gateway::cmd_top},     {"DELE", kTransaction, &Pop3Gateway::cmd_dele},
      {"NOOP", kTransaction, &Pop3Gateway::cmd_noop},   {"RSET", kTransaction, &Pop3Gateway::cmd_rset},
      {"QUIT", kAny, &Pop3Gateway::cmd_quit},
  };
  const auto found = std::ranges::find(kCommands, command, &Command::name);
  if (found == std::end(kCommands)) return "-ERR Unknown command";
  if (found->state == kAuthorization && account_)
    return "-ERR " + command + " only valid in AUTHORIZATION state";
  if (found->state == kTransaction && !account_)
    return "-ERR " + command + " only valid in TRANSACTION state";
  return (this->*found->handler)(arguments);
}

// ---- Beginning and end

std::string Pop3Gateway::cmd_user(const Arguments& arguments) {
  if (arguments.first.empty()) return "-ERR Missing username argument";
  user_ = arguments.first;
  std::ranges::replace(user_, '#', '@');
  return "+OK USER " + user_ + " set";
}

std::string Pop3Gateway::cmd_pass(const Arguments& arguments) {
  if (user_.empty()) return "-ERR USER not yet set";
  if (arguments.all.empty()) return "-ERR Missing password argument";

  HttpMailAccount account(access_.newSession(), access_.site);
  account.set_debug(access_.debugLevel);
  account.select_endpoint(equalNoCase(domainOf(user_), access_.site.domain2) ? 1 : 0);
  if (!account.login(user_, std::string(arguments.all))) return "-ERR Bad login";
  if (!account.list_folders() || !account.list_messages()) return "-ERR Mailbox could not be read";
  account_.emplace(std::move(account));
  return "+OK Mailbox open";
}

std::string Pop3Gateway::cmd_quit(const Arguments&) {
  ended_ = true;
  return !account_ || account_->commit_deletes() ? "+OK Goodbye" : "-ERR some deleted messages not removed";
}

// ---- The open mailbox

std::optional<size_t> Pop3Gateway::find(std::string_view number) {
  const auto& messages = account_->messages();
  const int64_t index = int64_t{leadingInt(number)} - 1;
  if (index < 0 || index >= std::ssize(messages) || messages[index].deleted) return std::nullopt;
  return index;
}

std::string Pop3Gateway::cmd_stat(const Arguments&) {
  int64_t count = 0, size = 0;
  for (const HttpMailMessage& message : account_->messages()) {
    if (message.deleted) continue;
    ++count;
    size += message.size;
  }
  return "+OK " + std::to_string(count) + " " + std::to_string(size);
}

std::string Pop3Gateway::listing(std::string_view number, std::string_view heading, Describe describe) {
  const auto& messages = account_->messages();
  if (!number.empty()) {
    const auto index = find(number);
    const auto text = index ? describe(messages[*index], *index) : std::nullopt;
    return text ? "+OK " + std::string(number) + " " + *text : kNoSuchMessage;
  }
  std::string reply(heading);
  for (size_t index = 0; index < messages.size(); ++index) {
    if (messages[index].deleted) continue;
    if (const auto text = describe(messages[index], index))
      reply += std::to_string(index + 1) + " " + *text + "\r\n";
  }
  return reply + ".";
}

std::string Pop3Gateway::cmd_list(const Arguments& arguments) {
  return listing(arguments.first, "+OK Mailbox scan listing follows\r\n", message_size);
}

std::string Pop3Gateway::cmd_uidl(const Arguments& arguments) {
  return listing(arguments.first, "+OK Unique-ID listing follows\r\n", message_id);
}

std::string Pop3Gateway::cmd_retr(const Arguments& arguments) {
  return cmd_top({.first = arguments.first, .second = "1000000000", .all = {}});
}

std::string Pop3Gateway::cmd_top(const Arguments& arguments) {
  if (arguments.first.empty()) return "-ERR Missing message number argument";
  if (arguments.second.empty()) return "-ERR Bad line count argument argument";
  const auto index = find(arguments.first);
  if (!index || !message_id(account_->messages()[*index], *index)) return kNoSuchMessage;
  const auto text = account_->fetch_message(account_->messages()[*index]);
  if (!text) return "-ERR Message could not be fetched";
  return cut_message(*text, std::max(leadingInt(arguments.second), 0));
}

std::string Pop3Gateway::cmd_dele(const Arguments& arguments) {
  const auto index = find(arguments.first);
  if (!index) return kNoSuchMessage;
  account_->messages()[*index].deleted = true;
  return "+OK Message Deleted";
}

std::string Pop3Gateway::cmd_noop(const Arguments&) { return "+OK Nothing done!"; }

std::string Pop3Gateway::cmd_rset(const Arguments&) {
  for (HttpMailMessage& message : account_->messages()) message.deleted = false;
  return "+OK Undeleted all messages";
}

}  // namespace Quellex
