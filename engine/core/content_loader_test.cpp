// Phrases, classes, pseudo-domains and the kalto scanner, from their files to a score.
#include <gmock/gmock.h>

#include <filesystem>
#include <fstream>

#include "engine/base/result.h"
#include "engine/base/test_folder.h"
#include "engine/core/engine.h"
#include "engine/message/message.h"
#include "engine/update/test_rule_files.h"

namespace Quellex {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;

// Shared by the tests of message classes. The numbers behind BOUNCE give no points here: kBounce
// scores nothing but its rule in the test that weighs the classes.
constexpr const char* kWording =
    "+,phrases,undeliverable,BOUNCE,1,0,0\n+,phrases,could not be delivered,BOUNCE,1,0,0\n"
    "+,phrases,mailer-daemon@,BOUNCE,23,0,0\n+,phrases,re,BOUNCE,32,0,0\n+,phrases,fwd,BOUNCE,31,0,0\n"
    "+,phrases,in-reply-to:,BOUNCE,17,0,0\n+,phrases,auto-submitted:,BOUNCE,20,0,0\n"
    "+,phrases,auto-submitted:no,BOUNCE,26,0,0\n+,phrases,out of "
    "office,BOUNCE,7,0,0\n+,phrases,auto:,BOUNCE,7,0,0\n";
constexpr const char* kReply = "From: ann@example.org\nSubject: Re: lunch\nIn-Reply-To: <1@a>\n\n";
constexpr const char* kBounce =
    "From: MAILER-DAEMON\nReturn-Path: <>\nSubject: x\n\nIt could not be delivered.\n";

// Each test has a folder of its own for rules, settings, log and databases. The members go in
// reverse order: the message before its engine, the engine before the folder.
class Content : public testing::Test {
 protected:
  std::string path(int set, const char* kind = ".full.", int version = 1) const {
    return folder_ / (rule_file_base(set) + kind + ruleVersion(version));
  }
  // Writes the settings file from scratch, so options of an earlier start() are gone, while the
  // rule files and databases in the folder stay.
  void start(const std::string& settings = {}) {
    engine_.reset();
    std::ofstream(folder_ / "quellex.conf") << "ruleupdate=0\ndbg_logfile=log\ndbg_verbose_level=8\n"
                                            << settings;
    engine_.emplace(folder_.path());
    ASSERT_EQ(engine_->initialize(), QX_OK);
  }
  // The result lives in message_ and is valid until the next call, which replaces it; item() and
  // reasons() call this too.
  const QXMessage& score(const std::string& text) {
    unsigned ignored;
    message_.emplace(*engine_).computeScore(text.data(), static_cast<unsigned>(text.size()), &ignored);
    return *message_;
  }
  // Gives "failed" when the item can't be had, which sets it apart from an item that is there but
  // empty.
  std::string item(const std::string& text, const char* name) {
    char value[1000];
    unsigned length = sizeof value;
    return score(text).getExtraInfo(name, value, &length) == QX_OK ? value : "failed";
  }
  // Cuts off the nine characters of "+50 start", so ", +30 phrase cheap pills" is left, and an
  // empty string when nothing hit.
  std::string reasons(const std::string& text) {
    const std::string summary = item(text, "scoring_summary_short");
    return summary.starts_with("+50 start") ? summary.substr(9) : summary;
  }
  std::vector<std::string> databases() const {
    auto names = *platform::listFolder(folder_.path());
    std::erase_if(names, [](const std::string& name) { return !name.starts_with("phrases-"); });
    return names;
  }
  std::string log() const { return readFile(folder_ / "log").value_or(""); }

