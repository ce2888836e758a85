#pragma once

#include <string>
#include <vector>

#include "gui/boxsweep/identity/oe_identity.h"

namespace Quellex {

// One POP3 account of one identity, as the wizard offers it.
struct ListedAccount {
  std::string identityId;
  std::string identityName;
  OEPOPAccount account;
  AccountProblem problem;
  bool chosen = false;

  std::string title() const { return "Account: " + account.Account_Name + " for Identity: " + identityName; }
  // The page that tells how to get round the problem; empty when there is none.
  std::string helpPage() const;
};

// Of all identities, in the order of their ids and keys. An identity that can't be read is logged and
// passed over.
std::vector<ListedAccount> GetAccountList(const std::string& listenPort);

// What the last page says.
struct FinishTexts {
  std::string outcome;
  std::string restart{};                // empty unless the mail program runs with the old values
  std::vector<std::string> failures{};  // one for each chosen account that is as it was
};

// Points the chosen accounts at the proxy. Each is read and judged again first.
FinishTexts ConfigureAccounts(const std::vector<ListedAccount>& accounts, const std::string& listenPort,
                              bool mailProgramRuns);

bool isMailProgramRunning();

}  // namespace Quellex
