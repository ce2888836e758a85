#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "gui/common/list_files.h"

namespace Quellex {

// The address in lower case, without blanks and angle brackets around it.
std::string FormatEmail(std::string_view text);
// Whether the list holds the address's domain or one above it.
bool IsDomainListed(std::string_view address, const AddressList& list);

// The sender lists that a scan fills. One that can't be read or written raises a RaisedError.
class ScanLists : private Messenger {
 public:
  enum class Kind { approved, blocked };

  explicit ScanLists(const std::string& confFolder);

  // Takes in what other programs have changed.
  void refresh();
  // Puts the senders on a list, in one write. Left out is what is no address, and whom any of the lists names
  // already, also that of ignored senders: spam often bears a friend's address. Gives those who stay on the
  // opposite list.
  std::vector<std::string> addSenders(Kind kind, std::vector<std::string> senders);
  // What the user has blocked in the mail program, addresses and domains, whatever the other lists say.
  void BlockedSenders(std::vector<std::string> entries);

 private:
  void tell(const Notice& notice) override;
  bool isListed(const std::string& address) const;
  static bool names(const AddressList& list, const std::string& address);

  AddressList blocked_{*this}, approved_{*this}, ignored_{*this};
};

}  // namespace Quellex
