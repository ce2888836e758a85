#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "apps/common/sender_lists.h"
#include "gui/common/messenger.h"
#include "gui/common/sorted_list.h"

// Lists that live in a text file, one entry a line. They are written in order, with CR LF, and replace
// the file in one step. They are read trimmed and in lower case; what is added is taken as it is given.
// A failure raises a RaisedError that names the file, unless the member says otherwise.
namespace Quellex {

// A list that one program alone writes. It may hold an entry twice.
class FileList {
 public:
  explicit FileList(Messenger& user) : user_(user) {}

  void FileLocation(std::string path) { path_ = std::move(path); }
  const std::string& FileLocation() const { return path_; }
  // Texts, unless this says otherwise while the list is empty.
  void SortMode(KeyOrder order) { entries_.SortMode(order); }

  // Takes the file's entries in place of those held; a missing file has none. A failure is told to the
  // user and gives false.
  bool LoadList();
  // To another path, or without one to the list's own.
  void Save(const std::string& path = {}) const;

  // In memory only.
  void Add(std::string entry) { entries_.Add(std::move(entry)); }
  void Remove(std::string_view entry) { entries_.Remove(entry); }
  void Clear() { entries_.Clear(); }

  bool Exists(std::string_view entry) const { return entries_.Exists(entry); }
  int32_t Count() const { return entries_.Count(); }
  std::vector<std::string> Items() const { return entries_.keys(); }

  // The entries of any such file in the order of its lines, for who wants to judge each.
  static std::vector<std::string> readEntries(const std::string& path);

 private:
  Messenger& user_;
  std::string path_;
  SortedList<char> entries_{KeyOrder::text};
};

// A list of senders, which several programs write. "@x.example" and "x.example" are one entry of it, as is a
// sender with a remark behind him. Every change takes the lock of the list files, reads
// a changed file again, and writes once; so nobody's change is lost. A file that can't be read is never
// written. After a failed write the list holds what the file holds.
class AddressList {
 public:
  explicit AddressList(Messenger& user) : user_(user), list_(user) { list_.SortMode(KeyOrder::sender); }

  void FileLocation(std::string path) { list_.FileLocation(std::move(path)); }
  const std::string& FileLocation() const { return list_.FileLocation(); }

  // As FileList::LoadList().
  bool Load();
  // Load(), if somebody else wrote the file since or it could not be read. Tells whether it did.
  bool reloadIfChanged();

  // When the entry is there already, the user is told and nothing is written.
  void Add(const std::string& entry);
  void Remove(const std::string& entry) { Change({entry}, {}); }
  // Removes one occurrence of each of the first, then adds those of the second that are not there.
  // Writes only when that changed something.
  void Change(const std::vector<std::string>& removed, const std::vector<std::string>& added);
  // Adds all entries of another file, also those that are there already. A missing file has none.
  void Import(const std::string& path);
  // Writes what is held to another path. Without one it is a change that changes nothing but is written.
  void Save(const std::string& path = {});
  // In memory only.
  void Clear() { list_.Clear(); }

  bool Exists(std::string_view entry) const { return list_.Exists(entry); }
  int32_t Count() const { return list_.Count(); }
  std::vector<std::string> Entries() const { return list_.Items(); }
  std::vector<std::string> Items() const { return list_.Items(); }

 private:
  void read();
  // `change` tells whether the file must be written.
  void update(const std::function<bool()>& change);

  Messenger& user_;
  FileList list_;
  std::optional<FileStamp> stamp_;  // of the file as it is held; nothing while it is unread
};

}  // namespace Quellex
