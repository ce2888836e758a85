#include "gui/boxsweep/status_window.h"

#include <QVBoxLayout>

#include "gui/widgets/application.h"
#include "gui/widgets/elements.h"

namespace Quellex {

frmStatus::frmStatus() : lstStatus(new QListWidget) {
  setWindowTitle(Application::title());
  lstStatus->setObjectName("lstStatus");
  lstStatus->setAccessibleName("Progress of the scan");
  lstStatus->setWordWrap(true);
  lstStatus->setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);

  auto* buttons = buttonBoxOf(*this, QDialogButtonBox::Ok);
  cmdOK = buttons->button(QDialogButtonBox::Ok);
  cmdOK->setObjectName("cmdOK");
  cmdOK->setEnabled(false);

  auto* layout = new QVBoxLayout(this);
  layout->addWidget(lstStatus);
  layout->addWidget(buttons);
  resize(60 * fontMetrics().averageCharWidth(), 17 * fontMetrics().lineSpacing());
}

void frmStatus::ToList(const QString& line) {
  lstStatus->addItem(line);
  lstStatus->setCurrentRow(lstStatus->count() - 1);
}

void frmStatus::scanEnded() {
  cmdOK->setEnabled(true);
  cmdOK->setFocus();
}

}  // namespace Quellex
