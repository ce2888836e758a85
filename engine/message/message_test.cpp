#include "engine/message/message.h"

#include <gmock/gmock.h>

#include <fstream>
#include <numeric>
#include <thread>

#include "engine/base/checksummed_text.h"
#include "engine/base/result.h"
#include "engine/message/checks/checks.h"
#include "engine/message/test_engine.h"

namespace Quellex {
namespace {

using testing::AllOf;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsSupersetOf;
using testing::Not;

const std::string kWay = "Received: by mx.example.com\r\n";

const std::string kMail = kWay +
                          "From: \"Ann Example\" <ann@example.org>\r\n"
                          "To: Bob <bob@example.com>\r\n"
                          "Subject: [quellex] phish Cheap offer\r\n"
                          "Date: Sat, 26 Dec 2026 10:00:00 +0000\r\n"
                          "X-Quellex-Flag: Yes\r\n"
                          "\r\n"
                          "Buy the best pills now at http://shop.example.net/buy and save.\r\n";

// The words of that mail in other phrases.
const std::string kAlike = kMail.substr(0, kMail.find("Buy the")) +
                           "Save now and buy at http://shop.example.net/buy pills, the best.\r\n";

const std::string kLetter = kWay + "Subject: Minutes\r\n\r\nThe minutes of our meeting last week.\r\n";

class Message : public testing::Test {
 protected:
  unsigned scoreOf(const std::string& mail) {
    unsigned score = 101;
    result_ = message_.computeScore(mail.data(), static_cast<unsigned>(mail.size()), &score);
    return score;
  }

  std::string info(const char* name) {
    char buffer[4000];
    unsigned length = sizeof buffer;
    EXPECT_EQ(message_.getExtraInfo(name, buffer, &length), QX_OK) << name;
    EXPECT_EQ(length, std::string(buffer).size() + 1) << name;
    return buffer;
  }

  std::vector<std::string> words() {
    std::vector<std::string> texts;
    const WordSet& words = message_.learntMessage().words;
    for (const auto& word : words.words()) texts.emplace_back(words.text(word));
    return texts;
  }

  void teach(const std::string& mail, MessageKind kind, int times = 1) {
    engine_.options->learning.enable_word_training = true;
    scoreOf(mail);
    for (int i = 0; i < times; ++i) {
      engine_.words->train(message_.learntMessage(), kind, 15, kind == MessageKind::spam ? 100 : 0);
    }
  }

  // Of the senders from `first` on; each writes so many.
  void teachLetters(int first, int senders, int times) {
    for (int i = first; i < first + senders; ++i) {
      teach("From: carol" + std::to_string(i) + "@example.com\r\n" + kLetter, MessageKind::ham, times);
    }
  }

  int pointsOf(std::initializer_list<std::string_view> names) {
    int points = 0;
    for (const Evidence& reason : message_.verdict().reasons) {
      if (std::ranges::find(names, reason.name) != names.end()) points += reason.points;
    }
    return points;
  }

  void expectReasonsToAddUp() {
    const auto& reasons = message_.verdict().reasons;
    const int sum =
        std::accumulate(reasons.begin(), reasons.end(), 0,
                        [](int points, const Evidence& reason) { return points + reason.points; });
    EXPECT_EQ(sum, static_cast<int>(message_.finalScore())) << explanationOf(message_.verdict());
  }

