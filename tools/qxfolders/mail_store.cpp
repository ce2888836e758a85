#include "tools/qxfolders/mail_store.h"

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstring>

#include "engine/base/text.h"
#include "gui/boxsweep/store/dbx.h"
#include "gui/boxsweep/store/message_digest.h"
#include "platform/code_page.h"
#include "tools/qxfolders/envelope_reader.h"
#include "tools/qxfolders/mail_forms.h"
#include "tools/qxfolders/message_ids.h"
#include "tools/qxfolders/store_writer.h"

namespace Quellex {
namespace {

namespace fs = std::filesystem;

constexpr uint64_t kLargestMessage = 1 << 28;  // no server takes one of 256 MB
constexpr const char* kFolderList = "Folders.dbx";
constexpr const char* kSign = ".lock";  // marks a store that qxfolders wrote; older releases also locked it

struct Contents {
  std::vector<std::string> folders, files;  // sorted, without those that begin with a dot
};

// What was left out, for the user: "PATH is a Maildir".
using PassedOver = std::vector<std::string>;

Contents contentsOf(const fs::path& folder, PassedOver& passedOver) {
  const auto names = platform::listFolder(folder);
  if (!names) throw FolderFailure(std::strerror(errno));
  Contents contents;
  std::error_code ignored;
  for (const std::string& name : *names) {
    const fs::path path = folder / name;
    const bool isFolder = fs::is_directory(path, ignored);
    if (isFolder && isMaildir(path)) {
      passedOver.push_back(path.string() + " is a Maildir");
    } else if (name.starts_with('.')) {
      continue;
    } else if (isFolder) {
      contents.folders.push_back(name);
    } else if (fs::is_symlink(path, ignored) && !fs::exists(path, ignored)) {
      passedOver.push_back(path.string() + " is a link to nothing");
    } else if (hasMboxIndex(path)) {
      passedOver.push_back(path.string() + " is an mbox");
    } else if (fs::is_regular_file(path, ignored) && !name.ends_with(kMboxIndexEnding)) {
      contents.files.push_back(name);
    }
  }
  return contents;
}

void nameFoldersInside(const fs::path& folder, const std::vector<std::string>& names,
                       PassedOver& passedOver) {
  // Nobody sorts into these, and many accounts have all their folders in the inbox.
  const std::string name = folder.filename().string();
  if (equalNoCase(name, "Inbox") || equalNoCase(name, "Sent Items")) return;
  std::vector<fs::path> inside = foldersInMaildir(folder);
  for (const std::string& inner : names) inside.push_back(folder / inner);
  for (const fs::path& path : inside) passedOver.push_back(path.string() + " is a folder inside another");
}

// Gives the number of messages.
size_t writeFolder(const fs::path& folder, const std::string& storeFile, const EnvelopeReader& envelopes,
                   MessageIds& ids, PassedOver& passedOver) {
  StoreWriter store(storeFile, StoreWriter::Kind::messages);
  const Contents contents = contentsOf(folder, passedOver);
  nameFoldersInside(folder, contents.folders, passedOver);
  size_t count = 0;
  std::vector<std::string> compressed;
  std::string text;
  for (const std::string& name : contents.files) {
    const std::string path = folder / name;
    if (const auto file = platform::fileStatus(path); file && file->size > kLargestMessage) {
      passedOver.push_back(path + " is larger than any message");
      continue;
    }
    if (!platform::readFile(path, text)) {
      // A mail program may just have moved it.
      if (errno != ENOENT) passedOver.push_back(fileFailure(path).what());
      continue;
    }
    if (isCompressed(text)) {
      compressed.push_back(path);
      continue;
    }
    if (holdsSeveralMessages(text)) {
      passedOver.push_back(path + " is an mbox");
      continue;
    }
    StoreWriter::Envelope envelope = envelopes.read(text, platform::changeStamp(path) / 10'000'000);
    const MessageDigests digests = messageDigests(text);
    envelope.messageId = digests.current + " " + digests.older;
    const auto id = ids.idOf(text, digests);
    if (!id) continue;  // the same message once more
    store.addMessage(*id, envelope, std::string_view(text).substr(0, kLongestLesson));
    ++count;
  }
  if (const size_t more = compressed.size(); more > 0) {  // as a rule all
    const std::string others = " and " + std::to_string(more - 1) + " more are compressed";
    passedOver.push_back(compressed.front() + (more == 1 ? " is compressed" : others));
  }
  ids.save();
  store.commit();
  return count;
}

// The folders of which a store is made.
std::vector<std::string> foldersOf(const fs::path& mail, const fs::path& store, PassedOver& passedOver) {
  Contents contents = contentsOf(mail, passedOver);
  for (const std::string& name : contents.files) {
    if (isMbox(mail / name)) passedOver.push_back((mail / name).string() + " is an mbox");
  }
  const bool maildir = isMaildir(mail);
  if (maildir) passedOver.push_back(mail.string() + " is a Maildir");
  std::erase_if(contents.folders, [&](const std::string& name) {
    return fs::equivalent(mail / name, store) ||
           (maildir && (name == "cur" || name == "new" || name == "tmp"));
  });
  return std::move(contents.folders);
}

// Removes the files of folders that the last run listed and that are gone: the scanner would still find their
// messages.
void removeLeftOvers(const fs::path& store, const std::vector<std::string>& folders) {
  CDbx lastList;
  if (!lastList.openFile(store / kFolderList)) return;
  for (const CDbx::Item item : lastList.Folders()) {
    const std::string name = lastList.readFolder(item).name;
    const fs::path file = store / (name + ".dbx");
    if (std::ranges::find(folders, name) == folders.end() && StoreWriter::hasWritten(file)) fs::remove(file);
  }
}

}  // namespace

void takeOverStore(const fs::path& store) { MessageIds({}, store).forgetMoved(); }

void writeStore(const fs::path& mail, const fs::path& store) {
  if (!platform::listFolder(mail)) throw fileFailure(mail);
  fs::create_directories(store);
  PassedOver passedOver;
  const std::vector<std::string> folders = foldersOf(mail, store, passedOver);
  if (folders.empty() && passedOver.empty()) throw std::runtime_error(mail.string() + ": no folder is in it");
  MessageIds ids(folders, store);
  const EnvelopeReader envelopes;
  StoreWriter list(store / kFolderList, StoreWriter::Kind::folders);
  uint32_t number = 0;
  for (const std::string& name : folders) {
    if (equalNoCase(name, "Folders")) {
      passedOver.push_back((mail / name).string() + ": no folder can have this name");
      continue;
    }
    const fs::path storeFile = store / (name + ".dbx");
    ids.enter(name);
    try {
      const size_t count = writeFolder(mail / name, storeFile, envelopes, ids, passedOver);
      std::printf("%s: %zu message%s\n", platform::printableText(name).c_str(), count, count == 1 ? "" : "s");
    } catch (const FolderFailure& failure) {
      passedOver.push_back((mail / name).string() + ": " + failure.what());
      if (!fs::exists(storeFile)) continue;  // else what the last run wrote of it still counts
    }
    list.addFolder(++number, name, storeFile.filename());
  }
  if (number == 0 && !folders.empty()) throw std::runtime_error(passedOver.back());
  const bool isOurs = fs::exists(store / kSign);
  if (isOurs) removeLeftOvers(store, folders);
  list.commit();
  if (!isOurs && !platform::writeFile(store / kSign, "", platform::kPrivateFile)) throw fileFailure(store);
  ids.forgetMoved();

  if (passedOver.empty()) return;
  std::puts("\nPassed over:");
  for (const std::string& line : passedOver) std::printf("  %s\n", platform::printableText(line).c_str());
  std::puts("docs/teaching.md tells which folders can be read, and how to teach from others.");
}

}  // namespace Quellex
