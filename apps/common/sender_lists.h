#pragma once

#include <map>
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

// Whoever changes a list file in this folder holds this from its reading to its writing. Readers need
// not: the files are replaced in one step. Holds nothing, and errno tells why, when it can't be had.
platform::FileLock lock_list_files(const std::string& folder);

// The user's lists of senders, as the programs read them from the configuration folder. An entry
// is a full address or a domain, which stands for all addresses at it and below it.
//
// Checks may run side by side; all else needs the object for itself.
class SenderLists {
 public:
  enum class Verdict { none = 0, approved = 1, blocked = 2 };
  // The lines, by the senderName() of whom each means.
  using List = std::map<std::string, std::string, std::less<>>;

  // Reads approved_senders, blocked_senders and quellexme.txt anew. A file that is missing or
  // can't be read gives an empty list. Only the second is a failure: the result then names the file and
  // the reason. It is empty when all went well.
  std::string load(const std::string& configDir);
  void clear();

  enum class Mode { block = 0, approve = 1 };
  // Puts whom somebody has typed on one list and takes him off the other. False when that changed nothing.
  bool add(std::string_view text, Mode mode);
  // Writes the three files, but none that load() could not read. Gives the first failure as load() does.
  std::string save(const std::string& configDir) const;

  // The first address that is listed decides. Of one address the whole counts before its domain,
  // a longer domain before a shorter one, and at each step approved before blocked.
  Verdict check(const std::vector<std::string>& addresses) const;

  // The user's own addresses.
  const List& my_addresses() const { return myAddresses_; }

 private:
  struct File {
    const char* name;
    List SenderLists::*list;
  };
  static const File kFiles[3];

  static bool insert(std::string_view line, List& list);
  static bool load_file(const std::string& path, List& list);
  static bool save_file(const std::string& path, const List& list);
  Verdict look_up(std::string_view entry) const;

  List approved_;
  List blocked_;
  List myAddresses_;
  std::set<std::string_view> unreadFiles_;
};

}  // namespace Quellex
