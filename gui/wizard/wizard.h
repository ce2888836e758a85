#pragma once

#include <QWizard>
#include <variant>

namespace Quellex {

// What the wizard's frame asks and tells.
class IWizardController {
 public:
  virtual ~IWizardController() = default;

  // False stops the step, and CWizard::NextStep() gives it another goal. The direction is -1 or 1, and 0
  // for a step to a named page.
  virtual bool BeforeStep(int /*direction*/) { return true; }
  virtual void AfterStep() {}
  virtual void OnRequestHelp() = 0;
  // For Cancel, Esc and the close box. False keeps the window open.
  virtual bool OnCancel() = 0;
};

// The frame: pages one after the other, the buttons and their keys. There is no way back from the last page.
class CWizard : public QWizard {
 public:
  // A page's number, counted from 1, or its key. One that names no page changes nothing.
  using StepName = std::variant<int, QString>;
  static constexpr int kNoStep = -1;

  explicit CWizard(IWizardController& client);

  // A key that is taken already adds nothing; an empty one always adds. The wizard owns the page.
  void AddPage(QWizardPage* page, const QString& key = {});
  int StepCount() const { return static_cast<int>(keys_.size()); }
  QWizardPage* PageHandle(const StepName& step) const { return page(ResolveStep(step) - 1); }

  // Shows the window, once.
  void Start(const StepName& first = 1);
  bool FinishedLoading() const { return currentId() >= 0; }
  // Closes it without a question.
  void finish();

  // These do nothing during another step.
  void Step(int direction);
  void StepTo(const StepName& step) { takeStep(ResolveStep(step), 0); }

  int CurrentStep() const { return FinishedLoading() ? currentId() + 1 : kNoStep; }
  int LastStep() const { return lastStep_; }  // the one before
  // The goal of the step in progress.
  int NextStep() const { return nextStep_; }
  void NextStep(const StepName& step);

  // Takes no input meanwhile.
  void Frozen(bool frozen) { setEnabled(!frozen); }
  bool Frozen() const { return !isEnabled(); }

  void reject() override;

 private:
  void setUpButtons();
  int ResolveStep(const StepName& step) const;
  bool busy() const { return nextStep_ != kNoStep; }
  void takeStep(int step, int direction);
  void ChangePage();

  IWizardController& client_;
  QStringList keys_;  // of the pages
  int lastStep_ = kNoStep;
  int nextStep_ = kNoStep;
};

}  // namespace Quellex
