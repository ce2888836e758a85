#include "gui/wizard/wizard.h"

#include <QAbstractButton>
#include <QShortcut>

#include "gui/widgets/application.h"
#include "gui/widgets/icons.h"
#include "gui/widgets/message_boxes.h"

namespace Quellex {

CWizard::CWizard(WizardSettings settings, Messenger& user)
    : settings_(std::move(settings)), accounts_(GetAccountList(settings_.listenPort)), help_(user) {
  setWindowTitle(kTitle);
  setWizardStyle(ClassicStyle);
  auto* picSplash = new QLabel;
  showPicture(*picSplash, "splash", 25);
  picSplash->setAlignment(Qt::AlignTop);
  setSideWidget(picSplash);
  setUpButtons();

  AddPage(welcomePage(), "One");
  for (ListedAccount& listed : accounts_)
    AddPage(accountPage(listed, settings_), keys_.size() == 1 ? "Two" : "");
  AddPage(finishPage(
              [this] { return ConfigureAccounts(accounts_, settings_.listenPort, isMailProgramRunning()); }),
          "Three");
  setMinimumWidth(112 * fontMetrics().averageCharWidth());
}

void CWizard::setUpButtons() {
  setOptions(HaveHelpButton | HaveNextButtonOnLastPage | DisabledBackButtonOnLastPage |
             NoCancelButtonOnLastPage);
  setButtonLayout({HelpButton, Stretch, BackButton, NextButton, CancelButton, FinishButton});
  const std::pair<WizardButton, const char*> texts[] = {{HelpButton, "Help"},
                                                        {BackButton, "< Back"},
                                                        {NextButton, "Next >"},
                                                        {CancelButton, "Cancel"},
                                                        {FinishButton, "Finish"}};
  for (const auto& [which, text] : texts) setButtonText(which, text);

  new QShortcut(Qt::ALT | Qt::Key_Left, this, [this] { button(BackButton)->click(); });
  new QShortcut(Qt::ALT | Qt::Key_Right, this, [this] { button(NextButton)->click(); });
  connect(this, &QWizard::helpRequested, [this] { help_.showTopic("help_pp_2c.html"); });
}

void CWizard::AddPage(QWizardPage* page, const QString& key) {
  if (!key.isEmpty() && keys_.contains(key)) return page->deleteLater();
  keys_.append(key);
  addPage(page);
}

void CWizard::StepTo(int step) {
  if (step < 1 || step > keys_.size() || currentId() < 0 || isOnLastPage()) return;
  while (currentId() < step - 1) next();
  while (currentId() > step - 1) back();
}

void CWizard::StepTo(const QString& key) {
  if (!key.isEmpty()) StepTo(static_cast<int>(keys_.indexOf(key)) + 1);
}

void CWizard::reject() {
  if (isOnLastPage() || Application::ending() ||
      askUser("Are you sure you want to cancel the wizard?", Answers::yesNo, kTitle, this)) {
    QWizard::reject();
  }
}

}  // namespace Quellex
