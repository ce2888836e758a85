#include "gui/boxsweep/scan/scan_run.h"

#include <gmock/gmock.h>

#include <cstring>
#include <map>
#include <random>
#include <set>

#include "apps/common/sender_lists.h"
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

constexpr int kInboxWeight = -100;
constexpr const char* kMailSettings = R"(HKCU\Identities\{1}\Software\Microsoft\Outlook Express\5.0)";

// Has two learning stores, which take each lesson once, and keeps what it is told. Words learn nothing from
// Inbox.
struct RecordingEngine : EngineCalls {
  using Store = std::set<LessonKey>;

  RecordingEngine() {
    constructor = [this](auto, auto) {
      options.clear();
      return ++starts, exists ? this : nullptr;
    };
    initialize = [this](auto) { return initialises; };
    destructor = [this](auto) {
      if (complains) alarm(listener, ("no room. " + std::string(kLessonsNotSaved)).c_str());
      return 0;
    };
    setAlarmCallback = [this](auto, auto function, void* data) {
      return alarm = function, listener = data, 0;
    };
    setOption = [this](auto, const char* name, const char* value) { return options[name] = value, 0; };
    getOption = [this](auto, auto, char* text, auto) {
      return std::strcpy(text, counts ? intToString(lessons).c_str() : "auto"), 0;
    };
    lacksLesson = [this](auto, LessonKey lesson, int weight) {
      return int{(learnsWords && weight != kInboxWeight && !words.contains(lesson)) ||
                 !rules.contains(lesson)};
    };
    addLesson = [this](auto, LessonKey lesson, std::string text, int weight, std::string addresses,
                       int asSenders) {
      ++lessons;
      text += " " + intToString(weight);
      if (!addresses.empty()) text += (asSenders ? " from " : " to ") + addresses;
      const bool isNewRule = rules.insert(lesson).second;
      const bool isNewWord =
          learnsWords && (weight == kInboxWeight ? isNewRule : words.insert(lesson).second);
      if (isNewWord != isNewRule) text += isNewWord ? " words" : " rules";
      calls.push_back(text);
      afterLesson();
      return QX_ERR_NULL_HANDLE;
    };
    takeOverLesson = [this](auto, LessonKey lesson, LessonKey known) {
      for (Store* store : {&words, &rules}) {
        if (store->contains(known)) store->insert(lesson);
      }
      return 0;
    };
    forgetLesson = [this](auto, LessonKey lesson) { return words.erase(lesson), rules.erase(lesson), 0; };
    hasLostStore = [](auto) { return 0; };
  }

  bool exists = true, learnsWords = true, complains = false, counts = true;
  int initialises = QX_OK;
  std::function<void()> afterLesson = [] {};

  std::vector<std::string> calls;
  std::map<std::string, std::string> options;
  Store words, rules;
  int starts = 0, lessons = 0;
  void (*alarm)(void*, const char*) = nullptr;
  void* listener = nullptr;
};

class Scan : public InstallFolderTest {
 protected:
  struct Mail {
    std::string text, senders = "", recipients = "";
    int64_t hoursOld = 100;
    std::string id = "";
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
      const int64_t date = std::time(nullptr) - 3600 * mail.hoursOld;
      store.addMessage(++id, {mail.senders, mail.recipients, date, mail.id}, mail.text);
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
  folder("Junk (1)", {{"spam", "<Bob@Mail.Example.COM>"},
                      {"more", "eve@spam.test;ann@a.test;com;@b;a b@c;b@a.test,c@d"}});

