#include "gui/boxsweep/scan/scan_run.h"

#include <gmock/gmock.h>

#include <cstring>
#include <map>

#include "engine/base/log.h"
#include "engine/base/text.h"
#include "gui/common/reg_op.h"
#include "gui/common/test_support.h"
#include "tools/qxfolders/store_writer.h"

namespace Quellex {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;

constexpr const char* kOldStore = "0000000000000000";  // of the time before stores had an identity
constexpr const char* kMailSettings = R"(HKCU\Identities\{1}\Software\Microsoft\Outlook Express\5.0)";

// Keeps what it is told. Its totals count all lessons that have reached its "disk".
struct RecordingEngine : EngineCalls {
  RecordingEngine() {
    constructor = [this](auto, auto) {
      options.clear();
      return ++starts, unsaved = 0, exists ? this : nullptr;
    };
    initialize = [this](auto) { return initialises; };
    destructor = [this](auto) {
      if (saves) saved += unsaved;
      if (!savesWords) lostWords += unsaved;
      if (complains) alarm(listener, ("no room. " + std::string(kLessonsNotSaved)).c_str());
      return 0;
    };
    setAlarmCallback = [this](auto, auto function, void* data) {
      return alarm = function, listener = data, 0;
    };
    setOption = [this](auto, const char* name, const char* value) { return options[name] = value, 0; };
    getOption = [this](auto, std::string_view name, char* text, auto) {
      const int total = saved + unsaved - (name.starts_with("word") ? lostWords : 0);
      return std::strcpy(text, counts ? intToString(total).c_str() : "auto"), 0;
    };
    getHistoryState = [this](auto, int ofWords, char* text, auto) {
      const bool off = options.contains(ofWords ? "enable_word_training" : "enable_rules");
      return std::strcpy(text, off ? "off" : (ofWords ? words : rules).c_str()), 0;
    };
    addMessage2 = [this](auto, const char* text, int weight, auto) {
      ++unsaved;
      afterLesson();
      const char* only = options.contains("enable_rules")           ? " words"
                         : options.contains("enable_word_training") ? " rules"
                                                                    : "";
      return note(text + (" " + intToString(weight)) + only);
    };
    addSpamAddrTo = [this](auto, const char* address, auto, auto) {
      return note(std::string("to ") + address);
    };
    addSpamAddrFrom = [this](auto, const char* address, auto, auto) {
      return note(std::string("from ") + address);
    };
    getSpamAddrFrom = [](auto, std::string_view address, int* offset) {
      return *offset = address == "known@a.test", 0;
    };
  }
  int note(const std::string& call) { return calls.push_back(call), QX_ERR_NULL_HANDLE; }

  bool exists = true, saves = true, savesWords = true, complains = false, counts = true;
  int initialises = QX_OK;
  std::function<void()> afterLesson = [] {};

  std::vector<std::string> calls;
  std::map<std::string, std::string> options;
  std::string words = kOldStore, rules = kOldStore;  // the states of the histories
  int starts = 0, saved = 0, unsaved = 0, lostWords = 0;
  void (*alarm)(void*, const char*) = nullptr;
  void* listener = nullptr;
};

class Scan : public InstallFolderTest {
 protected:
  struct Mail {
    std::string text, senders = "", recipients = "";
    int64_t hoursOld = 100;
  };

  void SetUp() override {
    InstallFolderTest::SetUp();
    write("conf/quellex.conf", "oe_block_folder = Junk\noe_approve_folder = Good\n");
    platform::SettingsKey("HKCU\\Identities").writeText("Last User ID", "{1}");
    platform::SettingsKey(kMailSettings).writeText("Store Root", pathOf("conf\\.."));
    StoreWriter list(pathOf("folders.dbx"), StoreWriter::Kind::folders);
    uint32_t id = 0;
    for (const std::string name : {"Inbox", "Sent Items", "Junk", "Good"}) {
      list.addFolder(++id, name, name + " (1).dbx");
      folder(name + " (1)", {});
    }
    list.commit();
  }

