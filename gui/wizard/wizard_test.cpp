#include "gui/wizard/wizard.h"

#include <QCheckBox>

#include "gui/widgets/test_support.h"
#include "gui/wizard/model/test_accounts.h"

namespace Quellex {
namespace {

using Wizard = WidgetTest;

TEST_F(Wizard, AChoiceSurvivesTheWayBackAndCountsOnlyAtTheEnd) {
  testKey("Identities\\{A}").Value("Username", "Main Identity");
  addAccount(kSharedAccounts + "1");
  addAccount(kSharedAccounts + "2");
  CWizard wizard({.listenPort = "8110", .webHost = "h"}, user_);
  wizard.AddPage(new QWizardPage, "One");
  wizard.show();
  wizard.StepTo(5);
  wizard.StepTo("Four");
  EXPECT_EQ(wizard.currentId(), 0);

  wizard.StepTo(3);
  wizard.currentPage()->findChild<QCheckBox*>()->click();
  wizard.StepTo("One");
  EXPECT_EQ(loginOf(kSharedAccounts + "2"), "u1 mailhost 995");
  wizard.StepTo("Three");
  EXPECT_EQ(loginOf(kSharedAccounts + "1"), "u1 mailhost 995");
  EXPECT_EQ(loginOf(kSharedAccounts + "2"), "u1#mailhost:995 localhost 8110");
  EXPECT_FALSE(wizard.button(QWizard::BackButton)->isEnabled() ||
               wizard.button(QWizard::NextButton)->isEnabled());
  wizard.reject();
  EXPECT_FALSE(wizard.isVisible());
}

}  // namespace
}  // namespace Quellex
