#pragma once

#include <QDialog>

#include "gui/widgets/worker.h"

namespace Quellex::admin {

// Opens at once. What the daemon says about its rules is filled in when it comes.
class frmAboutTolvane : public QDialog {
 public:
  frmAboutTolvane(Worker& worker, QWidget* parent);
};

}  // namespace Quellex::admin
