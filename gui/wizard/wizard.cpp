/*
 * Puts a controller between QWizard's buttons and its pages. Back, Next and Alt with an arrow key
 * lead to Step, which asks the controller's BeforeStep, turns the pages and reports with AfterStep
 * if the page has changed. Meanwhile nextStep_ holds the goal, which NextStep may move, and it is
 * cleared at the end. Steps count from 1 and can also be named by their page's key.
 */
#include "gui/wizard/wizard.h"

#include <QShortcut>

#include "gui/widgets/elements.h"

namespace Quellex {

CWizard::CWizard(IWizardController& client) : client_(client) {
  setWizardStyle(ClassicStyle);
  QLabel* picSplash = picture("splash", 25);
  picSplash->setAlignment(Qt::AlignTop);
  setSideWidget(picSplash);
  setUpButtons();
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

  // Left alone they would turn the page without a word to the controller.
  const auto wire = [this](QAbstractButton* pressed, Qt::Key arrow, int direction) {
    pressed->disconnect(this);
    connect(pressed, &QAbstractButton::clicked, this, [this, direction] { Step(direction); });
    // Goes through the button, so that the keys do nothing while it is disabled.
    new QShortcut(Qt::ALT | arrow, this, [pressed] { pressed->click(); });
  };
  wire(button(BackButton), Qt::Key_Left, -1);
  wire(button(NextButton), Qt::Key_Right, 1);
  connect(this, &QWizard::helpRequested, [this] { client_.OnRequestHelp(); });
}

void CWizard::AddPage(QWizardPage* page, const QString& key) {
  // A page whose key is taken is thrown away. An empty key resolves to kNoStep, so several pages
  // may have one.
  if (ResolveStep(key) != kNoStep) return page->deleteLater();
  keys_.append(key);
  addPage(page);
}

int CWizard::ResolveStep(const StepName& step) const {
  const auto* key = std::get_if<QString>(&step);
  if (key != nullptr && key->isEmpty()) return kNoStep;
  // indexOf gives -1 for an unknown key; that makes 0, which the range check below turns into
  // kNoStep.
  const int number = key != nullptr ? static_cast<int>(keys_.indexOf(*key)) + 1 : std::get<int>(step);
  return number >= 1 && number <= StepCount() ? number : kNoStep;
}

void CWizard::Start(const StepName& first) {
  if (FinishedLoading() || ResolveStep(first) == kNoStep) return;
  restart();
  StepTo(first);
  show();
}

void CWizard::Step(int direction) {
  if (direction == -1 || direction == 1) takeStep(ResolveStep(CurrentStep() + direction), direction);
}

void CWizard::NextStep(const StepName& step) {
  if (busy() && ResolveStep(step) != kNoStep) nextStep_ = ResolveStep(step);
}

void CWizard::takeStep(int step, int direction) {
  const int from = CurrentStep();
  if (busy() || step == kNoStep || step == from || from == kNoStep || from == StepCount()) return;
  nextStep_ = step;
  if (client_.BeforeStep(direction)) ChangePage();
  // Goes by the page really reached: after a refusal nothing is reported, while a move that got
  // only part of the way still counts.
  if (CurrentStep() != from) {
    lastStep_ = from;
    client_.AfterStep();
  }
  nextStep_ = kNoStep;
}

// Page by page, so that Back finds each of them. A page may refuse to be left.
void CWizard::ChangePage() {
  // Ends at the goal or when a turn changes nothing. From 2 to 4 it calls next() twice; if page 3
  // refuses, `before` and the current step are both 3 and the loop stops.
  for (int before = kNoStep; CurrentStep() != nextStep_ && CurrentStep() != before;) {
    before = CurrentStep();
    before < nextStep_ ? next() : back();
  }
}

void CWizard::reject() {
  if (client_.OnCancel()) finish();
}

void CWizard::finish() {
  // The base class is named because plain reject() would ask the controller again and come back
  // here.
  if (!busy()) QWizard::reject();
}

}  // namespace Quellex