  EXPECT_THAT(scan(), ElementsAre("old -100 from new@a.test;known@a.test", "letter -120 to b@a.test;c@a.test",
                                  " -200 to ann@a.test;bob@x.bad.test", "wanted -200 to ann@a.test",
                                  "more 200", "spam 200"));
  EXPECT_THAT(lines_, ElementsAre("Importing Outlook Express block list ...", "Scanning Inbox ...",
                                  "Scanning Sent Items ...", "Scanning approve folder ...",
                                  "Approved addresses added : 2",
                                  "Still on the blocked list : bob@x.bad.test", "Scanning block folder ...",
                                  "Blocked addresses added : 7", "Still on the approved list : ann@a.test",
                                  "Unable to open approve folder.", testing::_));
  EXPECT_EQ(read("conf/approved_senders"), "ann@a.test\r\n");
  EXPECT_EQ(read("conf/blocked_senders"), "bad.test\r\neve@spam.test\r\nworse.test\r\n");
  EXPECT_EQ(read("conf/oeinbox") + read("conf/oeblocked"), "1\r\n1\r\n2\r\n");
  EXPECT_THAT(read("console.txt"), HasSubstr("PreviousFrom() Error 13 : The message 3 has no date"));
  EXPECT_EQ(stored("oe_scan_block") + " " + stored("spam_training"), "7 6");

