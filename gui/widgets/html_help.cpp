/*
 * Carries out help requests from the public fields that the caller has set. Calls that display a
 * page or look one up first go through openWindow, which checks the help file, completes its path
 * and keeps one window for it. Popups need no window and end as tool tips, and registration keeps
 * the folders of help files in the settings store. The checks tell the user what is wrong
 * themselves, so their callers just return.
 */
#include "gui/widgets/html_help.h"

#include <QRegularExpression>
#include <QToolTip>
#include <QWhatsThis>
#include <QWindow>

#include "apps/common/installation.h"
#include "gui/widgets/application.h"
#include "gui/widgets/elements.h"
#include "gui/widgets/help_window.h"
#include "platform/file.h"
#include "platform/settings_store.h"

namespace Quellex {
namespace {

using Kind = Notice::Kind;

// Each value is named after a help file and holds the folder it lies in, with the slash at its
// end, as HHRegister writes it.
platform::SettingsKey registeredFiles() {
  return platform::SettingsKey("HKLM\\Software\\Microsoft\\Windows\\HTML Help");
}

// Without a slash, rfind gives npos, and adding 1 wraps it to 0, so 0 means a bare name.
// "help/a.chm" gives 5.
size_t nameStart(const std::string& path) { return path.rfind('/') + 1; }

// Empty parts are dropped but blanks stay, so callers trim: "spam; filter" gives "spam" and "
// filter".
QStringList wordsOf(const std::string& list) { return qt(list).split(';', Qt::SkipEmptyParts); }

}  // namespace

HTMLHelp::HTMLHelp(Messenger& user) : user_(user) {}
// Defined here because the header only declares HelpWindow, and unique_ptr needs the whole type to
// delete it.
HTMLHelp::~HTMLHelp() = default;

void HTMLHelp::show(Kind kind, const std::string& text) { user_.tell({text, "HTML Help Class", kind}); }

// ---- Pages

void HTMLHelp::showTopic(const std::string& topic) {
  // These overwrite the caller's fields and stay set for later calls.
  CHMFile = program_folder() + "help_desktop_plenar.chm";
  HHWindow = "Main";
  HHTopicURL = topic;
  HHDisplayTopicURL();
}

HelpWindow* HTMLHelp::openWindow(QWidget* caller) {
  // EnsureFileExists may turn CHMFile into a full path, which the comparison below relies on.
  if (!IsCHMFile(CHMFile) || !EnsureFileExists(CHMFile)) return nullptr;
  // Paths are compared in cleaned form, so "a//b.chm" and "a/b.chm" share a window. Another folder
  // replaces the window, and pointers to the old one become invalid.
  if (!window_ || window_->folder() != QDir::cleanPath(qt(CHMFile))) {
    window_ = std::make_unique<HelpWindow>(QDir::cleanPath(qt(CHMFile)));
    window_->showTopic({});
  }
  window_->setObjectName(qt(HHWindow).trimmed());
  // Until then windowHandle() is null, and the next statement uses it.
  window_->winId();  // makes the handle
  window_->windowHandle()->setTransientParent(
      HHShowOnTop && caller != nullptr ? caller->window()->windowHandle() : nullptr);
  bringToFront(*window_);
  return window_.get();
}

void HTMLHelp::HHDisplayTopicURL(QWidget* caller) {
  if (HelpWindow* window = openWindow(caller)) window->showTopic(qt(HHTopicURL));
}

void HTMLHelp::HHDisplayTopicID(QWidget* caller) {
  HelpWindow* window = openWindow(caller);
  // ID 3 shows pages()[2]. An ID out of range still leaves the window open, on the page it had.
  if (window == nullptr || HHTopicID < 1 || HHTopicID > std::ssize(window->pages())) return;
  window->showTopic(window->pages()[static_cast<size_t>(HHTopicID - 1)].file);
}

void HTMLHelp::HHDisplayContents(QWidget* caller) {
  if (HelpWindow* window = openWindow(caller)) window->focusContents();
}

void HTMLHelp::HHDisplaySearch(QWidget* caller) {
  if (HelpWindow* window = openWindow(caller)) window->focusSearch();
}

void HTMLHelp::HHClose() {
  if (window_) window_->close();
}

QWidget* HTMLHelp::HHWndHandle() {
  if (window_ && window_->isVisible()) return window_.get();
  show(Kind::information, window_ ? "The last HTML Help window opened has been closed."
                                  : "No HTML Help window handle to retrieve.");
  // A closed window is only hidden until now. Dropping it makes the next call say that there is no
  // handle, and the next display builds a new window.
  window_.reset();
  return nullptr;
}

// ---- Lookups

void HTMLHelp::HHDisplayKeyword(QWidget* caller) {
  HelpWindow* window = openWindow(caller);
  if (window == nullptr) return;
  // Words come before pages: for "filter;spam", a late page with "filter" wins over the first page
  // with "spam".
  for (const QString& word : wordsOf(HHKeyword)) {
    for (const HelpWindow::Page& page : window->pages()) {
      if (page.text.contains(word.trimmed(), Qt::CaseInsensitive)) return window->showTopic(page.file);
    }
  }
  showNothingFound(*window);
}

void HTMLHelp::HHDisplayALink(QWidget* caller) {
  HelpWindow* window = openWindow(caller);
  if (window == nullptr) return;
  for (const QString& name : wordsOf(HHALink)) {
    // The name is escaped so that a dot in it means a dot. The boundary keeps "filename=" from
    // counting as "name=".
    const QRegularExpression anchor("\\b(name|id)=\"" + QRegularExpression::escape(name.trimmed()) + '"');
    for (const HelpWindow::Page& page : window->pages()) {
      if (page.html.contains(anchor)) return window->showTopic(page.file + '#' + name.trimmed());
    }
  }
  showNothingFound(*window);
}

void HTMLHelp::showNothingFound(HelpWindow& window) {
  // The default page goes before the message. With neither set, the window just stays on its page.
  if (!HHDefaultURL.empty()) {
    window.showTopic(qt(HHDefaultURL));
  } else if (!HHMsgText.empty()) {
    user_.tell({HHMsgText, HHMsgTitle});
  }
}

// ---- Popups

std::string HTMLHelp::popupText() {
  if (HHPopupType == popupFromText) return HHPopupText;
  if (HHPopupType == popupFromTable) return stringTable ? stringTable(HHPopupID) : "";
  if (HHPopupType != popupFromFile || !IsCHMFile(CHMFile) || !EnsureFileExists(CHMFile)) return {};
  if (!qt(HHPopupFile).endsWith("txt", Qt::CaseInsensitive)) {
    show(Kind::warning,
         "The file specified as the text popup source, '" + HHPopupFile + "', is not a valid popup file.");
    return {};
  }
  std::string topics;
  platform::readFile(CHMFile + "/" + HHPopupFile, topics);
  // The text runs from the line after the heading to the next ".topic " line or the end of the
  // file. The number must end its line, so 7 doesn't find ".topic 71". An ID that isn't there
  // gives an empty text, and no popup.
  const QRegularExpression topic(QString(R"((?ms)^\.topic %1\s*$(.*?)(^\.topic |\z))").arg(HHPopupID));
  return topic.match(qt(topics)).captured(1).trimmed().toStdString();
}

void HTMLHelp::HHDisplayPopup(QWidget* caller) {
  const QString text = qt(popupText());
  if (text.isEmpty()) return;
  // Takes the style and puts the defaults back in one step. An empty text has returned before
  // this, so the style then waits for the next popup.
  const PopupStyle style = std::exchange(popupStyle, {});
  const QColor ink = HHPopupCustomColors ? style.HHPopupCustomTextColor : style.HHPopupTextColor;
  const QColor paper = HHPopupCustomColors ? style.HHPopupCustomBackColor : style.HHPopupBackColor;
  QString look =
      QString("font-family:'%1';font-size:%2pt").arg(qt(style.HHPopupTextFont)).arg(style.HHPopupTextSize);
  if (ink.isValid()) look += ";color:" + ink.name();
  if (paper.isValid()) look += ";background-color:" + paper.name();
  if (style.HHPopupTextBold) look += ";font-weight:bold";
  if (style.HHPopupTextItalic) look += ";font-style:italic";
  if (style.HHPopupTextUnderline) look += ";text-decoration:underline";
  // Escaped, so that "<" in the text shows as itself and isn't read as markup.
  QToolTip::showText(QCursor::pos(), "<p style=\"" + look + "\">" + text.toHtmlEscaped() + "</p>", caller);
}

void HTMLHelp::HHInvokeWhatsThisHelp() { QWhatsThis::enterWhatsThisMode(); }

// ---- Files

bool HTMLHelp::IsCHMFile(const std::string& file) {
  if (qt(file).endsWith("chm", Qt::CaseInsensitive)) return true;
  show(Kind::warning, file + " is not a valid HTML Help file.");
  return false;
}

bool HTMLHelp::EnsureFileExists(std::string& file) {
  // Changes the caller's string, even if the file then proves missing. A bare "a.chm" registered
  // in "C:/Help/" becomes "C:/Help/a.chm"; an unregistered one gets the program folder.
  if (nameStart(file) == 0) file = registeredFiles().readText(file).value_or(program_folder()) + file;
  if (platform::fileStatus(file)) return true;
  show(Kind::warning,
       "The file " + file +
           " does not exist.\nPlease make sure the correct path and file name have been specified.");
  return false;
}

void HTMLHelp::HHCheckRegistry(const std::string& file) {
  if (file.empty()) return;
  HHRegFileExists = false;
  if (!IsCHMFile(file)) return;
  const std::string name = file.substr(nameStart(file));
  const auto folder = registeredFiles().readText(name);
  HHRegFileName = folder ? name : "";
  HHRegFilePath = folder.value_or("");
  std::string path = HHRegFilePath + "/" + name;
  // An unregistered name stops at the first operand, so the user gets no message about a missing
  // file.
  HHRegFileExists = folder && EnsureFileExists(path);
}

void HTMLHelp::HHRegister(std::string file) {
  if (file.empty() || !IsCHMFile(file)) return;
  // Fills HHRegFileName, which is tested next. A name counts as registered even if its file has
  // gone.
  HHCheckRegistry(file);
  if (!HHRegFileName.empty()) {
    return show(Kind::information,
                "The file " + file +
                    " is already registered.  HHRegister will not be run as no action need be taken.");
  }
  // Completes a bare name in this method's own copy, so that the split below has a folder to
  // store.
  if (!EnsureFileExists(file)) return;
  if (!registeredFiles().writeText(file.substr(nameStart(file)), file.substr(0, nameStart(file)))) {
    show(Kind::warning, "HTML Help Class: HHRegister Error");
  }
}

void HTMLHelp::HHUnRegister(const std::string& file) {
  if (file.empty() || !IsCHMFile(file)) return;
  if (!registeredFiles().remove(file.substr(nameStart(file)))) {
    show(
        Kind::information,
        "The file " + file + " is not registered.  HHUnRegister will not be run as no action need be taken.");
  }
  // Brings the three result fields up to date after the removal.
  HHCheckRegistry(file);
}

std::string HTMLHelp::HHSetHelpFile(int which) {
  return which == 1 ? program_folder() + "Library.chm" : which == 2 ? "Library.txt" : "";
}

}  // namespace Quellex
