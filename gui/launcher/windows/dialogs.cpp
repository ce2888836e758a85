#include "gui/launcher/windows/dialogs.h"

#include <QGridLayout>
#include <QMouseEvent>
#include <QWindow>

#include "gui/widgets/elements.h"
#include "gui/widgets/stored_text.h"

namespace Quellex {

SenderDialog::SenderDialog(SenderLists::Mode mode) {
  setWindowTitle(mode == SenderLists::Mode::block ? "Block Sender" : "Approve Sender");
  auto* prompt = new QLabel("Enter the email address or domain of the sender to be added.");
  box_->setAccessibleName(prompt->text());
  acceptSender(*box_);

  auto* layout = new QVBoxLayout(this);
  layout->setSizeConstraint(QLayout::SetFixedSize);
  layout->addWidget(prompt);
  layout->addWidget(box_);
  layout->addSpacing(fontMetrics().height() / 2);
  layout->addWidget(buttonBoxOf(*this, QDialogButtonBox::Ok | QDialogButtonBox::Cancel));
}

AboutDialog::AboutDialog() {
  setWindowTitle("About Tolvane Anti-Spam");
  auto* layout = new QGridLayout(this);
  layout->setSizeConstraint(QLayout::SetFixedSize);
  layout->setHorizontalSpacing(fontMetrics().height());
  layout->addWidget(picture("logo", 4), 0, 0, 2, 1);
  layout->addWidget(heading("Tolvane Anti-Spam v6.5c"), 0, 1, Qt::AlignBottom);
  layout->addWidget(new QLabel("Marks spam before you read it."), 1, 1, Qt::AlignTop);
  layout->addWidget(buttonBoxOf(*this, QDialogButtonBox::Ok), 2, 0, 1, 2);
}

void AboutDialog::mousePressEvent(QMouseEvent* event) {
  if (event->button() == Qt::LeftButton) windowHandle()->startSystemMove();
}

}  // namespace Quellex
