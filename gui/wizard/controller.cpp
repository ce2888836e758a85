/*
 * Builds the wizard's pages from the accounts found and answers its requests. The account pages
 * keep references into accounts_, so that vector must not change its size once they exist. Their
 * check boxes write the choice there, and `configure` reads it when the last page is reached.
 */
#include "gui/wizard/controller.h"

#include "gui/common/procedures.h"
#include "gui/widgets/application.h"
#include "gui/widgets/message_boxes.h"
#include "platform/host_name.h"

namespace Quellex {

CWizardController::CWizardController(WizardSettings settings, Messenger& user)
    : settings_(std::move(settings)), accounts_(GetAccountList(settings_.listenPort)), help_(user) {
  const auto configure = [this] {
    return ConfigureAccounts(accounts_, settings_.listenPort, isMailProgramRunning());
  };
  wizard_.setWindowTitle(kTitle);
  wizard_.AddPage(welcomePage(), "One");
  for (ListedAccount& listed : accounts_) {
    wizard_.AddPage(
        accountPage(listed, settings_.listenPort, std::bind_front(&CWizardController::showHelp, this)),
        wizard_.StepCount() == 1 ? "Two" : "");
  }
  wizard_.AddPage(finishPage(configure), "Three");
  wizard_.Start();
}

bool CWizardController::OnCancel() {
  // On the last page the accounts have been dealt with, so there is nothing left to cancel.
  return wizard_.CurrentStep() == wizard_.StepCount() || Application::ending() ||
         askUser("Are you sure you want to cancel the wizard?", Answers::yesNo, kTitle, &wizard_);
}

void CWizardController::showHelp(const std::string& page) {
  if (platform::isInvalidHost(settings_.webHost)) return help_.showTopic(page);
  ShellOpen("http://" + settings_.webHost + "/quellex/" + page);
}

}  // namespace Quellex
