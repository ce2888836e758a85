/*
 * Shows the pages as rows and lets those that stand for a switch edit the settings form. The
 * constructor makes the rows, has the form fill the check boxes and only then listens to
 * itemChanged. From then on a tick goes to the form, and the session's formChanged leads back to
 * showSwitches, which fills the boxes again.
 */
#include "gui/admin/option_tree.h"

#include <QScrollBar>

#include "gui/widgets/elements.h"
#include "gui/widgets/icons.h"

namespace Quellex::admin {

OptionTree::OptionTree(Session& session) : form_(session.form) {
  setObjectName("tv");
  setAccessibleName("Options");
  setHeaderHidden(true);
  setRootIsDecorated(false);
  setUniformRowHeights(true);
  makeRowsReadable(*this);
  setIconSize(QSize(1, 1) * lines(*this, 1.25));
  setSizePolicy(QSizePolicy::Fixed, QSizePolicy::Expanding);

  QFont bold = font();
  bold.setBold(true);
  for (const Page& page : pageTable()) {
    if (page.caption.empty()) continue;
    // A parent has to come before its children in the page table and needs a caption of its own:
    // items_.at throws for a node that has no row yet.
    auto* item = new QTreeWidgetItem(page.parent.empty() ? invisibleRootItem() : items_.at(page.parent));
    items_[page.node] = item;
    item->setText(0, qt(page.caption));
    item->setData(0, Qt::UserRole, qt(page.node));
    if (page.parent.empty() || page.parent == kRootNode) item->setFont(0, bold);
    if (switchOf(page.node) == nullptr) item->setIcon(0, icon(qt(page.picture)));
  }
  showSwitches();
  expandAll();
  choose(pageOf(kRootNode));
  const int frame = 2 * frameWidth();
  fullSize_ = {sizeHintForColumn(0) + verticalScrollBar()->sizeHint().width() + frame,
               static_cast<int>(items_.size()) * sizeHintForRow(0) + lines(*this, 0.5) + frame};

  connect(&session, &Session::formChanged, this, &OptionTree::showSwitches);
  connect(this, &QTreeWidget::itemChanged, this, [this](const QTreeWidgetItem* item) {
    if (const Setting* row = switchOf(pageAt(item).node))
      form_.setOn(*row, item->checkState(0) == Qt::Checked);
  });
}

const Page& OptionTree::pageAt(const QTreeWidgetItem* item) {
  return item == nullptr ? pageOf(kRootNode) : pageOf(item->data(0, Qt::UserRole).toString().toStdString());
}

void OptionTree::choose(const Page& page) {
  if (items_.contains(page.node)) setCurrentItem(items_.at(page.node));
}

void OptionTree::showSwitches() {
  // Without the blocker each box that changes here would emit itemChanged and be written back to
  // the form as an edit.
  const QSignalBlocker filling(this);
  for (const auto& [node, item] : items_) {
    if (const Setting* row = switchOf(node))
      item->setCheckState(0, form_.value(*row).on ? Qt::Checked : Qt::Unchecked);
  }
}

}  // namespace Quellex::admin
