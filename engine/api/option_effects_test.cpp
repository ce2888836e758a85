// What options do, as a program sees it that has only the library.
#include <gmock/gmock.h>

#include <chrono>
#include <filesystem>
#include <functional>
#include <thread>

#include "engine/api/qxcore.h"
#include "engine/base/regex.h"
#include "engine/base/test_folder.h"
#include "engine/update/test_rule_files.h"

namespace Quellex {
namespace {

using namespace std::chrono_literals;
using testing::HasSubstr;

// Ends without the blank line that closes a header, so that a scene can add fields or a body of
// its own.
const std::string kHeader = "From: eve@shop.example\r\nTo: me@home.example\r\nSubject: an offer\r\n";
// The scenes look for words of this text, and their places matter. The first 60 characters of the
// body end after "would ", so a scan of 60 sees "watches" and "nobody" but neither "money" nor
// "zeppelin"; a scan of 5 sees just "Hello". Both links lead to deals.com, which listedLink puts
// on its list.
const std::string kMail =
    kHeader +
    "Content-Type: text/plain; charset=koi8-r\r\n\r\n"
    "Hello, this message tells of watches that nobody else would sell for so little money.\r\n"
    "Look at http://www.deals.com/now and http://www.deals.com/later before the zeppelin leaves.\r\n";

// One header field for one hop. A mail with several has the newest on top, so the first call in a
// chain gives the host that delivered to the own server, and the next one the host below it.
std::string received(const std::string& address, const char* protocol = "ESMTP") {
  return "Received: from host.example.com (host.example.com [" + address + "]) by mx.example.org with " +
         protocol + "; Mon, 14 Dec 2026 07:21:42 +0000\r\n";
}

// Writes the records as an XML-RPC array, one struct for each pair. The pair {"ab", 30} becomes a
// struct with fprint "ab" and the int 30.
std::string offsets(const std::vector<std::pair<std::string, int>>& records) {
  std::string text = "<value><array><data>";
  for (const auto& [fingerprint, offset] : records) {
    text += formatString(
        "<value><struct><member><name>fprint</name><value>%s</value></member>"
        "<member><name>offset</name><value><int>%d</int></value></member></struct></value>\n",
        fingerprint.c_str(), offset);
  }
  return text + "</data></array></value>";
}

// A folder with an engine that starts when it is first needed, and all that was seen of it.
class Trial {
 public:
  // "name=value name=value"; "@" is the folder.
  explicit Trial(std::string options) : options_("dbg_logfile=log " + std::move(options)) {
    // For the options whose value is @/other. It is there in each trial, so both plays start from
    // the same folder.
    std::filesystem::create_directory(folder / "other");
  }
  ~Trial() { stop(); }

  void* engine() {
    // Scenes write their rule files before they first get here, so that the engine finds them at
    // its start. After stop() the next call starts a new engine in the same folder, with the
    // constructor's options only; what set() added is gone.
    if (engine_) return engine_;
    engine_ = QX_constructor("test", folder.path().c_str());
    setAll(options_);
    EXPECT_EQ(QX_initialize(engine_), QX_OK);
    return engine_;
  }
  void stop() { QX_destructor(std::exchange(engine_, nullptr)); }
  void set(const std::string& options) {
    // Starts the engine first if need be, so that these options reach one that is already
    // initialised and come into force by the reload.
    engine();
    setAll(options);
    QX_reloadOptions(engine_);
  }

  // The name under which an engine finds a rule file: set 10, "incr" and version 2 give
  // qx10.bin.incr. followed by the text of ruleVersion(2).
  std::string file(int set, const char* kind = "full", int version = 1) const {
    return folder / formatString("qx%d.bin.%s.%s", set, kind, ruleVersion(version).c_str());
  }
  void rules(const std::string& lines) { writeRuleText(file(1), lines); }
  void teach(const std::string& mail, int weight) { QX_addMessage2(engine(), mail.c_str(), weight, 0); }

