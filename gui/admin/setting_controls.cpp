/*
 * Builds the controls of a page from the rows of the settings table. Each row's look selects a
 * builder, and rows of the same group share a frame. The simple controls write an edit straight to
 * the form and are filled again through follow() on formChanged; the text boxes and the strength
 * control are classes of their own that get the session and the row.
 */
#include "gui/admin/setting_controls.h"

#include <QButtonGroup>
#include <QCheckBox>
#include <QComboBox>
#include <QGroupBox>
#include <QRadioButton>
#include <map>

#include "gui/admin/field_box.h"
#include "gui/admin/strength_control.h"
#include "gui/widgets/elements.h"

namespace Quellex::admin {
namespace {

// Fills a control now and after every change of the form. Filling is no edit.
void follow(Session& session, QObject* control, const std::function<void()>& fill) {
  // Setting a control's value makes it emit the same signal as a user's edit. Unblocked, the
  // form's value would come straight back to it as a new one.
  const auto quietly = [control, fill] {
    const QSignalBlocker filling(control);
    fill();
  };
  quietly();
  // With the control as context the connection ends when its page is destroyed, though the session
  // lives on.
  QObject::connect(&session, &Session::formChanged, control, quietly);
}

int chosen(const SettingsForm& form, const Setting& row) {
  return static_cast<int>(choiceIndex(row, form.value(row).text));
}

// Turns an index into the value that the form stores. The index has to be a place in row.choices.
// The result keeps references, so the form and the row must outlive the control that calls it.
auto chooser(SettingsForm& form, const Setting& row) {
  return [&form, &row](int index) {
    form.setText({&row}, std::string(row.choices[static_cast<size_t>(index)].value));
  };
}

QWidget* checkBox(Session& session, const Setting& row) {
  auto* box = named(row.control.name, new QCheckBox(qt(row.control.label)));
  follow(session, box, [&, box] { box->setChecked(session.form.value(row).on); });
  // Holds session and row by reference. The row is an entry of the settings table, which has to
  // last as long as the box.
  QObject::connect(box, &QCheckBox::toggled, box, [&](bool on) { session.form.setOn(row, on); });
  return box;
}

QWidget* dropDown(Session& session, const Setting& row) {
  auto* box = named(row.control.name, new QComboBox);
  box->setAccessibleName(qt(row.control.label));
  // Done before the signals are connected: the first addItem makes entry 0 current, and a
  // connected box would write that entry to the form.
  for (const Choice& choice : row.choices) box->addItem(qt(choice.caption));
  follow(session, box, [&, box] { box->setCurrentIndex(chosen(session.form, row)); });
  // Also the entry that is shown can be chosen: it may only stand in for what the file has.
  for (const auto signal : {&QComboBox::currentIndexChanged, &QComboBox::activated}) {
    QObject::connect(box, signal, box, chooser(session.form, row));
  }
  return box;
}

// Widgets side by side, at the left.
QWidget* inOneLine(const std::vector<QWidget*>& widgets) {
  auto* line = new QWidget;
  auto* layout = new QHBoxLayout(line);
  layout->setContentsMargins({});
  for (QWidget* widget : widgets) layout->addWidget(widget);
  layout->addStretch();
  return line;
}

// Each button's id is its place in row.choices, from 0 up, so the same index serves for filling
// and for choosing.
QWidget* radioButtons(Session& session, const Setting& row) {
  auto* group = new QButtonGroup;
  std::vector<QWidget*> buttons;
  for (const Choice& choice : row.choices) {
    auto* radio = named(choice.name, new QRadioButton(qt(choice.caption)));
    group->addButton(radio, static_cast<int>(buttons.size()));
    buttons.push_back(radio);
  }
  QWidget* line = named(row.control.name, inOneLine(buttons));
  line->setAccessibleName(qt(row.control.label));
  // The group is no widget and no layout takes it in, so it needs the line as its owner.
  group->setParent(line);
  follow(session, group, [&, group] { checkButton(*group, chosen(session.form, row)); });
  QObject::connect(group, &QButtonGroup::idToggled, line,
                   [choose = chooser(session.form, row)](int index, bool on) {
                     // A change of choice gives two signals, off for the old button and on for the
                     // new. Only the second one may write.
                     if (on) choose(index);
                   });
  return line;
}

// A second box without a label shares the line, as in "min : max", and the descriptions tell the
// two apart for a screen reader. A second box with a label gets a row of its own. A unit is shown
// only in the layouts that do not share the line.
void addBoxes(Session& session, const Setting& row, QFormLayout& form) {
  const QString caption = qt(row.control.label);
  auto* first = new FieldBox(session, {&row});
  auto* second = row.second.look != Control::none ? new FieldBox(session, {&row, true}) : nullptr;
  if (second != nullptr && row.second.label.empty()) {
    first->setAccessibleDescription("Minimum");
    second->setAccessibleDescription("Maximum");
    return form.addRow(caption, inOneLine({first, label(":"), second}));
  }
  form.addRow(caption, row.control.unit.empty() ? first : inOneLine({first, label(row.control.unit)}));
  if (second != nullptr) form.addRow(qt(row.second.label), second);
}

void addRow(Session& session, const Setting& row, QFormLayout& form) {
  switch (row.control.look) {
    case Control::checkBox:
      return form.addRow(checkBox(session, row));
    case Control::dropDown:
      return form.addRow(qt(row.control.label), dropDown(session, row));
    case Control::buttons:
      return form.addRow(qt(row.control.label), radioButtons(session, row));
    case Control::strength:
      return form.addRow(new StrengthControl(session, row));
    default:
      // Takes the looks that are typed into a box. Control::none does not get here, for
      // addSettingControls passes such rows over.
      return addBoxes(session, row, form);
  }
}

}  // namespace

void addSettingControls(Session& session, std::string_view page, QBoxLayout& layout) {
  std::map<std::string_view, QFormLayout*> groups;
  for (const Setting& row : settingTable()) {
    if (row.page != page || row.control.look == Control::none) continue;
    // The first row of a group makes its frame, and later rows find it in the map even if other
    // groups stand between them. The frames thus appear in the order in which the table first
    // names the groups.
    QFormLayout*& form = groups[row.group];
    if (form == nullptr) {
      auto* frame = new QGroupBox(qt(row.group));
      form = formIn(frame);
      form->setRowWrapPolicy(QFormLayout::WrapLongRows);  // on a small screen with a large font
      layout.addWidget(frame);
    }
    addRow(session, row, *form);
    if (row.hidden) form->setRowVisible(form->rowCount() - 1, false);
  }
}

}  // namespace Quellex::admin
