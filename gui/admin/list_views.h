#pragma once

#include <QAbstractListModel>
#include <QTreeWidget>

#include "gui/admin/model/list_editor.h"

// The two ways in which the rows of a ListEditor are shown. Both pass check marks on to it, and show
// what it holds after showRows().
namespace Quellex::admin {

// Flat, and quick with very many rows.
class RowModel : public QAbstractListModel {
 public:
  RowModel(ListEditor& editor, QObject* parent) : QAbstractListModel(parent), editor_(editor) {}

  // Selection and position stay when the rows are the same.
  void showRows();

  int rowCount(const QModelIndex& parent = {}) const override;
  QVariant data(const QModelIndex& index, int role) const override;
  Qt::ItemFlags flags(const QModelIndex& index) const override;
  bool setData(const QModelIndex& index, const QVariant& value, int role) override;

 private:
  ListEditor& editor_;
  std::vector<std::string> rows_;  // as the view knows them
};

// Under headings. A heading is checked when all of its rows are, and gives its mark to them.
class GroupedChecks : public QTreeWidget {
 public:
  explicit GroupedChecks(ListEditor& editor);

  void showRows();

 private:
  ListEditor& editor_;
  std::vector<std::pair<QTreeWidgetItem*, std::vector<size_t>>> items_;  // with the rows that each stands for
};

}  // namespace Quellex::admin
