/*
 * One dialog serves both adding and editing, for whichever list row it is given: texts, input
 * rules and object name come from that row. Accepting hands the text to the list editor, and the
 * dialog closes only if the editor takes it. The caller can then read the accepted text through
 * entry().
 */
#include "gui/admin/entry_dialog.h"

#include <algorithm>

#include "gui/admin/model/page_table.h"
#include "gui/widgets/elements.h"
#include "gui/widgets/stored_text.h"

namespace Quellex::admin {

EntryDialog::EntryDialog(const ListRow& list, ListEditor& editor, std::optional<std::string> replaced,
                         QWidget* parent)
    : QDialog(parent),
      editor_(editor),
      replaced_(std::move(replaced)),
      box_(named(list.texts->box, new QLineEdit)) {
  const auto action = replaced_ ? ListButton::edit : ListButton::add;
  // The result of the search is used without a test, so a list that opens this dialog needs a
  // button with the matching action, add or edit.
  setObjectName(qt(std::ranges::find(list.buttons, action, &ListButton::action)->opens));
  setWindowTitle(qt(list.texts->title));

  box_->setAccessibleName(qt(list.texts->prompt));
  box_->setMinimumWidth(lines(*this, 22));
  list.file ? acceptSender(*box_) : acceptOnlyStoredText(*box_);
  if (replaced_) box_->setText(qt(editor.textToEdit(*replaced_)));
  // With the old entry selected, typing replaces it at once.
  box_->selectAll();

  auto* buttons = buttonBoxOf(*this);
  addButton(*buttons, QDialogButtonBox::AcceptRole, "cmdOK", "OK");
  addButton(*buttons, QDialogButtonBox::RejectRole, "cmdCancel", "Cancel");

  // The tray opens it too: only the heading tells which list it is for.
  const Page& page = pageOf(list.page);
  layOutDialog(*this, page.picture, {heading(page.title), named("Label1", label(list.texts->prompt)), box_},
               buttons);
}

// The box is refilled from text after the editor has had it, so entry() later returns what is
// shown. When the entry is refused the dialog stays open with the focus back in the box.
void EntryDialog::accept() {
  std::string text = entry();
  const bool taken = editor_.enter(text, replaced_);
  box_->setText(qt(text));
  box_->setFocus();
  if (taken) QDialog::accept();
}

}  // namespace Quellex::admin
