/*
 * Ties a line edit to one field of the settings form in both directions: typing writes to the
 * form, and a change of the form refills the box. When the focus moves on within the window, the
 * box announces it and, if the field asks for that, checks the value a moment later. Buttons can
 * opt out through two dynamic properties, which are read from the widget that receives the focus.
 */
#include "gui/admin/field_box.h"

#include <QApplication>
#include <QFocusEvent>

#include "gui/widgets/elements.h"
#include "gui/widgets/stored_text.h"

namespace Quellex::admin {
namespace {

constexpr const char* kNeverChecked = "neverChecked";
constexpr const char* kChecksItself = "checksItself";

// Tells whether leaving the box counts as moving on. By then the application already reports the
// new focus widget; it is null when the focus has left the program. Any reason other than Tab or
// Backtab counts as a click, so tabbing to an Apply button still checks the box while clicking it
// does not.
bool movesOn(const QWidget& from, Qt::FocusReason reason) {
  const QWidget* next = QApplication::focusWidget();
  if (next == nullptr || next == &from || next->window() != from.window()) return false;
  if (reason == Qt::MenuBarFocusReason || reason == Qt::NoFocusReason) return false;
  const bool clicked = reason != Qt::TabFocusReason && reason != Qt::BacktabFocusReason;
  return !next->property(kNeverChecked).toBool() && !(clicked && next->property(kChecksItself).toBool());
}

}  // namespace

FieldBox::FieldBox(Session& session, SettingsForm::Field field) : session_(session), field_(field) {
  const Control& control = field.control();
  setObjectName(qt(control.name));
  setAccessibleName(qt(control.label.empty() ? field.row->control.label : control.label));
  acceptOnlyStoredText(*this);
  if (control.look == Control::passwordBox) setEchoMode(Password);
  if (control.look == Control::numberBox || control.look == Control::strength) {
    setFixedWidth(
        fontMetrics().horizontalAdvance(control.look == Control::strength ? "000000" : "0000000000"));
    setAlignment(Qt::AlignRight);
  }
  showValue();
  connect(&session, &Session::formChanged, this, &FieldBox::showValue);
  connect(this, &QLineEdit::textChanged, this,
          [this] { session_.form.setText(field_, text().toStdString()); });
}

void FieldBox::neverCheckFor(QAbstractButton& button) { button.setProperty(kNeverChecked, true); }

void FieldBox::leaveChecksTo(QAbstractButton& button) { button.setProperty(kChecksItself, true); }

void FieldBox::takeFocusBack() {
  // This reason reaches the box that loses the focus too, and movesOn() answers false for it, so
  // that box is not checked.
  setFocus(Qt::NoFocusReason);
  selectAll();
}

void FieldBox::showValue() {
  // Without the blocker, setText() would emit textChanged and write the value straight back to the
  // form.
  const QSignalBlocker filling(this);
  const QString value = qt(session_.form.text(field_));
  // Setting an equal text would still move the cursor to the end, which would disturb someone
  // typing in the middle.
  if (text() != value) setText(value);
}

void FieldBox::focusOutEvent(QFocusEvent* event) {
  QLineEdit::focusOutEvent(event);
  if (!movesOn(*this, event->reason())) return;
  emit left();
  // Later: a message box can't open in the middle of a change of focus.
  if (field_.control().check.onLeaving()) QTimer::singleShot(0, this, &FieldBox::check);
}

void FieldBox::check() {
  const auto refusal = session_.form.check(field_);
  if (!refusal) return;
  // Announced before the message is shown, and only for fields whose check holds the focus.
  if (field_.control().check.holdsFocus()) emit session_.fieldRefused(field_);
  session_.boxes.tell(*refusal);
}

}  // namespace Quellex::admin
