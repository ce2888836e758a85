#include "gui/admin/model/settings_form.h"

#include <algorithm>
#include <climits>
#include <utility>

#include "engine/base/text.h"
#include "gui/common/console_log.h"

namespace Quellex::admin {
namespace {

void logFailure(std::string_view procedure, const RaisedError& error) {
  WriteLog(std::string(procedure) + "() Error " + intToString(error.number()) + " " + error.what());
}

// The row that this check box can't be on without.
const Setting* neededBy(const Setting& row) {
  return row.kind == &kCheckBox && !row.partner.empty() ? &settingOf(row.partner) : nullptr;
}

// The user's changes to the entries that the file had, made to those that it has now.
std::vector<std::string> rebased(const std::vector<std::string>& edited,
                                 const std::vector<std::string>& former,
                                 const std::vector<std::string>& current) {
  const EntryList wanted(edited), known(former);
  EntryList result(current);
  for (const std::string& entry : former) {
    if (!wanted.Exists(entry)) result.Remove(entry);
  }
  for (const std::string& entry : edited) {
    if (!known.Exists(entry)) result.Add(entry);
  }
  return result.Get();
}

}  // namespace

SettingsForm::SettingsForm(AdminState& state) : state_(state) {
  for (const Setting& row : settingTable()) saved_[&row] = {};
}

void SettingsForm::PopulateForm() {
  QXProxyConf& conf = state_.ProxyConf;
  try {
    conf.reloadIfChanged();
    for (const Setting& row : settingTable()) {
      if (row.writtenAtOnce.empty() || !conf.GetValue(row.keys[0]).empty()) continue;
      conf.WriteValue(row.keys[0], row.writtenAtOnce);
      conf.SetValue(row.keys[0], row.writtenAtOnce);
    }
  } catch (const RaisedError& error) {
    logFailure("PopulateForm", error);
  }
  for (const Setting& row : settingTable()) {
    const Value former = std::exchange(saved_.at(&row), load(row));
    const auto edit = edits_.find(&row);
    if (edit != edits_.end()) {  // all but a list stays as the user sees it
      Value& edited = edit->second;
      edited.entries = rebased(edited.entries, former.entries, saved(row).entries);
      edited.checked = rebased(edited.checked, former.checked, saved(row).checked);
    }
    if (const Setting* needed = neededBy(row)) saved_.at(needed).on |= saved(row).on;
    for (const std::string_view line : row.trace) WriteTrace(line);
  }
  changed();
}

Kind::Texts SettingsForm::storedTexts(const Setting& row) const {
  Kind::Texts texts;
  for (const std::string_view key : row.keys) {
    std::string& text = texts.emplace_back(row.kind->ofLists ? "" : state_.ProxyConf.GetValue(key));
    if (row.kind->ofLists) joinStrings(text, state_.ProxyConf.list(key).Get(), ",");
  }
  return texts;
}

Value SettingsForm::load(const Setting& row) const {
  if (const auto loaded = row.kind->load({row, storedTexts(row), state_.site, value(row)})) return *loaded;
  // Never the value itself: it may be a password.
  const RaisedError error = RaisedError::typeMismatch();
  logFailure("PopulateForm", {error.number(), error.what() + (" in " + std::string(row.keys[0]))});
  return row.kind->load({row, Kind::Texts(row.keys.size()), state_.site, value(row)}).value();
}

void SettingsForm::dropEdits() {
  edits_.clear();
  settingsChanged_ = applyEnabled_ = false;
  changed();
}

const Value& SettingsForm::value(const Setting& row) const {
  const auto edit = edits_.find(&row);
  return edit != edits_.end() ? edit->second : saved(row);
}

const std::string& SettingsForm::text(Field field) const {
  const Value& shown = value(*field.row);
  return field.second ? shown.second : shown.text;
}

void SettingsForm::set(const Setting& row, Value newValue) {
  if (newValue == value(row)) return;
  const bool on = newValue.on;
  if (newValue == saved(row)) {
    edits_.erase(&row);
  } else {
    edits_[&row] = std::move(newValue);
  }
  if (on && neededBy(row) != nullptr) setOn(*neededBy(row), true);
  for (const Setting& other : settingTable()) {
    if (!on && neededBy(other) == &row) setOn(other, false);
  }
  settingsChanged_ = true;
  enableApply();
}

void SettingsForm::setOn(const Setting& row, bool on) {
  Value edited = value(row);
  edited.on = on;
  set(row, std::move(edited));
}

void SettingsForm::setText(Field field, std::string text) {
  Value edited = value(*field.row);
  (field.second ? edited.second : edited.text) = std::move(text);
  set(*field.row, std::move(edited));
}

void SettingsForm::reset(const Setting& row) {
  edits_.erase(&row);
  changed();
}

void SettingsForm::enableApply() {
  applyEnabled_ = true;
  changed();
}

std::optional<Notice> SettingsForm::check(Field field) {
  const std::string_view partner = field.row->partner;
  std::string checked = text(field);
  auto refusal = field.control().check.apply(checked, partner.empty() ? "" : value(settingOf(partner)).text);
  setText(field, std::move(checked));
  return refusal;
}

std::vector<SettingsForm::Field> SettingsForm::fieldsToCheck() const {
  std::vector<Field> fields;
  for (const Setting& row : settingTable()) {
    for (const Field field : {Field{&row, false}, Field{&row, true}}) {
      const Check& rule = field.control().check;
      const bool inTurn = rule.turn != 0 && (!rule.onlyWhileOn || value(*switchOf(row.page)).on);
      const bool edited = text(field) != (field.second ? saved(row).second : saved(row).text);
      if (inTurn || (edited && rule.onLeaving())) fields.push_back(field);
    }
  }
  std::ranges::stable_sort(fields, {}, [](Field field) {
    const int turn = field.control().check.turn;
    return turn != 0 ? turn : INT_MAX;
  });
  return fields;
}

bool SettingsForm::ValidFields() {
  for (const Field field : fieldsToCheck()) {
    if (const auto refusal = check(field)) {
      refused(field);
      state_.user.tell(*refusal);
      return false;
    }
  }
  return true;
}

bool SettingsForm::SaveFormFields() {
  try {
    if (state_.ProxyConf.reloadIfChanged()) PopulateForm();
    if (!ValidFields()) return false;
    SaveFormFieldsPOP3();
  } catch (const RaisedError& error) {
    logFailure("SaveFormFields", error);
    state_.user.tell({.text = std::string("The settings could not be saved.\n") + error.what(),
                      .kind = Notice::Kind::error});
    return false;
  }
  PopulateForm();
  dropEdits();
  return true;
}

// What the file has stays unless the user changed its control, for a control can't show every value.
void SettingsForm::SaveFormFieldsPOP3() {
  QXProxyConf draft = state_.ProxyConf;  // a failure must leave no trace in the model
  for (const Setting& row : settingTable()) {
    const Value written = row.fixed ? Value{.text = std::string(row.byDefault)} : value(row);
    const Kind::Texts texts = row.kind->save(row, written, state_.site);
    const Kind::Texts stored = storedTexts(row);
    for (size_t i = 0; i < row.keys.size(); ++i) {
      if (row.fixed || edits_.contains(&row) || stored[i].empty()) draft.SetValue(row.keys[i], texts[i]);
    }
  }
  draft.Save();
}

WebProxy SettingsForm::webProxy() const {
  const Value& host = saved(settingOf("txtProxyServer"));
  const Value& login = saved(settingOf("txtProxyUsername"));
  return {saved(settingOf("ProxySupport")).on, host.text, host.second, login.text, login.second};
}

}  // namespace Quellex::admin
