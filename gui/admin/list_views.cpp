/*
 * Shows the rows of a ListEditor in two ways: as a flat item model and as a tree with headings.
 * Both take texts and check marks from the editor and hand a user's marks back through
 * setChecked(). The flat model keeps a copy of the rows to tell a change of marks from a change of
 * rows. The tree builds its items once, in its constructor, without marks, so showRows() has to
 * follow before it is seen.
 */
#include "gui/admin/list_views.h"

#include <algorithm>

#include "gui/widgets/elements.h"

namespace Quellex::admin {

void RowModel::showRows() {
  if (rows_ == editor_.rows()) {
    // With no rows, index(rowCount() - 1) would be index(-1), which is no valid end for a range.
    if (!rows_.empty() && editor_.checkable())
      emit dataChanged(index(0), index(rowCount() - 1), {Qt::CheckStateRole});
    return;
  }
  beginResetModel();
  rows_ = editor_.rows();
  endResetModel();
}

int RowModel::rowCount(const QModelIndex& parent) const {
  return parent.isValid() ? 0 : static_cast<int>(rows_.size());
}

QVariant RowModel::data(const QModelIndex& index, int role) const {
  const auto row = static_cast<size_t>(index.row());
  if (role == Qt::DisplayRole) return qt(rows_.at(row));
  if (role == Qt::CheckStateRole && editor_.checkable())
    return editor_.checked(row) ? Qt::Checked : Qt::Unchecked;
  return {};
}

Qt::ItemFlags RowModel::flags(const QModelIndex& index) const {
  return QAbstractListModel::flags(index).setFlag(Qt::ItemIsUserCheckable, editor_.checkable());
}

bool RowModel::setData(const QModelIndex& index, const QVariant& value, int role) {
  if (role != Qt::CheckStateRole) return false;
  editor_.setChecked({static_cast<size_t>(index.row())}, value.toInt() == Qt::Checked);
  return true;
}

GroupedChecks::GroupedChecks(ListEditor& editor) : editor_(editor) {
  setHeaderHidden(true);
  size_t group = 0;
  for (size_t row = 0; row < editor.rows().size(); ++row) {
    if (row == 0 || editor.groupOf(row) != editor.groupOf(row - 1)) {
      // An index, since push_back() may move the elements. Rows in groups A, A, B give heading A
      // {0, 1}, rows {0} and {1}, then heading B {2} and row {2}.
      group = items_.size();
      items_.push_back({new QTreeWidgetItem(this, {qt(editor.groupOf(row))}), {}});
    }
    items_[group].second.push_back(row);
    items_.push_back({new QTreeWidgetItem(items_[group].first, {qt(editor.rows()[row])}), {row}});
  }
  expandAll();
  connect(this, &QTreeWidget::itemChanged, this, [this](QTreeWidgetItem* item) {
    const auto& rows = std::ranges::find(items_, item, &decltype(items_)::value_type::first)->second;
    editor_.setChecked(rows, item->checkState(0) == Qt::Checked);
  });
}

void GroupedChecks::showRows() {
  // setCheckState() emits itemChanged, which would pass the mark back as if the user had set it: a
  // heading with one unchecked row would uncheck all of its rows.
  const QSignalBlocker filling(this);
  for (const auto& [item, rows] : items_) {
    const bool all = std::ranges::all_of(rows, [this](size_t row) { return editor_.checked(row); });
    item->setCheckState(0, all ? Qt::Checked : Qt::Unchecked);
  }
}

}  // namespace Quellex::admin