  TestEngine engine_;
  QXMessage message_{engine_};
  int result_ = 0;
};

TEST_F(Message, ListsItsVerifiedDigests) {
  auto& lists = engine_.options->blockLists;
  lists.msgbl_digest_func = "((filter_subject;filter_body)|md5)";
  lists.msgbl_digest_mask = 0b1110;
  engine_.options->kits.zendo_quality_threshold = 5;
  const std::string mail =
      "Subject: Hello\nContent-Type: multipart/mixed; boundary=b\n\nunseen\n--b\n"
      "Content-Type: text/html\n\n<P>dear WORLD</P>\n--b\n\nagain ";
  const std::string tail = std::string(13'000, '\n') + "late\n--b--\n";
  scoreOf(mail + tail);
  EXPECT_EQ(info("blueprint"), "1:" + md5Hex("hellodearworldagain") + ",2:" + md5Hex("p/p"));
  engine_.options->kits.zendo_quality_threshold = 9;
  scoreOf(mail + tail);
  EXPECT_EQ(info("blueprint"), "1:" + md5Hex("hellodearworldagain"));
  lists.msgbl_digest_func = "md4";
  scoreOf(mail + tail);
  EXPECT_EQ(info("blueprint"), "");
}

TEST_F(Message, BlocksCodePagesUnlessTheyAreApproved) {
  auto& analysis = engine_.options->analysis;
  const std::string mail = "Content-Type: text/plain; charset=x-cp1251\n\nSome text\n";
  analysis.blocked_code_pages.items = {"1251"};
  EXPECT_EQ(scoreOf(mail), 99);
  analysis.approved_code_pages.items = {"1251"};
  EXPECT_EQ(scoreOf(mail), 50);
}

TEST_F(Message, ScoresByItsRulesAndSaysWhy) {
  engine_.addRules({"1\tSubject\tcheap\t12\ti\tcheap\t\t\tCheap things", "2\tbody\tpills\t8.4\ti\tpills",
                    "3\tboolean\t1 & 2 & !4\t10\t\t\t\t\tBoth\t1", "4\tbody\tviagra\t50\ti\tviagra",
                    "5\trulescount\t2:3:1,2,4\t-3", "6\tfieldrange\tlinks:1:\t0"});
  EXPECT_EQ(scoreOf(kMail), 77);
  EXPECT_EQ(result_, QX_OK);
  expectReasonsToAddUp();
  EXPECT_THAT(message_.learntMessage().ruleIds, ElementsAre(1, 2, 3, 5, 6));
  EXPECT_EQ(info("scoring_explanation"),
            "+50 start\n+12 rule 1 (Cheap things)\n+8 rule 2\n+10 rule 3 (Both)\n-3 rule 5\n");
  EXPECT_EQ(info("Phishing_Status"), "yes");
  EXPECT_EQ(info("empty_body"), "no");
}

// Most rules read a disguise as people do, as plain words. Rules that name odd letters see those.
TEST_F(Message, RulesSeeADisguise) {
  engine_.addRules({"1\tSubject\t\\xF0\\x9D\t5", "2\tany\t^From: [A-Z]\\xD0\t5", "3\tfuzzyalt\tviagra\t5",
                    "4\tfuzzyalt\tcasino\t5", "5\tSubject\t^[^a-z]{6}\t5", "6\tbody\tviagra\t5",
                    "7\tbody\tr\\xE2\\x80\\x8B\t5"});
  scoreOf(
      "From: Tоm <tom@example.org>\r\nSubject: 𝐖𝐎𝐖\r\nContent-Type: text/plain; charset=utf-8\r\n\r\n"
      "viаgr\u200Ba, 𝐜𝐚𝐬𝐢𝐧𝐨\r\n");
  EXPECT_THAT(message_.learntMessage().ruleIds, ElementsAre(1, 2, 3, 4, 6, 7));
  scoreOf("From: Tom <tom@example.org>\r\nSubject: WOW\r\n\r\nviagra, casino\r\n");
  EXPECT_THAT(message_.learntMessage().ruleIds, ElementsAre(6));
}

// A field may stand behind the 20,000 bytes that the engine reads, or behind those that it was given.
TEST_F(Message, WhatStandsBehindTheBeginningIsNotMissing) {
  engine_.addRules({"1\tfunction\theader_goes_on\t0", "2\tfunction\tno_date\t1",
                    "3\tfunction\tmessage_id_none\t1", "4\tfunction\tsigner_none\t1"});
  std::string letter = kWay + "From: ann@example.org\r\nTo: bob@example.com";
  for (int i = 0; i < 900; ++i) letter += ",\r\n\tSomebody Else <else" + std::to_string(i) + "@example.com>";
  const std::string rest = "\r\nSubject: Our feast\r\n\r\nCome all!\r\n";
  const auto hits = [&](const std::string& mail) {
    scoreOf(mail);
    return message_.learntMessage().ruleIds;
  };
  engine_.options->analysis.message_readsize = 20'000;
  for (const std::string& mail : {letter + rest, letter.substr(0, 19'000)})
    EXPECT_THAT(hits(mail), ElementsAre(1));
  EXPECT_THAT(hits(letter.substr(0, 19'000) + "\r\nMessa"), ElementsAre(1));  // that is no text
  engine_.options->analysis.message_readsize = 0;
  EXPECT_THAT(hits(letter + rest), ElementsAre(2, 3, 4));
}

TEST_F(Message, StaysOnTheScale) {
  engine_.addRules({"1\tSubject\tcheap\t500\ti"});
  EXPECT_EQ(scoreOf(kMail), 99);
  expectReasonsToAddUp();
  EXPECT_THAT(info("scoring_summary"), HasSubstr("-451 cut"));
  engine_.addRules({"1\tSubject\tcheap\t-500\ti"});
  EXPECT_EQ(scoreOf(kMail), 1);
  expectReasonsToAddUp();
}

TEST_F(Message, GivesEveryPlaceItsWords) {
  scoreOf(kMail);
  EXPECT_THAT(words(), IsSupersetOf({"subject:cheap", "subject:cheap offer", "text:pills", "pair:best pills",
                                     "sender:ann@example.org", "recipient:bob@example.com", "recipient:bob",
                                     "field:subject", "link:example.net"}));
  for (const char* own :
       {"subject:quellex", "field:x-quellex-flag", "subject:phish", "subject:phish cheap"}) {
    EXPECT_THAT(words(), Not(testing::Contains(own)));
  }
  EXPECT_THAT(message_.learntMessage().senders, ElementsAre("ann@example.org"));
  EXPECT_THAT(message_.learntMessage().recipients, ElementsAre("bob@example.com"));
}

// Chinese and Japanese put no blanks between words, so whole sentences would never come again.
TEST_F(Message, TakesTextWithoutBlanksApart) {
  scoreOf("Subject: a\r\nContent-Type: text/plain; charset=utf-8\r\n\r\n代开发票，您 für\r\n");
  const auto found = words();
  EXPECT_THAT(found, IsSupersetOf({"text:代开", "text:开发", "text:发票", "text:您", "text:für"}));
  EXPECT_THAT(found, Not(testing::Contains("text:代开发票")));
}

TEST_F(Message, FingerprintIgnoresSpaceAndCase) {
  const auto fingerprint = [&](const char* body) {
    const std::string text = joinMessage("Subject: x", body);
    return message_.getFingerprint(text.data(), static_cast<unsigned>(text.size()));
  };
  const std::string first = fingerprint("Hello  World\r\n again");
  EXPECT_EQ(first, md5Hex("hello world again"));
  EXPECT_EQ(first, fingerprint("\thello world\r\n\r\nAGAIN\r\n"));
  EXPECT_NE(first, fingerprint("hello worlds again"));
}

TEST_F(Message, ListsDecide) {
  std::ofstream(engine_.folder / "approvedsenders") << "example.org\n";
  engine_.lists.load(engine_.folder.path());
  engine_.addRules({"1\tSubject\tcheap\t12\ti"});
  EXPECT_EQ(scoreOf(kMail), 0);
  expectReasonsToAddUp();
  EXPECT_THAT(message_.learntMessage().ruleIds, ElementsAre(1));  // it is learnable all the same
}

TEST_F(Message, ApprovedRecipientsAreLists) {
  std::ofstream(engine_.folder / "approvedrcpt") << "bob@example.com\n";
  std::ofstream(engine_.folder / "blockedsenders") << "evil.example\n";
  engine_.lists.load(engine_.folder.path());
  EXPECT_EQ(scoreOf(kMail), 0);
  EXPECT_EQ(scoreOf("From: x@evil.example\r\n" + kMail), 100);
}

TEST_F(Message, TaughtMailCountsByItsRecipients) {
  engine_.options->sender.nonexistent_user_list.items = {"nobody", "bob"};
  engine_.options->sender.spambait_user_list.items = {"bait@example.com", "bob@example.net"};
  unsigned score = 0;
  for (const std::string& mail : {kMail, "To: Bait@Example.com\r\n" + kMail})
    message_.computeScoreForTraining(mail.data(), static_cast<unsigned>(mail.size()), &score, false);
  ASSERT_EQ(engine_.counted.size(), 2u);
  for (const size_t mail : {0u, 1u}) {
    EXPECT_TRUE(engine_.counted[mail].nonexistent_recipient);
    EXPECT_EQ(engine_.counted[mail].spam_bait, mail == 1);
  }
}

TEST_F(Message, CountsMailForOthers) {
  engine_.options->sender.restrict_to_me = true;
  engine_.options->sender.restrict_to_me_factor = 7;
  EXPECT_EQ(scoreOf(kMail), 50);  // nobody said who "me" is
  std::ofstream(engine_.folder / "quellexme.txt") << "carol@example.com\n";
  engine_.lists.load(engine_.folder.path());
  EXPECT_EQ(scoreOf(kMail), 57);
  std::ofstream(engine_.folder / "quellexme.txt") << "bob@example.com\n";
  engine_.lists.load(engine_.folder.path());
  EXPECT_EQ(scoreOf(kMail), 50);
}

TEST_F(Message, WhatCannotBeReadIsNoWayPastTheFilter) {
  const std::string text = "\r\n\r\nbuy pills\r\n";
  EXPECT_GE(scoreOf("From: a@example.org\r\nContent-Type: multipart/mixed; boundary=" +
                    std::string(300, 'b') + text),
            90);
  std::string nested = "Content-Type: multipart/mixed; boundary=b0\r\n\r\n";
  for (int i = 0; i < 120; ++i) {
    nested += "--b" + std::to_string(i) + "\r\nContent-Type: multipart/mixed; boundary=b" +
              std::to_string(i + 1) + "\r\n\r\n";
  }
  EXPECT_GE(scoreOf(nested + "--b120" + text), 90);
  expectReasonsToAddUp();
}

TEST_F(Message, JudgesThePartsThatAreShown) {
  const auto mail = [](const char* type, const char* firstPart, const char* end) {
    return "From: a@example.org\r\nContent-Type: " + std::string(type) + "; boundary=b\r\n\r\n--b\r\n" +
           firstPart + "\r\n\r\nfirst words\r\n--b\r\nContent-Type: text/html\r\n\r\n<p>second</p>\r\n" + end;
  };
  const auto hasFirst = [&](const std::string& text) {
    scoreOf(text);
    const auto found = words();
    return std::ranges::find(found, "text:first") != found.end();
  };
  const char* const kPlain = "Content-Type: text/plain";
  const char* const kAttached = "Content-Type: text/plain\r\nContent-Disposition: attachment; filename=a.txt";
  auto& options = engine_.options->analysis;
  options.use_both_mimesections = options.scan_attachments = true;
  EXPECT_TRUE(hasFirst(mail("multipart/alternative", kPlain, "--b--")));
  EXPECT_TRUE(hasFirst(mail("multipart/mixed", kAttached, "--b--")));
  options.use_both_mimesections = options.scan_attachments = false;
  EXPECT_FALSE(hasFirst(mail("multipart/alternative", kPlain, "--b--")));
  EXPECT_FALSE(hasFirst(mail("multipart/mixed", kAttached, "--b--")));
  // Here mail programs show both, or may do so.
  EXPECT_TRUE(hasFirst(mail("multipart/mixed", kPlain, "--b--")));
  EXPECT_TRUE(hasFirst(mail("multipart/mixed; x=multipart/alternative", kPlain, "--b--")));
  EXPECT_TRUE(hasFirst(mail("multipart/alternative", kPlain, "")));
  EXPECT_TRUE(hasFirst("Content-Type: multipart/mixed\r\n" + mail("multipart/alternative", kPlain, "--b--")));
  for (const char* type : {"\"text/html\"", "(a comment) text/html", "te\x01xt/html",
                           "=?utf-8?q?text/html?=", "text/x\r\nContent-Type: text/html",
                           "multipart/x; boundary=c\r\n\r\n--c\r\nContent-Type: text/html"}) {
    std::string doubtful = mail("multipart/alternative", kPlain, "--b--");
    doubtful.replace(doubtful.find("text/html"), std::string_view("text/html").size(), type);
    EXPECT_TRUE(hasFirst(doubtful)) << type;
  }
}

TEST_F(Message, CanIgnoreFieldsThatAreEasyToCopy) {
  engine_.options->learning.bayesian_ignore_easyheaders = true;
  scoreOf(kMail);
  EXPECT_THAT(words(), AllOf(testing::Contains("subject:cheap"), Not(testing::Contains("field:subject"))));
}

TEST_F(Message, BelievesOnlyItsOwnHeader) {
  const auto marked = [](const std::string& word) {
    return "X-Quellex-Score: 97\r\nX-Quellex-1: " + md5Hex("97Sat, 26 Dec 2026 10:00:00 +0000" + word) +
           "\r\n" + kMail;
  };
  // Everybody knows the word of a fresh installation.
  EXPECT_EQ(scoreOf(marked(engine_.siteSettings.digestWord)), 50);
  engine_.siteSettings.digestWord = "mysecrets";
  EXPECT_EQ(scoreOf(marked("mysecrets")), 97);
  EXPECT_EQ(scoreOf(marked("othersecr")), 50);
}

TEST_F(Message, LearnsWhatASpammerLikes) {
  teach(kMail, MessageKind::spam, 200);
  teachLetters(0, 20, 10);
  EXPECT_GE(scoreOf(kMail), 90);
  expectReasonsToAddUp();
  // From now on a guess counts no more; what a rule gives for sure still does.
  engine_.addRules({"1\tSubject\tcheap\t-60\tig", "2\tSubject\tcheap\t-7\ti"});
  EXPECT_GE(scoreOf(kMail), 83);
  EXPECT_THAT(info("scoring_explanation"), AllOf(HasSubstr("-7 rule 2"), Not(HasSubstr("rule 1"))));
  EXPECT_THAT(info("scoring_explanation"), AllOf(HasSubstr("learnt words ("), HasSubstr("learnt build (")));
  EXPECT_LE(scoreOf("From: carol1@example.com\r\n" + kLetter), 10);
  expectReasonsToAddUp();
}

TEST_F(Message, TakesOverFromGuessesAsItLearns) {
  engine_.options->learning.min_training = 5;
  engine_.addRules({"1\tSubject\tcheap\t20\tig"});
  const auto learn = [&](int spam) {
    teach("Subject: Prizes\r\n\r\nYou have won.\r\n", MessageKind::spam, spam);
    scoreOf(kMail);
    return info("scoring_explanation");
  };
  EXPECT_THAT(learn(0),
              HasSubstr("+0 learnt too little (sort more wanted mail: 0 of 5; sort more spam: 0 of 5)"));
  teachLetters(0, 25, 2);
  EXPECT_THAT(learn(4), AllOf(HasSubstr("+20 rule 1"), HasSubstr("(sort more spam: 4 of 5)")));
  EXPECT_THAT(learn(4), AllOf(HasSubstr("+12 rule 1"), Not(HasSubstr("too little"))));
  EXPECT_THAT(learn(42), Not(HasSubstr("rule 1")));
}

TEST_F(Message, DoesNotTakeTheUnknownForSpam) {
  engine_.addRules({"1\tSubject\tcheap\t19\tig"});
  const std::string html = "Content-Type: text/html\r\n" + kAlike;
  teach(kMail, MessageKind::spam, 100);
  teachLetters(0, 1, 100);
  EXPECT_EQ(scoreOf(kAlike), 69);  // as if nothing had been learnt
  expectReasonsToAddUp();
  EXPECT_THAT(info("scoring_explanation"), AllOf(HasSubstr("learnt words"), HasSubstr("senders: 1 of 13")));
  EXPECT_EQ(scoreOf(html), 69);
  EXPECT_THAT(info("scoring_explanation"), HasSubstr("sort wanted HTML mail"));
  EXPECT_LE(scoreOf("From: carol0@example.com\r\n" + kLetter), 10);
  teachLetters(1, 1, 1);
  EXPECT_THAT(scoreOf(kAlike), AllOf(testing::Gt(69), testing::Lt(90)));
  EXPECT_EQ(pointsOf({"1"}), 17);
  teachLetters(2, 18, 1);
  EXPECT_GE(scoreOf(kAlike), 90);
  EXPECT_THAT(info("scoring_explanation"), Not(HasSubstr("too little")));
  EXPECT_GE(scoreOf(html), 90);  // what it says is spam, whatever its sort
}

// A list is one source, however many write to it.
TEST_F(Message, DoesNotTakeUnknownConversationsForSpam) {
  const std::string list = "List-Id: Our list <ours.example.com>\r\nReferences: <1@example.com>\r\n";
  const std::string answer = "In-Reply-To: <1@example.com>\r\n";
  const auto teachAnswers = [&](const std::string& fields, int count) {
    for (int i = 0; i < count; ++i)
      teach("From: dan" + std::to_string(i) + "@example.com\r\n" + fields + kLetter, MessageKind::ham);
  };
  teach(kMail, MessageKind::spam, 100);
  teachAnswers(list, 100);
  EXPECT_LE(scoreOf(answer + kAlike), 50);
  EXPECT_THAT(info("scoring_explanation"), HasSubstr("answers, from more people: 1 of 10"));
  EXPECT_GE(scoreOf(list + kAlike), 90);
  EXPECT_LE(scoreOf("List-Id: <another.example.com>\r\n" + kAlike), 50);
  EXPECT_GE(scoreOf("List-Id: <ours.example.com>\r\nContent-Type: text/html\r\n" + kAlike), 90);
  teachAnswers(answer, 9);
  EXPECT_GE(scoreOf(answer + kAlike), 90);
}

// Spam through a list has the footer that the list adds to each mail. That must not mark what friends write
// there.
TEST_F(Message, ASpamThroughAListDoesNotMarkTheList) {
  engine_.options->learning.min_training = 20;
  const std::string list =
      "List-Post: <mailto:ours@lists.example.com>\r\nTo: ours@lists.example.com\r\n" + kWay;
  const std::string footer =
      "\r\n-- \r\nYou get this because you are subscribed to our group of gardeners and neighbours.\r\n"
      "To stop receiving its mail, write to ours-leave@lists.example.com or see "
      "http://lists.example.com.\r\n";
  const auto expectUnmarked = [&](int spams) {
    for (const char* text : {"Yes.", "Thanks, see you on Sunday.", "Does anybody have a ladder?"}) {
      EXPECT_LE(scoreOf(list + "From: dan@example.net\r\nSubject: [Ours] Hedge\r\n\r\n" + text + footer), 60)
          << spams << text << info("scoring_explanation");
    }
  };
  teachLetters(0, 40, 5);
  teach("Subject: Prizes\r\n\r\nYou have won.\r\n", MessageKind::spam, 50);
  for (int spams = 1; spams <= 12; ++spams) {
    const std::string goods = "goods" + std::to_string(spams);
    teach(list + "From: " + goods + "@example.org\r\nSubject: [Ours] Buy " + goods + "\r\n\r\nCheap " +
              goods + " for all.\r\n" + footer,
          MessageKind::spam);
    expectUnmarked(spams);
  }
  teach(list + "From: ann@example.net\r\nSubject: [Ours] Roses\r\n\r\nThey bloom.\r\n" + footer,
        MessageKind::ham);
  expectUnmarked(12);
}

// Nor may spam at a new provider mark what friends send there. He writes into all mail that he checked it.
TEST_F(Message, ANewProvidersFindingsMarkNoFriend) {
  const auto checked = [](const std::string& findings, const std::string& mail) {
    return "Authentication-Results: mx.new.example; " + findings + "\r\nX-New-Session: 1\r\n" + mail;
  };
  const std::string passed = "spf=pass; dkim=pass; dmarc=pass";
  engine_.options->learning.min_training = 20;
  teachLetters(0, 40, 5);
  teach("Subject: Prizes\r\n\r\nYou have won.\r\n", MessageKind::spam, 50);
  for (int spams = 1; spams <= 10; ++spams) {
    const std::string goods = "goods" + std::to_string(spams);
    teach(checked(passed, "From: " + goods + "@example.org\r\nSubject: Buy " + goods + "\r\n\r\nCheap.\r\n"),
          MessageKind::spam);
    EXPECT_LE(scoreOf(checked(passed, "From: dan@example.net\r\n" + kLetter)), 50)
        << spams << info("scoring_explanation");
  }

  // The rules that tell the same count, but aren't learnt a second time. What failed is.
  engine_.addRules(
      {"1\tfunction\tspf_pass\t7", "2\tfunction\tdmarc_fail\t7", "3\tAuthentication-Results\tspf=\t7\ti"});
  scoreOf(checked("spf=pass; dmarc=fail", kMail));
  EXPECT_EQ(pointsOf({"1", "2", "3"}), 21);
  EXPECT_THAT(message_.learntMessage().ruleIds, ElementsAre(2));
}

// What its mails have in common is all that tells the next one.
TEST_F(Message, ASpammersOwnListIsKnown) {
  engine_.options->learning.min_training = 20;
  const auto offer = [](int number) {
    const std::string goods = std::string("goods") + static_cast<char>('a' + number);
    std::string text;
    for (const char* part : {"a", "b", "c", "d", "e", "f", "g", "h", "i", "j"}) text += goods + part + ' ';
    return "List-Post: <mailto:deals@offers.example.net>\r\nX-Campaign: deals\r\n" + kWay + "From: " + goods +
           "@offers.example.net\r\nSubject: [Deals] " + goods + "\r\n\r\n" + text +
           "\r\n-- \r\nYou get this offer because you are a valued friend of our partners and their "
           "shops.\r\n";
  };
  teachLetters(0, 40, 5);
  teach("Subject: Prizes\r\n\r\nYou have won.\r\n", MessageKind::spam, 20);
  for (int number = 0; number < 20; ++number) teach(offer(number), MessageKind::spam);
  EXPECT_GE(scoreOf(offer(20)), 90) << info("scoring_explanation");
}

TEST_F(Message, NoHeaderLineHidesSortedSpam) {
  engine_.options->learning.min_training = 20;
  const std::string few = kWay + "From: eve@example.net\r\nSubject: Pills\r\n\r\nBuy the best pills now.\r\n";
  teachLetters(0, 1, 30);
  teach("Subject: Prizes\r\n\r\nYou have won.\r\n", MessageKind::spam, 10);
  const auto pictureAt = [](int shop) {
    const std::string link = "http://shop" + std::to_string(shop) + ".example/";
    return kWay + "From: eve@example.net\r\nSubject: Today\r\nContent-Type: text/html\r\n\r\n<a href='" +
           link + "'><img src='" + link + "a'></a>\r\n";
  };
  for (int i = 0; i < 20; ++i) {
    for (const std::string& spam : {kMail, few, pictureAt(i)}) teach(spam, MessageKind::spam);
  }
  for (const std::string& spam : {kMail, few, pictureAt(0), pictureAt(20)}) {
    for (const char* line : {"", "List-Post: <mailto:a@example.org>\r\n", "References: <1@example.com>\r\n",
                             "In-Reply-To: <1@example.com>\r\n"}) {
      EXPECT_GE(scoreOf(line + spam), 90) << line << info("scoring_explanation");
      expectReasonsToAddUp();
    }
  }
}

TEST_F(Message, TellsTheRuleServerHowProbableSpamIs) {
  engine_.addRules({"1\tSubject\tcheap\t1\ti", "2\tSubject\tdear\t1\ti"});
  for (const auto& rule : engine_.copy->ruleSet.rules.all()) rule->setHitProbability(0, 10, 10, 10);
  engine_.options->server.networkChecks = true;
  engine_.options->server.hostInUse = "rules.example.com";
  const auto told = [&](const std::string& subject) {
    scoreOf(kWay + "Subject: " + subject + "\r\n\r\n1234\r\n");
    return engine_.asked.empty() ? -1 : engine_.asked.back().learntProbability;
  };
  for (int i = 0; i < 10; ++i) {
    for (const MessageKind kind : {MessageKind::spam, MessageKind::ham}) {
      LearntMessage lesson;
      lesson.words.add(WordPlace::subject, "news");
      lesson.words.add(WordPlace::subject, kind == MessageKind::spam ? "pills" : "lunch");
      engine_.words->train(lesson, kind, 15, kind == MessageKind::spam ? 100 : 0);
    }
  }
  constexpr double kAlways = 10.225 / 10.45;  // of one word, or one rule, that only spam has had
  EXPECT_NEAR(told("news"), 0.5, 1e-3);
  EXPECT_NEAR(told("pills"), kAlways, 1e-3);
  EXPECT_NEAR(told("lunch"), 1 - kAlways, 1e-3);
  EXPECT_NEAR(told("cheap"), kAlways, 1e-3);
  EXPECT_GT(told("cheap pills"), 0.99);

  // What others have learnt is another history, for who wants it.
  engine_.copy->global.words = std::exchange(engine_.words, nullptr);
  EXPECT_EQ(told("pills"), 0.5);
  WordSet pills;
  pills.add(WordPlace::subject, "pills");
  EXPECT_EQ(engine_.computeWordProbability(pills, true), std::nullopt);
  engine_.options->rules.extended_rules2 = true;
  EXPECT_NEAR(engine_.computeWordProbability(pills, true).value(), kAlways, 1e-3);
  EXPECT_EQ(engine_.computeWordProbability(pills, true, {"subject:pills"}), 0.5);
  EXPECT_EQ(engine_.computeWordProbability(pills, false), std::nullopt);
}

// Else they would make spam of whatever only mail that arrives has.
TEST_F(Message, SentLettersTeachOnlyWhatTheySay) {
  const std::string sent = "To: dan@example.net\r\nSubject: Lunch\r\n\r\nLunch at noon?\r\n";
  teach(kMail, MessageKind::spam, 100);
  for (int i = 0; i < 40; ++i)
    teach("From: me" + std::to_string(i) + "@example.com\r\n" + sent, MessageKind::ham, 5);
  EXPECT_THAT(words(), ElementsAre("text:lunch", "text:at", "pair:lunch at", "text:noon", "pair:at noon"));
  scoreOf(kWay + "From: dan@example.net\r\nSubject: Friday\r\n\r\nWhere?\r\n");
  EXPECT_EQ(pointsOf({"header fields", "servers", "build", "people and subject"}), 0);
  scoreOf(kAlike);
  EXPECT_THAT(info("scoring_explanation"), HasSubstr("senders: 0 of 13"));
}

TEST_F(Message, WhatCanBeCopiedDoesNotOutweighTheRest) {
  std::string fields, text = "http://lists.example.com/ ";
  for (const char c : std::string("abcdefghijklmnopqrstuvwxyz")) {
    fields += std::string("X-List-") + c + ": yes\r\n";
    text += std::string("word") + c + ' ';
  }
  const std::string answer = kWay + "References: <1@example.com>\r\n";
  teach(answer + fields + "\r\n" + text, MessageKind::ham, 100);
  teach(kMail, MessageKind::spam, 100);
  scoreOf(answer + fields + "From: ann@example.org\r\nSubject: Cheap offer\r\n\r\n" + text);
  EXPECT_NEAR(pointsOf({"words", "phrases", "links"}), -20, 1);
  EXPECT_EQ(pointsOf({"header fields"}), -20);
}

TEST_F(Message, LearnsHowAMessageIsBuilt) {
  const std::string mail =
      kWay +
      "From: a@example.org\r\nX-Other: 1\r\nSubject: s\r\nMessage-ID: <20260102.ab12$zq7@example.org>\r\n"
      "Content-Type: multipart/alternative; boundary=\"=_1f\"\r\n\r\n--=_1f\r\n\r\ntext\r\n"
      "--=_1f\r\nContent-Type: text/html\r\n\r\n<center>text</center>\r\n--=_1f--\r\n";
  scoreOf(mail);
  EXPECT_THAT(words(),
              IsSupersetOf({"build:ending_org", "build:message-id <9.x$a", "build:boundary \"=_x\"",
                            "build:from subject message-id", "build:parts plain+html", "build:tag center"}));
  engine_.options->learning.bayesian_ignore_easyheaders = true;
  scoreOf(mail);
  EXPECT_THAT(words(), Not(testing::Contains("build:from subject message-id")));
}

TEST_F(Message, RulesSeeTraitsAndLinks) {
  engine_.addRules({"1\tfunction\tlinks_foreign\t1", "2\tfunction\tlinks_own\t1",
                    "3\tany_link\t^http://shop\\.example\\.net/buy$\t1", "4\tany_link\texample\\.org\t1"});
  scoreOf(kMail);
  EXPECT_THAT(message_.learntMessage().ruleIds, ElementsAre(2, 3));
}

TEST_F(Message, TeachesTheEngineOnlyWhatIsSure) {
  engine_.options->learning.enable_rule_training = engine_.options->learning.enable_word_training = true;
  engine_.options->learning.min_training = 0;
  engine_.addRules({"1\tSubject\tcheap\t500\ti"});
  scoreOf(kMail);
  EXPECT_TRUE(engine_.taught.empty());  // the option is not set
  engine_.options->learning.auto_training_threshold = {1, 99};
  scoreOf(kMail);
  EXPECT_THAT(engine_.taught, ElementsAre(std::pair(true, 99u)));
  scoreOf("Subject: x\r\n\r\nnothing\r\n");
  unsigned score;
  message_.computeScoreForTraining(kMail.data(), static_cast<unsigned>(kMail.size()), &score, false);
  EXPECT_EQ(engine_.taught.size(), 1);
  engine_.options->learning.enable_rule_training = false;
  scoreOf(kMail);
  EXPECT_EQ(engine_.taught.size(), 2);
}

TEST_F(Message, AnswersWithResultCodes) {
  EXPECT_EQ(scoreOf("abc"), 0);
  EXPECT_EQ(result_, QX_ERR_TOO_SHORT);
  scoreOf(kMail);

  unsigned length = 0;
  EXPECT_EQ(message_.getExtraInfo("md5_5k", nullptr, &length), QX_ERR_BUFFER_TOO_SMALL);
  EXPECT_EQ(length, 33);
  EXPECT_EQ(message_.getExtraInfo("md5_5k", nullptr, &length), QX_ERR_INVALID_VALUE);
  char buffer[5] = "....";
  length = 4;
  EXPECT_EQ(message_.getExtraInfo("md5_5k", buffer, &length), QX_ERR_BUFFER_TOO_SMALL);
  EXPECT_EQ(std::string(buffer), message_.learntMessage().fingerprint.substr(0, 3));
  length = 0;
  buffer[0] = '.';
  EXPECT_EQ(message_.getExtraInfo("md5_5k", buffer, &length), QX_ERR_BUFFER_TOO_SMALL);
  EXPECT_EQ(buffer[0], '.');
  EXPECT_EQ(message_.getExtraInfo("nothing", buffer, &length), QX_ERR_BAD_ARGUMENT);
  EXPECT_EQ(message_.getExtraInfo("md5_5k", buffer, nullptr), QX_ERR_BAD_ARGUMENT);

  engine_.isReady = false;
  scoreOf(kMail);
  EXPECT_EQ(result_, QX_ERR_NULL_HANDLE);
}

TEST_F(Message, LeavesOutChecksWhenTimeIsUp) {
  engine_.addRules({"1\tbody\t.\t12"});
  const MessageRecord record = engine_.reader->read({kMail, {}, {}});
  LearntMessage learnt;
  const TimeBudget spent(1);
  std::this_thread::sleep_for(std::chrono::milliseconds(2));
  const SenderPolicy policy;
  Hearing hearing{record, learnt, engine_, *engine_.options, *engine_.copy, spent, false, false,
                  policy, {},     0};
  runChecks(hearing);
  ASSERT_FALSE(hearing.evidence.empty());
  for (const Evidence& line : hearing.evidence) EXPECT_EQ(line.points, 0) << line.source;
}

TEST(Evidence, LeavesNothingOfTheMailThatCouldForgeAHeader) {
  EXPECT_EQ(printable("a<b>\r\nX-Evil: 1\t\xc3\xa4"), "abX-Evil: 1?");
  Verdict verdict = judge({{"words", "text", 5, std::string(5000, 'x')}});
  EXPECT_EQ(summaryOf(verdict, 900), "+50 start, +5 words text");
  verdict = judge(std::vector<Evidence>(500, {"rule", "1", 0, ""}));
  EXPECT_EQ(summaryOf(verdict, 900).size(), 900);
}

}  // namespace
}  // namespace Quellex
