#pragma once

#include <QTreeWidget>

#include "gui/admin/model/page_table.h"
#include "gui/admin/session.h"

namespace Quellex::admin {

// The pages as a tree, all open. Its check boxes are the switches of the settings table.
class OptionTree : public QTreeWidget {
 public:
  explicit OptionTree(Session& session);

  const Page& currentPage() const { return pageAt(currentItem()); }
  // Does nothing for a page that has no row.
  void choose(const Page& page);

  // As wide as the longest row and as high as all of them.
  QSize sizeHint() const override { return fullSize_; }

 private:
  static const Page& pageAt(const QTreeWidgetItem* item);
  void showSwitches();

  SettingsForm& form_;
  std::map<std::string_view, QTreeWidgetItem*> items_;  // by node
  QSize fullSize_;
};

}  // namespace Quellex::admin
