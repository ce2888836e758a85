#pragma once

#include <QDialog>
#include <QListWidget>
#include <QPushButton>

namespace Quellex {

// Lists how far a scan is. OK waits for its end; the close box does not.
class frmStatus : public QDialog {
 public:
  frmStatus();

  void ToList(const QString& line);
  void scanEnded();

 private:
  QListWidget* lstStatus;
  QPushButton* cmdOK;
};

}  // namespace Quellex
