/*
 * Builds the about dialog with placeholders first, then has the worker run a query to the daemon
 * and writes the answers into the same widgets. The query collects plain strings and touches no
 * widget; only the callback does. The table of rule file numbers ties both halves together, since
 * it sets the order of the rows and of the versions.
 */
#include "gui/admin/about_box.h"

#include <QHeaderView>
#include <QTreeWidget>

#include "gui/admin/model/daemon_client.h"
#include "gui/admin/model/texts.h"
#include "gui/common/procedures.h"
#include "gui/widgets/elements.h"

namespace Quellex::admin {
namespace {

// Row n of the list belongs to entry n here, and so does version n of the answer. With this order
// file 17 is row 2 and is shown as qx17.bin.
constexpr int kRuleFiles[] = {1, 2, 17, 18, 19, 21};
constexpr std::string_view kLastUpdate = "Last rule update: %1";
constexpr std::string_view kWaiting = "…";

struct RuleInfo {
  std::vector<std::string> versions;
  std::string lastUpdate;
};

// Asks for one version per rule file, in table order, and then for the update time. The stop token
// goes to the client, which makes all of these calls.
RuleInfo askDaemon(std::stop_token stop) {
  const DaemonClient daemon(kDaemonPatience, std::move(stop));
  RuleInfo info;
  for (const int file : kRuleFiles) info.versions.push_back(daemon.GetRuleVersion(file));
  info.lastUpdate = daemon.GetLastRuleUpdateTime();
  return info;
}

QTreeWidget* createRuleList() {
  auto* list = named("ListViewRuleInfo", new QTreeWidget);
  list->setAccessibleName("Rule files");
  list->setHeaderLabels({"File", "Version"});
  list->header()->setSectionResizeMode(QHeaderView::Stretch);
  list->setRootIsDecorated(false);
  for (const int file : kRuleFiles) new QTreeWidgetItem(list, {QString("qx%1.bin").arg(file), qt(kWaiting)});
  // Tall enough for the header, all rows and half a line to spare, so the rows must be in the list
  // before this is worked out.
  list->setFixedHeight(list->header()->sizeHint().height() +
                       list->topLevelItemCount() * list->sizeHintForRow(0) + lines(*list, 0.5));
  list->setMinimumWidth(lines(*list, 24));
  return list;
}

}  // namespace

frmAboutTolvane::frmAboutTolvane(Worker& worker, QWidget* parent) : QDialog(parent) {
  setObjectName("frmAboutTolvane");
  setWindowTitle(qt(kTitle));
  QTreeWidget* list = createRuleList();
  QLabel* lastUpdate = named("lblLastRuleUpdate", label(ReplaceParam(kLastUpdate, kWaiting)));
  auto* buttons = buttonBoxOf(*this);
  layOutDialog(*this, "product",
               {heading(kTitle, 1.5), named("lblVersion", label(kVersionLine)),
                named("lblDescription", muted(label(kCopyrightLine))), list, lastUpdate},
               buttons);
  addButton(*buttons, QDialogButtonBox::AcceptRole, "cmdOK", "OK")->setFocus();

  // The widgets are captured as pointers, and the lambda runs after the constructor has set them
  // up. It replaces the waiting sign in column 1 of each row and rebuilds the update line from its
  // pattern.
  worker.run(askDaemon, this, [list, lastUpdate](const RuleInfo& info) {
    // Relies on there being no more versions than rows, which holds because both are made from the
    // same table.
    for (int row = 0; const std::string& version : info.versions)
      list->topLevelItem(row++)->setText(1, qt(version));
    lastUpdate->setText(qt(ReplaceParam(kLastUpdate, info.lastUpdate)));
  });
}

}  // namespace Quellex::admin
