/*
 * Runs the widgets on a QApplication and checks what a user would get: results of background jobs,
 * answers of modal boxes, cleaned line edits and the page the help window shows. Where a call
 * blocks, the key press is queued beforehand; elsewhere keys, signals and text go straight to the
 * widgets. The help tests share a small help folder written in SetUp and compare messages through
 * user_.texts, which grows over a test, so the order of the calls matters.
 */
#include <QListWidget>
#include <QMessageBox>
#include <QTest>
#include <QTextBrowser>
#include <QTimer>
#include <QToolTip>
#include <condition_variable>

#include "gmock/gmock.h"
#include "gui/widgets/html_help.h"
#include "gui/widgets/icons.h"
#include "gui/widgets/message_boxes.h"
#include "gui/widgets/stored_text.h"
#include "gui/widgets/test_support.h"
#include "gui/widgets/worker.h"

namespace Quellex {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

TEST_F(WidgetTest, AWaitingJobHoldsUpNoOtherAndEndsWithTheWorker) {
  QObject receiver;
  std::vector<int> results;
  const auto keep = [&](int result) { results.push_back(result); };
  {
    Worker worker;
    worker.run(
        [](std::stop_token stop) {
          std::mutex mutex;
          std::unique_lock lock(mutex);
          // The predicate never holds, so only the stop request from the worker's destructor ends
          // this wait.
          std::condition_variable_any().wait(lock, stop, [] { return false; });
          return 1;
        },
        &receiver, keep);
    // The receiver dies at the end of this statement. Even if the job is done sooner, its end is
    // queued for this thread and handled later, so 2 must not arrive.
    worker.run([](std::stop_token) { return 2; }, std::make_unique<QObject>().get(), keep);
    worker.run([](std::stop_token) { return 3; }, &receiver, keep);
    EXPECT_TRUE(eventually([&] { return !results.empty(); }));
  }
  // Would deliver a result that the first job queued while it was being stopped; 1 must be missing
  // all the same.
  QApplication::processEvents();
  EXPECT_THAT(results, ElementsAre(3));
}

TEST_F(WidgetTest, EnterAnswersYesAndEscapeNo) {
  for (const Answers answers : {Answers::yesNo, Answers::okCancel}) {
    for (const Qt::Key key : {Qt::Key_Return, Qt::Key_Escape}) {
      // askUser blocks in the box's own event loop, so the key press is queued first and runs once
      // the box is up.
      QTimer::singleShot(0, [key] {
        auto* box = qobject_cast<QMessageBox*>(QApplication::activeModalWidget());
        EXPECT_EQ(box->textFormat(), Qt::PlainText);
        QTest::keyClick(box, key);
      });
      EXPECT_EQ(askUser("<b>Sure?", answers), key == Qt::Key_Return);
    }
  }
}

TEST_F(WidgetTest, ABoxTakesOnlyWhatCanBeStored) {
  QLineEdit box;
  acceptOnlyStoredText(box);
  // The emoji is two UTF-16 units, and each is judged and dropped by itself.
  box.insert("é€?я😀\u0081b");
  EXPECT_EQ(box.text().toStdString(), "é€?b");
  box.setText("mu\u0308ller");
  EXPECT_EQ(box.text().toStdString(), "müller");
  // The tab and the two special spaces become blanks. The three characters after "e" are no blanks
  // and vanish, and so does the closing line end.
  box.setText("a\rb\tc\u00A0d\u202Fe\u200B\u00AD\uFEFF\r\n");
  EXPECT_EQ(box.text().toStdString(), "a b c d e");
  // Replaces the validator set above, which the box still owns as its parent.
  acceptSender(box);
  // The inner "\r\n" gives two blanks, one for each character.
  box.setText("я😀\r\nb@x\n");
  EXPECT_EQ(box.text().toStdString(), "я😀  b@x");
  box.setText("From: Ève <e@x>\r\nTo: me@y\r\n");
  EXPECT_EQ(box.text().toStdString(), "From: Ève <e@x>");
}

TEST_F(WidgetTest, ThePicturesAreCompiledIn) {
  for (const char* name : {"product", "admin", "logo"}) EXPECT_FALSE(icon(name).pixmap(16).isNull()) << name;
}

class HelpTest : public WidgetTest {
 protected:
  void SetUp() override {
    WidgetTest::SetUp();
    platform::createFolders(pathOf(kHelp));
    // Lists z.html alone, yet the tests expect a.html to have an entry in the contents as well.
    write(kHelp + "/contents.txt", "z.html\n");
    write(kHelp + "/z.html", "<title>First</title><p>Welcome <a href=\"a.html#deep\">on</a>");
    write(kHelp + "/a.html", "<title>Second</title><p><a name=\"deep\"></a>Thresholds");
    write(kHelp + "/tips.txt", ".topic 1\nOne\n.topic 12\nTwelve\n");
  }

