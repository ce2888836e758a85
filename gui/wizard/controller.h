#pragma once

#include <vector>

#include "gui/widgets/html_help.h"
#include "gui/wizard/pages.h"
#include "gui/wizard/wizard.h"

namespace Quellex {

// What the wizard needs of quellex.conf and site.conf.
struct WizardSettings {
  std::string listenPort;
  std::string webHost;
};

// A welcome, one page for each account, and a last page. Nothing is written before that one is reached.
class CWizardController : private IWizardController {
 public:
  static constexpr const char* kTitle = "Outlook Express Configuration Wizard";

  // Shows the first page.
  CWizardController(WizardSettings settings, Messenger& user);

  CWizard& WizardHandle() { return wizard_; }

 private:
  void OnRequestHelp() override { help_.showTopic("help_pp_2c.html"); }
  bool OnCancel() override;
  // From the maker's web host, or while nobody has named that, from the installed help.
  void showHelp(const std::string& page);

  const WizardSettings settings_;
  std::vector<ListedAccount> accounts_;
  HTMLHelp help_;
  CWizard wizard_{*this};  // the last: its pages use the others
};

}  // namespace Quellex
