/*
 * Runs short scripts through the detectors and compares the class and confidence that come out.
 * Each script item becomes one call, in order, so a script stands for the stream a mail reader
 * would deliver. The tables go through one detector that is reset between cases, which puts the
 * reset to the test too. Links and bounce tokens are tested on their own classes directly.
 */
#include "engine/kalto/classes/content_classes.h"

#include <gtest/gtest.h>

#include "engine/base/blowfish_cbc.h"
#include "engine/base/text.h"
#include "engine/kalto/classes/bounce_token.h"

namespace Quellex {
namespace {

// A message as items with blanks between them:
//   3001          a structural code        word, word=7   a word, and one with a bounce type
//   3*7           a phrase of 3 words      5.1.1          a number with dots
//   part=7        the kind of a part       field=19=26    a header field with the types of name and value
//   4187=text=23  any other token          first=32       the type of the subject's first word
void feed(cnt& detector, std::string_view script) {
  for (const std::string_view item : splitViews(script, " ")) {
    auto pieces = splitViews(item, "=*");
    // Absent pieces become empty and read as 0, which is CNT_TYPE_NONE where a type is expected.
    // Dots don't split, so 5.1.1 stays one piece.
    pieces.resize(3);
    const int number = leadingInt(pieces[0]), second = leadingInt(pieces[1]), third = leadingInt(pieces[2]);
    if (item == ":") {
      cnt_process_prefix(detector, item);
    } else if (pieces[0] == "part") {
      cnt_process_attachment(detector, second);
    } else if (pieces[0] == "field") {
      // The value is fixed but must not be empty, or the field would be dropped before any
      // detector sees it.
      cnt_process_header(detector, second, third, "value");
    } else if (pieces[0] == "first") {
      cnt_process_kind(detector, second);
    } else if (item.find('*') != item.npos) {
      // The words come first in the script and last in the token: 3*7 is a phrase of 3 words with
      // type 7. It must stand behind its words, as it describes those just passed.
      cnt_process_token(detector, {ZENDO_PHRASE, "phrase", second, number});
    } else if (number >= 3000) {
      // Structural codes and other tokens share this branch; cnt_process_token tells them apart by
      // ZENDO_FEATURE_BASE. The type is the third piece here, but the second for a plain word.
      cnt_process_token(detector, {number, pieces[1], third});
    } else {
      cnt_process_token(detector, {number ? ZENDO_XNUMBER : ZENDO_LatinBasic, pieces[0], second});
    }
  }
}

struct Case {
  const char* script;
  int id, confidence;
};

void expectClasses(int kind, std::initializer_list<Case> cases) {
  cnt detector = cnt_create_ext(cnt_default_options());
  for (const auto& [script, id, confidence] : cases) {
    // Without this the state and findings of one case would leak into the next.
    cnt_reset(detector);
    feed(detector, script);
    const cnt_verdict verdict = cnt_get_class(detector, kind);
    // Comparing names makes a failure readable; the script is printed with it.
    EXPECT_STREQ(cnt_class_name(verdict.id), cnt_class_name(id)) << script;
    EXPECT_EQ(verdict.confidence, confidence) << script;
  }
}

// Action and status count in part kind 7; the same words under kind 5 give no bounce. A later
// "status 1.2" doesn't undo an earlier 5.1.10. Wording refines the class: with a phrase of type 4,
// the 4.4.1 that was soft becomes transient, and with one of type 5, a 5.0.0 becomes a block.
TEST(ContentClasses, BouncesByTheirStatus) {
  expectClasses(CNT_BOUNCE,
                {
                    {"3001 part=7 action failed status 5.7.1", CNT_BOUNCE_HARD, 60},
                    {"3001 part=7 action failed status 5.1.10 status 1.2", CNT_BOUNCE_HARD, 60},
                    {"3001 part=5 action failed status 5.7.1", CNT_NOT_BOUNCE, 0},
                    {"3001 part=7 action relayed status 2.1.5", CNT_BOUNCE_SUCCESS, 60},
                    {"3001 part=7 action delivered", CNT_BOUNCE_SUCCESS, 51},
                    {"3001 part=7 action delayed status 4.4.1", CNT_BOUNCE_SOFT, 60},
                    {"3001 a b 2*4 3002 3001 part=7 action delayed status 4.4.1", CNT_BOUNCE_TRANSIENT, 60},
                    {"3003 a=1 3004 3007 3001 3008 3001 a b 2*5 3002 3001 part=7 action failed status 5.0.0",
                     CNT_BOUNCE_BLOCK, 100},
                });
}

// In the third case the phrases 2*1, 2*1 and 3*1 overlap on the words a, b and c, which count once
// each: 3 of 3 words, not 7. In the second, the colon behind a=1 lets the whole subject count, so
// it scores 30 like a subject made of wording alone.
TEST(ContentClasses, BouncesByWordingAndSender) {
  expectClasses(
      CNT_BOUNCE,
      {
          {"3003 a=1 b=1 3004 3001 c 3002", CNT_BOUNCE_SUSPECT, 30},
          {"3003 a=1 : b c d 3004 3001 c 3002", CNT_BOUNCE_SUSPECT, 30},
          {"3003 a b 2*1 c 2*1 3*1 3004 3001 a b 2*1 c d 3002", CNT_BOUNCE_GENERAL, 80},
          {"3003 a 1*1 3004 3001 b 3002", CNT_NOT_BOUNCE, 0},
          {"4191=<> 3001 a 3002", CNT_NOT_BOUNCE, 0},
          {"4191=<> 4187=postmaster=23 3001 a=1 b 3002", CNT_BOUNCE_GENERAL, 60},
          {"3001 a=1 b 4187=postmaster=23 3002", CNT_NOT_BOUNCE, 20},
          {"3001 a b 2*2 c d e f 3002", CNT_BOUNCE_SUSPECT, 40},
          {"3001 a=1 x=16 y c d e f 3002", CNT_NOT_BOUNCE, 13},
          {"4230=ann@a.org 3007 3001 3008 3023 4183=ann@a.org 3001 a 3002 3024", CNT_NOT_BOUNCE, 0},
          {"4230=ann@a.org 3007 3001 3008 3001 a 3002 3023 4183=ann@a.org 3024", CNT_BOUNCE_GENERAL, 51},
          {"3001 a 3002 3023 3024", CNT_NOT_BOUNCE, 0},
          {"3003 a=1 3004 3001 part=18", CNT_BOUNCE_SPAM, 10},
      });
}

// Three words of vacation wording among ten in a subject, 30 percent, are enough; among eleven, 27
// percent, they are not. Wording in the body needs support: four words of four give 0 alone, while
// two of three give 82 together with field=20.
TEST(ContentClasses, AutomaticReplies) {
  // The type of the wording picks the class: 7 vacation, 8 challenge, 9 newsletter, 10
  // confirmation, 11 safelist. The value type 26 in field=19=26 denies that the message is
  // automatic.
  expectClasses(CNT_AUTO_RPL, {
                                  {"field=20 3003 a 3004", CNT_AUTO_RPL, 51},
                                  {"field=19=26 3003 a 3004", CNT_AUTO_RPL, 0},
                                  {"3003 a b c 3*7 d e f g h i j 3004", CNT_VACATION, 40},
                                  {"3003 a b c 3*7 d e f g h i j k 3004", CNT_AUTO_RPL, 0},
                                  {"3003 a b 2*7 3004 3001 c=7", CNT_VACATION, 80},
                                  {"field=20 3003 a b 2*7 3004", CNT_VACATION, 85},
                                  {"field=20 3001 a b 2*7 c", CNT_VACATION, 82},
                                  {"4187=robot=23 3001 a b 2*8 c d 2*8", CNT_CHALLENGE, 62},
                                  {"3001 a b 2*7 c d 2*7", CNT_AUTO_RPL, 0},
                                  {"field=27 field=21=21 3001 a=9", CNT_NEWSLETTER, 100},
                                  {"field=27 3001 4098=a.org=11", CNT_SAFELIST, 80},
                                  {"field=27 3001 a=10", CNT_CONFIRMATION, 80},
                              });
}

TEST(ContentClasses, BlankMessagesRepliesAndForwards) {
  // The first message stays blank because its one word is in the subject, its token 4211 is not
  // taken as content, and part kind 5 is no file. Kind 12 is one, and fills the second message
  // without a token.
  expectClasses(CNT_BLANK, {{"3003 a 3004 3001 4211=x part=5", CNT_BLANK, 100},
                            {"3001 part=12", CNT_BLANK, 0},
                            {"3001 a", CNT_BLANK, 0}});
  // A reply field alone leaves the id at CNT_RE_FW and so gives 0. In the second case type 31 came
  // first and holds against 32, and the field comes too late, behind the body's start, to raise 40
  // to 100.
  expectClasses(CNT_RE_FW, {{"field=17", CNT_RE_FW, 0},
                            {"first=31 first=32 3001 field=17", CNT_FORWARD, 40},
                            {"field=18 first=32", CNT_REPLY, 100}});
  // 7 is no kind that can be asked for, so the answer is the number itself with confidence 0.
  expectClasses(7, {{"3001", 7, 0}});

  cnt detector = cnt_create();
  EXPECT_EQ(cnt_process_prefix(detector, "re22"), "re");
  EXPECT_EQ(cnt_process_prefix(detector, "r2"), "");
  // The mark alone settles the bulk class; no token or field has been fed.
  cnt_mark_bulk(detector);
  EXPECT_EQ(cnt_get_class(detector, CNT_BULK), (cnt_verdict{CNT_BULK_LEGAL, 100}));
}

TEST(ContentClasses, OnlyTheChosenDetectorsAnswer) {
  cnt detector = cnt_create_ext({.blank = true, .bounce_ring = 16});
  // The first three items are meant for detectors that were not chosen, and must leave no trace in
  // the verdicts.
  feed(detector, "field=20 field=18 first=32 3001 part=7 action failed status 5.7.1");
  const std::map<int, cnt_verdict> all = {{CNT_BOUNCE, {CNT_BOUNCE_HARD, 60}}, {CNT_BLANK, {CNT_BLANK, 0}}};
  EXPECT_EQ(cnt_get_all_classes(detector), all);
  EXPECT_EQ(cnt_get_class(detector, CNT_RE_FW).confidence, 0);
}

TEST(ContentClasses, LinkSchemes) {
  const auto confidence = [](size_t capacity, std::initializer_list<std::string_view> urls) {
    LinkSchemeDetector detector(capacity);
    for (std::string_view url : urls) {
      // A leading ">" in these lists marks a URL as shown text, kind 0; the others get kind 1.
      const bool isShown = url.starts_with('>');
      // The bool serves as a count: one character goes if the mark is there, none otherwise.
      url.remove_prefix(isShown);
      const zendo_link_info link{.kind = !isShown, .side = 1};
      const std::string_view host = parseUrl(url).host;
      // Each URL goes in as two tokens, the URL with its link and then its host, whose code
      // depends on whether it begins with a digit.
      detector.token({.code = ZENDO_URL, .text = url, .link = &link});
      detector.token({isDigit(host[0]) ? ZENDO_IPDOMAIN : ZENDO_DOMAIN, host});
    }
    return detector.verdict().confidence;
  };
  EXPECT_EQ(confidence(9, {"https://a.org/", ">https://a.org/x", "https://b.org/"}), 0);
  EXPECT_EQ(confidence(9, {"http://a.org/", "https://a.org/"}), 0);
  // One http link among https ones is suspect once a second host is involved; the line above, with
  // a.org alone, gives 0.
  EXPECT_EQ(confidence(9, {"http://a.org/", "https://a.org/", "https://b.org/"}), 75);
  EXPECT_EQ(confidence(9, {"https://a.org/", ">https://b.org/"}), 75);
  EXPECT_EQ(confidence(9, {"http://1.2.3.4/", "https://b.org/"}), 85);
  // A numeric host gives 85 in the line above; a shown host that differs from the one linked
  // raises it to 95.
  EXPECT_EQ(confidence(9, {"http://1.2.3.4/", ">http://b.org/", "https://b.org/"}), 95);
  // With room for two hosts, three different ones give 0, wherever the http link stands.
  EXPECT_EQ(confidence(2, {"https://b.org/", "https://c.org/", "http://a.org/"}), 0);
  EXPECT_EQ(confidence(2, {"http://b.org/", "https://c.org/", "https://d.org/"}), 0);
}

TEST(BounceToken, IsValidOnlyWithKeyAndTag) {
  const BlowfishCipher key = blowfish_set_key("key");
  // Year 3, day 200, 13 hours and 59 seconds, each a different number, so that swapped fields
  // would show.
  const int64_t now = ((3 * 365 + 200) * 24 + 13) * 3600 + 59;
  const std::string token = bounce_token_write("site-1", key, now);
  BlowfishVector start{};
  // The stamp is 2 + (59 << 2) + (13 << 8) + (200 << 13) + (3 << 22) = 0x00d90dee, written with
  // its lowest byte first.
  EXPECT_EQ(hexFromBytes(blowfish_cbc_decrypt(*bytesFromHex(token), key, start).substr(0, 4)), "ee0dd900");
  // 24 digits are 12 bytes, which is no whole number of 8-byte blocks.
  EXPECT_EQ(bounce_token_read(token.substr(0, 24), key), std::nullopt);

  const auto finds = [](std::string_view keyText, std::string_view tag, const std::string& value) {
    BounceDetector detector(16, keyText, tag);
    detector.header(CNT_TYPE_TOKEN_FIELD, 0, value);
    return detector.foundToken();
  };
  // The blank in front is trimmed before the digits are read.
  EXPECT_TRUE(finds("key", "site", ' ' + token));
  EXPECT_FALSE(finds("key", "other", token));
  EXPECT_FALSE(finds("wrong", "site", token));
  // An empty tag would be the beginning of any payload, so here the detector's own rule, that both
  // key and tag are needed, must refuse the token.
  EXPECT_FALSE(finds("key", "", token));
  EXPECT_FALSE(finds("", "", bounce_token_write("", BlowfishCipher(), now)));
}

}  // namespace
}  // namespace Quellex