  // The reader takes the last one first.
  void folder(const std::string& name, const std::vector<Mail>& mails) {
    StoreWriter store(pathOf(name + ".dbx"), StoreWriter::Kind::messages);
    uint32_t id = 0;
    for (const Mail& mail : mails) {
      store.addMessage(++id, {mail.senders, mail.recipients, std::time(nullptr) - 3600 * mail.hoursOld},
                       mail.text);
    }
    store.commit();
  }

  // Gives the engine's lessons.
  std::vector<std::string> scan(std::stop_token stop = {}) {
    lines_.clear();
    runScan(
        engine_, [this](const std::string& line) { lines_.push_back(line); }, stop);
    EXPECT_EQ(lines_.back(), "Outlook Express scan finished.");
    return std::exchange(engine_.calls, {});
  }

  static std::string stored(const char* name) { return textOf(RegOp::product().Value(name)); }

  RecordingEngine engine_;
  std::vector<std::string> lines_;
};

TEST_F(Scan, EveryMessageIsLearntOnce) {
  write("conf/quellexignored.txt", "@example.com\n");
  write("conf/blocked_senders", "bad.test\n");
  platform::SettingsKey(kMailSettings + std::string(R"(\Block Senders\Mail\Criteria\1)"))
      .writeText("Value", "<Worse.Test>");
  platform::SettingsKey(kMailSettings + std::string(R"(\Block Senders\Mail\Criteria\2)")).create();
  folder("Inbox (1)", {{"old", "new@a.test; known@a.test", "", 26},
                       {"young", "a@a.test", "", 23},
                       {"undated", "", "", -300'000'000}});
  folder("Sent Items (1)", {{"letter", "me@a.test", "b@a.test;C@a.test"}});
  folder("Good (1)", {{"wanted", "ann@a.test"}, {"", "ann@a.test;bob@x.bad.test"}});
  folder("Junk (1)", {{"spam", "<Bob@Mail.Example.COM>"}, {"more", "eve@spam.test;ann@a.test;com;@b;a b@c"}});

  EXPECT_THAT(scan(), ElementsAre("from new@a.test", "old -100", "to b@a.test", "to c@a.test", "letter -120",
                                  "to ann@a.test", "to bob@x.bad.test", " -200", "to ann@a.test",
                                  "wanted -200", "more 200", "spam 200"));
  EXPECT_THAT(lines_, ElementsAre("Importing Outlook Express block list ...", "Scanning Inbox ...",
                                  "Scanning Sent Items ...", "Scanning approve folder ...",
                                  "Approved addresses added : 2",
                                  "Still on the blocked list : bob@x.bad.test", "Scanning block folder ...",
                                  "Blocked addresses added : 6", "Still on the approved list : ann@a.test",
                                  "Unable to open approve folder.", testing::_));
  EXPECT_EQ(read("conf/approved_senders"), "ann@a.test\r\n");
  EXPECT_EQ(read("conf/blocked_senders"), "bad.test\r\neve@spam.test\r\nworse.test\r\n");
  EXPECT_EQ(read("conf/oeinbox") + read("conf/oeblocked"), "1\r\n1\r\n2\r\n");
  EXPECT_THAT(read("console.txt"), HasSubstr("PreviousFrom() Error 13 : The message 3 has no date"));
  EXPECT_EQ(stored("oe_scan_block") + " " + stored("spam_training"), "6 6");

  engine_.starts = 0;
  EXPECT_THAT(scan(), IsEmpty());
  EXPECT_EQ(engine_.starts, 1);
  EXPECT_EQ(stored("oe_scan_block"), "0");
}

TEST_F(Scan, IdFilesAndSwitches) {
  write("conf/oeblocked", "2\nrubbish\n");
  write("conf/oesent", "7\r\n");
  RegOp::product().Value("OEScanInbox", " 1");
  folder("Inbox (1)", {{"old"}});
  folder("Junk (1)", {{"one"}, {"two"}});
  folder("Good (1)", {{"wanted"}});
  folder("Good", {});
  EXPECT_THAT(scan(), ElementsAre("wanted -200", "one 200"));
  EXPECT_EQ(read("conf/oeblocked"), "1\r\n2\r\n");
  EXPECT_EQ(read("conf/oesent"), "") << "its folder is empty";
  EXPECT_EQ(read("conf/oeapproved"), "1\r\n") << "the second approve pass met another, empty file";
  EXPECT_THAT(read("console.txt"), HasSubstr("rubbish"));
}

TEST_F(Scan, AStoreGetsTheLessonsThatItLacksAndNoOtherTwice) {
  std::string &words = engine_.words, &rules = engine_.rules;
  const std::vector<Mail> mails = {{"one", "eve@b.test"}, {"two", "eve@b.test"}};
  write("conf/oeblocked", "1\r\n");
  folder("Junk (1)", mails);
  EXPECT_THAT(scan(), ElementsAre("two 200"));
  write("conf/blocked_senders", "");  // the user has taken her off

  words = "new";
  engine_.afterLesson = [&] { words = "w2"; };
  EXPECT_THAT(scan(), ElementsAre("two 200 words", "one 200 words"));
  engine_.afterLesson = [] {};
  EXPECT_THAT(scan(), IsEmpty());
  rules = "r2";
  EXPECT_THAT(scan(), ElementsAre("two 200 rules", "one 200 rules"));
  words = "w3", rules = "r3";
  EXPECT_THAT(scan(), ElementsAre("two 200 words", "one 200 words", "two 200 rules", "one 200 rules"));
  EXPECT_EQ(read("conf/blocked_senders"), "");
  EXPECT_EQ(read("conf/oeblocked"), "1\r\n2\r\n");

  // While a switch is off nothing is repeated, and afterwards only what it missed.
  words = rules = "off";
  folder("Junk (1)", {{"one"}, {"two"}, {"three"}});
  EXPECT_THAT(scan(), ElementsAre("three 200"));
  EXPECT_THAT(scan(), IsEmpty());
  words = "w3";
  EXPECT_THAT(scan(), ElementsAre("three 200 words"));

  // Another folder in this one's place empties the id file, but the stores still hold the lessons.
  rules = "r3";
  folder("Junk (1)", {});
  EXPECT_THAT(scan(), IsEmpty());
  EXPECT_EQ(read("conf/oeblocked"), "");
  folder("Junk (1)", mails);
  EXPECT_THAT(scan(), IsEmpty());
}

TEST_F(Scan, AnEmptyFolderTakesNoNoteOfAnOlderInstallationAway) {
  write("conf/oeblocked", "1\r\n");
  EXPECT_THAT(scan(), IsEmpty());
  EXPECT_EQ(read("conf/oeblocked"), "");
  folder("Junk (1)", {{"one"}});
  EXPECT_THAT(scan(), IsEmpty());
}

TEST_F(Scan, NothingIsRecordedThatWasNotSaved) {
  folder("Good (1)", {{"wanted", "ann@a.test"}});
  folder("Junk (1)", {{"spam", "eve@b.test"}});
  const std::pair<std::function<void()>, const char*> mishaps[] = {
      {[&] { engine_.exists = false; }, "could not be created"},
      {[&] { engine_.exists = true, engine_.initialises = 1008; }, "could not be initialised: error 1008"},
      {[&] { engine_.initialises = 0, engine_.saves = false; }, "could not be saved"},
      {[&] { engine_.counts = false, engine_.complains = true; }, "no room"}};
  for (const auto& [strike, logged] : mishaps) {
    strike();
    RegOp::product().Value("ham_training", 77);
    EXPECT_THAT(scan(), Not(testing::Contains("spam 200"))) << logged;
    EXPECT_EQ(read("conf/oeapproved") + read("conf/approved_senders"), "(missing)(missing)") << logged;
    EXPECT_THAT(read("console.txt"), HasSubstr(logged));
  }
  EXPECT_EQ(stored("ham_training"), "77") << "\"auto\" is no total";
}

TEST_F(Scan, AStoreWithoutRoomGetsItsLessonsLaterAndTheOtherNoneTwice) {
  folder("Junk (1)", {{"spam", "eve@b.test"}});
  engine_.savesWords = false;
  EXPECT_THAT(scan(), ElementsAre("spam 200"));
  EXPECT_THAT(lines_, testing::Contains("What was learnt could not be saved."));
  EXPECT_THAT(scan(), ElementsAre("spam 200 words"));
  engine_.savesWords = true;
  EXPECT_THAT(scan(), ElementsAre("spam 200 words"));
  EXPECT_THAT(scan(), IsEmpty());
  EXPECT_EQ(read("conf/blocked_senders"), "eve@b.test\r\n");
}

TEST_F(Scan, AListThatCannotBeReadStopsThePassBeforeItsFirstLesson) {
  folder("Junk (1)", {{"spam", "eve@b.test"}});
  platform::createFolders(pathOf("conf/quellexignored.txt"));
  EXPECT_THAT(scan(), IsEmpty());
  EXPECT_THAT(read("console.txt"), HasSubstr("ScanUncaughtSpam() Error "));
}

TEST_F(Scan, LargeFoldersGoInBatches) {
  folder("Junk (1)", std::vector<Mail>(70'000, {"spam", "eve@b.test"}));
  size_t recordedEarly = 0;
  engine_.afterLesson = [&] {
    if (engine_.saved + engine_.unsaved == 5'001)
      recordedEarly = std::ranges::count(read("conf/oeblocked"), '\n');
  };
  EXPECT_EQ(scan().size(), 70'000u);
  EXPECT_EQ(recordedEarly, 5'000u);
  EXPECT_EQ(engine_.starts, 15);
  EXPECT_THAT(scan(), IsEmpty());
}

TEST_F(Scan, AfterAChangeOfTheFolderOrAStopTheNextRunGoesOn) {
  const std::vector<Mail> mails = {{"one"}, {"two"}, {"three"}};
  folder("Junk (1)", mails);
  engine_.afterLesson = [&] { folder("Junk (1)", mails); };
  EXPECT_THAT(scan(), ElementsAre("three 200"));
  std::stop_source stop;
  engine_.afterLesson = [&] { stop.request_stop(); };
  EXPECT_THAT(scan(stop.get_token()), ElementsAre("two 200"));
  EXPECT_THAT(scan(), ElementsAre("one 200"));
}

TEST_F(Scan, SettingsReachTheEngineAndThePasswordNoLog) {
  write("conf/quellex.conf",
        "dbg_verbose_level = 8\nuse_proxy_server = Yes\nproxy_host = h:1\nproxy_userpwd = pat:0808\n");
  RegOp::product().Value("scan_limit", 2048);
  scan();
  EXPECT_EQ(engine_.options["proxy_host"] + " " + engine_.options["proxy_userpwd"], "h:1 pat:p%");
  EXPECT_EQ(engine_.options["offsetdir"], pathOf("conf"));
  EXPECT_THAT(read("console.txt"), AllOf(HasSubstr("InitializeObjects() Error 6"),
                                         HasSubstr("Processed Inbox"), Not(HasSubstr("pat:"))));

  write(
      "conf/quellex.conf",
      "dbg_verbose_level = much\nuse_proxy_server = No  # mine\nproxy_host = h:1\nproxy_userpwd = pat:08\n");
  scan();
  EXPECT_EQ(engine_.options["proxy_host"] + engine_.options["proxy_userpwd"], "");
}

}  // namespace
}  // namespace Quellex
