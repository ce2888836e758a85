#pragma once

#include <QAbstractButton>
#include <QLineEdit>

#include "gui/admin/session.h"

namespace Quellex::admin {

// The box of a text or a number. It is checked when the focus moves on inside its window.
class FieldBox : public QLineEdit {
  Q_OBJECT

 public:
  FieldBox(Session& session, SettingsForm::Field field);

  // For a button that may be reached with anything in a box, such as Cancel.
  static void neverCheckFor(QAbstractButton& button);
  // For a button that checks the boxes itself, such as Apply: a click must give one message, not two.
  static void leaveChecksTo(QAbstractButton& button);

  // Without a check of the box that has the focus now.
  void takeFocusBack();

 signals:
  void left();

 private:
  void focusOutEvent(QFocusEvent* event) override;
  void check();
  void showValue();

  Session& session_;
  const SettingsForm::Field field_;
};

}  // namespace Quellex::admin
