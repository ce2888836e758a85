// Plays the mail program for the folder scanner and the account wizard: it makes store files of folders of
// message files, and keeps one identity with its accounts in the settings store.

#include <algorithm>
#include <cstdio>
#include <filesystem>

#include "engine/base/text.h"
#include "platform/code_page.h"
#include "platform/output.h"
#include "platform/settings_store.h"
#include "tools/qxfolders/mail_store.h"
#include "tools/qxfolders/message_ids.h"
#include "tools/qxfolders/store_writer.h"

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

platform::SettingsKey storeSettings() {
  return platform::SettingsKey(kIdentities + "\\" + kIdentity + R"(\Software\Microsoft\Outlook Express\5.0)");
}

void takeOverLastStore() {
  const auto store = storeSettings().readText("Store Root");
  if (store && platform::listFolder(*store)) takeOverStore(*store);
}

void useStore(const fs::path& store) {
  platform::SettingsKey settings = storeSettings();
  require(settings.writeText("Store Root", fs::canonical(store).string()));
  setIdentity();
}

// The key of the account with this name, else a new one.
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
    const platform::FileLock turn = waitForTurn();
    takeOverLastStore();
    writeStore(words[1], words[2]);
    useStore(words[2]);
  } else if (words.size() == 1 && words[0] == "update") {  // for the installation
    const platform::FileLock turn = waitForTurn();
    takeOverLastStore();
  } else if (words.size() == 5 && words[0] == "account" && !words[3].empty() && isPort(words[4])) {
    setAccount(words[1], words[2], words[3], leadingInt(words[4]));
  } else {
    std::fputs("usage: qxfolders write MAIL STORE\n       qxfolders account NAME USER SERVER PORT\n", stderr);
    return 2;
  }
  return platform::finishOutput() ? 0 : 1;
} catch (const std::runtime_error& failure) {
  std::fprintf(stderr, "qxfolders: %s\n", platform::printableText(failure.what()).c_str());
  return 1;
}

}  // namespace
}  // namespace Quellex

int main(int count, char** arguments) { return Quellex::run({arguments + 1, arguments + count}); }
