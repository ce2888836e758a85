/*
 * Lists the POP3 accounts of the Outlook Express identities and points the chosen ones at the
 * proxy. GetAccountList takes a snapshot with a verdict on each account; ConfigureAccounts walks
 * through that snapshot but has each account read afresh before it is written. A RaisedError ends
 * the work on one identity or one account, not the whole run, and turns into a log entry or a text
 * for the last page.
 */
#include "gui/wizard/model/account_list.h"

#include <set>

#include "gui/common/console_log.h"
#include "platform/process.h"

namespace Quellex {
namespace {

void reconfigure(const ListedAccount& listed, const std::string& listenPort) {
  OEIdentity identity(listed.identityId);
  identity.LoadAllPOPAccounts();
  // Judges the account as it stands now, not as `listed` remembers it. A problem is raised with
  // its own code and text, so the caller reports it just like a failed write.
  const AccountProblem problem = identity.AcctConfigurable(listed.account.key, listenPort);
  if (problem.code != AccountProblem::none) throw RaisedError(problem.code, std::string(problem.message));
  identity.ReconfigureAccount(listed.account.key, listenPort);
}

}  // namespace

std::string ListedAccount::helpPage() const {
  if (problem.code == AccountProblem::portTaken) return "help_pp_4a.html";
  if (problem.code == AccountProblem::smtpLogin) return "help_pp_2c.html";
  return {};
}

std::vector<ListedAccount> GetAccountList(const std::string& listenPort) {
  std::vector<ListedAccount> accounts;
  for (const std::string& id : OEIdentity::allIds()) {
    try {
      OEIdentity identity(id);
      identity.LoadAllPOPAccounts();
      for (const OEPOPAccount& account : identity.accounts()) {
        accounts.push_back({.identityId = id,
                            .identityName = identity.Identity_Username(),
                            .account = account,
                            .problem = identity.AcctConfigurable(account.key, listenPort)});
      }
    } catch (const RaisedError& error) {
      LogError("GetAccountList", error);
    }
  }
  return accounts;
}

FinishTexts ConfigureAccounts(const std::vector<ListedAccount>& accounts, const std::string& listenPort,
                              bool mailProgramRuns) {
  if (accounts.empty()) return {"We could not find any Outlook Express Accounts that needed configuration."};

  FinishTexts texts{"Thank you for running the Outlook Express Account Configuration Wizard."};
  std::set<std::string> rewritten;  // two identities may offer the same account
  for (const ListedAccount& listed : accounts) {
    // The set holds only what was really rewritten: an account that failed under one identity is
    // tried again when another one offers it.
    if (!listed.chosen || rewritten.contains(listed.account.path)) continue;
    try {
      reconfigure(listed, listenPort);
      rewritten.insert(listed.account.path);
    } catch (const RaisedError& error) {
      LogError("ConfigureAccounts", error);
      texts.failures.push_back(listed.title() + " was not changed: " + error.what());
    }
  }
  // Nothing was written, so the thanks stand alone, with the failures if there are any, and no
  // restart is asked for.
  if (rewritten.empty()) return texts;
  texts.outcome =
      "Congratulations, you have finished configuring your Outlook Express to work with Tolvane Anti-Spam.";
  if (mailProgramRuns) texts.restart = "You must restart Outlook Express for your changes to take effect.";
  return texts;
}

bool isMailProgramRunning() { return !platform::findPrograms("msimn").empty(); }

}  // namespace Quellex
