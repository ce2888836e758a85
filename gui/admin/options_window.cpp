/*
 * Puts the tree at the left and a stack of pages at the right, with the proxy's button and the
 * dialog buttons below. A new current row leads to DisplayPicOptions, which builds its page once
 * and keeps it. The buttons act through the session and its form, whose signals come back to set
 * the proxy bar and Apply. OK and Cancel leave the window and its pages in memory for the next
 * showing, while reject() ends both.
 */
#include "gui/admin/options_window.h"

#include <QDialogButtonBox>
#include <QMenuBar>
#include <QScreen>
#include <QScrollArea>
#include <QShowEvent>

#include "gui/admin/about_box.h"
#include "gui/admin/field_box.h"
#include "gui/admin/model/texts.h"
#include "gui/admin/new_release.h"
#include "gui/admin/option_page.h"
#include "gui/admin/statistics_window.h"
#include "gui/common/console_log.h"
#include "gui/widgets/application.h"
#include "gui/widgets/elements.h"
#include "gui/widgets/icons.h"

namespace Quellex::admin {
namespace {

void collectTabStops(QWidget* widget, QWidgetList& stops);

// A layout item holds a widget or a nested layout, or is a mere spacer, which is passed over.
void collectTabStops(const QLayout& layout, QWidgetList& stops) {
  for (int i = 0; i < layout.count(); ++i) {
    if (QLayoutItem* item = layout.itemAt(i); item->widget() != nullptr) {
      collectTabStops(item->widget(), stops);
    } else if (item->layout() != nullptr) {
      collectTabStops(*item->layout(), stops);
    }
  }
}

// In the order of the layouts.
void collectTabStops(QWidget* widget, QWidgetList& stops) {
  // The content of a scroll area is not in a layout of the area, so the walk goes on with the
  // widget that it scrolls.
  if (const auto* area = qobject_cast<QScrollArea*>(widget)) widget = area->widget();
  // A widget with a layout counts as a container: its children are collected, and its own focus
  // policy is not asked.
  if (widget->layout() != nullptr) {
    collectTabStops(*widget->layout(), stops);
  } else if (widget->focusPolicy() != Qt::NoFocus) {
    stops.append(widget);
  }
}

}  // namespace

frmMain::frmMain(Session& session) : QDialog(nullptr, Qt::Window), session_(session) {
  WriteLog("Start Main Form Load");
  // This restart begins before the proxy bar exists. The proxyChanged emitted further down is what
  // shows the bar that the proxy is busy.
  if (session.state.InstallFlag) session.restartProxy();
  setObjectName("frmMain");
  setWindowTitle(qt(kTitle));
  setAttribute(Qt::WA_DeleteOnClose);

  tree_ = new OptionTree(session);
  WriteLog("Finished Creating Treeview");
  auto* grid = new QGridLayout(this);
  grid->setMenuBar(createMenus());
  grid->setHorizontalSpacing(lines(*this, 1.2));
  grid->setVerticalSpacing(lines(*this, 0.7));
  grid->addWidget(tree_, 0, 0);
  grid->addWidget(stack_, 0, 1);
  grid->addWidget(createProxyBar(), 1, 0);
  grid->addWidget(createButtons(), 1, 1);
  grid->setColumnStretch(1, 1);
  WriteLog("Finished Loading Resource");

  session.form.PopulateForm();
  WriteLog("Populated Main Form");
  // The proxy bar sets its lamp, text and button on this signal alone, and the session sent its
  // first one from its own constructor, when nobody listened.
  emit session.proxyChanged();
  WriteLog("Finished checking proxy status");
  session.form.dropEdits();

  // The tree chose its row in its own constructor, before anything was connected here, so the
  // first page has to be shown by hand.
  DisplayPicOptions(tree_->currentPage());
  connect(tree_, &QTreeWidget::currentItemChanged, this, [this] { DisplayPicOptions(tree_->currentPage()); });
  // Pressing the row that is current already brings no currentItemChanged. This connection lets
  // such a press refresh the lists all the same.
  connect(tree_, &QTreeWidget::itemPressed, &session, &Session::lookAgain);
  connect(&session, &Session::fieldRefused, this, &frmMain::showField);

  const QSize room = screen()->availableSize() - QSize(0, lines(*this, 3));  // less the title bar
  resize(sizeHint().boundedTo(room));
  tree_->setFocus();
  CheckForNewRelease(session);
  WriteLog("Finished Loading Main Form");
}

frmMain::~frmMain() { WriteLog("Main Form End"); }

QSize frmMain::sizeHint() const {
  return {tree_->sizeHint().width() + lines(*this, 42), QDialog::sizeHint().height()};
}

QMenuBar* frmMain::createMenus() {
  auto* bar = new QMenuBar;
  QMenu* menu = nullptr;
  // Takes menu by reference, so an item lands in whichever menu was assigned last. An item has to
  // follow the assignment of its menu.
  const auto item = [&](std::string_view name, const QString& caption, const QKeySequence& key, auto action) {
    return named(name, menu->addAction(caption, key, this, action));
  };
  menu = named("mnuLogs", bar->addMenu("&Logs"));
  item("mnuStats", "View Statistics", {}, [this] { frmStats(session_.state.ProxyConf, this).exec(); });
  item("mnuViewLogFile", "View Log File", Qt::CTRL | Qt::Key_L, [this] { viewLogFile(); });

  menu = named("mnuTools", bar->addMenu("&Tools"));
  item("mnuUpdates", "Check for updates", {},
       [this] { checkForUpdates(session_, *findChild<QAction*>("mnuUpdates")); });
  item("mnuReportBugs", "Report a bug", {}, [this] {
    if (session_.hasWebHost()) session_.open(session_.state.WebBase + "/quellex/help_support.html");
  });
  item("mnuOEAccountWizard", "Outlook Express Account Configuration Wizard", {}, [this] {
    ShellOpen("wizard", "1", session_.state.folder);
  })->setVisible(false);

  menu = named("Help", bar->addMenu("&Help"));
  item("mnuHelp", "Contents", Qt::Key_F1, [this] { session_.help.showTopic(std::string(kContentsTopic)); });
  item("About", "&About Tolvane Anti-Spam", {}, [this] { frmAboutTolvane(session_.worker, this).exec(); });
  return bar;
}

QWidget* frmMain::createProxyBar() {
  QPushButton* startStop = button("cmdStartStop", kStartProxy);
  startStop->setMinimumWidth(startStop->sizeHint().width() + lines(*this, 1));
  FieldBox::leaveChecksTo(*startStop);
  auto* lamp = new QLabel;
  QLabel* state = named("lblProxyState", label(""));

  auto* bar = new QWidget;
  auto* line = new QHBoxLayout(bar);
  line->setContentsMargins({});
  line->addWidget(startStop);
  line->addWidget(lamp);
  line->addWidget(state, 1);

  connect(startStop, &QPushButton::clicked, this, [this] {
    session_.proxyRuns() ? session_.stopProxy() : session_.ProxyStart(ListRow::Tells::engines);
  });
  // The bar is the context object, so the connection ends with it while the session lives on.
  connect(&session_, &Session::proxyChanged, bar, [=, this] {
    // The focus waits nearby, or the next Enter would press whatever button came next.
    if (session_.proxyBusy() && startStop->hasFocus()) bar->setFocus();
    startStop->setDisabled(session_.proxyBusy());
    // Has to follow setDisabled, for a disabled button takes no focus. If the user went elsewhere
    // in the meantime, the bar has lost the focus and it stays where it is.
    if (!session_.proxyBusy() && focusWidget() == bar) startStop->setFocus();
    startStop->setText(qt(session_.proxyRuns() ? kStopProxy : kStartProxy));
    showPicture(*lamp, session_.proxyRuns() ? "on" : "off", 1);
    state->setText(qt(session_.proxyState()));
  });
  return bar;
}

QWidget* frmMain::createButtons() {
  using Box = QDialogButtonBox;
  auto* box = new Box;
  // Adds a button, applies its focus rule and connects it. The button is returned for Apply, which
  // needs a further connection.
  const auto wire = [&](Box::ButtonRole role, std::string_view name, std::string_view caption, auto focusRule,
                        auto action) {
    QPushButton* pressed = addButton(*box, role, name, caption);
    focusRule(*pressed);
    connect(pressed, &QPushButton::clicked, this, action);
    return pressed;
  };
  wire(Box::AcceptRole, "cmdOK2", "OK", FieldBox::leaveChecksTo, &frmMain::ok);
  wire(Box::RejectRole, "cmdCancel", "Cancel", FieldBox::neverCheckFor, &frmMain::cancel);
  wire(Box::HelpRole, "cmdHelp", "Help", FieldBox::neverCheckFor,
       [this] { session_.help.showTopic(std::string(tree_->currentPage().helpTopic)); });
  QPushButton* applyButton = wire(Box::ApplyRole, "cmdOK", "Apply", FieldBox::leaveChecksTo, &frmMain::apply);
  connect(&session_, &Session::formChanged, applyButton,
          [this, applyButton] { applyButton->setEnabled(session_.form.ApplyEnabled()); });
  return box;
}

void frmMain::DisplayPicOptions(const Page& page) {
  // Pages are kept by address, so the caller must pass a lasting entry of the page table: a copy
  // would get a second widget. For a new page operator[] puts in a null pointer, which the
  // reference then replaces.
  QWidget*& widget = pages_[&page];
  if (widget == nullptr) {
    widget = createOptionPage(session_, page);
    stack_->addWidget(widget);
    tabAfterTree(*widget);
  }
  stack_->setCurrentWidget(widget);
  emit session_.lookAgain();
}

// Left alone, a page would come last, for it is built last.
void frmMain::tabAfterTree(QWidget& page) {
  QWidgetList stops;
  collectTabStops(&page, stops);
  QWidget* previous = tree_;
  // Links the stops in a chain that starts at the tree: for stops a and b it sets tree before a,
  // then a before b. A page built later is put in right behind the tree, ahead of those built
  // earlier.
  for (QWidget* stop : stops) setTabOrder(std::exchange(previous, stop), stop);
}

void frmMain::showEvent(QShowEvent* event) {
  QDialog::showEvent(event);
  // Spontaneous events come from the window system, as when a minimized window is restored. The
  // form is not read again then, so edits under way survive. A showing by the program picks up a
  // file that was changed while the window was hidden.
  if (!event->spontaneous() && session_.state.ProxyConf.changedOnDisk()) session_.form.PopulateForm();
}

void frmMain::showField(SettingsForm::Field field) {
  if (!isVisible()) bringToFront(*this);
  // Has to come before the search: choosing the row builds the page if it was never shown, and
  // until then there is no box to find.
  tree_->choose(pageOf(field.row->page));
  if (auto* box = findChild<FieldBox*>(qt(field.control().name))) box->takeFocusBack();
}

// Returns whether the form could be saved. The lists look again in either case.
bool frmMain::save() {
  const bool saved = session_.saveSettings();
  WriteLog(saved ? "Reload settings..." : "Error Saving settings");
  emit session_.lookAgain();
  return saved;
}

// Leaves the window open whether or not the save succeeds. Unlike ok(), it does not call tell()
// for the engines.
void frmMain::apply() {
  WriteLog("Saving settings...");
  if (session_.form.SettingsChanged()) {
    save();
  } else {
    session_.form.dropEdits();
  }
}

void frmMain::ok() {
  if (session_.form.SettingsChanged()) {
    WriteLog("Saving settings...");
    // A refused save leaves the window open with its edits, for the return skips both dropEdits()
    // and hide().
    if (!save()) return;
    session_.tell(ListRow::Tells::engines);
  }
  session_.form.dropEdits();
  hide();
}

// Hides without closing, so WA_DeleteOnClose does not act and the pages are kept. Dropping the
// edits sets the form back for the next showing.
void frmMain::cancel() {
  hide();
  session_.state.CheckOEWizardFirstRun();
  session_.form.dropEdits();
}

// Esc and the close box both end here. QDialog::reject() closes the window, which WA_DeleteOnClose
// turns into its destruction; the session and its form live on, so the edits have to be dropped
// first.
void frmMain::reject() {
  session_.form.dropEdits();
  QDialog::reject();
}

// Opens the first log that exists: with both there, report.txt is shown and proxyreport.txt is
// not. The message comes only when neither is found.
void frmMain::viewLogFile() {
  for (const char* name : {"report.txt", "proxyreport.txt"}) {
    const std::string path = session_.state.folder + name;
    if (FileExists(path)) return session_.open(path);
  }
  session_.boxes.tell({"There are currently no logs available"});
}

}  // namespace Quellex::admin
