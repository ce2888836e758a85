/*
 * Asks for the latest release on the session's worker and acts on the answer in a callback.
 * CheckForNewRelease lets stepAfterCheck choose between starting the updater, showing the notice
 * dialog and doing nothing. checkForUpdates reports each outcome to the user, a failed check
 * included. Both compare the answer with ownRelease, and a Yes in either leads to the same
 * download address.
 */
#include "gui/admin/new_release.h"

#include <QCheckBox>

#include "gui/admin/model/release_check.h"
#include "gui/admin/model/texts.h"
#include "gui/common/console_log.h"
#include "gui/widgets/elements.h"

namespace Quellex::admin {
namespace {

// The web base and the proxy are copied into the job when it is queued, so it works with the
// values of that moment and doesn't reach into the session while it runs.
void fetchRelease(Session& session, QObject* receiver, std::function<void(const std::string&)> done) {
  session.worker.run([web = session.state.WebBase, proxy = session.form.webProxy()](
                         std::stop_token stop) { return GetLatestVersion(web, proxy, std::move(stop)); },
                     receiver, std::move(done));
}

}  // namespace

frmNewRelease::frmNewRelease(Session& session, QWidget* parent) : QDialog(parent) {
  setObjectName("frmNewRelease");
  setWindowTitle(qt(kTitle));
  QLabel* offer = named("lblNewRelease", paragraph("A new release of Tolvane Anti-Spam is available from " +
                                                   session.state.WebBase + std::string(kDownloadPage) +
                                                   ". Would you like to download the free upgrade now?"));
  offer->setMinimumWidth(lines(*this, 26));
  auto* ignore = named("chkIgnore", new QCheckBox("Do not remind me about this release."));
  auto* buttons = buttonBoxOf(*this);
  QPushButton* yes = addButton(*buttons, QDialogButtonBox::YesRole, "cmdOK", "Yes");
  QPushButton* no = addButton(*buttons, QDialogButtonBox::NoRole, "cmdIgnore", "No");
  layOutDialog(*this, "bell", {offer, ignore}, buttons);
  yes->setDefault(true);

  // Ticking the box rules out the download, so Yes is disabled and No becomes the default button;
  // clearing it reverses both.
  connect(ignore, &QCheckBox::toggled, this, [yes, no](bool silenced) {
    yes->setDisabled(silenced);
    (silenced ? no : yes)->setDefault(true);
  });
  connect(this, &QDialog::accepted, this, [&session] { session.open(downloadAddress(session.state)); });
  // Escape and the window's close button reject the dialog too, so a ticked box counts there as
  // well as with No. release_ is read at this point, which is why SetVersion has to be called
  // before the dialog is run.
  connect(this, &QDialog::rejected, this, [this, &session, ignore] {
    if (ignore->isChecked()) silenceRelease(session.state, release_);
  });
}

void CheckForNewRelease(Session& session) {
  fetchRelease(session, &session, [&session](const std::string& release) {
    const ReleaseStep step = stepAfterCheck(session.state.ProxyConf, release, ownRelease());
    // The updater is launched only if the step asks for it, as && stops at the first false. A
    // launch that fails goes to the log.
    if (step == ReleaseStep::startUpdater && !ShellOpen("qxfetch", "1", session.state.folder)) {
      LogError("CheckForNewRelease", RaisedError::ofFile("qxfetch.exe"));
    }
    if (step == ReleaseStep::showNotice) {
      frmNewRelease notice(session, nullptr);
      notice.SetVersion(release);
      // exec returns only when the dialog is closed, so the notice can live on the stack.
      notice.exec();
    }
  });
}

void checkForUpdates(Session& session, QAction& item) {
  // Leaves before the item is disabled, since no answer would come to enable it again.
  if (!session.hasWebHost()) return;
  item.setEnabled(false);
  fetchRelease(session, &item, [&session, &item](const std::string& release) {
    // Done before any box opens, so the item is usable again whichever branch follows.
    item.setEnabled(true);
    const std::string title(kTitle);
    // An empty text means that no release was named. It has to be sorted out before the
    // comparison, which needs a real version.
    if (release.empty()) {
      session.boxes.tell(
          {"The check for updates failed: " + session.state.WebBase + " did not name its latest release.",
           title, Notice::Kind::warning});
    } else if (!IsNewerVersion(release, ownRelease())) {
      session.boxes.tell(
          {"The Tolvane Anti-Spam software installed on your computer is currently up-to-date.", title});
    } else if (askUser("A new version of the Tolvane Anti-Spam is available.  Would you like to download it?",
                       Answers::yesNo, title)) {
      session.open(downloadAddress(session.state));
    }
  });
}

}  // namespace Quellex::admin
