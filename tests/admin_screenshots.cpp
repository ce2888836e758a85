// Photographs every page and dialog of the administration program, light and dark, plain and at twice the
// scale. It needs no display.
//
//   build/release/tests/admin_screenshots FOLDER
//
// Each look gets a folder with one picture a window, and sheets that show them side by side.

#include <QApplication>
#include <QDir>
#include <QPainter>
#include <QProcess>
#include <cstdio>

#include "gui/admin/about_box.h"
#include "gui/admin/entry_dialog.h"
#include "gui/admin/new_release.h"
#include "gui/admin/options_window.h"
#include "gui/admin/statistics_window.h"
#include "gui/widgets/elements.h"
#include "platform/service.h"
#include "tests/admin_sample.h"

namespace Quellex::admin {
namespace {

// Saves each window's picture by itself and gathers the pictures into sheets of columns times
// rows. A full sheet is written at once, and the destructor writes what is left, so the last sheet
// may not exist until the album goes out of scope.
class Album {
 public:
  Album(QDir folder, QString name, int columns, int rows)
      : folder_(folder), name_(name), grid_(columns, rows) {}
  ~Album() { writeSheet(); }

  void add(QWidget& window, const QString& name) {
    window.show();
    for (int round = 0; round < 5; ++round) QApplication::processEvents();  // layouts settle in turns
    QImage picture = window.grab().toImage();
    // At twice the scale the grabbed image has a ratio of 2 and would be drawn at half its pixel
    // size. With 1, its size in pixels is also its size on the sheet.
    picture.setDevicePixelRatio(1);
    picture.save(folder_.filePath(name + ".png"));
    pictures_.append(picture);
    if (pictures_.size() == grid_.width() * grid_.height()) writeSheet();
  }

 private:
  void writeSheet() {
    // Happens in the destructor when the last picture has just filled a sheet, such as the ninth
    // in a 3 by 3 grid.
    if (pictures_.empty()) return;
    QSize cell;
    // The cells of a sheet are equally large: the greatest width and the greatest height, which
    // may come from different pictures, plus 8 pixels as a gap.
    for (const QImage& picture : pictures_) cell = cell.expandedTo(picture.size() + QSize(8, 8));
    QImage sheet(cell.width() * grid_.width(), cell.height() * grid_.height(), QImage::Format_RGB32);
    sheet.fill(Qt::darkGray);
    QPainter painter(&sheet);
    // Taking the pictures out leaves the list empty for the next sheet, while the loop keeps the
    // old ones alive until it ends.
    for (int i = 0; const QImage& picture : std::exchange(pictures_, {})) {
      // Fills row by row: with 3 columns, picture 4 goes to column 1 of row 1, counted from 0.
      painter.drawImage(i % grid_.width() * cell.width(), i / grid_.width() * cell.height(), picture);
      ++i;
    }
    sheet.save(folder_.filePath(QString("sheet-%1-%2.png").arg(name_).arg(++sheets_)));
  }

  QDir folder_;
  QString name_;
  QSize grid_;
  QList<QImage> pictures_;
  int sheets_ = 0;
};

// The installation must exist already, because its constructor points QUELLEX_HOME at the
// temporary folder where these settings go.
void addSamples(const SampleInstallation& home) {
  platform::writeFile(home.pathOf("conf/approved_senders"),
                      "ann@example.org\nbob@example.net\nschool.example\n");
  platform::writeFile(home.pathOf("conf/blocked_senders"), "offers@example.com\nprizes.example\n");
  platform::SettingsKey values(kProductKey);
  values.writeNumber("ham_training", 17);
  values.writeNumber("spam_training", 9);
  values.writeNumber("ProxyProcessed", 1204);
  values.writeNumber("ProxyCaught", 318);
  values.writeNumber("qxserve_port", 0);
  values.writeText("LastOEScan", "03/14/2026 09:30:00");
}

void photographPages(Session& session, const QDir& folder) {
  Album album(folder, "pages", 3, 3);
  frmMain window(session);
  // The cast isn't checked at run time, so the child named "tv" has to be an OptionTree.
  auto* tree = static_cast<OptionTree*>(window.findChild<QTreeWidget*>("tv"));
  window.resize(window.sizeHint());  // the stand-in for a screen is too small for it
  for (const Page& page : pageTable()) {
    tree->choose(page);
    window.DisplayPicOptions(page);
    album.add(window, qt(page.node));
  }
}

void photographDialogs(Session& session, const QDir& folder) {
  Album album(folder, "dialogs", 4, 7);
  for (const ListRow& list : listTable()) {
    const auto editor = ListEditor::create(list, session.state, session.form);
    for (const ListButton& button : list.buttons) {
      // Buttons with other actions are passed over. An edit dialog starts with a sample entry, an
      // add dialog with none, and both kinds use the list's one editor.
      if (button.action != ListButton::add && button.action != ListButton::edit) continue;
      EntryDialog dialog(
          list, *editor,
          button.action == ListButton::edit ? std::optional<std::string>("example.org") : std::nullopt,
          nullptr);
      album.add(dialog, dialog.objectName());
    }
  }
  frmStats statistics(session.state.ProxyConf, nullptr);
  frmAboutTolvane about(session.worker, nullptr);
  frmNewRelease notice(session, nullptr);
  for (QWidget* dialog : QWidgetList{&statistics, &about, &notice}) album.add(*dialog, dialog->objectName());
}

// Makes one look in this process. The palette is set before any window exists, and the
// installation is declared before the session, so that its folder is removed after the session has
// ended.
int photograph(const QDir& folder, bool dark) {
  if (dark) QApplication::setPalette(QPalette(QColor("#353535")));
  const SampleInstallation home;
  addSamples(home);
  const auto proxy = platform::ServiceSession::open(kProxyService);
  Session session;
  // The folder has to be there before the first picture, since saving an image doesn't create it.
  if (!folder.mkpath(".") || !session.state.InitializeObjects()) return 1;
  photographPages(session, folder);
  photographDialogs(session, folder);
  return 0;
}

}  // namespace
}  // namespace Quellex::admin

// Plays two parts. Given just a folder, it starts itself once for each look, in the order light-1,
// dark-1, light-2, dark-2; given a look as well, it takes the pictures.
int main(int count, char** arguments) {
  if (count < 2) return std::fputs("usage: admin_screenshots FOLDER\n", stderr), 2;
  // Must be set before the QApplication is constructed, which picks its platform then. The child
  // processes inherit it, as they do the scale below.
  qputenv("QT_QPA_PLATFORM", "offscreen");
  qputenv("QT_LOGGING_RULES", "default.warning=false");  // of what the stand-in for a screen lacks
  const QApplication application(count, arguments);
  const QDir folder(QDir::current().absoluteFilePath(arguments[1]));
  if (count > 2) return Quellex::admin::photograph(folder, arguments[2] == QString("dark"));

  // The scale is fixed when a program starts.
  for (const char* scale : {"1", "2"}) {
    qputenv("QT_SCALE_FACTOR", scale);
    for (const QString look : {"light", "dark"}) {
      // A child that can't start or crashes gives a negative number, so this also stops the run at
      // the first such failure.
      if (QProcess::execute(application.applicationFilePath(), {folder.filePath(look + "-" + scale), look}) !=
          0)
        return 1;
    }
  }
}
