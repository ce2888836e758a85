#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <string_view>

#include "apps/qxrelay/webmail/http_mail_account.h"

namespace Quellex {

// What a gateway needs of the program around it.
struct WebmailAccess {
  SiteSettings::Webmail site{};
  // Called for each login, so that no account meets the cookies of another.
  std::function<HttpTransfer()> newSession{};
  int32_t debugLevel = 0;

  bool serves(std::string_view domain) const;
};

// A POP3 server whose mailbox is the inbox of a web-mail account. Clients delete what they have
// fetched, so whatever fails at the service is answered with "-ERR". Belongs to one thread.
class Pop3Gateway {
 public:
  explicit Pop3Gateway(WebmailAccess access) : access_(std::move(access)) {}
  Pop3Gateway(const Pop3Gateway&) = delete;

  // The whole reply to one command line, as it travels. It may wait for the service.
  std::string dispatch(std::string_view line);
  // True once QUIT was answered.
  bool hasEnded() const { return ended_; }

 private:
  struct Arguments {
    std::string_view first, second;
    std::string_view all;  // the line behind the command's blank
  };

  // They give the reply without its last line end.
  std::string cmd_user(const Arguments& arguments);
  std::string cmd_pass(const Arguments& arguments);
  std::string cmd_stat(const Arguments& arguments);
  std::string cmd_list(const Arguments& arguments);
  std::string cmd_uidl(const Arguments& arguments);
  std::string cmd_retr(const Arguments& arguments);
  std::string cmd_top(const Arguments& arguments);
  std::string cmd_dele(const Arguments& arguments);
  std::string cmd_noop(const Arguments& arguments);
  std::string cmd_rset(const Arguments& arguments);
  std::string cmd_quit(const Arguments& arguments);

  std::string run(const std::string& command, const Arguments& arguments);
  // `describe` gives nothing for a message that is left out.
  using Describe = std::optional<std::string> (*)(const HttpMailMessage&, size_t index);
  std::string listing(std::string_view number, std::string_view heading, Describe describe);
  // The index of the message with this number, unless there is none or it is marked deleted.
  std::optional<size_t> find(std::string_view number);

  const WebmailAccess access_;
  std::string user_;
  std::optional<HttpMailAccount> account_;  // none in the state AUTHORIZATION
  bool ended_ = false;
};

}  // namespace Quellex