  template <class Widget>
  Widget& part() {
    // Needs an open help window, because the handle is null once it has been closed.
    return *help_.HHWndHandle()->findChild<Widget*>();
  }
  std::string shown() {
    const QUrl source = part<QTextBrowser>().source();
    // Title and fragment in one string; trimming takes off the blank when there is no fragment, as
    // in "First".
    return (part<QListWidget>().currentItem()->text() + ' ' + source.fragment()).trimmed().toStdString();
  }

  const std::string kHelp = "help_desktop_plenar.chm";
  HTMLHelp help_{user_};
};

TEST_F(HelpTest, TheContentsFollowThePage) {
  help_.showTopic("a.html#deep");
  EXPECT_EQ(shown(), "Second deep");
  // A path that leads out of the help folder must end at the first page.
  help_.showTopic("../../etc/passwd");
  EXPECT_EQ(shown(), "First");
  Q_EMIT part<QTextBrowser>().anchorClicked(QUrl("a.html#deep"));
  EXPECT_EQ(shown(), "Second deep");
  // The search ignores case: "welcome" finds "Welcome" in the text of z.html.
  part<QLineEdit>().setText("welcome");
  EXPECT_EQ(shown(), "First");
  EXPECT_THAT(user_.texts, IsEmpty());

  QTest::keyClick(help_.HHWndHandle(), Qt::Key_Escape);
  EXPECT_EQ(help_.HHWndHandle(), nullptr);
  EXPECT_EQ(help_.HHWndHandle(), nullptr);
  EXPECT_THAT(user_.texts, ElementsAre("The last HTML Help window opened has been closed.",
                                       "No HTML Help window handle to retrieve."));
}

TEST_F(HelpTest, LookupsAndPopupsReadTheHelpFile) {
  help_.CHMFile = kHelp;
  // Keywords are parted by semicolons. The unknown one is passed over, and the other is found in
  // "Thresholds" despite its case.
  help_.HHKeyword = "absent; THRESHOLD";
  help_.HHDisplayKeyword();
  EXPECT_EQ(shown(), "Second");
  help_.HHALink = "deep";
  help_.HHDisplayALink();
  EXPECT_EQ(shown(), "Second deep");
  help_.HHALink = "absent";
  // What the user is told when the link leads nowhere.
  help_.HHMsgText = "Nothing";
  help_.HHDisplayALink();
  EXPECT_THAT(user_.texts, ElementsAre("Nothing"));

  help_.HHPopupType = HTMLHelp::popupFromFile;
  help_.HHPopupFile = "tips.txt";
  help_.HHPopupID = 1;
  help_.HHDisplayPopup();
  EXPECT_THAT(QToolTip::text().toStdString(), HasSubstr(">One<"));
}

TEST_F(HelpTest, ABareNameIsCompletedAndWhatIsMissingIsTold) {
  platform::createFolders(pathOf("conf/other.CHM"));
  // Registering the full path is what lets the bare name be completed below.
  help_.HHRegister(pathOf("conf/other.CHM"));
  std::string name = "other.CHM";
  EXPECT_TRUE(help_.EnsureFileExists(name));
  EXPECT_EQ(name, pathOf("conf/other.CHM"));
  // From here on the bare name no longer leads to the conf folder, as the path in the first
  // message shows.
  help_.HHUnRegister(name);
  for (const char* file : {"other.CHM", "other.txt"}) {
    help_.CHMFile = file;
    help_.HHDisplayContents();
  }
  EXPECT_THAT(user_.texts, ElementsAre(HasSubstr("The file " + pathOf("other.CHM") + " does not exist.\n"),
                                       "other.txt is not a valid HTML Help file."));
  EXPECT_FALSE(help_.HHVerifyMinConfig(15, 256));
  EXPECT_EQ(user_.texts.back(), "Shdocvw.dll is not registered.  Please install Internet Explorer.");
}

}  // namespace
}  // namespace Quellex
