#pragma once

#include <QAction>
#include <QDialog>

#include "gui/admin/session.h"

namespace Quellex::admin {

// Offers a release. Yes opens the download page; No may silence the notice for that release.
class frmNewRelease : public QDialog {
 public:
  frmNewRelease(Session& session, QWidget* parent);

  void SetVersion(std::string release) { release_ = std::move(release); }

 private:
  std::string release_;
};

// The check that the program makes by itself. It says nothing unless there is a release to offer.
void CheckForNewRelease(Session& session);

// The one that the user asks for, by a menu item that is disabled until the answer is there.
void checkForUpdates(Session& session, QAction& item);

}  // namespace Quellex::admin
