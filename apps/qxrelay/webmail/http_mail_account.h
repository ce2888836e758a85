#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "apps/qxrelay/webmail/http_client.h"
#include "engine/base/site_settings.h"

namespace Quellex {

struct HttpMailMessage {
  std::string id;  // empty: it can neither be fetched nor moved
  int32_t size = 0;
  bool deleted = false;  // only marked, until commit_deletes
};

// One mailbox of a web-mail provider, reached over HTTPMail, the provider's dialect of WebDAV.
// Every call that asks the service tells when that failed. Belongs to one thread.
class HttpMailAccount {
 public:
  HttpMailAccount(HttpTransfer transfer, const SiteSettings::Webmail& site);

  // 1 is the second provider, any other number the first.
  void select_endpoint(int number) { endpoint_ = number; }
  void set_debug(int32_t level) { client_.set_debug(level); }

  // These three open the mailbox, in this order.
  bool login(const std::string& user, const std::string& password);
  bool list_folders();
  bool list_messages();

  // The inbox in the service's order.
  std::vector<HttpMailMessage>& messages() { return messages_; }
  // The whole text, and never something else, such as a web page.
  std::optional<std::string> fetch_message(const HttpMailMessage& message);
  // Moves the marked messages to the folder of deleted items. False when one of them stayed.
  bool commit_deletes();

 private:
  bool move_messages(const std::vector<std::string>& ids, const std::string& destination);

  HttpClient client_;
  const SiteSettings::Webmail& site_;
  int endpoint_ = 0;
  // Addresses; empty until the service has named them.
  std::string folderRoot_;
  std::string inbox_;
  std::string deletedItems_;
  std::vector<HttpMailMessage> messages_;
};

}  // namespace Quellex
