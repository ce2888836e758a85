#include "gui/widgets/message_boxes.h"

#include <QMessageBox>
#include <QPointer>

#include "gui/widgets/application.h"

namespace Quellex {
namespace {

QMessageBox::Icon iconOf(Notice::Kind kind) {
  switch (kind) {
    case Notice::Kind::information:
      return QMessageBox::Information;
    case Notice::Kind::warning:
      return QMessageBox::Warning;
    case Notice::Kind::error:
      return QMessageBox::Critical;
    case Notice::Kind::plain:
      break;
  }
  return QMessageBox::NoIcon;
}

// Gives the button that was chosen. `no` is that of Esc and the close box, and of a program that ends.
int show(QMessageBox::Icon picture, const std::string& title, const std::string& text,
         QMessageBox::StandardButton yes, QMessageBox::StandardButton no, QWidget* parent) {
  if (Application::ending()) return no;
  // On the heap: the parent may go while the box is open, and takes it along.
  const QPointer box = new QMessageBox(
      picture, title.empty() ? Application::title() : QString::fromStdString(title),
      QString::fromStdString(text), yes | no, parent != nullptr ? parent : QApplication::activeWindow());
  // With no window below it, it could come up behind those of other programs.
  if (box->parentWidget() == nullptr) box->setWindowFlag(Qt::WindowStaysOnTopHint);
  box->setTextFormat(Qt::PlainText);
  box->setDefaultButton(yes);
  box->setEscapeButton(no);
  const int answer = box->exec();
  delete box;
  return answer;
}

}  // namespace

void showNotice(const Notice& notice, QWidget* parent) {
  show(iconOf(notice.kind), notice.title, notice.text, QMessageBox::Ok, QMessageBox::Ok, parent);
}

bool askUser(const std::string& text, Answers answers, const std::string& title, QWidget* parent) {
  const auto yes = answers == Answers::yesNo ? QMessageBox::Yes : QMessageBox::Ok;
  const auto no = answers == Answers::yesNo ? QMessageBox::No : QMessageBox::Cancel;
  return show(QMessageBox::Question, title, text, yes, no, parent) == yes;
}

void MessageBoxes::tell(const Notice& notice) {
  // At once on the windows' thread, queued from any other.
  QMetaObject::invokeMethod(this, [notice] { showNotice(notice); });
}

}  // namespace Quellex
