#include "apps/common/sender_lists.h"

#include <cerrno>
#include <cstring>

#include "engine/base/name_forms.h"
#include "engine/base/sender_name.h"
#include "engine/base/text.h"
#include "platform/code_page.h"

namespace Quellex {
namespace {

std::string failureOf(const std::string& path) {
  const int error = errno;
  return path + ": " + std::strerror(error);
}

// The sender alone, in the line's own spelling where that still means him without the words around it.
std::string entryOf(const std::string& line, const std::string& name) {
  std::string entry = lowered(senderEntry(line));
  return listedSender(entry) == name ? entry : listEntry(name);
}

}  // namespace

FileStamp file_stamp(const std::string& path) { return platform::fileStatus(path).value_or(FileStamp()); }

platform::FileLock lock_list_files(const std::string& folder) {
  return platform::FileLock::acquire(folder + pathSeparator() + ".lists.lock");
}

const SenderLists::File SenderLists::kFiles[] = {
    {"blocked_senders", &SenderLists::blocked_},
    {"approved_senders", &SenderLists::approved_},
    {"quellexme.txt", &SenderLists::myAddresses_},
};

std::string SenderLists::load(const std::string& configDir) {
  clear();
  std::string failure;
  for (const File& file : kFiles) {
    const std::string path = configDir + pathSeparator() + file.name;
    if (load_file(path, this->*file.list)) continue;
    if (failure.empty()) failure = failureOf(path);
    unreadFiles_.insert(file.name);
  }
  return failure;
}

std::string SenderLists::save(const std::string& configDir) const {
  std::string failure;
  for (const File& file : kFiles) {
    const std::string path = configDir + pathSeparator() + file.name;
    if (unreadFiles_.contains(file.name) || save_file(path, this->*file.list)) continue;
    if (failure.empty()) failure = failureOf(path);
  }
  return failure;
}

void SenderLists::clear() {
  for (const File& file : kFiles) (this->*file.list).clear();
  unreadFiles_.clear();
}

bool SenderLists::add(std::string_view text, Mode mode) {
  const std::string line = platform::windows1252FromUtf8(typedEntry(text));
  const bool added = insert(line, mode == Mode::block ? blocked_ : approved_);
  const bool removed = (mode == Mode::block ? approved_ : blocked_).erase(listedSender(line)) > 0;
  return added || removed;
}

bool SenderLists::insert(std::string_view line, List& list) {
  std::string name = listedSender(line);
  return !name.empty() && list.emplace(std::move(name), line).second;
}

bool SenderLists::load_file(const std::string& path, List& list) {
  std::string text;
  if (!platform::readFile(path, text)) return errno == ENOENT;
  for (const std::string_view line : splitViews(withoutByteOrderMark(text), "\n")) insert(line, list);
  return true;
}

bool SenderLists::save_file(const std::string& path, const List& list) {
  std::string text;
  for (const auto& [name, line] : list) text.append(entryOf(line, name)).append("\r\n");
  return platform::writeFile(platform::behindOwnLinks(path), text);
}

SenderLists::Verdict SenderLists::look_up(std::string_view entry) const {
  if (approved_.contains(entry)) return Verdict::approved;
  if (blocked_.contains(entry)) return Verdict::blocked;
  return Verdict::none;
}

SenderLists::Verdict SenderLists::check(const std::vector<std::string>& addresses) const {
  for (const std::string& written : addresses) {
    const std::string address = senderName(written);
    for (const std::string_view form : formsOf(address)) {
      if (const Verdict verdict = look_up(form); verdict != Verdict::none) return verdict;
    }
  }
  return Verdict::none;
}

}  // namespace Quellex
