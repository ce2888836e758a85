/*
 * Checks the listing and rewriting of accounts against registry keys that the tests fill
 * themselves: which accounts are fit, what a rewrite leaves in the login values, and that a
 * failure leaves them alone. The tests lay down identities and accounts, take a list from
 * GetAccountList and mostly hand it to ConfigureAccounts. The list is a snapshot, so a test can
 * change the registry in between.
 */
#include "gui/wizard/model/account_list.h"

#include <gmock/gmock.h>

#include "gui/common/test_support.h"
#include "gui/wizard/model/test_accounts.h"

namespace Quellex {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::StartsWith;

class Accounts : public InstallFolderTest {
 protected:
  void SetUp() override {
    InstallFolderTest::SetUp();
    testKey("Identities\\{A}").Value("Username", "Main Identity");
  }

  static std::vector<ListedAccount> allChosen() {
    std::vector<ListedAccount> accounts = GetAccountList("8110");
    for (ListedAccount& listed : accounts) listed.chosen = true;
    return accounts;
  }

  const std::string first_ = kSharedAccounts + "1";
};

TEST_F(Accounts, WhichCanBeRouted) {
  // Each case names what differs from the default account and the code expected. The second has
  // two faults: 101 wins over 103, which the user name alone would give.
  const std::pair<std::map<std::string, Variant>, int> cases[] = {
      {{{"SMTP Use Sicily", 3}}, 0},
      {{{"POP3 Secure Connection", 1}, {"POP3 User Name", "a#b"}}, 101},
      {{{"POP3 Use Sicily", 1}}, 101},
      {{{"SMTP Use Sicily", 2}}, 121},
      {{{"POP3 User Name", "a#b"}}, 103},
      {{{"POP3 Server", "mailscanner.invalid"}}, 0},
      {{{"POP3 Server", "mailscanner.invalid"}, {"POP3 Port", 8110}}, 120},
  };
  for (const auto& [values, code] : cases) {
    // addAccount only sets values, so those of the case before would otherwise stay.
    testKey(first_).DeleteKey();
    addAccount(first_, values);
    const ListedAccount listed = GetAccountList("8110").at(0);
    EXPECT_EQ(listed.problem.code, code);
    EXPECT_EQ(listed.helpPage().empty(), code < 120);
  }
}

TEST_F(Accounts, EachIsRewrittenOnceAndWhereItWasRead) {
  const std::string own = "Identities\\{C}\\" + kSharedAccounts + "1";
  addAccount(first_);
  addAccount(kSharedAccounts + "2", {{"POP3 Server", ""}});
  testKey("Identities\\{B}").Value("Username", "Bob");
  addAccount(own, {{"POP3 Port", 110}});

  const std::vector<ListedAccount> accounts = allChosen();
  // The shared account counts under {A} and under {B}, and {C} has one of its own. The account
  // with an empty server is not listed.
  ASSERT_EQ(accounts.size(), 3u);
  const FinishTexts texts = ConfigureAccounts(accounts, "40110", true);
  EXPECT_THAT(texts.outcome, StartsWith("Congratulations"));
  EXPECT_THAT(texts.restart, StartsWith("You must restart"));
  EXPECT_THAT(texts.failures, ElementsAre());
  EXPECT_EQ(loginOf(first_), "u1#mailhost:995 localhost 40110");
  // Port 110 is left out of the new login, while 995 above is part of it.
  EXPECT_EQ(loginOf(own), "u1#mailhost localhost 40110");
  // Without its last backslash the path names the accounts key of {B} itself. The shared account
  // is written where it was read, so nothing may appear here.
  EXPECT_EQ(testKey("Identities\\{B}\\" + kSharedAccounts.substr(0, kSharedAccounts.size() - 1)).KeyCount(),
            0);
}

TEST_F(Accounts, AFailureChangesNothingAndIsNamed) {
  EXPECT_THAT(ConfigureAccounts({}, "8110", true).outcome, StartsWith("We could not find any"));
  addAccount(first_);
  const std::vector<ListedAccount> accounts = allChosen();
  const auto expectFailure = [&](const char* port, const char* login) {
    const FinishTexts texts = ConfigureAccounts(accounts, port, true);
    EXPECT_THAT(texts.outcome + texts.restart, testing::EndsWith("Account Configuration Wizard."));
    EXPECT_THAT(texts.failures, ElementsAre(HasSubstr("Account: Home for Identity: Main Identity")));
    EXPECT_THAT(loginOf(first_), StartsWith(login)) << port;
  };
  // None of these is a port from 1 to 65535, so not one value may change.
  for (const char* port : {"", "0", "65536", "81x"}) expectFailure(port, "u1 mailhost 995");

  // User name and server must be back at their old values; the port is left out of the comparison,
  // as it no longer holds 995.
  platform::SettingsKey("HKCU\\" + first_).writeBytes("POP3 Port", {});  // the last write is refused
  expectFailure("8110", "u1 mailhost");
  // The list still says "u1". The failure must leave the newer name and not bring back the listed
  // one.
  testKey(first_).Value("POP3 User Name", "u1#other");  // since the wizard began
  expectFailure("8110", "u1#other mailhost");
}

}  // namespace
}  // namespace Quellex
