/*
 * Drives the real options window with keys and clicks over files that the tests write, then checks
 * the controls, the messages and the saved files. Each test starts with open(), which writes the
 * settings, makes the session and shows the window. From there show() goes through the tree as a
 * user would, and settle() lets the posted events run before anything is checked. A timer accepts
 * message boxes and collects their texts.
 */
#include "gui/admin/options_window.h"

#include <QCheckBox>
#include <QComboBox>
#include <QLineEdit>
#include <QListView>
#include <QMessageBox>
#include <QPushButton>
#include <QRadioButton>
#include <QScrollArea>
#include <QSlider>
#include <QTest>
#include <span>

#include "gmock/gmock.h"
#include "gui/admin/new_release.h"
#include "gui/widgets/elements.h"
#include "gui/widgets/test_support.h"

namespace Quellex::admin {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

class OptionsWindowTest : public WidgetTest {
 protected:
  void open(const std::string& settings = {}) {
    // Written before the session is made, so that the models start with it. The lines of the test
    // follow listen_port and may name it again.
    write("conf/quellex.conf", "listen_port = 1110\n" + settings + "\n");
    session_ = std::make_unique<Session>();
    ASSERT_TRUE(session_->state.InitializeObjects());
    window_ = new frmMain(*session_);
    window_->show();
    ASSERT_TRUE(QTest::qWaitForWindowActive(window_, 60'000));

    // The user takes note of every message.
    QObject::connect(&reader_, &QTimer::timeout, [this] {
      // The timer goes on firing in the event loop of a modal box. Accepting the box there lets
      // the click or key that raised it return to the test.
      if (auto* box = qobject_cast<QMessageBox*>(QApplication::activeModalWidget())) {
        messages_.push_back(box->windowTitle().toStdString() + ": " + box->text().toStdString());
        box->accept();
      }
    });
    reader_.start(1);
  }

  void TearDown() override {
    // The window holds references into the session, so it has to go first.
    delete window_;
    session_.reset();
    WidgetTest::TearDown();
  }

  template <class Widget = QPushButton>
  Widget& the(const char* name) {
    auto* widget = window_->findChild<Widget*>(name);
    // Throws instead of returning null, so that a test with a wrong name fails with that name and
    // does not crash.
    if (widget == nullptr) throw std::logic_error(std::string("no ") + name);
    return *widget;
  }

  // OptionTree has no Q_OBJECT and thus no meta-object of its own, so the search asks for the base
  // class and the name, and the cast does the rest.
  OptionTree& tree() { return static_cast<OptionTree&>(the<QTreeWidget>("tv")); }

  void show(std::string_view node) {
    tree().choose(pageOf(node));
    settle();
  }

  void settle() {
    // An event handled in one round may post others, which the next round handles.
    for (int round = 0; round < 3; ++round) QApplication::processEvents();
    if (window_->isVisible()) QApplication::setActiveWindow(window_);
  }

  void press(Qt::Key key) {
    QTest::keyClick(window_->focusWidget(), key);
    settle();
  }

  void click(const char* button) {
    // The point is near the left edge, where a check box or radio button has its mark. The middle
    // of a wide one may lie beyond its text, where a click does nothing.
    QTest::mouseClick(&the<QAbstractButton>(button), Qt::LeftButton, {}, {5, 8});
    settle();
  }

  // Replaces the text and leaves the focus in the box, so whatever happens on leaving it is still
  // to come.
  void type(const char* box, const char* text) {
    the<QLineEdit>(box).setFocus(Qt::NoFocusReason);
    the<QLineEdit>(box).selectAll();
    QTest::keyClicks(&the<QLineEdit>(box), text);
  }

  std::string text(const char* box) { return the<QLineEdit>(box).text().toStdString(); }
  std::string focused() { return window_->focusWidget()->objectName().toStdString(); }

  std::unique_ptr<Session> session_;
  // Turns null when the window destroys itself, so the delete in TearDown is right in both cases.
  QPointer<frmMain> window_;
  QTimer reader_;
  std::vector<std::string> messages_;
};

TEST_F(OptionsWindowTest, ShowingAPageIsNoChangeAndEveryControlHasAName) {
  open(
      "ruleupdate = 7200\nspam_flag = 1\nenable_all_spf = yes\nrbl_list = z.test\nblocked_charset_list = "
      "big5");
  for (const Page& page : pageTable()) window_->DisplayPicOptions(page);
  settle();
  // Had filling a control counted as an edit on one of the pages, Apply would be enabled by now.
  EXPECT_FALSE(the("cmdOK").isEnabled());
  for (const QWidget* widget : window_->findChildren<QWidget*>()) {
    const bool needsName = widget->inherits("QLineEdit") || widget->inherits("QComboBox") ||
                           widget->inherits("QSlider") || widget->inherits("QToolButton") ||
                           widget->inherits("QAbstractItemView");
    // Names that start with qt_ belong to widgets that Qt makes for its own use. Those and the
    // nameless ones are passed over.
    const bool ours = !widget->objectName().isEmpty() && !widget->objectName().startsWith("qt_");
    EXPECT_FALSE(needsName && ours && widget->accessibleName().isEmpty()) << qPrintable(widget->objectName());
  }
}

// Beside the tree a screen of 1366 pixels leaves so much with a font half as large again.
TEST_F(OptionsWindowTest, EveryPageFitsBesideTheTree) {
  open();
  for (const Page& page : pageTable()) {
    window_->DisplayPicOptions(page);
    settle();
    const QWidget* content =
        the<QScrollArea>(("picOptions(" + std::to_string(page.number) + ")").c_str()).widget();
    EXPECT_LE(content->minimumSizeHint().width(), lines(*window_, 36)) << page.node;
  }
}

TEST_F(OptionsWindowTest, SpaceTurnsASwitchAndCancelDropsIt) {
  open("enable_spf = no");
  show("IncomingListeningPort");
  // This page's row has no check box, so Space on it must change nothing.
  press(Qt::Key_Space);
  EXPECT_FALSE(the("cmdOK").isEnabled());
  show("SPF");
  press(Qt::Key_Space);
  EXPECT_TRUE(the("cmdOK").isEnabled());

  click("cmdCancel");
  EXPECT_FALSE(window_->isVisible() || the("cmdOK").isEnabled());
  // The row is still the current one, and its box is back at the "no" of the file.
  EXPECT_EQ(tree().currentItem()->checkState(0), Qt::Unchecked);

  write("conf/quellex.conf", "enable_spf = yes\n");
  // The file was changed while the window was hidden. Showing it again is no spontaneous event, so
  // showEvent reads the form anew and the box follows.
  window_->show();
  EXPECT_EQ(tree().currentItem()->checkState(0), Qt::Checked);
}

TEST_F(OptionsWindowTest, EscIsTheCloseBox) {
  open();
  show("SPF");
  press(Qt::Key_Space);
  QTest::keyClick(window_, Qt::Key_Escape);
  // WA_DeleteOnClose destroys the window through a deferred delete. Sending such events by hand
  // makes it happen now, and window_ turns null.
  QApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
  EXPECT_EQ(window_, nullptr);
  EXPECT_FALSE(session_->form.SettingsChanged());
}

TEST_F(OptionsWindowTest, TabGoesInReadingOrderAndChoosesNoStrength) {
  open("spam_flag = 75");
  // Builds another page first, so the one under test has to find its place in a tab order that
  // already holds more than the tree.
  show("ApprovedSenders");
  show("SpamFlagging");
  std::vector<std::string> stops;
  for (int i = 0; i < 8; ++i) {
    press(Qt::Key_Tab);
    stops.push_back(focused());
  }
  // With 75 the checked button is optFlag3, which stands for 70. Eight steps lead round to the
  // tree; the three between cmdStartStop and the tree are not checked by name.
  EXPECT_THAT(std::span(stops).first(4),
              ElementsAre("txtMsgModThreshold", "sldMsgModThreshold", "optFlag3", "cmdStartStop"));
  EXPECT_EQ(stops.back(), "tv");
  // Reaching optFlag3 by Tab must not choose it, or the 75 would have become 70.
  EXPECT_EQ(text("txtMsgModThreshold"), "75");
}

TEST_F(OptionsWindowTest, BoxSliderAndButtonsKeepInStep) {
  open("spam_flag = 90");
  show("SpamFlagging");
  auto& slider = the<QSlider>("sldMsgModThreshold");
  QTest::keyClick(&slider, Qt::Key_Left);
  EXPECT_EQ(text("txtMsgModThreshold"), "89");
  // 89 lies between two strengths and checks the lower one, optFlag2 with its 80. Clicking this
  // button, though checked already, then moves the slider from 89 to 80.
  EXPECT_TRUE(the<QRadioButton>("optFlag2").isChecked());
  click("optFlag2");
  EXPECT_EQ(slider.value(), 80);
  the<QRadioButton>("optFlag3").toggle();
  EXPECT_EQ(text("txtMsgModThreshold"), "70");

  type("txtMsgModThreshold", "1");
  // Typing alone moves nothing: the button for 70 stays checked until Tab leaves the box and the 1
  // is taken over.
  EXPECT_TRUE(the<QRadioButton>("optFlag3").isChecked());
  press(Qt::Key_Tab);
  EXPECT_TRUE(the<QRadioButton>("optFlag4").isChecked());
  EXPECT_TRUE(the<QLabel>("lblStrengthDescFlag").text().startsWith("Exclusively"));

  type("txtMsgModThreshold", "99");
  // Up first takes the typed 99 and then goes one step further, which gives 100.
  press(Qt::Key_Up);
  EXPECT_EQ(slider.value(), 100);
}

TEST_F(OptionsWindowTest, ABadBoxGivesOneMessageAndKeepsTheFocus) {
  open();
  show("RBLExpert");
  type("txtMinRBLThreshold", "also");
  type("txtMaxRBLIPs", "1e6");
  // Leaves the box once by Tab and once by OK. Both boxes hold bad text, yet each way may bring
  // just one message. The focus check at the end of the first round also makes sure that the
  // second starts from the same box.
  for (const auto& leave :
       std::vector<std::function<void()>>{[this] { press(Qt::Key_Tab); }, [this] { click("cmdOK2"); }}) {
    messages_.clear();
    leave();
    EXPECT_THAT(messages_, ElementsAre("Tolvane Anti-Spam: Please enter a numeric value."));
    EXPECT_EQ(focused(), "txtMaxRBLIPs");
    EXPECT_TRUE(window_->isVisible() && the("cmdOK").isEnabled());
  }
  messages_.clear();
  click("cmdCancel");
  EXPECT_THAT(messages_, IsEmpty());
}

TEST_F(OptionsWindowTest, ASaveShowsThePageOfTheBoxThatItRefuses) {
  // Comes after the 1110 that open() writes, and the test relies on this later line being the one
  // that counts.
  open("listen_port = none");
  show("SPF");
  // Gives Apply something to save. The box that is refused is on another page, so the window has
  // to change pages to reach it.
  press(Qt::Key_Space);
  click("cmdOK");
  EXPECT_THAT(messages_, ElementsAre("Inbound Listening Port: Please enter a numeric value."));
  EXPECT_EQ(focused(), "txtInPort");
}

TEST_F(OptionsWindowTest, AGroupIsCheckedWhenAllItsCharsetsAre) {
  open("blocked_charset_list = tis-620");
  show("BlockedCharset");
  auto& charsets = the<QTreeWidget>("tvCharsets");
  // MatchRecursive alone compares whole names, so "koi8" does not find "koi8-r".
  const auto item = [&](const char* name) { return charsets.findItems(name, Qt::MatchRecursive).at(0); };
  const auto checked = [&] {
    std::vector<std::string> names;
    for (QTreeWidgetItemIterator each(&charsets, QTreeWidgetItemIterator::Checked); *each; ++each)
      names.push_back((*each)->text(0).toStdString());
    return names;
  };
  EXPECT_THAT(checked(), ElementsAre("Thai", "tis-620"));
  item("Cyrillic")->setCheckState(0, Qt::Checked);
  // Checking Cyrillic checked its charsets. Taking koi8 out unchecks the group but leaves koi8-r,
  // the one name that remains once Thai is cleared too.
  item("koi8")->setCheckState(0, Qt::Unchecked);
  item("Thai")->setCheckState(0, Qt::Unchecked);
  EXPECT_THAT(checked(), ElementsAre("koi8-r"));
  click("cmdBlockCharsetsCheckAll");
  click("cmdBlockedCharsetReset");
  // Reset returns to the charsets of the file, and neither to an empty list nor to the state
  // before everything was checked.
  EXPECT_THAT(checked(), ElementsAre("Thai", "tis-620"));
}

TEST_F(OptionsWindowTest, ASenderPageFollowsItsFileAndItsSelection) {
  open();
  show("IgnoredSenders");
  // The page was built before this file was written, so the new names show only if returning to
  // the page makes it look again.
  write("conf/quellexignored.txt", "a\nb\n");
  show("ApprovedSenders");
  click("cmdEditApproved");
  EXPECT_THAT(messages_, ElementsAre("Tolvane Anti-Spam: Please select an address to edit"));

  show("IgnoredSenders");
  auto& list = the<QListView>("lstIgnoredSenders");
  // The rows need not be there as soon as the page is shown, so the test waits for them.
  ASSERT_TRUE(eventually([&] { return list.model()->rowCount() == 2; }));
  EXPECT_FALSE(the("cmdDeleteIgnoredSender").isEnabled());
  list.setCurrentIndex(list.model()->index(1, 0));
  click("cmdDeleteIgnoredSender");
  // Row 1 is "b". What is left is written with CRLF, though the test wrote bare line feeds.
  EXPECT_EQ(read("conf/quellexignored.txt"), "a\r\n");
}

TEST_F(OptionsWindowTest, ChoosingTheEntryThatStandsInWritesIt) {
  open("ruleupdate = 7200");
  show("RuleUpdate");
  // Choosing the entry that is shown already emits activated but no currentIndexChanged, and that
  // is the case played here. Entry 0 stands for 900, which must replace the 7200.
  emit the<QComboBox>("cmbRuleUpdFreq").activated(0);
  click("cmdOK");
  EXPECT_THAT(read("conf/quellex.conf"), HasSubstr("ruleupdate = 900\n"));
}

TEST_F(OptionsWindowTest, WhatNeedsAWebHostSaysSoWhileNoneIsNamed) {
  open();
  for (const char* item : {"mnuUpdates", "mnuReportBugs"}) {
    messages_.clear();
    the<QAction>(item).trigger();
    EXPECT_THAT(messages_, testing::ElementsAre(testing::HasSubstr("Nobody has named a web server"))) << item;
  }
}

TEST_F(OptionsWindowTest, TheReleaseNoticeCanBeSilenced) {
  open();
  auto* notice = new frmNewRelease(*session_, window_);
  notice->SetVersion("6.0.9");
  notice->show();
  the<QCheckBox>("chkIgnore").click();
  // Searched from the notice, since the() starts at the options window, whose Apply button is
  // called cmdOK too.
  EXPECT_FALSE(notice->findChild<QPushButton*>("cmdOK")->isEnabled());
  QTest::keyClick(notice, Qt::Key_Return);
  EXPECT_THAT(read("conf/quellex.conf"), testing::ContainsRegex("last_upgrade_notification ?= ?6.0.9"));
}

}  // namespace
}  // namespace Quellex::admin
