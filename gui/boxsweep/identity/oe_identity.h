#pragma once

#include <string>
#include <string_view>
#include <vector>

// What the mail program keeps of its user in the settings store. A value of an unexpected type
// raises a RaisedError; a missing one is empty.
namespace Quellex {

// Every field is the text of its value.
struct OEPOPAccount {
  std::string key;   // names it among the identity's accounts
  std::string path;  // of its key in the store; two identities may share it
  std::string Account_Name;
  std::string POP_Server;
  std::string POP3_Port;
  std::string User_name;
  std::string SMTP_Email_Address;
  std::string SMTP_Server;
  std::string POP3_Secure_Connection;
  std::string POP3_Use_Sicily;
  std::string SMTP_Use_Sicily;

  // The user name that tells the proxy the real server: "ann#pop.example.org:995".
  std::string ProxyLogin() const;
};

struct AccountProblem {
  enum Code { none = 0, notFound = 100, secure = 101, routed = 103, portTaken = 120, smtpLogin = 121 };

  Code code = none;
  std::string_view message = {};  // for the user
};

class OEIdentity {
 public:
  // Where a routed account finds the proxy.
  static constexpr const char* kProxyHost = "localhost";

  static std::vector<std::string> allIds();
  static std::string GetLastUserID();

  explicit OEIdentity(std::string id);

  const std::string& Identity_Username() const { return userName_; }
  // The folder of the store files, with "/" between folders and none at the end. It need not exist.
  const std::string& StoreRoot() const { return storeRoot_; }
  // Sorted without regard to case, as they stand: twice, or empty.
  std::vector<std::string> BlockedListItems() const;

  // ---- POP3 accounts. Load them first.

  void LoadAllPOPAccounts();
  // Only those whose logins the proxy can serve.
  void LoadPOPAccounts();
  const std::vector<OEPOPAccount>& accounts() const { return accounts_; }
  const OEPOPAccount* find(std::string_view key) const;

  AccountProblem AcctConfigurable(std::string_view key, std::string_view proxyPort) const;
  // Points the stored account at the proxy; an unknown one is left alone. It raises a RaisedError for a
  // port that is none and for a failed write, and the account is then as it was.
  void ReconfigureAccount(std::string_view key, std::string_view listenPort) const;

 private:
  std::string ResolveStoreRoot() const;

  std::string id_;
  std::string path_;
  std::string userName_;
  std::string storeRoot_;
  std::vector<OEPOPAccount> accounts_;
};

}  // namespace Quellex