  std::string item(const char* name, const std::string& mail = kMail) {
    void* message = QX_getMessage(engine(), 0, mail.c_str(), 0);
    unsigned score = 0;
    // The items asked for below tell of a scoring, so one has to run first. A failure is noted
    // with EXPECT, as ASSERT can't be used in a function that returns a value.
    QX_score3(message, 0, &score);
    char value[4000] = "";
    unsigned length = sizeof value;
    EXPECT_EQ(QX_getMessageInfo(message, name, value, &length), QX_OK) << name;
    QX_delMessage(message);
    return value;
  }
  std::string explain(const std::string& mail = kMail) { return item("scoring_explanation", mail); }
  std::string log() const { return readFile(folder / "log").value_or(""); }
  // Ends the engine. The names of its files, and what those with the prefix hold.
  std::string files(const std::string& prefix = "mstat") {
    // The engine writes part of its data only when it ends, and the files are complete after that.
    stop();
    std::string text;
    for (const auto& entry : std::filesystem::recursive_directory_iterator(folder.path())) {
      const std::string name = entry.path().lexically_relative(folder.path());
      // Each name is listed, but contents follow only for the prefix. A test can thus ask for a
      // file's place, as with "<other/qxso.bin.full>", or for a record within it.
      text += '<' + name + '>' + (name.starts_with(prefix) ? gzbfReadFile(entry.path()).value_or("") : "");
    }
    return text;
  }

  // Outlives the engine, which the destructor's body stops before any member goes.
  TestFolder folder;

 private:
  void setAll(const std::string& options) {
    // Blanks part the options, so no value can hold one. The value begins after the first "=", and
    // pieces without that sign are passed over. In "offsetdir=@/other" the "@" gives way to the
    // folder's path.
    for (const std::string& option : splitString(options, " ")) {
      const size_t sign = option.find('=');
      if (sign == std::string::npos) continue;
      std::string value = option.substr(sign + 1);
      if (value.starts_with('@')) value.replace(0, 1, folder.path());
      QX_setOption(engine_, option.substr(0, sign).c_str(), value.c_str());
    }
  }

