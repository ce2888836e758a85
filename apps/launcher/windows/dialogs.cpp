/*
 * Builds two small dialogs of fixed size, one that asks for a sender and one that shows the
 * program's name and version. Both get their buttons from buttonsOf(), which ties them to the
 * dialog's accept() and reject().
 */
#include "apps/launcher/windows/dialogs.h"

#include <QDialogButtonBox>
#include <QGridLayout>
#include <QMouseEvent>
#include <QWindow>

#include "gui/widgets/icons.h"
#include "gui/widgets/stored_text.h"

namespace Quellex {
namespace {

QDialogButtonBox* buttonsOf(QDialog& dialog, QDialogButtonBox::StandardButtons which) {
  // Has no parent yet; adding it to the dialog's layout gives it one, which then deletes it.
  auto* buttons = new QDialogButtonBox(which);
  QObject::connect(buttons, &QDialogButtonBox::accepted, &dialog, &QDialog::accept);
  QObject::connect(buttons, &QDialogButtonBox::rejected, &dialog, &QDialog::reject);
  return buttons;
}

}  // namespace

SenderDialog::SenderDialog(SenderLists::Mode mode) {
  setWindowTitle(mode == SenderLists::Mode::block ? "Block Sender" : "Approve Sender");
  auto* prompt = new QLabel("Enter the email address or domain of the sender to be added.");
  // Gives screen readers the prompt as the name of the box, which has no label tied to it.
  box_->setAccessibleName(prompt->text());
  acceptOnlyStoredText(*box_);

  auto* layout = new QVBoxLayout(this);
  layout->setSizeConstraint(QLayout::SetFixedSize);
  layout->addWidget(prompt);
  layout->addWidget(box_);
  // Measured by the font, so the gap grows with the text.
  layout->addSpacing(fontMetrics().height() / 2);
  layout->addWidget(buttonsOf(*this, QDialogButtonBox::Ok | QDialogButtonBox::Cancel));
}

AboutDialog::AboutDialog() {
  setWindowTitle("About Tolvane Anti-Spam");
  auto* picture = new QLabel;
  showPicture(*picture, "logo", 4);
  auto* name = new QLabel("Tolvane Anti-Spam v6.5c");
  QFont bold = name->font();
  bold.setBold(true);
  name->setFont(bold);

  auto* layout = new QGridLayout(this);
  layout->setSizeConstraint(QLayout::SetFixedSize);
  layout->setHorizontalSpacing(fontMetrics().height());
  // Spans both text rows; the name sits low in the first and the sentence high in the second, so
  // they meet in the middle.
  layout->addWidget(picture, 0, 0, 2, 1);
  layout->addWidget(name, 0, 1, Qt::AlignBottom);
  layout->addWidget(new QLabel("Marks spam before you read it."), 1, 1, Qt::AlignTop);
  layout->addWidget(buttonsOf(*this, QDialogButtonBox::Ok), 2, 0, 1, 2);
}

void AboutDialog::mousePressEvent(QMouseEvent* event) {
  // Lets the user drag the window by its surface. The window handle exists by then, as only a
  // shown window gets mouse presses.
  if (event->button() == Qt::LeftButton) windowHandle()->startSystemMove();
}

}  // namespace Quellex
