#pragma once

#include <memory>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "gui/admin/model/list_table.h"
#include "gui/admin/model/settings_form.h"

namespace Quellex::admin {

// What the buttons and dialogs of a list do. Rows count from 0. A refusal or failure is told to the user,
// and the rows then show what is kept. What a list has no button for does nothing.
class ListEditor {
 public:
  virtual ~ListEditor() = default;
  static std::unique_ptr<ListEditor> create(const ListRow& row, AdminState& state, SettingsForm& form);

  // Takes the rows anew from where the list is kept.
  virtual void refresh() = 0;
  const std::vector<std::string>& rows() const { return rows_; }

  // ---- Entries that are typed

  // What the edit dialog starts with.
  std::string textToEdit(const std::string& entry) const;
  // Trims the text and turns it to lower case, then adds it, in the place of an entry if one is given.
  // False when the dialog should stay.
  bool enter(std::string& text, const std::optional<std::string>& replaced = {});
  virtual void remove(const std::vector<size_t>&) {}
  virtual void importFile(const std::string&) {}
  virtual void exportFile(const std::string&) {}

  // ---- Check marks

  virtual bool checkable() const { return false; }
  virtual bool checked(size_t) const { return false; }
  virtual void setChecked(const std::vector<size_t>&, bool) {}
  // The heading that a row stands under; empty when the list has none.
  virtual std::string_view groupOf(size_t) const { return {}; }
  void setAllChecked(bool on);
  // Back to what is saved.
  virtual void reset() {}

  // Whom the changes since the last call are to be told, with tellOthers().
  ListRow::Tells takeNews() { return std::exchange(news_, ListRow::Tells::nobody); }

 protected:
  ListEditor(const ListRow& row, AdminState& state, SettingsForm& form)
      : row_(row), state_(state), form_(form) {}

  // For an entry that is not empty.
  virtual bool put(const std::string&, const std::optional<std::string>&) { return false; }
  bool refuse(std::string text);
  bool refuseAsPresent(const std::string& entry);

  const ListRow& row_;
  AdminState& state_;
  SettingsForm& form_;
  std::vector<std::string> rows_;
  ListRow::Tells news_ = ListRow::Tells::nobody;
};

// Blocks until the other programs have heard it.
void tellOthers(ListRow::Tells whom);

}  // namespace Quellex::admin
