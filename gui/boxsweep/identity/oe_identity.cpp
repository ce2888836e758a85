#include "gui/boxsweep/identity/oe_identity.h"

#include <algorithm>
#include <filesystem>

#include "engine/base/text.h"
#include "gui/common/reg_op.h"
#include "gui/common/sorted_list.h"

namespace Quellex {
namespace {

const std::string kIdentities = "Identities";
const std::string kMailSettings = R"(\Software\Microsoft\Outlook Express\5.0)";
const std::string kAccounts = R"(Software\Microsoft\Internet Account Manager\Accounts)";
constexpr std::string_view kOtherScannersServer = "mailscanner.invalid";

RegOp userKey(const std::string& path) { return RegOp(RegOp::Root::HKEY_CURRENT_USER, path); }

std::string withSlashes(std::string path) {
  std::ranges::replace(path, '\\', '/');
  return path;
}

bool FolderExists(const std::string& path) {
  std::error_code ignored;
  return !path.empty() && std::filesystem::is_directory(platform::findIgnoringCase(path), ignored);
}

OEPOPAccount readAccount(const std::string& accounts, const std::string& key) {
  const std::string path = accounts + "\\" + key;
  const auto text = [stored = userKey(path)](const char* name) { return textOf(stored.Value(name)); };
  return {.key = key,
          .path = path,
          .Account_Name = text("Account Name"),
          .POP_Server = text("POP3 Server"),
          .POP3_Port = text("POP3 Port"),
          .User_name = text("POP3 User Name"),
          .SMTP_Email_Address = text("SMTP Email Address"),
          .SMTP_Server = text("SMTP Server"),
          .POP3_Secure_Connection = text("POP3 Secure Connection"),
          .POP3_Use_Sicily = text("POP3 Use Sicily"),
          .SMTP_Use_Sicily = text("SMTP Use Sicily")};
}

// An account of which only some values were changed would fetch no mail at all.
void SaveAccount(const OEPOPAccount& account, int32_t listenPort) {
  RegOp key = userKey(account.path);
  const std::pair<const char*, Variant> changes[] = {{"POP3 User Name", account.ProxyLogin()},
                                                     {"POP3 Server", OEIdentity::kProxyHost},
                                                     {"POP3 Port", listenPort}};
  std::vector<std::pair<const char*, Variant>> replaced;
  try {
    for (const auto& [name, value] : changes) {
      Variant old = key.Value(name);
      if (!key.Value(name, value)) throw RaisedError(75, formatString("\"%s\" could not be written", name));
      replaced.emplace_back(name, std::move(old));
    }
  } catch (const RaisedError&) {
    for (const auto& [name, old] : replaced) isEmpty(old) ? key.DeleteValue(name) : key.Value(name, old);
    throw;
  }
}

}  // namespace

std::string OEPOPAccount::ProxyLogin() const {
  const bool usualPort = POP3_Port.empty() || POP3_Port == "110";
  return User_name + "#" + POP_Server + (usualPort ? "" : ":" + POP3_Port);
}

// ---- The identity

std::vector<std::string> OEIdentity::allIds() { return userKey(kIdentities).AllKeys(); }

std::string OEIdentity::GetLastUserID() { return textOf(userKey(kIdentities).Value("Last User ID")); }

OEIdentity::OEIdentity(std::string id)
    : id_(std::move(id)),
      path_(kIdentities + "\\" + id_),
      userName_(textOf(userKey(path_).Value("Username"))),
      storeRoot_(ResolveStoreRoot()) {}

std::string OEIdentity::ResolveStoreRoot() const {
  RegOp settings = userKey(path_ + kMailSettings);
  settings.Options(RegOp::expandTexts);
  std::vector<std::string> candidates = {textOf(settings.Value("Store Root"))};

  const std::string store = "/Application Data/Identities/" + id_ + "/Microsoft/Outlook Express";
  if (ExpandEnvStrings("%OS%") == "Windows_NT") {
    candidates.push_back(ExpandEnvStrings("%USERPROFILE%/Local Settings") + store);
    candidates.push_back(ExpandEnvStrings("%SYSTEMROOT%/Profiles/%USERNAME%") + store);
  } else {
    const RegOp system(RegOp::Root::HKEY_LOCAL_MACHINE, R"(Software\Microsoft\Windows\CurrentVersion)");
    candidates.push_back(textOf(system.Value("SystemRoot")) + store);
  }
  std::ranges::transform(candidates, candidates.begin(), withSlashes);
  return *std::find_if(candidates.begin(), candidates.end() - 1, FolderExists);
}

std::vector<std::string> OEIdentity::BlockedListItems() const {
  const std::string criteria = path_ + kMailSettings + R"(\Block Senders\Mail\Criteria)";
  SortedList<char> senders(KeyOrder::text);
  for (const std::string& name : userKey(criteria).AllKeys()) {
    senders.Add(textOf(userKey(criteria + "\\" + name).Value("Value")));
  }
  return senders.keys();
}

// ---- Its accounts

void OEIdentity::LoadAllPOPAccounts() {
  const std::string own = path_ + "\\" + kAccounts;
  const std::string& path = userName_ != "Main Identity" && userKey(own).KeyCount() > 0 ? own : kAccounts;
  accounts_.clear();
  for (const std::string& key : userKey(path).AllKeys()) {
    OEPOPAccount account = readAccount(path, key);
    if (!account.POP_Server.empty()) accounts_.push_back(std::move(account));
  }
}

void OEIdentity::LoadPOPAccounts() {
  LoadAllPOPAccounts();
  std::erase_if(accounts_, [](const OEPOPAccount& account) {
    const int32_t smtpLogin = leadingInt(account.SMTP_Use_Sicily);
    return account.POP3_Secure_Connection == "1" || account.POP3_Use_Sicily == "1" ||
           (smtpLogin != 0 && smtpLogin != 1 && smtpLogin != 3);
  });
}

const OEPOPAccount* OEIdentity::find(std::string_view key) const {
  const auto found = std::ranges::find(accounts_, key, &OEPOPAccount::key);
  return found == accounts_.end() ? nullptr : &*found;
}

AccountProblem OEIdentity::AcctConfigurable(std::string_view key, std::string_view proxyPort) const {
  using enum AccountProblem::Code;
  const OEPOPAccount* account = find(key);
  if (account == nullptr) return {notFound, "Unable to find account"};
  if (account->POP3_Secure_Connection == "1") {
    return {secure, "Unable to configure this account.  POP Account requires SSL"};
  }
  if (account->POP3_Use_Sicily == "1") {
    return {secure,
            "Unable to configure this account.  This POP Account requires Secure Password Authentication."};
  }
  if (account->SMTP_Use_Sicily == "2") {
    return {
        smtpLogin,
        "This account requires SMTP Authentication and the username settings are the same as incoming "
        "server.  In order for Tolvane Anti-Spam to work with Outlook Express, please change your settings "
        "for SMTP Authentication to 'Log on using:', enter your Account name and Password, and then run "
        "this wizard again."};
  }
  if (account->User_name.find('#') != std::string::npos) {
    return {routed, "This POP Account may already be configured to work with Tolvane Anti-Spam"};
  }
  if (account->POP_Server == kOtherScannersServer && account->POP3_Port == proxyPort) {
    return {portTaken,
            "We detected another mail scanner listening on the same port as the Tolvane Anti-Spam.  Please "
            "configure Tolvane Anti-Spam to listen on a different port, for example port 8110, and then run "
            "this wizard again."};
  }
  return {};
}

void OEIdentity::ReconfigureAccount(std::string_view key, std::string_view listenPort) const {
  const OEPOPAccount* account = find(key);
  if (account == nullptr) return;
  const ParsedLong port = parseLong(listenPort);
  if (port.end != listenPort.size() || port.value < 1 || port.value > 65535) {
    throw RaisedError(13, "The proxy's listen_port must be a number from 1 to 65535");
  }
  SaveAccount(*account, port.value);
}

}  // namespace Quellex
