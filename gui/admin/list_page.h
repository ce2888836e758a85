#pragma once

#include <QAbstractItemView>
#include <QPushButton>
#include <QTimer>

#include "gui/admin/session.h"

namespace Quellex::admin {

// A row of the list table: the list with its buttons.
class ListPage : public QWidget {
 public:
  ListPage(Session& session, const ListRow& row);
  ~ListPage() override { delete view_; }  // before the editor that it shows

 private:
  void createView();
  QPushButton* createButton(const ListButton& entry);
  void showEvent(QShowEvent* event) override;
  void refresh();

  void act(const ListButton& entry);
  void ask(const std::optional<std::string>& replaced);
  void editSelected();
  void transfer(ListButton::Action action);
  std::vector<size_t> selectedRows() const;

  Session& session_;
  const ListRow& row_;
  const std::unique_ptr<ListEditor> editor_;
  QAbstractItemView* view_ = nullptr;
  std::function<void()> showRows_;
  QTimer refreshSoon_;
};

}  // namespace Quellex::admin