  engine_.starts = 0;
  EXPECT_THAT(scan(), IsEmpty());
  EXPECT_EQ(engine_.starts, 1);
  EXPECT_EQ(stored("oe_scan_block"), "0");
}

TEST_F(Scan, ASpammerWhoseAddressLooksLikeAFriendsIsBlockedAlone) {
  const std::vector<std::string> spammers = {
      "eve\u00A0ann@friend.test", "an\u00ADn@friend.test",  "ann@friend\u00A0.test", "//ann@friend.test",
      "#ann@friend.test",         "mailto:ann@friend.test", "'ann@friend.test'",     "ann@'shop.test'"};
  write("conf/approved_senders", "ann@friend.test\n#ann@friend.test\nshop.test\n");
  const std::string blockedInMail = kMailSettings + std::string(R"(\Block Senders\Mail\Criteria\)");
  platform::SettingsKey(blockedInMail + "1").writeText("Value", "'bob@friend.test'");
  platform::SettingsKey(blockedInMail + "2").writeText("Value", "eve,bob@friend.test");
  platform::SettingsKey(blockedInMail + "3").writeText("Value", "\"ann@friend.test\" <eve@spam.test>");
  platform::SettingsKey(blockedInMail + "4").writeText("Value", "eve<@provider.test");
  std::string senders;
  joinStrings(senders, spammers, ";");
  folder("Junk (1)", {{"spam", senders}});
  scan();
  SenderLists lists;
  lists.load(pathOf("conf"));
  for (const std::string& spammer : spammers)
    EXPECT_EQ(lists.check({spammer}), SenderLists::Verdict::blocked) << spammer;
  EXPECT_EQ(lists.check({"ann@friend.test"}), SenderLists::Verdict::approved);
  EXPECT_EQ(lists.check({"'bob@friend.test'"}), SenderLists::Verdict::blocked);
  EXPECT_EQ(lists.check({"bob@friend.test"}), SenderLists::Verdict::none);
  EXPECT_EQ(lists.check({"eve@spam.test"}), SenderLists::Verdict::blocked);
  EXPECT_EQ(lists.check({"carl@provider.test"}), SenderLists::Verdict::none);
}

TEST_F(Scan, AnIdOfAsManyLettersAsADigestIsNone) {
  folder("Junk (1)", {{.text = "one", .id = "<1234567890123456789012@a.test>x"},
                      {.text = "two", .id = "<2234567890123456789012@a.test>x"}});
  EXPECT_THAT(scan(), ElementsAre("two 200", "one 200"));
}

TEST_F(Scan, IdFilesAndSwitches) {
  write("conf/oeblocked", "2\nrubbish\n");
  write("conf/oesent", "7\r\n");
  RegOp::product().Value("OEScanInbox", " 1");
  folder("Inbox (1)", {{"old"}});
  folder("Junk (1)", {{"one"}, {"two"}});
  folder("Good (1)", {{"wanted"}});
  folder("Good", {});
  EXPECT_THAT(scan(), ElementsAre("wanted -200", "two 200", "one 200"))
      << "whoever was listed may be new to the engine";
  EXPECT_EQ(read("conf/oeblocked"), "1\r\n2\r\n");
  EXPECT_EQ(read("conf/oesent"), "") << "its folder is empty";
  EXPECT_EQ(read("conf/oeapproved"), "1\r\n") << "the second approve pass met another, empty file";
  EXPECT_THAT(read("console.txt"), HasSubstr("rubbish"));
}

TEST_F(Scan, AStoreGetsTheLessonsThatItLacksAndNoOtherTwice) {
  folder("Junk (1)", {{"one", "eve@b.test"}, {"two", "eve@b.test"}});
  EXPECT_EQ(scan().size(), 2u);
  write("conf/blocked_senders", "");  // the user has taken her off

  engine_.words.clear();
  EXPECT_THAT(scan(), ElementsAre("two 200 words", "one 200 words"));
  const auto yesterday = engine_.rules;
  engine_.learnsWords = false;
  folder("Junk (1)", {{"one"}, {"two"}, {"three"}});
  EXPECT_THAT(scan(), ElementsAre("three 200 rules"));
  EXPECT_THAT(scan(), IsEmpty());
  engine_.learnsWords = true;
  EXPECT_THAT(scan(), ElementsAre("three 200 words"));
  engine_.rules = yesterday;
  EXPECT_THAT(scan(), ElementsAre("three 200 rules"));
  EXPECT_EQ(read("conf/blocked_senders"), "");
  EXPECT_EQ(read("conf/oeblocked"), "1\r\n2\r\n3\r\n");
}

TEST_F(Scan, AMessageThatComesBackIsANewLesson) {
  for (const char* name : {"Junk (1)", "Good (1)", "Junk (1)"}) {
    folder("Junk (1)", {});
    folder("Good (1)", {});
    EXPECT_THAT(scan(), IsEmpty()) << "nor is one forgotten that lies nowhere";
    folder(name, {{"moved"}});
    EXPECT_EQ(scan().size(), 1u) << name;
    EXPECT_THAT(scan(), IsEmpty()) << name;
  }
  folder("Good (1)", {{"moved"}});
  EXPECT_THAT(scan(), ElementsAre("moved -200"));
  EXPECT_THAT(scan(), IsEmpty()) << "it lies in both";
}

TEST_F(Scan, ACopyThatGoesAndComesCountsOnce) {
  for (const auto& [stays, goes] : {std::pair{"Inbox (1)", "Good (1)"},
                                    {"Inbox (1)", "Junk (1)"},
                                    {"Sent Items (1)", "Good (1)"},
                                    {"Good (1)", "Junk (1)"}}) {
    const std::vector<Mail> copy = {{std::string(stays) + goes}};
    folder(stays, copy);
    folder(goes, copy);
    EXPECT_EQ(scan().size(), 2u);
    folder(goes, {});
    EXPECT_THAT(scan(), IsEmpty());
    folder(goes, copy);
    EXPECT_THAT(scan(), IsEmpty()) << stays << ", " << goes;
    folder(goes, {});
    folder(stays, {});
  }
}

TEST_F(Scan, AMessageThatMovesDuringAnInterruptedRunIsANewLessonWhenItComesBack) {
  struct Killed {};
  for (const auto& [from, to] : {std::pair{"Junk (1)", "Good (1)"}, {"Good (1)", "Junk (1)"}}) {
    for (const std::string interruption : {"unreadable", "stopped", "killed"}) {
      const std::vector<Mail> message = {{from + interruption}};
      const auto move = [&](const char* source, const char* target) {
        folder(source, {});
        folder(target, message);
      };
      move(to, from);
      EXPECT_EQ(scan().size(), 1u);
      move(from, to);
      std::stop_source stop;
      if (interruption == "unreadable") std::filesystem::remove(pathOf(from + std::string(".dbx")));
      if (interruption == "stopped") engine_.afterLesson = [&] { stop.request_stop(); };
      if (interruption == "killed") engine_.afterLesson = [] { throw Killed(); };
      try {
        scan(stop.get_token());
      } catch (const Killed&) {
        engine_.calls.clear();
      }
      engine_.afterLesson = [] {};
      folder(from, {});
      EXPECT_THAT(scan(), IsEmpty());
      move(to, from);
      EXPECT_EQ(scan().size(), 1u) << from << ", " << interruption;
      folder(from, {});
    }
  }
}

TEST_F(Scan, ACopyThatStaysDuringAnInterruptedRunTeachesNothing) {
  for (const bool isReadable : {true, false}) {
    const std::vector<Mail> message = {{"rescued " + intToString(isReadable)}};
    folder("Good (1)", {});
    folder("Junk (1)", message);
    EXPECT_EQ(scan().size(), 1u);
    folder("Good (1)", message);
    std::stop_source stop;
    if (isReadable) engine_.afterLesson = [&] { stop.request_stop(); };
    if (!isReadable) std::filesystem::remove(pathOf("Junk (1).dbx"));
    EXPECT_EQ(scan(stop.get_token()).size(), 1u);
    engine_.afterLesson = [] {};
    folder("Junk (1)", message);
    EXPECT_THAT(scan(), IsEmpty());
  }
}

TEST_F(Scan, AMessageThatComesBackAfterAnInterruptedRunTeachesAlsoBesideACopyInInbox) {
  const std::vector<Mail> message = {{"copied"}};
  folder("Inbox (1)", message);
  EXPECT_EQ(scan().size(), 1u);
  folder("Junk (1)", message);
  EXPECT_EQ(scan().size(), 1u);
  std::filesystem::remove(pathOf("Junk (1).dbx"));
  folder("Good (1)", message);
  EXPECT_EQ(scan().size(), 1u);
  folder("Good (1)", {});
  folder("Junk (1)", message);
  EXPECT_EQ(scan().size(), 1u);
}

TEST_F(Scan, AMessageTeachesWhereverItComes) {
  const std::vector<std::string> names = {"Inbox (1)", "Good (1)", "Junk (1)"};
  const size_t junk = 2;
  std::mt19937 random(1);
  for (int number = 0; number < 25; ++number) {
    const std::vector<Mail> message = {{intToString(number)}};
    std::set<size_t> places = {0};
    std::string lastLesson, way;
    for (int step = 0; step < 12; ++step) {
      const size_t from = *std::next(places.begin(), random() % places.size());
      const size_t to = random() % names.size();
      const bool comes = !places.contains(to), leavesCopy = random() % 3 == 0;
      if (!leavesCopy) places.erase(from);
      places.insert(to);
      way += names[from] + (leavesCopy ? " copied to " : " moved to ") + names[to] + "\n";

      for (size_t i = 0; i < names.size(); ++i)
        folder(names[i], places.contains(i) ? message : std::vector<Mail>());
      for (const std::string& lesson : scan()) lastLesson = lesson;
      if (!comes) continue;
      EXPECT_EQ(lastLesson.find('-') == lastLesson.npos, to == junk) << way;
    }
  }
}

TEST_F(Scan, WhatAnOlderReleaseHadLearntIsTakenOver) {
  folder("Junk (1)", {{"one"}, {"two"}, {"three"}});
  write("conf/oeblocked", "1\r\n2\r\n");
  write("conf/oeblocked.words", "00000000000000ab\r\n1\r\n2\r\n");
  write("conf/oeblocked.rules", "00000000000000cd\r\n1\r\n");
  engine_.words = {0xab};
  engine_.rules = {0xcd};
  EXPECT_THAT(scan(), ElementsAre("three 200", "two 200 rules"));
  EXPECT_THAT(scan(), IsEmpty());
}

TEST_F(Scan, AMessageThatAnOlderReleaseHadLearntTeachesWhenItMoves) {
  const std::vector<Mail> message = {
      {.text = "moved", .id = std::string(32, 'c') + " " + std::string(32, '8')}};
  const LessonKey number = 0xcccc'cccc'cccc'cccc, olderNumber = 0x8888'8888'8888'8888;
  const LessonKey inGood = 2, inJunk = 3;
  struct Case {
    RecordingEngine::Store learnt;
    std::vector<std::pair<const char*, size_t>> way;  // with the lessons
  };
  for (const Case& it : {Case{{olderNumber + inJunk}, {{"Junk (1)", 0}, {"Good (1)", 1}, {"Junk (1)", 1}}},
                         {{olderNumber + inJunk}, {{"Good (1)", 1}, {"Junk (1)", 1}}},
                         {{number + inGood, number + inJunk}, {{"Junk (1)", 0}, {"Good (1)", 1}}},
                         {{number + inGood, number + inJunk}, {{"Good (1)", 0}, {"Junk (1)", 1}}}}) {
    engine_.words = engine_.rules = it.learnt;
    for (const auto& [name, lessons] : it.way) {
      folder("Junk (1)", {});
      folder("Good (1)", {});
      folder(name, message);
      EXPECT_EQ(scan().size(), lessons) << name;
    }
  }
}

TEST_F(Scan, FailuresOfTheEngineAreTold) {
  folder("Good (1)", {{"wanted", "ann@a.test"}});
  const std::pair<std::function<void()>, const char*> mishaps[] = {
      {[&] { engine_.exists = false; }, "The engine could not be created."},
      {[&] { engine_.exists = true, engine_.initialises = 1008; },
       "The engine could not be initialised: error 1008."},
      {[&] { engine_.initialises = 0, engine_.counts = false, engine_.complains = true; },
       "What was learnt could not be saved."}};
  RegOp::product().Value("ham_training", 77);
  for (const auto& [strike, told] : mishaps) {
    strike();
    EXPECT_EQ(scan().empty(), !engine_.complains) << told;
    EXPECT_THAT(lines_, testing::Contains(told));
    EXPECT_THAT(read("console.txt"), HasSubstr(told));
  }
  EXPECT_EQ(stored("ham_training"), "77") << "\"auto\" is no total";
}

// Whoever can't be listed or noted is tried again, and his message counts once.
TEST_F(Scan, LessonsDontWaitForListsAndIdFiles) {
  folder("Junk (1)", {{"spam", "eve@b.test"}});
  for (const char* name : {"conf/quellexignored.txt", "conf/blocked_senders", "conf/oeblocked"}) {
    engine_.words = engine_.rules = {};
    std::filesystem::remove(pathOf(name));
    platform::createFolders(pathOf(name));
    EXPECT_THAT(scan(), ElementsAre("spam 200")) << name;
    EXPECT_THAT(scan(), IsEmpty()) << name;
    EXPECT_THAT(read("console.txt"), HasSubstr("ScanUncaughtSpam() Error "));
    std::filesystem::remove(pathOf(name));
    EXPECT_EQ(read("conf/blocked_senders"), "(missing)") << name;
  }
  EXPECT_THAT(scan(), IsEmpty());
  EXPECT_EQ(read("conf/blocked_senders") + read("conf/oeblocked"), "eve@b.test\r\n1\r\n");
}

TEST_F(Scan, FoldersMayBeLarge) {
  std::vector<Mail> mails;
  for (int i = 0; i < 33'000; ++i) mails.push_back({"spam " + intToString(i), "eve@b.test"});
  folder("Junk (1)", mails);
  EXPECT_EQ(scan().size(), mails.size());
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
  EXPECT_EQ(engine_.options["enable_word_training"], "yes") << "as in the daemon";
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
