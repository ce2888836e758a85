#include "apps/common/sender_lists.h"

#include "engine/base/files.h"
#include "engine/base/text.h"

namespace Quellex {

FileStamp file_stamp(const std::string& path) { return platform::fileStatus(path).value_or(FileStamp()); }

void SenderLists::load(const std::string& configDir) {
  clear();
  load_file(configDir + pathSeparator() + "blocked_senders", blocked_);
  load_file(configDir + pathSeparator() + "approved_senders", approved_);
  load_file(configDir + pathSeparator() + "quellexme.txt", myAddresses_);
}

void SenderLists::clear() {
  approved_.clear();
  blocked_.clear();
  myAddresses_.clear();
}

void SenderLists::load_file(const std::string& path, List& list) {
  const auto text = readFile(path);
  if (!text) return;
  for (std::string_view line : splitViews(*text, "\n")) {
    line = trimmed(line);
    if (line.starts_with('#')) continue;
    std::string entry(line.substr(0, line.find_first_of(" \t\r")));
    if (entry.starts_with('@')) entry.erase(0, 1);
    toLower(entry);
    if (!entry.empty()) list.insert(std::move(entry));
  }
}

SenderLists::Verdict SenderLists::look_up(std::string_view entry) const {
  if (approved_.contains(entry)) return Verdict::approved;
  if (blocked_.contains(entry)) return Verdict::blocked;
  return Verdict::none;
}

SenderLists::Verdict SenderLists::check(const std::vector<std::string>& addresses) const {
  for (std::string address : addresses) {
    toLower(address);
    std::string_view rest = address;
    char next = '@';  // then from dot to dot
    while (true) {
      if (const Verdict verdict = look_up(rest); verdict != Verdict::none) return verdict;
      const size_t cut = rest.find(next);
      if (cut == rest.npos) break;
      rest.remove_prefix(cut + 1);
      next = '.';
    }
  }
  return Verdict::none;
}

}  // namespace Quellex
