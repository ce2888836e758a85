/*
 * Shows one list of the settings with its buttons, all driven by a table row. The editor owns the
 * entries and carries out the actions; the page turns clicks and selections into calls to it, then
 * redraws the view and passes on any news. Lists kept in a file are read again when the page is
 * shown or the session asks for another look, the others whenever the form changes.
 */
#include "gui/admin/list_page.h"

#include <QFileDialog>
#include <QListView>
#include <algorithm>

#include "gui/admin/entry_dialog.h"
#include "gui/admin/list_views.h"
#include "gui/admin/model/page_table.h"
#include "gui/admin/model/texts.h"
#include "gui/widgets/elements.h"

namespace Quellex::admin {

ListPage::ListPage(Session& session, const ListRow& row)
    : session_(session), row_(row), editor_(ListEditor::create(row, session.state, session.form)) {
  // Must come before the buttons, which connect to the view, its model and its selection.
  createView();
  auto* layout = new QGridLayout(this);
  layout->setContentsMargins({});
  layout->setSpacing(lines(*this, 0.6));
  layout->setColumnStretch(0, 1);
  layout->addWidget(view_, 0, 0);

  auto* side = new QVBoxLayout;
  side->setSpacing(lines(*this, 0.4));
  layout->addLayout(side, 0, 1);
  for (const ListButton& entry : row.buttons) {
    if (entry.action == ListButton::importFile) side->addSpacing(lines(*this, 1));
    if (entry.action == ListButton::help) {
      layout->addWidget(createButton(entry), 1, 0, Qt::AlignLeft);
    } else {
      side->addWidget(createButton(entry));
    }
  }
  // The stretch pushes the buttons to the top. Without side buttons it is left out.
  if (side->count() > 0) side->addStretch();

  if (row.file) {
    // Not while the page is coming up: a file that can't be read gives a message.
    refreshSoon_.setSingleShot(true);
    // The timer is single shot and is restarted by each request, so a show event and a call to
    // look again that come close together lead to one refresh.
    connect(&refreshSoon_, &QTimer::timeout, this, &ListPage::refresh);
    connect(&session, &Session::lookAgain, this, [this] {
      if (isVisible()) refreshSoon_.start();
    });
  } else {
    refresh();
    connect(&session, &Session::formChanged, this, &ListPage::refresh);
  }
}

void ListPage::createView() {
  // Both kinds of view end up behind showRows_, so the rest of the page need not know which one it
  // has.
  if (row_.offers == ListRow::Offers::charsets) {
    auto* tree = new GroupedChecks(*editor_);
    showRows_ = [tree] { tree->showRows(); };
    view_ = tree;
  } else {
    auto* list = new QListView;
    auto* model = new RowModel(*editor_, list);
    list->setUniformItemSizes(true);
    list->setModel(model);
    showRows_ = [model] { model->showRows(); };
    view_ = list;
  }
  makeRowsReadable(*view_);
  view_->setObjectName(qt(row_.name));
  view_->setAccessibleName(qt(pageOf(row_.page).title));
  if (row_.manyRows) view_->setSelectionMode(QAbstractItemView::ExtendedSelection);
}

QPushButton* ListPage::createButton(const ListButton& entry) {
  QPushButton* result = button(entry.name, entry.caption());
  // The entry is captured by reference, so the table row with its buttons has to outlive the page.
  connect(result, &QPushButton::clicked, this, [this, &entry] { act(entry); });
  if (entry.action == ListButton::edit)
    connect(view_, &QAbstractItemView::doubleClicked, result, &QPushButton::click);
  if (row_.buttonsWaitForRow && entry.action != ListButton::add) {
    const auto follow = [this, result] { result->setEnabled(view_->selectionModel()->hasSelection()); };
    connect(view_->selectionModel(), &QItemSelectionModel::selectionChanged, result, follow);
    // A model reset clears the selection without a selectionChanged signal, so the button would
    // stay enabled with nothing selected.
    connect(view_->model(), &QAbstractItemModel::modelReset, result, follow);
    follow();
  }
  return result;
}

void ListPage::showEvent(QShowEvent*) {
  if (row_.file) refreshSoon_.start();
}

// The editor comes first, since the view draws its rows from it.
void ListPage::refresh() {
  editor_->refresh();
  showRows_();
}

void ListPage::act(const ListButton& entry) {
  switch (entry.action) {
    case ListButton::add:
      ask({});
      break;
    case ListButton::edit:
      editSelected();
      break;
    case ListButton::remove:
      editor_->remove(selectedRows());
      break;
    case ListButton::importFile:
    case ListButton::exportFile:
      transfer(entry.action);
      break;
    case ListButton::selectAll:
    case ListButton::clearAll:
      editor_->setAllChecked(entry.action == ListButton::selectAll);
      break;
    case ListButton::reset:
      editor_->reset();
      break;
    case ListButton::help:
      session_.help.showTopic(std::string(entry.opens));
      break;
  }
  // Done after every action, even one that was cancelled, so the view and the news always match
  // the editor.
  showRows_();
  session_.tell(editor_->takeNews());
}

void ListPage::ask(const std::optional<std::string>& replaced) {
  EntryDialog dialog(row_, *editor_, replaced, this);
  if (dialog.exec() != QDialog::Accepted) return;
  // In a long list the new entry would be out of sight.
  showRows_();
  const auto& rows = editor_->rows();
  // Finds the accepted text among the rows and uses its distance from the start as the row number:
  // a match in the third place gives row 2.
  view_->scrollTo(
      view_->model()->index(static_cast<int>(std::ranges::find(rows, dialog.entry()) - rows.begin()), 0));
}

void ListPage::editSelected() {
  const std::vector<size_t> rows = selectedRows();
  if (rows.empty()) return session_.boxes.tell({std::string(row_.texts->whenNoRow), std::string(kTitle)});
  // With several rows selected the topmost is edited, for example row 2 out of 4, 5 and 2. The
  // selection has no fixed order, so the first element would not do.
  ask(editor_->rows()[std::ranges::min(rows)]);
}

void ListPage::transfer(ListButton::Action action) {
  const bool reads = action == ListButton::importFile;
  // Import and export share the last chosen path, and the home directory is offered until there is
  // one.
  const QString offered = session_.lastChosenFile.isEmpty() ? QDir::homePath() : session_.lastChosenFile;
  const QString chosen =
      reads ? QFileDialog::getOpenFileName(this, "Import", offered)
            : QFileDialog::getSaveFileName(this, "Export", offered);  // asks before it overwrites
  // An empty name means the dialog was cancelled; the last chosen file is then kept.
  if (chosen.isEmpty()) return;
  session_.lastChosenFile = chosen;
  const std::string path = QFile::encodeName(chosen).toStdString();
  reads ? editor_->importFile(path) : editor_->exportFile(path);
}

// By ranges: asking for each selected index takes seconds in a long list.
std::vector<size_t> ListPage::selectedRows() const {
  std::vector<size_t> rows;
  for (const QItemSelectionRange& range : view_->selectionModel()->selection()) {
    // The bottom row belongs to the range: 3 to 5 gives 3, 4 and 5.
    for (int row = range.top(); row <= range.bottom(); ++row) rows.push_back(static_cast<size_t>(row));
  }
  return rows;
}

}  // namespace Quellex::admin
