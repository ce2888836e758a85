#include "gui/common/list_files.h"

#include "engine/base/settings_text.h"
#include "engine/base/text.h"
#include "gui/common/text_file.h"

namespace Quellex {
namespace {

void tellLoadError(Messenger& user, const RaisedError& error) {
  user.tell({intToString(error.number()) + ":" + error.what(), "LoadList Error"});
}

platform::FileLock lockBeside(const std::string& path) {
  const size_t slash = path.rfind('/');
  platform::FileLock lock = lock_list_files(slash == path.npos ? "." : path.substr(0, slash));
  if (!lock) throw RaisedError::ofFile(path);
  return lock;
}

}  // namespace

std::vector<std::string> FileList::readEntries(const std::string& path) {
  std::string text = readTextFile(path).value_or("");
  toLower(text);
  std::vector<std::string> entries;
  for (const std::string_view line : linesOf(text)) {
    if (!isBlank(line)) entries.emplace_back(trimmed(line));
  }
  return entries;
}

bool FileList::LoadList() {
  Clear();
  try {
    for (std::string& entry : readEntries(path_)) Add(std::move(entry));
    return true;
  } catch (const RaisedError& error) {
    tellLoadError(user_, error);
    return false;
  }
}

void FileList::Save(const std::string& path) const {
  std::string text;
  for (const auto& record : entries_) text.append(record.first.text).append("\r\n");
  writeTextFile(isBlank(path) ? path_ : path, text);
}

void AddressList::read() {
  stamp_.reset();
  list_.Clear();
  const FileStamp stamp = file_stamp(FileLocation());
  for (std::string& entry : FileList::readEntries(FileLocation())) list_.Add(std::move(entry));
  stamp_ = stamp;
}

bool AddressList::Load() {
  try {
    read();
    return true;
  } catch (const RaisedError& error) {
    tellLoadError(user_, error);
    return false;
  }
}

bool AddressList::reloadIfChanged() {
  if (stamp_ == file_stamp(FileLocation())) return false;
  Load();
  return true;
}

void AddressList::update(const std::function<bool()>& change) {
  const platform::FileLock lock = lockBeside(FileLocation());
  if (stamp_ != file_stamp(FileLocation())) read();
  if (!change()) return;
  try {
    list_.Save();
  } catch (const RaisedError&) {
    read();
    throw;
  }
  stamp_ = file_stamp(FileLocation());
}

void AddressList::Add(const std::string& entry) {
  bool present = false;
  update([&] {
    present = Exists(entry);
    if (!present) list_.Add(entry);
    return !present;
  });
  // Not under the lock: the user may take their time.
  if (present) user_.tell({"Entry is already on the list"});
}

void AddressList::Change(const std::vector<std::string>& removed, const std::vector<std::string>& added) {
  update([&] {
    const int32_t before = Count();
    for (const std::string& entry : removed) list_.Remove(entry);
    const int32_t between = Count();
    for (const std::string& entry : added) {
      if (!Exists(entry)) list_.Add(entry);
    }
    return before != between || between != Count();
  });
}

void AddressList::Import(const std::string& path) {
  std::vector<std::string> entries = FileList::readEntries(path);
  update([&] {
    for (std::string& entry : entries) list_.Add(std::move(entry));
    return true;
  });
}

void AddressList::Save(const std::string& path) {
  if (isBlank(path)) return update([] { return true; });
  // An export of a list that can't be read must fail, not leave an empty file.
  if (!stamp_) read();
  list_.Save(path);
}

}  // namespace Quellex