  const std::string options_;
  void* engine_ = nullptr;
};

bool eventually(const std::function<bool()>& holds) {
  // Up to 1200 pauses of 50 ms, so about a minute besides the time the checks take. The condition
  // is asked once more at the end, so it must bear being repeated.
  for (int i = 0; i < 1200 && !holds(); ++i) std::this_thread::sleep_for(50ms);
  return holds();
}

// ---- Scenes: each plays something and returns what can be seen afterwards.

std::string plain(Trial& it) { return it.explain(); }

// Rule 101 hits the last words of the mail and rule 102 nothing, as "casino" isn't there. With 101
// alone the score is 50 + 7 = 57.
std::string twoRules(Trial& it) {
  it.rules(ruleLine(101, 7, "zeppelin") + "102\tbody\tcasino\t5\ti\tcasino\n");
  // Kept in a variable because the operands of + may be evaluated in either order, and the log has
  // to be read after the scoring.
  const std::string explanation = it.explain();
  return explanation + it.log();
}

// One word stands in the Subject and the other in the body, so that each of the two ways to call
// up a rule has one of its own.
std::string calledRules(Trial& it) {
  it.rules("101\tSubject\toffer\t5\t\toffer\n102\tbody\tzeppelin\t5\t\tzeppelin\n");
  it.explain();
  return it.log();
}

std::string ruleStatistics(Trial& it) {
  // The bytes of this number, lowest first, are 41 42 43 44, the letters "ABCD". The rule's record
  // can thus be found as text in a binary file.
  it.rules(ruleLine(0x44434241, 7));
  it.explain();
  return it.files();
}

std::string phishing(Trial& it) {
  // All three rules hit the same word, and their order isn't that of their scores, so it shows
  // which ones a limit lets count. With a limit of 1 it is the 9 alone, with 3 the 5 counts too.
  // By default 9 and 7 count: 50 + 16 = 66, the threshold in the table.
  it.rules(
      "101\tbody\twatches\t5\t\t\t\t\tlow\t1\n102\tbody\twatches\t9\t\t\t\t\thigh\t1\n"
      "103\tbody\twatches\t7\t\t\t\t\tmiddle\t1\n");
  return it.explain() + "target " + it.item("phish_target_spam_status");
}

std::string listedLink(Trial& it) {
  // Only the second pattern fits the links of the mail, and it lifts the score from 50 to 70.
  writeRuleText(it.file(2), "1\tother\\.com\n2\tdeals\\.com\n");
  return "score " + it.item("x-quellex-score");
}

std::string learntWords(Trial& it) {
  it.teach(kMail, 200);
  it.stop();
  return gzbfReadFile(it.folder / "qxwh.bin.full").value_or("");
}

std::string lesson(Trial& it) {
  it.teach(kMail, 200);
  return it.files();
}

std::string manyLessons(Trial& it) {
  // Each mail has a link of its own, so that each can leave a record. The table can only look for
  // text, hence the count is turned into words, with 50 lying well between the limit of 10 and the
  // 200 lessons.
  for (int i = 0; i < 200; ++i) it.teach(kHeader + formatString("\r\nhttp://shop%d.com/\r\n", i), 200);
  return QXRegex("http").countMatches(it.files()) > 50 ? "many records" : "few records";
}

void teachBoth(Trial& it) {
  // Fifty lessons of either kind, more than the min_training=20 of the tests that use them. The
  // senders of the wanted mail differ, so those mails aren't one and the same.
  for (int i = 0; i < 50; ++i) {
    it.teach(kMail, 200);
    it.teach(
        formatString("From: friend%d@work.example\r\nSubject: lunch\r\n\r\nShall we meet at noon?\r\n", i),
        -200);
  }
}

std::string globalWords(Trial& it) {
  // Learns in a folder of its own. Its word file then becomes rule set 6 here, so the engine under
  // test has shared words without a lesson of its own.
  Trial server("enable_word_training=yes");
  teachBoth(server);
  server.stop();
  writeRuleData(it.file(6), gzbfReadFile(server.folder / "qxwh.bin.full").value_or(""));
  const std::string explanation = it.explain();
  return explanation + it.log();
}

std::string globalOffset(Trial& it) {
  // Comes from another trial, because asking this one would start its engine before the files are
  // there.
  const std::string fingerprint = Trial("").item("md5_5k");
  // The two sets give different offsets for the same mail, so the explanation tells which was
  // used: +30 is from set 10, +12 from set 4.
  writeRuleData(it.file(10), offsets({{fingerprint, 30}}));
  writeRuleData(it.file(4), offsets({{fingerprint, 12}}));
  return it.explain();
}

// Three hosts send wanted mail through 81.2.69.x, and one through another network.
void relayMail(Trial& it) {
  // Three addresses of 81.2.69.x, each with another host below it, just reach
  // autoignore_min_required=3 and miss 4.
  for (const char* last : {"1", "2", "3"})
    it.explain(received(std::string("81.2.69.") + last) + received(std::string("93.184.216.") + last) +
               kMail);
  // A single address of this network stays below the minimum, whatever hosts stand under it.
  it.explain(received("81.2.70.1") + received("93.184.216.9") + kMail);
}

// The host below the relay is approved, which counts only when that is the sender.
const std::string kRelayed = received("81.2.69.77") + received("93.184.215.1") + kMail;
std::string relays(Trial& it) {
  relayMail(it);
  it.stop();
  it.set("approved_ip_list=93.184.215.1");
  return "score " + it.item("x-quellex-score", kRelayed);
}

std::string relayedLesson(Trial& it) {
  it.teach(kRelayed, 200);
  return it.files();
}

std::string oldRelays(Trial& it) {
  relayMail(it);
  it.stop();
  // Lets the saved entries grow older than autoignore_ttl=1, so that the next engine finds them
  // expired at its start.
  std::this_thread::sleep_for(1s);
  it.engine();
  return it.log();
}

std::string manySenders(Trial& it) {
  // An address set by hand and one seen three times must survive in both plays. The 150 strangers,
  // seen once each, are what a limit of 100 pushes out; without it more than 100 of them remain.
  QX_addSpamAddrFrom(it.engine(), "friend@home.example", 3, 0);
  for (int i = 0; i < 3; ++i) it.explain();
  for (int i = 0; i < 150; ++i) it.explain(formatString("From: stranger%d@far.example\r\n\r\nHello\r\n", i));
  const std::string files = it.files("qxas.bin.full");
  EXPECT_THAT(files, testing::AllOf(HasSubstr("friend@home.example"), HasSubstr("eve@shop.example")));
  return QXRegex("stranger").countMatches(files) > 100 ? "all kept" : "some gone";
}

// ---- The table

struct Case {
  // This is set after the others, so a row can name the same option in both and compare two values
  // of it, such as 49 and 50.
  const char* option;  // as set
  const char* others;  // set in both plays
  std::string (*scene)(Trial&);
  const char* seen;     // with the option, and not without it
  // For options that take something away: the text must then appear in the play without the option
  // and be missing in the one with it.
  bool hidden = false;  // the other way round
};

constexpr bool kHidden = true;
constexpr const char* kRelayOptions = "enable_autoignore=yes autoignore_min_required=3";

// Where a default wouldn't show the effect, the third text of a row comes from a pair of values or
// from helpers that must be on already. Scores start at 50: "score 0" needs an approved sender,
// and "SUMMARY,57" is the start with rule 101. The row with spam_threshold=50 makes the relayed
// mails, which score 50, no longer wanted, so no relay is learnt from them. Code page 20866 is
// koi8-r, the charset of the mail.
const Case kCases[] = {
    {"enable_autoignore=yes", "autoignore_min_required=3", relays, "score 0"},
    {"autoignore_min_required=4", kRelayOptions, relays, "score 0", kHidden},
    {"autoignore_max_entries=0", kRelayOptions, relays, "score 0", kHidden},
    {"autoignore_max_entries=1", "enable_autoignore=yes autoignore_min_required=3 autoignore_max_entries=0",
     relays, "score 0"},
    {"spam_threshold=50", kRelayOptions, relays, "score 0", kHidden},
    {"autoignore_ttl=1", "enable_autoignore=yes dbg_verbose_level=8", oldRelays, "AutoIgnore:Map expired"},

    {"enable_fingerprint_cache=yes", "", globalOffset, "+30 message"},
    {"enable_spamcompiler_cache=no", "enable_fingerprint_cache=yes", globalOffset, "+12 message"},
    {"extended_rules2=yes", "min_training=20", globalWords, " shared words"},
    {"extended_rules2=yes", "min_training=20 dbg_verbose_level=8", globalWords, "Global Word hit"},
    {"enable_url_cache=no", "", listedLink, "score 70", kHidden},

    {"spam_threshold=66", "", phishing, "target yes"},
    {"max_phish_count=3", "", phishing, "+5 rule 101"},
    {"max_phish_count=1", "", phishing, "+9 rule 102 (high)\n+0 rule 103"},
    {"ham_threshold=91", "", plain, "+0 network (left out: wanted anyway)"},
    {"ham_threshold_offset_1=50", "ham_threshold_offset_1=49", plain, "+0 network (left out: wanted anyway)"},
    {"ham_threshold_offset_2=50", "ham_threshold_offset_2=49", plain,
     "+0 language (left out: wanted anyway)"},

    {"message_scansize=60", "", twoRules, "+7 rule 101", kHidden},
    {"message_scansize=0", "message_scansize=60", twoRules, "+7 rule 101"},
    {"message_scansize=60", "enable_word_training=yes", learntWords, "text:money", kHidden},
    {"message_scansize=60", "enable_word_training=yes message_scansize=5", learntWords, "text:nobody"},
    {"target_throughput=1000000", "", twoRules, "rule (left out: no time)"},

    {"blocked_code_pages=1251,20866", "", plain, "+100 charset koi8-r"},
    {"approved_code_pages=20866", "blocked_charset_list=koi8-r", plain, "+100 charset koi8-r", kHidden},

    {"track_rule_performance=read-only", "dbg_verbose_level=3", twoRules, "Rule 101: hit 1, "},
    {"track_rule_performance=read-write", "track_rule_performance=read-only", ruleStatistics, "ABCD"},
    {"dbg_simpcre=yes", "", twoRules, "+7 rule 101", kHidden},
    {"dbg_spamcompiler_skipped=yes", "dbg_verbose_level=3", twoRules, "Rule 102 skipped"},
    {"enable_spamprecompiler=yes", "dbg_verbose_level=9 enable_spamcompiler=yes", calledRules,
     "Rule 101 is called up by Subject"},
    {"enable_spamcompiler=yes", "dbg_verbose_level=9 enable_spamprecompiler=yes", calledRules,
     "Rule 102 is called up by the text"},
    {"dbg_verbose_level=3", "", twoRules, "SUMMARY,57,+50 start, +7 rule 101"},
    {"dbg_verbose_level=8", "dbg_verbose_level=7", twoRules, "addScore rule:101 7\r\n"},

    {"ignored_stat_file_tokens=phone,FromEmail", "", lesson, "eve@shop.example", kHidden},
    {"ignored_stat_file_tokens=ip", "", relayedLesson, "81.2.69.77", kHidden},
    {"ignored_stat_file_tokens=rule", "track_rule_performance=read-write", ruleStatistics, "ABCD", kHidden},
    {"zendo_skip_ordinary=0", "", lesson, "zeppelin"},
    {"zendo_max_file_entries2=10", "", manyLessons, "few records"},

    {"offsetdir=@/other", "use_score_offsets=yes", lesson, "<other/qxso.bin.full>"},
    {"max_score_offsets=100", "use_score_offsets=yes use_score_history=yes", manySenders, "some gone"},
};

TEST(OptionEffects, EachChangesAScoreAnItemAFileOrTheLog) {
  for (const Case& test : kCases) {
    SCOPED_TRACE(test.option);
    // Each play has a folder and an engine of its own, so nothing learnt in one reaches the other.
    Trial without(test.others), with(test.others + std::string(" ") + test.option);
    EXPECT_THAT(test.scene(test.hidden ? without : with), HasSubstr(test.seen));
    // Without this half a row would also pass if the text appeared whether the option is set or
    // not.
    EXPECT_THAT(test.scene(test.hidden ? with : without), testing::Not(HasSubstr(test.seen)));
  }
}

// ---- What needs more than two plays

TEST(OptionEffects, TheBackgroundIgnoresRelaysAndTellsItsWork) {
  Trial it(
      kRelayOptions +
      std::string(
          " approved_ip_list=93.184.215.1 autoignore_interval=1 zendo_stat_interval=1 dbg_verbose_level=8"));
  relayMail(it);
  // Unlike the scene above, the same engine goes on running, and its thread has to take up the
  // relays by itself. It does so at intervals, so the score is asked for until it changes.
  EXPECT_TRUE(eventually([&] { return it.item("x-quellex-score", kRelayed) == "0"; }));
  EXPECT_TRUE(eventually([&] { return it.log().find("DONE writing mstat") != std::string::npos; }));
  // The lines about the thread's exit and the engine's end are written only now.
  it.stop();
  for (const char* line :
       {"Refreshing autoIgnore list  DONE, now ", "ruleUpdateLoop DONE writing mstat, now ",
        ", next mstat_write ", "exiting ruleUpdateLoop, now ", "Deleting baObj"})
    EXPECT_THAT(it.log(), HasSubstr(line));
}

TEST(OptionEffects, RelaysAndGreylistThatCannotBeSavedRaiseAnAlarm) {
  // Declared before the trial, so that it still exists when the trial's destructor ends an engine.
  std::vector<std::string> alarms;
  Trial it(kRelayOptions + std::string(" enable_greylisting=yes"));
  // One entry, so that the greylist has something to save.
  ASSERT_TRUE(writeStringToFile("81.2.69.1:a@b:c@d,1,99999999999,1\n", it.folder / "qxgreylist.bin"));
  const auto hear = [](void* list, const char* text) {
    static_cast<decltype(alarms)*>(list)->push_back(text);
  };
  QX_setAlarmCallback(it.engine(), hear, &alarms);
  relayMail(it);
  for (const char* name : {"qxgreylist.bin", "qxai.bin"}) {
    std::filesystem::remove(it.folder / name);
    // A folder under the file's name makes the writing fail even for a user whom file permissions
    // don't stop.
    std::filesystem::create_directory(it.folder / name);
  }
  it.stop();
  // Exactly two alarms, the greylist's first.
  EXPECT_THAT(alarms, testing::ElementsAre(HasSubstr("/qxgreylist.bin can't be written"),
                                           HasSubstr("/qxai.bin can't be written")));
}

TEST(OptionEffects, GlobalOffsetsAreChangedMergedAndOverruled) {
  const std::string fingerprint = Trial("").item("md5_5k");
  std::vector<std::pair<std::string, int>> many;  // more than one piece of the stream
  // The wanted fingerprint stands in the middle, with 1500 records before it; the rest are made-up
  // numbers of 32 hex digits.
  for (int i = 0; i < 3000; ++i) many.emplace_back(i == 1500 ? fingerprint : formatString("%032x", i), 30);

  Trial it("enable_fingerprint_cache=yes use_score_offsets=yes");
  writeRuleData(it.file(10), offsets(many));
  EXPECT_THAT(it.explain(), HasSubstr("+30 message"));
  it.stop();
  // A change with offset 0 overrides the 30 of the full file, and the line for the message
  // disappears.
  writeRuleData(it.file(10, "incr", 2), offsets({{fingerprint, 0}}));
  EXPECT_THAT(it.explain(), testing::Not(HasSubstr("message")));
  it.stop();

  writeRuleData(it.file(10, "incr", 3), offsets(many));
  // With so low a limit the changes of version 3 are merged into a full file, which is looked for
  // below.
  ASSERT_TRUE(writeStringToFile("max_incr_size=1\n", it.folder / "quellex.conf"));
  EXPECT_THAT(it.explain(), HasSubstr("+30 message"));
  it.stop();
  EXPECT_TRUE(fileExists(it.file(10, "full", 3)));
  // Returns true only if the file was there. The engine started next must then manage from the
  // full file alone.
  EXPECT_TRUE(std::filesystem::remove(it.folder / "qx10.bin.tmp"));
  EXPECT_THAT(it.explain(), HasSubstr("+30 message"));

  // An offset taught here goes before the global one; the two aren't added.
  it.teach(kMail, -7);
  EXPECT_THAT(it.explain(), testing::AllOf(HasSubstr("-7 message"), testing::Not(HasSubstr("+30"))));
}

TEST(OptionEffects, OwnWordsTakeOverFromTheGlobalOnes) {
  Trial it("extended_rules2=yes enable_word_training=yes min_training=20");
  EXPECT_THAT(globalWords(it), HasSubstr(" shared "));
  // A hundred lessons in the same trial, past the minimum of 20, so the engine's own words now
  // replace the shared ones.
  teachBoth(it);
  EXPECT_THAT(it.explain(), testing::AllOf(HasSubstr(" learnt words"), testing::Not(HasSubstr(" shared "))));
}

TEST(OptionEffects, AnEmptyAlternativeListsNoLink) {
  // A line without a second column, and two patterns that also match the empty text. Taken
  // literally those would hit each link, and the score would be 70 instead of 50.
  for (const char* lines : {"no tab\n", "1\tother\\.com|\n", "1\t(other)?\n2\tmore\\.com\n"}) {
    Trial it("");
    writeRuleText(it.file(2), lines);
    EXPECT_EQ(it.item("x-quellex-score"), "50") << lines;
  }
}

TEST(OptionEffects, OnlyALoginAtTheOwnServerHitsItsRule) {
  Trial it("");
  // The scores tell the rules apart: 50 - 9 = 41 for the own server, while 30 would mean the other
  // rule.
  it.rules("101\tsmtp_auth\tby mx\\.example\\.org\t-9\n102\tsmtp_auth\tby elsewhere\t-20\n");
  // The protocol counts in the topmost field only, in any case of letters and in a folded field
  // too. The word ESMTPA as a host name, or within quotes in a comment or an address, is no login.
  const std::pair<std::string, const char*> cases[] = {
      {received("81.2.69.1", "ESMTPA"), "41"},
      {received("81.2.69.1", "esmtpsa"), "41"},
      {received("81.2.69.1", "ESMTPS") + received("81.2.69.2", "ESMTPA"), "50"},
      {"Received: from ESMTPA ([81.2.69.1]) by mx.example.org with SMTP\r\n", "50"},
      {"Received: from a (Client CN \"b with ESMTPA\" (c)) by mx.example.org with ESMTPS\r\n", "50"},
      {"Received: from a by mx.example.org with ESMTP for <\"b with ESMTPA\"@example.org>\r\n", "50"},
      {"Received: from a (using TLS with cipher b)\r\n\tby mx.example.org (Postfix) with ESMTPSA\r\n", "41"},
      {"", "50"},
  };
  for (const auto& [fields, score] : cases)
    EXPECT_EQ(it.item("x-quellex-score", fields + kMail), score) << fields;
}

TEST(OptionEffects, TrustInAnAddressReachesARunningEngine) {
  Trial daemon("use_score_offsets=yes tmpdir=@/other");
  daemon.set("tmpdir=@/other");  // the same again moves nothing

  void* scanner = QX_constructor("test", daemon.folder.path().c_str());
  QX_setOption(scanner, "use_score_offsets", "yes");
  QX_setOption(scanner, "use_score_history", "yes");
  QX_setOption(scanner, "offsetdir", daemon.folder.path().c_str());
  QX_initialize(scanner);
  // The daemon's scores below show the effect: 45 takes eve from 50 to 30, and -45 takes foe from
  // 50 to 70.
  QX_addSpamAddrTo(scanner, "eve@shop.example", 45, 1);
  QX_addSpamAddrFrom(scanner, "foe@shop.example", -45, 1);
  // Ends the second engine before the daemon is asked, so that its changes are saved.
  QX_destructor(scanner);

  // The daemon isn't restarted or reloaded and has to notice the change itself, hence the repeated
  // asking.
  EXPECT_TRUE(eventually([&] { return daemon.item("x-quellex-score") == "30"; })) << daemon.explain();
  EXPECT_EQ(daemon.item("x-quellex-score", "From: foe@shop.example\r\n\r\nHello\r\n"), "70");
}

TEST(OptionEffects, AChangedTmpdirTakesTheOffsetsAlong) {
  Trial it("use_score_offsets=yes");
  it.teach(kMail, 25);
  it.set("tmpdir=@/other");
  // The file must have moved, and the offset must still count afterwards in the engine that runs
  // on.
  EXPECT_TRUE(fileExists(it.folder / "other/qxso.bin.full"));
  EXPECT_THAT(it.explain(), HasSubstr("+25 message"));
}

TEST(OptionEffects, EveryScoringPostsItsAssertions) {
  Trial it("");
  it.explain();
  // The trial has no options beyond its log, so these entries come from any ordinary scoring.
  EXPECT_THAT(it.files("error"),
              testing::AllOf(HasSubstr("ASSERTCOMPUTESCOREONESEC_"), HasSubstr("ASSERTDOMAININBODY_"),
                             HasSubstr("ASSERTFROMMISSING_")));
}

TEST(OptionEffects, ChangesWithoutAFullFileHaveNoVersion) {
  Trial it("");
  writeRuleData(it.file(9, "incr"), "+,pink,1,a.example\n");
  // Starts as "x", so that an empty text proves that the call wrote to the buffer.
  char version[25] = "x";
  unsigned length = sizeof version;
  QX_getRuleVersion(it.engine(), 9, version, &length);
  EXPECT_STREQ(version, "");
  int year = 0, other = 0;
  QX_getLastRuleUpdateTime(it.engine(), &other, &other, &year, &other, &other, &other);
  // Counted from 1900, as in the C library's tm, 70 is 1970, the year of time zero: no update has
  // been recorded.
  EXPECT_LE(year, 70);
}

}  // namespace
}  // namespace Quellex
