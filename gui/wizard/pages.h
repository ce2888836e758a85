#pragma once

#include <QWizardPage>
#include <functional>
#include <string>

#include "gui/wizard/model/account_list.h"

namespace Quellex {

using ShowHelp = std::function<void(const std::string& page)>;

QWizardPage* welcomePage();
// Keeps the user's choice in `listed`.
QWizardPage* accountPage(ListedAccount& listed, const std::string& listenPort, const ShowHelp& showHelp);
// Calls `configure` when it is reached, and says how that went.
QWizardPage* finishPage(std::function<FinishTexts()> configure);

}  // namespace Quellex
