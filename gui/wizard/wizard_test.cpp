#include "gui/wizard/wizard.h"

#include <QCheckBox>
#include <QLabel>
#include <algorithm>

#include "gui/widgets/test_support.h"
#include "gui/wizard/controller.h"
#include "gui/wizard/model/test_accounts.h"

namespace Quellex {
namespace {

using Wizard = WidgetTest;

TEST_F(Wizard, AChoiceSurvivesTheWayBackAndCountsOnlyAtTheEnd) {
  testKey("Identities\\{A}").Value("Username", "Main Identity");
  addAccount(kSharedAccounts + "1");
  addAccount(kSharedAccounts + "2");
  CWizardController controller({.listenPort = "8110", .webHost = "h"}, user_);
  CWizard& wizard = controller.WizardHandle();
  wizard.AddPage(new QWizardPage, "One");
  wizard.StepTo(5);
  wizard.StepTo("Four");
  EXPECT_EQ(wizard.CurrentStep(), 1);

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

TEST_F(Wizard, WhileNoWebHostIsNamedTheLinkOpensTheInstalledHelp) {
  platform::createFolders(pathOf("help_desktop_plenar.chm"));
  write("help_desktop_plenar.chm/help_pp_4a.html", "<title>Questions</title>");
  testKey("Identities\\{A}").Value("Username", "Main Identity");
  addAccount(kSharedAccounts + "1", {{"POP3 Server", "mailscanner.invalid"}, {"POP3 Port", 8110}});
  CWizardController controller({.listenPort = "8110", .webHost = "www.quellex.invalid"}, user_);
  controller.WizardHandle().StepTo(2);
  for (QLabel* label : controller.WizardHandle().currentPage()->findChildren<QLabel*>()) {
    if (label->text().contains("href")) emit label->linkActivated("more");
  }
  EXPECT_TRUE(std::ranges::any_of(QApplication::topLevelWidgets(), [](const QWidget* window) {
    return window->objectName() == "Main" && window->isVisible();
  }));
}

struct SteeringController : IWizardController {
  bool BeforeStep(int direction) override { return before(direction); }
  void AfterStep() override { steps.emplace_back(wizard.LastStep(), wizard.CurrentStep()); }
  void OnRequestHelp() override {}
  bool OnCancel() override { return false; }

  std::function<bool(int)> before = [](int) { return true; };
  std::vector<std::pair<int, int>> steps;
  CWizard wizard{*this};
};

TEST_F(Wizard, TheControllerMayStopOrRedirectAStep) {
  SteeringController controller;
  CWizard& wizard = controller.wizard;
  for (const char* key : {"a", "", "", "d", "e"}) wizard.AddPage(new QWizardPage, key);
  wizard.Start(2);
  wizard.Start(3);
  wizard.NextStep("e");
  EXPECT_EQ(wizard.NextStep(), CWizard::kNoStep);

  controller.before = [&](int direction) {
    wizard.StepTo(1);
    wizard.NextStep("d");
    return direction > 0;
  };
  wizard.button(QWizard::BackButton)->click();
  wizard.button(QWizard::NextButton)->click();
  EXPECT_EQ(controller.steps, (std::vector<std::pair<int, int>>{{1, 2}, {2, 4}}));
  EXPECT_EQ(wizard.currentPage(), wizard.PageHandle("d"));
  EXPECT_EQ(wizard.PageHandle(""), nullptr);

  wizard.reject();
  EXPECT_TRUE(wizard.isVisible());
  wizard.finish();
  EXPECT_FALSE(wizard.isVisible());
}

}  // namespace
}  // namespace Quellex
