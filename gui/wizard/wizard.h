#pragma once

#include <QWizard>
#include <vector>

#include "gui/widgets/html_help.h"
#include "gui/wizard/pages.h"

namespace Quellex {

// A welcome, one page for each account, and a last page. Nothing is written before that one is reached.
class CWizard : public QWizard {
 public:
  static constexpr const char* kTitle = "Outlook Express Configuration Wizard";

  CWizard(WizardSettings settings, Messenger& user);

  // A key that is taken already adds nothing; an empty one always adds. The wizard owns the page.
  void AddPage(QWizardPage* page, const QString& key = {});
  // Steps count from 1. One that doesn't exist changes nothing, and there is no way back from the last.
  void StepTo(int step);
  void StepTo(const QString& key);
  // Takes no input meanwhile.
  void Frozen(bool frozen) { setEnabled(!frozen); }

  // Cancel, Esc and the close box: the user is asked, except on the last page.
  void reject() override;

 private:
  void setUpButtons();
  bool isOnLastPage() const { return nextId() < 0; }

  const WizardSettings settings_;
  std::vector<ListedAccount> accounts_;
  QStringList keys_;  // of the pages
  HTMLHelp help_;
};

}  // namespace Quellex
