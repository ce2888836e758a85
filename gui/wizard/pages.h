#pragma once

#include <QWizardPage>
#include <functional>
#include <string>

#include "gui/wizard/model/account_list.h"

namespace Quellex {

// What the wizard needs of quellex.conf and site.conf.
struct WizardSettings {
  std::string listenPort;
  std::string webHost;
};

QWizardPage* welcomePage();
// Keeps the user's choice in `listed`.
QWizardPage* accountPage(ListedAccount& listed, const WizardSettings& settings);
// Calls `configure` when it is reached, and says how that went.
QWizardPage* finishPage(std::function<FinishTexts()> configure);

}  // namespace Quellex
