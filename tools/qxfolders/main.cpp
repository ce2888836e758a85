// Plays the mail program for the folder scanner and the account wizard: it makes store files of folders of
// message files, and keeps one identity with its accounts in the settings store.

#include <algorithm>
#include <cstdio>
#include <filesystem>

#include "engine/base/text.h"
#include "platform/settings_store.h"
#include "tools/qxfolders/envelope_reader.h"
#include "tools/qxfolders/message_ids.h"

namespace Quellex {
namespace {

namespace fs = std::filesystem;

const std::string kIdentity = "{5158464F-4C44-4552-5300-000000000001}";
const std::string kIdentities = R"(HKCU\Identities)";
const std::string kAccounts = R"(HKCU\Software\Microsoft\Internet Account Manager\Accounts)";

void require(bool stored) {
  if (!stored) throw fileFailure("the settings store");
}

void setIdentity() {
  require(platform::SettingsKey(kIdentities + "\\" + kIdentity).writeText("Username", "Main Identity"));
  require(platform::SettingsKey(kIdentities).writeText("Last User ID", kIdentity));
}

// Sorted, and without those that begin with a dot.
std::vector<std::string> namesIn(const fs::path& folder, fs::file_type type) {
  std::vector<std::string> names;
  for (const fs::directory_entry& entry : fs::directory_iterator(folder)) {
    std::string name = entry.path().filename();
    if (!name.starts_with('.') && entry.status().type() == type) names.push_back(std::move(name));
  }
  std::ranges::sort(names);
  return names;
}

// `target` lacks the ending.
void writeFolder(const fs::path& folder, const std::string& target, const EnvelopeReader& envelopes) {
  platform::removeSiblings(target + ".dbx");  // a killed run leaves up to 2 GB
  StoreWriter store(target + ".dbx", StoreWriter::Kind::messages);
  std::string text;
  for (const auto& [id, name] : giveIds(folder, namesIn(folder, fs::file_type::regular), target + ".ids")) {
    const std::string path = folder / name;
    if (!platform::readFile(path, text)) throw fileFailure(path);
    store.addMessage(id, envelopes.read(text, platform::changeStamp(path) / 10'000'000), text);
  }
  store.commit();
}

void writeStore(const fs::path& mail, const fs::path& store) {
  const std::vector<std::string> folders = namesIn(mail, fs::file_type::directory);
  fs::create_directories(store);
  // Two runs at once could give one id to two messages.
  const auto lock = platform::FileLock::acquire(store / ".lock");
  if (!lock) throw fileFailure(store);
  const EnvelopeReader envelopes;
  StoreWriter list(store / "Folders.dbx", StoreWriter::Kind::folders);
  uint32_t id = 0;
  for (const std::string& name : folders) {
    if (fs::equivalent(mail / name, store)) continue;
    if (equalNoCase(name, "Folders")) throw std::runtime_error("no folder can have the name " + name);
    writeFolder(mail / name, store / name, envelopes);
    list.addFolder(++id, name, name + ".dbx");
  }
  list.commit();

  platform::SettingsKey settings(kIdentities + "\\" + kIdentity +
                                 R"(\Software\Microsoft\Outlook Express\5.0)");
  require(settings.writeText("Store Root", fs::canonical(store).string()));
  setIdentity();
}

// That of the account with this name, else a new one.
std::string accountKey(const std::string& name) {
  int32_t highest = 0;
  for (const std::string& key : platform::SettingsKey(kAccounts).subkeys()) {
    if (platform::SettingsKey(kAccounts + "\\" + key).readText("Account Name") == name) return key;
    highest = std::max(highest, leadingInt(key));
  }
  return formatString("%08u", static_cast<unsigned>(highest) + 1);
}

void setAccount(const std::string& name, const std::string& user, const std::string& server, uint32_t port) {
  platform::SettingsKey account(kAccounts + "\\" + accountKey(name));
  account.removeKey();
  require(account.writeText("Account Name", name) && account.writeText("POP3 User Name", user) &&
          account.writeNumber("POP3 Port", port) && account.writeText("POP3 Server", server));
  setIdentity();
}

bool isPort(std::string_view text) {
  const ParsedLong port = parseLong(text);
  return port.end == text.size() && port.value >= 1 && port.value <= 65535;
}

int run(const std::vector<std::string>& words) try {
  if (words.size() == 3 && words[0] == "write") {
    writeStore(words[1], words[2]);
  } else if (words.size() == 5 && words[0] == "account" && !words[3].empty() && isPort(words[4])) {
    setAccount(words[1], words[2], words[3], leadingInt(words[4]));
  } else {
    std::fputs("usage: qxfolders write MAIL STORE\n       qxfolders account NAME USER SERVER PORT\n", stderr);
    return 2;
  }
  return 0;
} catch (const std::runtime_error& failure) {
  std::fprintf(stderr, "qxfolders: %s\n", failure.what());
  return 1;
}

}  // namespace
}  // namespace Quellex

int main(int count, char** arguments) { return Quellex::run({arguments + 1, arguments + count}); }
