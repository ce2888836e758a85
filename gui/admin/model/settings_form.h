#pragma once

#include <functional>
#include <map>
#include <optional>

#include "gui/admin/model/admin_state.h"
#include "gui/admin/model/curl_request.h"
#include "gui/admin/model/setting_table.h"

namespace Quellex::admin {

// What the options window shows: the settings as they were loaded, and beside them the user's edits.
// Controls read and write here and keep nothing themselves.
class SettingsForm {
 public:
  // One box: the first or the second control of a row.
  struct Field {
    const Setting* row;
    bool second = false;

    const Control& control() const { return second ? row->second : row->control; }
  };

  explicit SettingsForm(AdminState& state);

  // Loads every row, from the file when that has changed. Edits stay. Rubbish is logged and shown as
  // the default.
  void PopulateForm();
  void dropEdits();

  const Value& value(const Setting& row) const;
  const Value& saved(const Setting& row) const { return saved_.at(&row); }
  const std::string& text(Field field) const;
  // A check box takes its partner along.
  void set(const Setting& row, Value value);
  void setOn(const Setting& row, bool on);
  void setText(Field field, std::string text);
  // Back to what is saved. Apply stays as it is.
  void reset(const Setting& row);

  bool SettingsChanged() const { return settingsChanged_; }
  bool ApplyEnabled() const { return applyEnabled_; }
  // For a change that is in its file already.
  void enableApply();

  // Checks one box, and may put its text right. Gives the message when the text can't stay.
  std::optional<Notice> check(Field field);
  // Checks the boxes that a save needs; the user is told of the first that fails.
  bool ValidFields();
  // After true the edits are in the file and the form shows that. After false the user knows why, and
  // the edits are still there.
  bool SaveFormFields();

  // As it is saved.
  WebProxy webProxy() const;

  // Called after every change of a value or flag.
  std::function<void()> changed = [] {};
  // Called for the box that ValidFields() refuses, before the user is told.
  std::function<void(Field)> refused = [](Field) {};

 private:
  Kind::Texts storedTexts(const Setting& row) const;
  Value load(const Setting& row) const;
  std::vector<Field> fieldsToCheck() const;
  void SaveFormFieldsPOP3();

  AdminState& state_;
  std::map<const Setting*, Value> saved_;
  std::map<const Setting*, Value> edits_;  // only those that differ
  bool settingsChanged_ = false;
  bool applyEnabled_ = false;
};

}  // namespace Quellex::admin
