#pragma once

#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "platform/file.h"

namespace Quellex {

// Tells whether a file was written since it was last looked at: compare two stamps. A missing file
// gives an empty one. Take the stamp before you read the file, never after.
using FileStamp = platform::FileStatus;
FileStamp file_stamp(const std::string& path);

// The user's lists of senders, as the programs read them from the configuration folder. An entry
// is a full address or a domain, which stands for all addresses at it and below it.
//
// Checks may run side by side; load() and clear() need the object for themselves.
class SenderLists {
 public:
  enum class Verdict { none = 0, approved = 1, blocked = 2 };

  // Reads approved_senders, blocked_senders and quellexme.txt anew. A missing file gives an
  // empty list.
  void load(const std::string& configDir);
  void clear();

  // The first address that is listed decides. Of one address the whole counts before its domain,
  // a longer domain before a shorter one, and at each step approved before blocked.
  Verdict check(const std::vector<std::string>& addresses) const;

  // The user's own addresses.
  const std::set<std::string, std::less<>>& my_addresses() const { return myAddresses_; }

 private:
  using List = std::set<std::string, std::less<>>;

  static void load_file(const std::string& path, List& list);
  Verdict look_up(std::string_view entry) const;

  List approved_;
  List blocked_;
  List myAddresses_;
};

}  // namespace Quellex
