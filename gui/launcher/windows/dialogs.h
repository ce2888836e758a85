#pragma once

#include <QDialog>
#include <QLineEdit>

#include "apps/common/sender_lists.h"

namespace Quellex {

// Asks for one address or domain.
class SenderDialog : public QDialog {
 public:
  explicit SenderDialog(SenderLists::Mode mode);
  std::string text() const { return box_->text().toStdString(); }

 private:
  QLineEdit* const box_ = new QLineEdit;
};

class AboutDialog : public QDialog {
 public:
  AboutDialog();

 protected:
  // The user may drag it by any point.
  void mousePressEvent(QMouseEvent* event) override;
};

}  // namespace Quellex
