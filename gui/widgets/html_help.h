#pragma once

#include <QColor>
#include <QWidget>
#include <cstdint>
#include <functional>
#include <memory>
#include <string>

#include "gui/common/messenger.h"

namespace Quellex {

class HelpWindow;

// Shows the help in one window, which lives as long as this object. A help file is a folder of HTML
// pages in UTF-8 whose name ends in "chm". The list of contents holds the pages by their <title>, in
// the order of the names in its file "contents.txt", one a line; pages not named there follow.
//
// Set the properties, then call a method. What fails is told to the user.
class HTMLHelp {
 public:
  explicit HTMLHelp(Messenger& user);
  ~HTMLHelp();

  // All that the programs need: shows a page of the installed help, such as "help_pp.html#start".
  void showTopic(const std::string& topic);

  // ---- Pages

  std::string CHMFile;       // a bare name is looked for among the registered, then in the install folder
  std::string HHWindow;      // becomes the window's object name
  std::string HHTopicURL;    // a page, and after "#" an anchor
  int32_t HHTopicID = 0;     // a page's place in the contents, from 1
  bool HHShowOnTop = false;  // the window stays above the caller's

  void HHDisplayTopicURL(QWidget* caller = nullptr);
  void HHDisplayTopicID(QWidget* caller = nullptr);
  void HHDisplayContents(QWidget* caller = nullptr);
  void HHDisplayIndex(QWidget* caller = nullptr) { HHDisplayContents(caller); }
  void HHDisplaySearch(QWidget* caller = nullptr);
  void HHClose();
  // Null, and the user is told, when no window is open.
  QWidget* HHWndHandle();

  // ---- Lookups show the first page that has one of the words, which ";" divides

  std::string HHKeyword;     // in its text
  std::string HHALink;       // as an anchor
  std::string HHDefaultURL;  // the page to show when none has; else the message is shown
  std::string HHMsgText;
  std::string HHMsgTitle;

  void HHDisplayKeyword(QWidget* caller = nullptr);
  void HHDisplayALink(QWidget* caller = nullptr);

  // ---- A tool tip at the mouse

  enum PopupType { noPopup = 0, popupFromFile = 1, popupFromTable = 2, popupFromText = 4 };
  // Falls back to these defaults after each popup. An invalid colour is the desktop's.
  struct PopupStyle {
    QColor HHPopupTextColor;
    QColor HHPopupBackColor;
    QColor HHPopupCustomTextColor;
    QColor HHPopupCustomBackColor;
    std::string HHPopupTextFont = "Arial";
    int HHPopupTextSize = 10;
    bool HHPopupTextBold = false;
    bool HHPopupTextItalic = false;
    bool HHPopupTextUnderline = false;
  };

  PopupType HHPopupType = noPopup;
  std::string HHPopupFile;  // in the help file; a line ".topic 7" begins each of its texts
  int32_t HHPopupID = 0;    // in that file, or in the string table
  std::function<std::string(int32_t)> stringTable;
  std::string HHPopupText;
  bool HHPopupCustomColors = false;
  PopupStyle popupStyle;

  void HHDisplayPopup(QWidget* caller = nullptr);
  static void HHInvokeWhatsThisHelp();

  // ---- Help files that the settings store knows by their bare name

  std::string HHRegFileName;  // these three are the result of HHCheckRegistry()
  std::string HHRegFilePath;
  bool HHRegFileExists = false;

  void HHRegister(std::string file);
  void HHUnRegister(const std::string& file);
  void HHCheckRegistry(const std::string& file);
  // Completes a bare name.
  bool EnsureFileExists(std::string& file);
  static std::string HHSetHelpFile(int which);

  // ---- The viewer and the browser that the settings store names. This viewer needs neither.

  static bool HHInstalled();
  std::string HHVersion();
  std::string IEVersion();
  std::string HHFriendlyName();
  std::string IEFriendlyName();
  bool HHVerifyMinConfig(int viewerCode, int browserCode);

 private:
  // Null when the help file is not to be had.
  HelpWindow* openWindow(QWidget* caller);
  void showNothingFound(HelpWindow& window);
  std::string popupText();
  bool IsCHMFile(const std::string& file);
  void show(Notice::Kind kind, const std::string& text);

  Messenger& user_;
  std::unique_ptr<HelpWindow> window_;
  std::string viewerVersion_;
  std::string browserVersion_;
};

}  // namespace Quellex
