#pragma once

#include <QDialog>
#include <QStackedWidget>
#include <map>

#include "gui/admin/option_tree.h"
#include "gui/admin/session.h"

class QMenuBar;

namespace Quellex::admin {

// The options window. OK and Cancel hide it; its close box drops the edits and destroys it.
class frmMain : public QDialog {
 public:
  explicit frmMain(Session& session);
  ~frmMain() override;

  // Builds the page at its first showing.
  void DisplayPicOptions(const Page& page);

  // With the whole tree in view.
  QSize sizeHint() const override;
  void reject() override;

 private:
  QMenuBar* createMenus();
  QWidget* createProxyBar();
  QWidget* createButtons();
  void tabAfterTree(QWidget& page);
  void showEvent(QShowEvent* event) override;
  void showField(SettingsForm::Field field);

  bool save();
  void apply();
  void ok();
  void cancel();
  void viewLogFile();

  Session& session_;
  OptionTree* tree_;
  QStackedWidget* stack_ = new QStackedWidget;
  std::map<const Page*, QWidget*> pages_;
};

}  // namespace Quellex::admin
