#pragma once

#include <QDialog>
#include <QLineEdit>

#include "gui/admin/model/list_editor.h"

namespace Quellex::admin {

// Asks for one entry of any list. It closes when the list has taken it.
class EntryDialog : public QDialog {
 public:
  // With `replaced` it edits that entry, else it adds one.
  EntryDialog(const ListRow& list, ListEditor& editor, std::optional<std::string> replaced, QWidget* parent);

  void accept() override;
  // As the list took it.
  std::string entry() const { return box_->text().toStdString(); }

 private:
  ListEditor& editor_;
  const std::optional<std::string> replaced_;
  QLineEdit* box_;
};

}  // namespace Quellex::admin