  TestFolder folder_;
  std::optional<QXEngine> engine_;
  std::optional<QXMessage> message_;
};

TEST_F(Content, PhrasesGivePointsOnceAndMakeRulesHit) {
  writeRuleData(
      path(18),
      "+,phrases,Cheap  Pills,SPAM,30,0,0\n+,phrases,have a look,HAM,5,0,1\n+,phrases,very,SKIPTOKEN,0,0,0\n"
      "+,phrases,spam.example.com,SPAM,1,0,0\n+,phrases,bob@example.org,SPAM,2,0,0\n+,phrases,8.8.0.0/"
      "16,SPAM,3,0,0\n"
      "+,phrases,jackpot,RULEID,0,7,0\n+,phrases,gone,SPAM,9,0,0\n"
      "+,phrasever,1.0,2.0\n+,phrases,ancient,SPAM,9,0,0\n");
  // The first line takes "gone" away. The second differs from the jackpot line above in its class
  // and numbers, 8 instead of 7, and so leaves that one alone, as the last case shows.
  writeRuleData(path(18, ".incr.", 2), "-,phrases,gone,SPAM,9,0,0\n-,phrases,jackpot,SPAM,9,8,0\n");
  writeRuleText(path(1),
                "7\tbody\tlottery\t4\t\tlottery\n8\tboolean\t7\t6\n9\tfieldrange\tqx18probability:80:\t1\n");
  start();
  // In the first case the phrase stands in the subject and, around the skipped "very", in the
  // body, yet counts once; 50 and 30 make the 80 that rule 9 names. In the second, neither the
  // step from subject to body nor the 100 lets "cheap pills" match, "ancient" is for versions 1.0
  // to 2.0, and "lottery" doesn't hit rule 7, which the jackpot phrase answers. In the fourth, two
  // addresses of one range count once, under the first address.
  const std::pair<const char*, const char*> cases[] = {
      {"Subject: cheap pills\n\nCHEAP very pills", ", +30 phrase cheap pills, +1 rule 9"},
      {"Subject: cheap\n\npills cheap 100 pills gone ancient lottery", ""},
      {"From: cheap pills <a@example.org>\n\nhave a look", ", -5 phrase have look"},
      {"\nbob@example.org 8.8.4.4 8.8.8.8", ", +2 phrase bob@example.org, +3 phrase 8.8.4.4"},
      {"\njackpot", ", +4 rule 7, +6 rule 8"},
  };
  for (const auto& [text, expected] : cases) EXPECT_EQ(reasons(text), expected) << text;

  // Each of these options alone switches the phrases off. Rule 7 then goes by its own expression
  // again and hits on "lottery", and rule 8 follows from it.
  for (const char* off : {"enable_phrase_engine=no", "enable_phrase_cache=no", "spamcompiler_version=6.0",
                          "enable_spamcompiler_v5=no"}) {
    start(off);
    EXPECT_EQ(reasons("\ncheap pills lottery"), ", +4 rule 7, +6 rule 8") << off;
  }
}

TEST_F(Content, CustomFilesWinAndOnlyAChangeBuildsAgain) {
  writeRuleData(path(18), "+,phrases,cheap pills,SPAM,30,0,0\n+,phrases,other,SPAM,1,0,0\n");
  std::ofstream(folder_ / "mine.txt")
      << "+,phrases,cheap pills,HAM,10,0,0\r\n+,phrases,8.8.8.0/24,UNK,0,0,0\r\n";
  // The missing file comes first and has to leave the next one in effect; the blank before
  // mine.txt is trimmed off.
  start("custom_rules_list=missing.txt, mine.txt\n");
  EXPECT_EQ(reasons("\ncheap pills other"), ", -10 phrase cheap pills, +1 phrase other");
  // Lists the hits of the custom file and not "other" from the rule set. The address range is
  // named although it gives no points.
  EXPECT_EQ(item("\ncheap pills other 8.8.8.8", "custom_rules"), "cheap pills,8.8.8.0/24");

  const std::string first = databases().at(0);
  const auto built = platform::fileStatus(folder_ / (first + "/cdb"));
  QXEngine second(folder_.path());
  second.initialize();
  // An unchanged file status shows that the second engine took the database it found and didn't
  // write it again.
  EXPECT_EQ(platform::fileStatus(folder_ / (first + "/cdb")), built);

  // Damage is mended, and who has the old files open notices nothing.
  std::filesystem::remove(folder_ / (first + "/phi"));
  second.reloadRules(folder_.path());
  EXPECT_TRUE(fileExists(folder_ / (first + "/phi")));
  // Takes away a phrase that the rule set's own file still has; its empty class field doesn't
  // prevent that.
  std::ofstream(folder_ / "mine.txt") << "-,phrases,cheap pills,,0,0\n";
  second.reloadRules(folder_.path());
  // Other content gives a database of another name. The first one is gone by now, although engine_
  // hasn't loaded the rules again yet.
  EXPECT_THAT(databases(), ElementsAre(Not(first)));
  engine_->reloadRules(folder_.path());
  EXPECT_EQ(reasons("\ncheap pills other"), ", +1 phrase other");
}

TEST_F(Content, PhrasesNeedNoTemporaryFolder) {
  writeRuleData(path(18), kWording);
  const std::string below = folder_ / "new/below", file = folder_ / "file";
  std::ofstream(file) << "x";
  // The first folder doesn't exist yet and can be made. The other two can't serve, one being a
  // file and one lying below a file, so the rules' folder takes their place.
  for (const std::string& temporary : {below, file, file + "/below"}) {
    start("tmpdir=" + temporary + "\n");
    EXPECT_EQ(item(kBounce, "scoring_category"), "CNT_BOUNCE_GENERAL") << temporary;
  }
  start("tmpdir=" + below + "\n");
  std::filesystem::remove_all(folder_ / "new");
  // The phrases already loaded go on answering without their folder; the reload after this makes
  // it anew.
  EXPECT_EQ(item(kBounce, "scoring_category"), "CNT_BOUNCE_GENERAL");
  engine_->reloadRules(folder_.path());
  EXPECT_EQ(item(kBounce, "scoring_category"), "CNT_BOUNCE_GENERAL");
  EXPECT_TRUE(std::filesystem::exists(below));
}

TEST_F(Content, CustomAddressesWinWithinARange) {
  writeRuleData(path(18), "+,phrases,8.8.0.0/16,SPAM,3,0,0\n");
  std::ofstream(folder_ / "mine.txt") << "+,phrases,8.8.8.0/24,HAM,10,0,0\n";
  start("custom_rules_list=mine.txt\n");
  EXPECT_EQ(reasons("\n8.8.8.8"), ", -10 phrase 8.8.8.0/24");
  EXPECT_EQ(reasons("\n8.8.7.255"), ", +3 phrase 8.8.7.255");
  EXPECT_EQ(reasons("\n8.8.9.0"), ", +3 phrase 8.8.9.0");
}

// 300 can't be part of an IPv4 address, so the line can't become a range. The second start must
// still find the database up to date instead of missing that line each time.
TEST_F(Content, AnImpossibleAddressIsNoReasonToBuildAgain) {
  writeRuleData(path(18), "+,phrases,300.1.1.1,SPAM,3,0,0\n");
  start();
  start();
  EXPECT_THAT(log(), HasSubstr("is up to date"));
}

// Each text has content that these settings keep from being read: the words behind 30,000 blanks
// with a limit of 20,000, an attachment, and a sound. No class may come out, above all not
// CNT_BLANK.
TEST_F(Content, WhatWasNotReadIsNotBlank) {
  writeRuleData(path(18), kWording);
  start("message_readsize=20000\nscan_attachments=no\n");
  const std::string parts = "Content-Type: multipart/mixed; boundary=x\n\n--x\n\n\n--x\n";
  const std::string texts[] = {
      "Content-Type: text/html\n\n<style>" + std::string(30'000, ' ') + "</style>Our news",
      parts + "Content-Disposition: attachment\n\nThe minutes\n--x--\n",
      parts + "Content-Type: audio/mpeg\n\nabcd\n--x--\n",
  };
  for (const std::string& text : texts) EXPECT_EQ(item(text, "scoring_category"), "") << text.substr(0, 200);
}

TEST_F(Content, TellsTheKindOfAMessage) {
  writeRuleData(path(18), kWording);
  start();
  // The returned letter inside has the marks of a reply, "Re:" and In-Reply-To, but the result
  // must name the bounce alone.
  const std::string report =
      "Content-Type: multipart/report; boundary=x\n\n--x\n\nSorry.\n--x\nContent-Type: "
      "message/delivery-status\n\n"
      "Action: failed\nStatus: 5.1.10\n--x\nContent-Type: message/rfc822\n\nSubject: Re: a\nIn-Reply-To: "
      "<1@a>\n\ntext\n--x--\n";
  // The first text has the wording of a bounce and of an absence in its body, but an ordinary
  // subject, and gets no class. A class can also come with another, as with the blank reply.
  // "Auto:" counts with a blank before the colon too, but not when Auto-Submitted says no, and
  // "Auto insurance" has no colon at all.
  const std::pair<std::string, const char*> cases[] = {
      {"Subject: Re: lunch\n\nIt could not be delivered, I am out of office.", ""},
      {report, "CNT_BOUNCE_HARD"},
      {kBounce, "CNT_BOUNCE_GENERAL"},
      {"Subject: Undeliverable: my own long subject\n\nYour letter could not be delivered.",
       "CNT_BOUNCE_GENERAL"},
      {kReply, "CNT_BLANK,CNT_REPLY"},
      {"Subject: Fwd2: see\nIn-Reply-To: <1@a>\n\nsee", "CNT_FORWARD"},
      {"Content-Type: multipart/mixed; boundary=x\n\n--x\nContent-Type: text/plain; "
       "charset=utf-8\n\n\n--x--\n",
       "CNT_BLANK"},
      {"Content-Type: image/png\n\nabcd", ""},
      {"Subject: Auto: lunch\nAuto-Submitted: auto-replied (vacation)\n\nNot here.", "CNT_VACATION"},
      {"Subject: Auto : le midi\nAuto-Submitted: auto-replied\n\nPas ici.", "CNT_VACATION"},
      {"Subject: Auto: lunch\nAuto-Submitted: No (by hand)\n\nNot here.", ""},
      {"Subject: Auto insurance\nAuto-Submitted: auto-generated\n\nYour auto.", ""},
  };
  for (const auto& [text, classes] : cases) EXPECT_EQ(item(text, "scoring_category"), classes) << text;
  // A class that was weighed shows in the log even if it isn't in the result.
  EXPECT_THAT(log(), HasSubstr("CNT_REPLY with confidence 40"));  // too little
  // The link leads to one host while its text shows another.
  const char* links =
      "Content-Type: text/html\n\n<a href='https://a.example.org/'>https://bank.example.com/</a>";
  EXPECT_EQ(score(links).record().findings.linkSchemes, 75);

  // With the detection off, even the full delivery report has no class.
  start("enable_phrase_msg_detect=no\n");
  EXPECT_EQ(item(report, "scoring_category"), "");
}

TEST_F(Content, ClassesAreWeighedBlockedOrApproved) {
  writeRuleData(path(18), kWording);
  writeRuleText(
      path(1),
      "1\tfunction\tisbounce_zendo\t20\n2\tfunction\tisblank_zendo\t10\n3\tfunction\tisreply_zendo\t-8\n");
  start();
  EXPECT_EQ(reasons(kBounce), ", +20 rule 1");
  // The reply has no text, so it is blank as well, and both rules hit.
  EXPECT_EQ(reasons(kReply), ", +10 rule 2, -8 rule 3");

  std::ofstream(folder_ / "approvedsenders") << "bob@example.org\n";
  // The names work in either case and with a blank before them. BOUNCE:50 halves the 20 points of
  // rule 1 to 10.
  start("content_type=BOUNCE:50, blank:block,REPLY:approve\n");
  EXPECT_EQ(reasons(kBounce), ", +10 rule 1");
  EXPECT_EQ(score("Subject: nothing\n\n").finalScore(), 100u);
  // This message is blank too, but the approved sender outweighs the block. In the next line the
  // approved reply does the same.
  EXPECT_EQ(score("From: bob@example.org\n\n").finalScore(), 0u);
  EXPECT_EQ(score(kReply).finalScore(), 0u);
}

TEST_F(Content, PseudoDomainsJoinTheLinksAndAreLearnt) {
  // The pattern of code 2 is a lone bracket and can't be compiled, so "broken", which uses it,
  // gives nothing, while code 1 goes on working. "own" is also an ehosters line and drops out. The
  // range 6.0:6.9 takes in the engine's 6.5.2, but 7.0 is still to come.
  writeRuleData(
      path(17),
      "+,hosters,Pages.example.com,1\n+,code,1,//([a-z]{1\\,9})\\\\.,$1.${get_hoster()}\n+,code,2,(,x\n"
      "+,hosters,own.example.com,1\n+,ehosters,OWN.example.com\n+,hosters,gone.example.com,1\n"
      "+,hst,now.example.com,1,6.0:6.9\n+,hst,later.example.com,1,7.0\n+,hosters,broken.example.com,2\n");
  writeRuleData(path(17, ".incr.", 2), "-,hosters,Gone.example.com,1\n");
  std::string text = "\nbob.pages.example.com";
  for (const char* host : {"pages", "own", "gone", "now", "later", "broken"})
    text += formatString(" http://ann.%s.example.com/x", host);
  start("enable_domain_cache=yes\n");
  const MessageRecord& record = score(text).record();
  EXPECT_THAT(record.findings.pseudoDomains,
              ElementsAre("ann.now.example.com", "ann.pages.example.com", "bob.pages.example.com"));
  EXPECT_EQ(record.links.back().domain, record.findings.pseudoDomains.back());
  // The pseudo-domain is among the links but is kept out of the link domains.
  EXPECT_FALSE(record.linkDomains().contains("ann.pages.example.com"));
  const size_t learnt = message_->learntMessage().words.size();
  EXPECT_THAT(log(), HasSubstr("Inserting pseudo domain :ann.pages.example.com:hoster_type:1:"));

  start("enable_domain_cache=yes\nenable_pseudodomain=no\n");
  // Without pseudo-domains exactly three learnt words are missing, as many as were found above.
  EXPECT_EQ(score(text).learntMessage().words.size(), learnt - 3);
}

TEST_F(Content, ChangesAreMergedIntoOneFullFile) {
  writeRuleData(path(17), "+,code,1,a\\,b\\\\.,x\n+,ehosters,b.org\n");
  writeRuleData(path(17, ".incr.", 2), "+,hosters,a.org,1\n");
  writeRuleData(path(18), "+,phrases,one,SPAM,1,300,1\n+,phrases,two,SPAM,2,0,0\n");
  writeRuleData(path(18, ".incr.", 2), "-,phrases,two,SPAM,2,0,0\n");
  std::ofstream(folder_ / "mine.txt") << "+,phrases,mine,HAM,10,0,0\n";
  // With a limit of 0 the smallest change is enough for a merge.
  start(
      "enable_domain_cache=yes\nenable_filemerge_on_reload=yes\nmax_incr_size=0\ncustom_rules_list=mine."
      "txt\n");
  const auto merged = [this](int set) {
    return openDataFile(readFile(path(set, ".full.", 2)).value_or(""), {});
  };
  // The merged file bears the version of the last change, 2. Commas and backslashes keep their
  // escapes, and the hosters line from the change stands before the older ehosters line.
  EXPECT_EQ(merged(17), "+,code,1,a\\,b\\\\.,x\n+,hosters,a.org,1\n+,ehosters,b.org\n");
  // The phrase taken away is left out altogether, and so is the line of mine.txt, which belongs to
  // no rule set.
  EXPECT_EQ(merged(18), "+,phrases,one,SPAM,1,300,1\n");
}

TEST_F(Content, KaltoAnswersItsRulesOnlyWhenItRuns) {
  writeRuleText(
      path(1),
      "1\tbody\tstock alert\t1\n2\tbody\t\\bstock\\b\t2\n3\tFrom\tMAILER-DAEMON\t4\n4\tboolean\t2\t8\n");
  const char* text = "From: MAILER-DAEMON\n\na stock alert";
  start("enable_kalto=yes\n");
  // Rules 1 and 3 would fit this text but don't hit while kalto runs. Rule 4 hits because it
  // builds on rule 2.
  EXPECT_EQ(reasons(text), ", +2 rule 2, +8 rule 4");
  EXPECT_THAT(log(), HasSubstr("Hit ruleID 18657\t2\t1\t stock \tregexp: BODY:\\bstock\\b"));
  // A scanner count of 0 has the same effect as switching kalto off: all four rules hit.
  for (const char* settings : {"enable_kalto=no\n", "enable_kalto=yes\nzendo_scanner_count=0\n"}) {
    start(settings);
    EXPECT_EQ(reasons(text), ", +1 rule 1, +2 rule 2, +4 rule 3, +8 rule 4") << settings;
  }
}

}  // namespace
}  // namespace Quellex
