#include "engine/zendo/zendo.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/resource.h>

#include <functional>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "engine/zendo/context.h"
#include "engine/zendo/html/html_grammar.h"

namespace Quellex {
namespace {

using ::testing::ElementsAre;
using ::testing::IsEmpty;
using Lines = std::vector<std::string>;

// One context and what its callbacks heard of the message read last.
class Reader {
 public:
  explicit Reader(const std::function<void(zendo_context*)>& configure = {}) : kit_(zendo_init(1)) {
    // As the engine reads.
    zendo_set_default_no_words(kit_.get(), false);
    zendo_set_as_mail_programs(kit_.get(), true);
    zendo_set_token_callback_ext(
        kit_.get(), [](scanninfo* scanner, void* user, const zendo_token& token, zendo_action& action) {
          return static_cast<Reader*>(user)->onToken(scanner, token, action);
        });
    zendo_set_text_callback(kit_.get(), [](scanninfo*, void* user, std::string_view utf8, std::string_view) {
      static_cast<Reader*>(user)->text += utf8;
      return 0;
    });
    if (configure) configure(kit_.get());
    EXPECT_EQ(zendo_prepare(kit_.get()), ZENDO_OK);
  }

  // Feeds the message in pieces of this size.
  const Lines& read(const std::string& mail, size_t piece = std::string::npos,
                    zendo_scan_mode mode = ZENDO_SCAN_MESSAGE) {
    tokens.clear();
    text.clear();
    links.clear();
    result = 0;
    scanninfo* scanner = zendo_start_process_message(kit_.get(), this, mode);
    if (onStart) onStart(scanner);
    for (size_t i = 0; i < mail.size() && result == 0; i += std::min(piece, mail.size())) {
      // Each piece in memory of its own, gone after the call.
      std::string data = mail.substr(i, piece);
      result = zendo_process_chunk(scanner, data);
    }
    int ended = zendo_end_process_message(scanner, false);
    if (result == 0) result = ended;
    return tokens;
  }
  // Only the tokens of these codes, as their texts.
  Lines only(std::initializer_list<int> codes) const {
    Lines found;
    for (const auto& [code, token] : all)
      if (std::find(codes.begin(), codes.end(), code) != codes.end()) found.push_back(token);
    return found;
  }

  Lines tokens;  // "code text"
  std::vector<std::pair<int, std::string>> all;
  std::vector<std::pair<int, int>> links;  // kind and side
  std::string text;
  int result = 0;
  std::function<void(scanninfo*)> onStart;
  std::map<int, zendo_action> answers;  // to the tokens of a code
  std::map<int, int> errors;

 private:
  struct Free {
    void operator()(zendo_context* kit) const { zendo_free(kit); }
  };

  int onToken(scanninfo* scanner, const zendo_token& token, zendo_action& action) {
    if (tokens.empty()) all.clear();
    if (token.link) links.emplace_back(token.link->kind, zendo_token_html_context(scanner)->side);
    if (action == ZENDO_SKIP) return 0;  // a single character
    std::string shown(token.text);
    if (token.code < ZENDO_FEATURE_BASE && zendo_token_time(token.text) > 0 && shown.find('\0') != shown.npos)
      shown = std::to_string(zendo_token_time(token.text));
    all.emplace_back(token.code, shown);
    const char* name = token.code > ZENDO_FEATURE_BASE ? zendo_feature_type_name(token.code) : nullptr;
    tokens.push_back((name ? name : std::to_string(token.code)) + (shown.empty() ? "" : " " + shown));
    if (auto answer = answers.find(token.code); answer != answers.end()) action = answer->second;
    auto error = errors.find(token.code);
    return error == errors.end() ? 0 : error->second;
  }

  std::unique_ptr<zendo_context, Free> kit_;
};

const std::string kMixed =
    "Received: from mail.example.com (host.example.net [193.172.5.4]) by mx.example.org\r\n"
    "\twith ESMTP id AB12 for <joe@example.org>; Tue, 5 Feb 2008 10:00:00 +0000 (GMT)\r\n"
    "From: \"Ann Lee\" <Ann.Lee@Example.com>\r\n"
    "To: joe@example.org,\r\n\tbob@example.org\r\n"
    "Subject: =?iso-8859-1?q?caf=E9?= =?iso-8859-1?q?_ok?=\r\n"
    "Content-Type: multipart/mixed; boundary=\"outer\"\r\n"
    "\r\n"
    "This is MIME.\r\n"
    "--outer\r\n"
    "Content-Type: text/plain; charset=utf-8\r\n"
    "Content-Transfer-Encoding: quoted-printable\r\n"
    "\r\n"
    "Good caf=C3=A9 at http://www.Example.com/a//b now=\r\n"
    "here\r\n"
    "--outer\r\n"
    "Content-Type: text/html\r\n"
    "\r\n"
    "<p>b<b>ol</b>d <a href=\"http://shop.example.com/\">shop</a><script>no</script>\r\n"
    "--outer\r\n"
    "Content-Type: application/zip; name=x.zip\r\n"
    "Content-Transfer-Encoding: base64\r\n"
    "\r\n"
    "SGVsbG8=\r\n"
    "--outer\r\n"
    "Content-Type: message/rfc822\r\n"
    "\r\n"
    "Subject: inner\r\n"
    "\r\n"
    "deep\r\n"
    "--outer--\r\n"
    "epilogue\r\n";

TEST(Zendo, WalksThroughAMessage) {
  Reader reader;
  const Lines expected = {"3020 Received",
                          "3010",
                          "3015 mx.example.org",
                          "3017 ESMTP",
                          "3018 AB12",
                          "3019 joe@example.org",
                          "3005 193.172.5.4",
                          "3006 1202205600",
                          "RFDOMAIN1 mail.example.com",
                          "RFDOMAIN2 host.example.net",
                          "3021",
                          "3020 From",
                          "LatinBasic Ann",
                          "LatinBasic Lee",
                          "3009",
                          "FROMEMAIL ann.lee@example.com",
                          "FROMUSER ann.lee",
                          "HFROMDOMAIN example.com",
                          "3021",
                          "3020 To",
                          "RCPTTOEMAIL joe@example.org",
                          "RCPTTOUSER joe",
                          "RCPTTODOMAIN example.org",
                          "RCPTTOEMAIL bob@example.org",
                          "RCPTTOUSER bob",
                          "RCPTTODOMAIN example.org",
                          "3021",
                          "3020 Subject",
                          "3003",
                          "FIELDCHARSET ISO-8859-1",
                          "FIELDCHARSET ISO-8859-1",
                          "Latin café",
                          "LatinBasic ok",
                          "3009",
                          "3021",
                          "3004",
                          "3020 Content-Type",
                          "3021",
                          "3007",
                          "3001",
                          "3020 Content-Type",
                          "CHARSET UTF-8",
                          "3021",
                          "3020 Content-Transfer-Encoding",
                          "3021",
                          "3001",
                          "LatinBasic Good",
                          "Latin café",
                          "LatinBasic at",
                          "3009",
                          "URL http://www.example.com/a/b",
                          "DOMAIN example.com",
                          "LatinBasic nowhere",
                          "3009",
                          "3002",
                          "3020 Content-Type",
                          "3021",
                          "3001",
                          "LatinBasic bold",
                          "3009",
                          "URL http://shop.example.com/",
                          "DOMAIN example.com",
                          "LatinBasic shop",
                          "3009",
                          "3002",
                          "3020 Content-Type",
                          "3021",
                          "3020 Content-Transfer-Encoding",
                          "3021",
                          "3001",
                          "3002",
                          "3020 Content-Type",
                          "3021",
                          "3023",
                          "3020 Subject",
                          "3003",
                          "LatinBasic inner",
                          "3009",
                          "3021",
                          "3004",
                          "3001",
                          "LatinBasic deep",
                          "3009",
                          "3002",
                          "3024",
                          "3008",
                          "3002",
                          "3000"};
  EXPECT_EQ(reader.read(kMixed), expected);
  EXPECT_EQ(reader.text, "Good café at http://www.Example.com/a//b nowhere\nbold shop \ndeep\n");
}

TEST(Zendo, ReadsTheSameHoweverAMessageComes) {
  Reader reader;
  const Lines whole = reader.read(kMixed);
  const std::string text = reader.text;
  for (size_t piece : {1, 2, 3, 7, 64, 500}) {
    EXPECT_EQ(reader.read(kMixed, piece), whole) << piece;
    EXPECT_EQ(reader.text, text) << piece;
  }
  std::string longMail = "\n";
  for (int i = 0; i < 9000; ++i) longMail += "word" + std::string(static_cast<size_t>(i) % 7, 'x') + " ";
  const Lines words = reader.read(longMail);
  EXPECT_EQ(reader.only({ZENDO_LatinBasic}).size(), 9000u);
  EXPECT_EQ(reader.read(longMail, 5000), words);

  std::string lineFeeds = kMixed;
  std::erase(lineFeeds, '\r');
  EXPECT_EQ(reader.read(lineFeeds), whole);
}

struct Case {
  std::string mail;
  Lines tokens;
};

TEST(Zendo, KnowsTheHeaderFields) {
  const Case cases[] = {
      {"SUBJECT: hi there", {"LatinBasic hi", "LatinBasic there"}},
      {"Subject : hi there", {"LatinBasic hi", "LatinBasic there"}},
      {"Subject: hi\n there", {"LatinBasic hi", "LatinBasic there"}},
      {"X-Other: hi\nSubject there", {}},
      {"Cc: joe@example.com", {"RCPTTOEMAIL joe@example.com", "RCPTTOUSER joe", "RCPTTODOMAIN example.com"}},
      {"Resent-Bcc: joe@example.com",
       {"HRTOEMAIL joe@example.com", "HRTOUSER joe", "HRTODOMAIN example.com"}},
      // What a sender calls himself is no address of his.
      {"From: \"bob@example.org\" <joe@example.com>",
       {"EMAIL bob@example.org", "DOMAIN example.org", "FROMEMAIL joe@example.com", "FROMUSER joe",
        "HFROMDOMAIN example.com"}},
      {"From: joe@example.com (Joe Doe)",
       {"FROMEMAIL joe@example.com", "FROMUSER joe", "HFROMDOMAIN example.com", "LatinBasic Joe",
        "LatinBasic Doe"}},
      {"From: joe@10.0.0.1", {"FROMEMAIL joe@10.0.0.1", "FROMUSER joe", "HFROMIP 10.0.0.1"}},
      {"From: joe@home", {"LatinBasic joe", "LatinBasic home"}},
      {"Return-Path: <>", {"HRETPATHEMAIL <>"}},
      {"List-Id: A list <list.example.com>", {"HLID list.example.com"}},
      {"List-Unsubscribe: <http://example.com/u>, <mailto:Leave@example.com?subject=x>",
       {"HLUNSUBSCRURL http://example.com/u", "HLUNSUBSCRDOMAIN example.com",
        "HLUNSUBSCREMAIL leave@example.com", "HLUNSUBSCRUSER leave", "HLUNSUBSCRDOMAIN example.com"}},
      {"List-Archive: <http://example.com/a>", {"HLARCHIVEURL http://example.com/a"}},
      {"X-Originating-IP: [193.172.5.4]", {"ORIGIP 193.172.5.4"}},
      {"X-Originating-IP: [10.0.0.1]", {}},
      {"Message-ID: <a@b>", {"3025 a@b"}},
      {"X-BeenThere: list@example.com", {"3038 list@example.com"}},
      {"Date: Tue, 5 Feb 2008 10:00:00 +0100 (CET)", {"3040 1202209200"}},
      {"Date: Tue, 5 Feb 2008 10:00:00", {}},
      {"Date: 30 Feb 2008 10:00:00 GMT", {"3040 30 Feb 2008 10:00:00 GMT"}},
      {"Date: 5 Feb 2008 10:00:00 CET", {"3040 5 Feb 2008 10:00:00 CET"}},
      {"Content-Type: text/plain; charset=us-ascii; name=a.txt", {"CHARSET US-ASCII"}},
  };
  Reader reader;
  for (const Case& c : cases) {
    Lines tokens;
    for (const std::string& token : reader.read(c.mail + "\n\n"))
      if (token.size() > 4) tokens.push_back(token);
    std::erase_if(tokens, [](const std::string& token) { return token.starts_with("3020"); });
    EXPECT_EQ(tokens, c.tokens) << c.mail;
  }
}

TEST(Zendo, FindsTheSenderInReceivedFields) {
  const Case cases[] = {
      {"Received: from [193.172.5.4] (helo=mail.example.com) by x; 5 Feb 2008 10:00:00 GMT\n",
       {"3005 193.172.5.4", "3006 1202205600", "RFDOMAIN1 mail.example.com"}},
      {"Received: from inner.example.com (10.0.0.5) by x; 5 Feb 2008 10:00:00 GMT\n"
       "Received: from outer.example.com (193.172.5.4) by x\n"
       "Received: from first.example.com (193.172.5.5) by x\n",
       {"RFDOMAINX1 inner.example.com", "3039 1202205600", "3005 193.172.5.4", "RFDOMAIN1 outer.example.com",
        "IP 193.172.5.5", "RFDOMAINX1 first.example.com"}},
      {"Received: from a.example.com (IDENT:nobody@[193.172.5.4]) by x\n",
       {"3005 193.172.5.4", "RFDOMAIN1 a.example.com"}},
      {"Received: from unknown by x\n", {"RFDOMAINX1 unknown"}},
      {"Received: from a.example.com ([IPv6:2a00:1450::5]) by x\n",
       {"3044 2a00:1450::0005", "RFDOMAIN1 a.example.com"}},
      {"X-Received: from a.example.com ([193.172.5.4]) by b.example.com with SMTP\n",
       {"3032 b.example.com", "3036 SMTP", "3028 a.example.com"}},
  };
  Reader reader;
  for (const Case& c : cases) {
    Lines tokens;
    for (const std::string& token : reader.read(c.mail + "\n"))
      if (token.size() > 4 && !token.starts_with("3020") && token != "3022 x") tokens.push_back(token);
    EXPECT_EQ(tokens, c.tokens) << c.mail;
  }

  reader.onStart = [](scanninfo* scanner) {
    EXPECT_EQ(zendo_set_sender_ip(scanner, "10.0.0.1", 5, "", ""), ZENDO_BAD_PARAMETER);
    EXPECT_EQ(zendo_set_sender_ip(scanner, "193.172.5.9", 5, "a.example.com", ""), ZENDO_OK);
    EXPECT_EQ(zendo_set_sender_ip(scanner, "193.172.5.9", 5, "", ""), ZENDO_BAD_PARAMETER);
  };
  reader.read("Received: from outer.example.com (193.172.5.4) by x\n\n");
  EXPECT_THAT(reader.only({ZENDO_SENDER_IP, ZENDO_IP, ZENDO_RFDOMAIN1}),
              ElementsAre("193.172.5.9", "a.example.com", "193.172.5.4"));
}

TEST(Zendo, ChecksWhatStandsInText) {
  const Case cases[] = {
      {"write to Joe.Doe@example.com",
       {"LatinBasic write", "LatinBasic to", "EMAIL joe.doe@example.com", "DOMAIN example.com"}},
      {"joe@no.such-suffix", {"LatinBasic joe", "LatinBasic no", "LatinBasic such-suffix"}},
      {"joe@[10.0.0.1] 10.0.0.1 193.172.5.4", {"IPTEXT 193.172.5.4"}},
      {"see end.Nexxt", {"LatinBasic see", "LatinBasic end", "LatinBasic Nexxt"}},
      {"www.shop.example.co.uk", {"DOMAIN example.co.uk"}},
      {"http://[2a00:1450::5]/", {"URL http://[2a00:1450::0005]/", "IP6DOMAIN 2a00:1450::0005"}},
      {"mailto:joe@example.com", {"EMAIL joe@example.com", "DOMAIN example.com"}},
      {"mailto:joe@example.com,ann@example.org?subject=x", {"EMAIL joe@example.com", "DOMAIN example.com"}},
      {"+44 20 7946 0958", {"PHONE x442079460958"}},
      {"+999 20 7946 0958", {"NumbersSeq 999 20 7946 0958"}},
      {"on 12-01-2008", {"LatinBasic on", "NumbersSeq 12-01-2008"}},
      {"-----BEGIN PGP SIGNED MESSAGE-----\n\nhi there\n-----BEGIN PGP SIGNATURE-----\n\niD8DBQ\n-----END "
       "PGP SIGNATURE-----\nbye",
       {"LatinBasic BEGIN", "LatinBasic PGP", "LatinBasic SIGNED", "LatinBasic MESSAGE", "LatinBasic hi",
        "LatinBasic there", "LatinBasic bye"}},
      {std::string(1500, 'x') + " ok", {"LatinBasic " + std::string(1023, 'x'), "LatinBasic ok"}},
  };
  Reader reader;
  for (const Case& c : cases) {
    Lines tokens;
    for (const std::string& token : reader.read("\n" + c.mail + "\n"))
      if (token.size() > 4) tokens.push_back(token);
    EXPECT_EQ(tokens, c.tokens) << c.mail;
  }
}

TEST(Zendo, ReadsPartsByTheirKind) {
  auto words = [](const std::string& headers) {
    Reader reader;
    reader.read(headers + "\n\nhello\n");
    return reader.only({ZENDO_LatinBasic}).size() + reader.text.size();
  };
  EXPECT_EQ(words("Content-Type: application/octet-stream; name=a.txt"), 7u);
  EXPECT_EQ(words("Content-Type: application/octet-stream; name=a.bin"), 0u);
  EXPECT_EQ(words("Content-Type: application/zip"), 0u);
  EXPECT_EQ(words("Content-Type: TEXT/X-Other"), 7u);
  EXPECT_EQ(words("Content-Type: image/png\nContent-Disposition: attachment; filename=\"a.csv\""), 7u);

  Reader reader;
  EXPECT_EQ((reader.read("Content-Type: multipart/mixed; boundary=" + std::string(257, 'b') + "\n\nhello\n"),
             reader.result),
            ZENDO_NOT_MAIL);
  // Words in an unknown charset are words.
  reader.read("Content-Type: text/plain; charset=default\n\n\xf0\xd2\xc9 hello\n");
  EXPECT_THAT(reader.only({ZENDO_WORD, ZENDO_LatinBasic}), ElementsAre("\xf0\xd2\xc9", "hello"));
  // A name does not turn a multipart into text.
  reader.read("Content-Type: multipart/mixed; boundary=b; name=a.txt\n\n--b\n\nhello\n--b--\n");
  EXPECT_EQ(reader.text, "hello\n");
}

// The same words for every way to write a mail in which people read "buy this now".
TEST(Zendo, ReadsWhatMailProgramsShow) {
  const std::string text = "buy this now";
  const std::string base64 = "Content-Transfer-Encoding: base64\n\nYnV5IHRoaXMgbm93\n";
  const std::string parts = "\n\n--abc\n" + base64 + "--abc--\n";
  const std::string html = "Content-Type: text/html; charset=utf-8\n\n";
  const std::string mails[] = {
      // Boundaries
      "Content-Type: multipart/mixed; boundary*0=a; boundary*1=bc" + parts,
      "Content-Type: multipart/mixed; boundary*=us-ascii'en'a%62c" + parts,
      "Content-Type: multipart/mixed; boundary=abc (a comment)" + parts,
      "Content-Type: multipart/mixed; boundary=\"abc \"" + parts,
      "Content-Type: multipart/mixed; boundary=abc; boundary=other" + parts,
      "Content-Type: multipart/mixed charset=x boundary=abc" + parts,
      "Content-Type: multipart/mixed; x=" + std::string(40000, 'x') + "; boundary=abc" + parts,
      "Content-Type: multipart/mixed; boundary=\"=?us-ascii?q?abc?=\"\n\n--=?us-ascii?q?abc?=\n" + base64,
      "Content-Type: multipart/mixed\n\n" + text,
      // Types and encodings
      "Content-Type: (a; comment) multipart/mixed; boundary=abc" + parts,
      "Content-Type: multipart/mixed; boundary=abc\nContent-Type: application/zip" + parts,
      "Content-Type: application/zip\nContent-Type: multipart/mixed; boundary=abc" + parts,
      "Content-Type: text\n\n" + text,
      "Content-Type:\n\n" + text,
      "Content-Type: \"text/html\", charset=utf-8\n\n" + text,
      "Content-Transfer-Encoding: 7bit\nContent-Transfer-Encoding: base64\n\n" + text,
      "Content-Transfer-Encoding: (a comment) " + base64.substr(base64.find("base64")),
      "Content-Transfer-Encoding: \"base64\"\n\n" + text,
      "Content-Transfer-Encoding: =?utf-8?q?base64?=\n\n" + text,
      "Content-Transfer-Encoding:\nContent-Transfer-Encoding: base64\n\n" + text,
      "Content-Transfer-Encoding: base64(x)\n\n" + text,
      "Content-Transfer-Encoding: base64\n\neA==\nIGJ1eSB0aGlz\nIA==bm93",
      "Content-Transfer-Encoding: x-uuencode\n\n\nbegin 644 a\n,8G5Y('1H:7,@;F]W\n`\nend",
      "Content-Transfer-Encoding: quoted-printable\n\nb=\r\r\nuy=00this=00n=\r\now",
      "Content-Type: message/rfc822\n" + base64.substr(0, base64.find("YnV5")) +
          "U3ViamVjdDogYnV5IHRoaXMgbm93Cgo=\n",
      "Content-Type: text/plain; format=flowed; delsp=yes\n\nb \nuy\n> th \n> is\nn \n ow",
      "Content-Type: text/plain; format*=us-ascii''flowed; delsp=yes (x); delsp=no\n\nb \nuy th \nis n \now",
      // Shown as text
      "Content-Type: text/richtext\n\n" + text,
      "Content-Type: message/x\n\n" + text,
      "Content-Type: message/news\n\nSubject: " + text + "\n\n",
      "Content-Type: application/pgp\n\n" + text,
      "Content-Type: application/octet-stream; name=a.TXT\n\n" + text,
      "Content-Type: application/octet-stream\nContent-Disposition: inline; filename=a.Shtml\n\n" + text,
      "Content-Disposition: inline; filename=a.html\n\n<!-- " + text,
      // Charsets that only the converter knows, or that are left open
      "Content-Type: text/plain; charset=ibm037\n\n" + text,
      "Content-Type: text/plain; charset=ucs-4\n\n" + text,
      "Content-Type: text/plain; charset=iso-2022-kr\n\n\x1b$)C\n\x0e" + text,
      "Content-Type: text/plain; charset=iso-2022-jp\n\n\x1b$BF|\n" + text,
      // Boundaries with something behind them
      "Content-Type: multipart/mixed; boundary=abc\n\n--abc\r\r\n" + base64 + "--abc\f\n",
      "Content-Type: multipart/mixed; boundary=abc\n\n--abc" + std::string(5000, ' ') + "\n" + base64,
      "Content-Type: multipart/mixed; boundary=a\x01\u00ADｂc\n\n--a\x01\u00ADｂc\n" + base64,
      // Words with something in them that is not seen
      html + "b<!-->u<!--- x --!>y th&shy;is n&#8203;ow",
      std::string("\nb\0uy this\0 now", 16),
      "Content-Type: text/plain; charset=utf-8\n\n\uFEFFbuy th\u00ADis n\u200Bow",
      "Subject: =?utf-8?q?b=00uy_th=C2=ADis?= now\n\n",
      "Content-Type: text/plain; charset=nosuch\n\nb\x01uy th\u061Cis n\u200Bow",
      "Content-Type: text/plain; charset=windows-1252\n\nb\x81uy th\x8Dis n\x7Fow",
      // Letters that look like others
      "Content-Type: text/plain; charset=utf-8\n\n𝐛𝓾𝚢 ｔｈｉｓ ⓝⓞⓦ",
      "Content-Type: text/plain; charset=utf-8\n\nbuу thіs nоw",
      "Subject: bυy =?utf-8?q?th=D1=96?= =?utf-8?q?s?= n\u0585w\n\n",
      // Text that is no signature
      "\n-----BEGIN PGP SIGNED MESSAGE-----\n-----BEGIN PGP SIGNATURE-----\nVersion: 1\n\niD8DBQ\n" + text,
  };
  Reader reader;
  for (const std::string& mail : mails) {
    const Lines whole = reader.read(mail + "\n");
    EXPECT_EQ(reader.read(mail + "\n", 1), whole) << mail;
    Lines words = reader.only({ZENDO_LatinBasic});
    std::erase_if(words,
                  [](const std::string& word) { return word != "buy" && word != "this" && word != "now"; });
    EXPECT_THAT(words, ElementsAre("buy", "this", "now")) << mail;
  }
}

TEST(Zendo, ReadsMimeAsMailProgramsDoOnRequest) {
  const std::string text = "Content-Type: text/plain; charset=";
  const struct {
    std::string mail, strictly, shown;
  } cases[] = {
      {"Content-Transfer-Encoding : base64\n\nYnV5\n", "YnV5\n", "buy\n"},
      {"Content-Type: application/octet-stream; name=a.TXT\n\nbuy\n", "", "buy\n"},
      {text + "us-ascii\n\ndon\x92t\n", "don\u0092t\n", "don’t\n"},
      {text + "utf-8\n\nｂuｙ\n", "ｂuｙ\n", "buy\n"},
  };
  Reader strict([](zendo_context*kit) { zendo_set_as_mail_programs(kit, false); }), asPrograms;
  for (const auto& [mail, strictly, shown] : cases) {
    strict.read(mail);
    asPrograms.read(mail);
    EXPECT_EQ(strict.text, strictly);
    EXPECT_EQ(asPrograms.text, shown);
  }
}

TEST(Zendo, ShowsWhatMailProgramsShowOfOddStructures) {
  const std::string mixed = "Content-Type: multipart/mixed; boundary=b\n\n";
  const std::pair<std::string, std::string> cases[] = {
      {mixed + "dear friend\n--b\n\nbuy\n--b--\n", "buy\n"},
      {mixed + "buy now\n--other\n", "buy now\n--other\n"},
      {mixed + "--b\nContent-Type: multipart/mixed; boundary=c\n\nbuy\n--b\n\nnow\n--b--\n", "buy\nnow\n"},
      {"Content-Type: text/html\n\n<meta charset=utf-16>buy now", "buy now \n"},
      {"Content-Type: text/html\n\n<meta charset=UTF-32LE>buy now", "buy now \n"},
      {"Content-Type: text/html\n\n<meta charset=utf-7>+buy now", "+buy now \n"},
      {"Content-Type: text/html\n\n<meta charset=koi8-r>\xc1 now", "\u0430 now \n"},
      {"To: a@example.com\nbuy now\nNote: cheap\n", "buy now\nNote: cheap\n"},
      {"To: a@example.com\nbroken line\nContent-Transfer-Encoding: base64\n\nYnV5\n", "buy\n"},
      {"From a@example.com Mon Jan 1\nTo: a@example.com\n", ""},
      {mixed + "--b\nContent-Transfer-Encoding: base64\nYnV5\n\n--b\nnow\n--b--\n", "buy\nnow\n"},
      {"Content-Type: multipart/digest; boundary=b\n\n--b\n\nContent-Transfer-Encoding: "
       "base64\n\nYnV5\n--b--\n",
       "buy\n"},
      {"Content-Type: multipart/digest; boundary=b\n\n--b\n\nbuy now\n--b--\n", "buy now\n"},
  };
  Reader reader;
  for (const auto& [mail, shown] : cases) {
    const Lines whole = reader.read(mail);
    EXPECT_EQ(reader.text, shown) << mail;
    EXPECT_THAT(whole, ::testing::Not(::testing::Contains("WORD friend")));
    EXPECT_EQ(reader.read(mail, 1), whole) << mail;
    EXPECT_EQ(reader.text, shown) << mail;
  }
}

TEST(Zendo, ReadsWhatIsWrittenBackwards) {
  const std::string html = "Content-Type: text/html; charset=utf-8\n\n";
  const std::pair<std::string, std::string> cases[] = {
      {"\nto \u202E!(won) yub\u202C or\n\u202Eyub\nit", "to buy (now)! or\nbuy\nit\n"},
      {"\n\u202E\u202Dwon\u202C yub\u202C it\u202C", "buy now it\n"},
      {"\n\u202E\u05E9\u05DC\u05D5\u05DD Ann\u202C", "\u05E9\u05DC\u05D5\u05DD Ann\n"},
      {html + "to <bdo dir=rtl>y<b>u</b><a href='//example.com'>b</a></bdo> &#x202E;won", "to buy  now\n"},
  };
  Reader reader;
  for (const auto& [mail, shown] : cases) {
    const Lines whole = reader.read(mail);
    EXPECT_EQ(reader.text, shown);
    EXPECT_EQ(reader.read(mail, 1), whole);
    EXPECT_EQ(reader.text, shown);
  }
  reader.read("Subject: =?utf-8?q?to_=E2=80=AEyub=E2=80=AC_it?=\n\n");
  EXPECT_THAT(reader.only({ZENDO_LatinBasic}), ElementsAre("to", "buy", "it"));
}

TEST(Zendo, TellsWhereALinkStands) {
  using Link = std::pair<int, int>;
  Reader reader;
  for (const size_t piece : {size_t{1}, std::string::npos}) {
    reader.read(
        "Content-Type: text/html\n\nhttp://a.example.com <div><a href=http://b.example.com>"
        "http://c.example.com</a> http://d.example.com</div><img src=http://e.example.com>",
        piece);
    EXPECT_THAT(reader.links, ElementsAre(Link{0, 0}, Link{1, HTML_A}, Link{0, HTML_A}, Link{0, HTML_DIV},
                                          Link{2, HTML_IMG}));
  }
  reader.read("\nhttp://a.example.com\n");
  EXPECT_THAT(reader.links, ElementsAre(Link{0, -1}));
}

// It comes in pieces, and a joiner that is cut in two would stay.
TEST(Zendo, DropsUnseenCharactersFromLongText) {
  const std::string head = "Content-Type: text/html; charset=utf-8\n\n";
  Reader reader;
  for (const std::string start : {"", "a", "ab"}) {
    std::string hidden = start, shown = start;
    for (int i = 0; i < 3000; ++i) {
      hidden += "\u3042\u200b";
      shown += "\u3042";
    }
    reader.read(head + hidden);
    EXPECT_TRUE(reader.text.starts_with(shown)) << start;
  }
}

TEST(Zendo, FollowsLinksLikeABrowser) {
  Reader reader;
  for (const char* link :
       {"http:\\\\shop.example.com\\x", "http:///shop.example.com", "http://a@b@shop.example.com/",
        "http://ｓhop.example。com/", "http://shop.exam&#173;ple.com"}) {
    reader.read("Content-Type: text/html; charset=utf-8\n\n<a href=\"" + std::string(link) + "\">x</a>\n");
    EXPECT_THAT(reader.only({ZENDO_DOMAIN}), ElementsAre("example.com")) << link;
  }
  const std::string filler(2000, 'x');
  for (const std::string& link :
       {"http://shop.example.com:/" + filler, "http://" + filler + "@shop.example.com"}) {
    reader.read("\nsee " + link + "\n");
    EXPECT_THAT(reader.only({ZENDO_DOMAIN, ZENDO_INVURL}), ElementsAre("example.com")) << link;
  }
  reader.read("Content-Type: text/html\n\n<a href='//shop.example.com/x'>x</a>\n");
  EXPECT_THAT(reader.only({ZENDO_URL, ZENDO_DOMAIN}),
              ElementsAre("http://shop.example.com/x", "example.com"));
}

TEST(Zendo, EndsEveryPart) {
  Reader reader;
  EXPECT_THAT(reader.read("Subject: x"), ElementsAre("3020 Subject", "3003", "3021", "3004", "3002", "3000"));
  EXPECT_THAT(reader.read(""), ElementsAre("3000"));
  // The inner multipart is never closed.
  reader.read(
      "Content-Type: multipart/mixed; boundary=a\n\n--a\nContent-Type: multipart/mixed; "
      "boundary=b\n\n--b\n\nhello\n--a\n\nbye\n");
  EXPECT_THAT(reader.only({ZENDO_LatinBasic}), ElementsAre("hello", "bye"));
  EXPECT_THAT(reader.only({ZENDO_MULTIPART_END}), IsEmpty());
  // So many levels that the innermost ones are not opened.
  std::string deep;
  for (int i = 0; i < 5000; ++i)
    deep += "Content-Type: multipart/mixed; boundary=b" + std::to_string(i) + "\n\n--b" + std::to_string(i) +
            "\n";
  reader.read(deep + "\nhello\n");
  EXPECT_EQ(reader.result, ZENDO_OK);
  EXPECT_EQ(reader.tokens.back(), "3000");
}

TEST(Zendo, DoesWhatCallbacksAnswer) {
  Reader reader;
  reader.answers = {{ZENDO_MULTIPART_START, ZENDO_SKIP}};
  reader.read("Content-Type: multipart/mixed; boundary=b\n\n--b\n\nhello\n--b--\n");
  EXPECT_THAT(reader.only({ZENDO_LatinBasic, ZENDO_MULTIPART_END}), IsEmpty());

  reader.answers = {{ZENDO_FROMUSER, ZENDO_SKIP}};
  reader.read("From: joe@example.com\nSubject: hello\n\n");
  EXPECT_THAT(reader.only({ZENDO_FROMUSER, ZENDO_HFROMDOMAIN, ZENDO_LatinBasic}),
              ElementsAre("joe", "hello"));

  reader.answers = {{ZENDO_FROMEMAIL, ZENDO_STOP}};
  EXPECT_THAT(reader.read("From: joe@example.com\nSubject: hello\n\n"),
              ElementsAre("3020 From", "FROMEMAIL joe@example.com", "3000"));

  // The pieces after an error are left alone: their memory is not.
  reader.answers.clear();
  reader.errors = {{ZENDO_FROMEMAIL, 77}};
  reader.read("From: joe@example.com\nSubject: hello\n\n", 30);
  EXPECT_EQ(reader.result, 77);
}

TEST(Zendo, ReportsTheLimitOnce) {
  Reader reader([](zendo_context* kit) { zendo_set_limit(kit, 40); });
  const std::string mail =
      "Subject: x\n\n" + std::string("alpha bravo charlie delta echo foxtrot golf hotel\n");
  for (size_t piece : {1, 40, 1000}) {
    reader.read(mail, piece);
    EXPECT_THAT(reader.only({ZENDO_LatinBasic, ZENDO_LIMIT_REACHED}),
                ElementsAre("alpha", "bravo", "charlie", "delta", "", "echo", "foxtrot", "golf", "hotel"))
        << piece;
  }
  reader.read("\nshort");
  EXPECT_THAT(reader.only({ZENDO_LIMIT_REACHED}), IsEmpty());
}

TEST(Zendo, ReportsPhrasesAndColumns) {
  Reader reader([](zendo_context* kit) {
    EXPECT_EQ(zendo_set_max_phrase_length(kit, 1), ZENDO_BAD_PARAMETER);
    zendo_set_max_phrase_length(kit, 3);
  });
  reader.read("\nalpha bravo charlie delta\n");
  EXPECT_THAT(reader.only({ZENDO_PHRASE, ZENDO_PHRASE_KILL}),
              ElementsAre("alpha bravo", "alpha bravo charlie", "bravo charlie", "bravo charlie delta",
                          "charlie delta", ""));

  reader.read("\nv  c\ni  i\na  a\ng  l\nr  i\na  s\n\nthe end\n");
  EXPECT_THAT(reader.only({ZENDO_COLUMN}), ElementsAre("viagra", "cialis"));
  // Words in columns are also found beside letters of Latin-1, which are one byte each.
  reader.read("\n\xE9  v\n\xE9  i\n\xE9  a\n\xE9  g\n\xE9  r\n\xE9  a\n\nthe end\n");
  EXPECT_THAT(reader.only({ZENDO_COLUMN}), testing::Contains("viagra"));
  // Letters may be missing, and short words come with longer ones.
  reader.read("\nb c p  n h h\nu h i  o e e\ny e l  w r r\n  a l    e e\n  p\n\nn\no\nw\n");
  EXPECT_THAT(reader.only({ZENDO_COLUMN}), ElementsAre("buy", "cheap", "pill", "now", "here", "here", "now"));
  reader.read("\nI\nam\n> \n> \n> \n>\n\na b c\nd e f\n");
  EXPECT_THAT(reader.only({ZENDO_COLUMN}), IsEmpty());
}

TEST(Zendo, LeavesWordsOutOnRequest) {
  Reader reader([](zendo_context* kit) { zendo_set_default_no_words(kit, true); });
  EXPECT_THAT(reader.read("\nhello 5 10am x1 http://example.com/ +1 512 374 0500 joe@example.com\n"),
              ElementsAre("3001", "URL http://example.com/", "DOMAIN example.com", "PHONE x15123740500",
                          "EMAIL joe@example.com", "DOMAIN example.com", "3002", "3000"));
  EXPECT_NE(reader.text, "");
}

TEST(Zendo, ReadsEnvelopeAndBareHtml) {
  Reader reader;
  reader.read(
      "helo mail.example.com\r\nMAIL FROM:<@relay.example:Joe@Example.com> SIZE=5\r\nRCPT "
      "TO:<bob>\r\nDATA\r\nSubject: hello\r\n\r\n",
      std::string::npos, ZENDO_SCAN_ENVELOPE);
  EXPECT_THAT(reader.only({ZENDO_HELO, ZENDO_SMTPFROMEMAIL, ZENDO_SMTPFROMUSER, ZENDO_SMTPFROMDOMAIN,
                           ZENDO_RCPTTOUSER, ZENDO_LatinBasic}),
              ElementsAre("mail.example.com", "joe@example.com", "joe", "example.com", "bob", "hello"));

  EXPECT_THAT(reader.read("<b>hello</b>", std::string::npos, ZENDO_SCAN_HTML),
              ElementsAre("3001", "LatinBasic hello", "3009", "3002", "3000"));
}

struct Bodies {
  std::string chunks;
  Lines bodies;
  Lines fields;
};

TEST(Zendo, HandsOutFieldsAndBodies) {
  for (bool keep : {false, true}) {
    zendo_context* kit = zendo_init(1);
    zendo_set_keep_body(kit, keep);
    zendo_set_body_chunk_callback(
        kit, [](scanninfo*, void* user, std::string_view data, const zendo_part_info& part, zendo_action&) {
          auto* bodies = static_cast<Bodies*>(user);
          bodies->chunks += data.empty() ? "|" + std::string(part.filename) + "|" : std::string(data);
          return 0;
        });
    zendo_set_body_part_callback(kit, [](scanninfo*, void* user, std::string_view body, bool,
                                         const zendo_part_info& part, zendo_action&) {
      static_cast<Bodies*>(user)->bodies.push_back(std::to_string(part.kind) + std::string(part.charset) +
                                                   ":" + std::string(body));
      return 0;
    });
    zendo_set_field_chunk_callback(kit, [](scanninfo*, void* user, bool start, std::string_view text) {
      Lines& fields = static_cast<Bodies*>(user)->fields;
      if (start) fields.emplace_back();
      fields.back() += std::string(text) + (start ? "=" : "");
      return 0;
    });
    ASSERT_EQ(zendo_prepare(kit), ZENDO_OK);
    Bodies seen;
    EXPECT_EQ(zendo_process_message(
                  kit, &seen,
                  "Subject: =?utf-8?q?caf=C3=A9?=\n ok\nContent-Type: multipart/mixed; boundary=b\n\n--b\n"
                  "Content-Type: text/plain; charset=iso-8859-1\n\ncaf\xe9\n--b\n"
                  "Content-Type: application/zip\nContent-Transfer-Encoding: base64\n"
                  "Content-Disposition: attachment; filename=a.zip\n\nSGVsbG8=\n--b--\n",
                  {}),
              ZENDO_OK);
    EXPECT_EQ(seen.chunks, "caf\xe9\n||Hello|a.zip|");
    EXPECT_EQ(seen.bodies,
              keep ? (Lines{"5ISO-8859-1:caf\xe9\n", "18:Hello"}) : (Lines{"5ISO-8859-1:", "18:"}));
    EXPECT_EQ(seen.fields.front(), "Subject=café ok");
    zendo_free(kit);
  }
}

TEST(Zendo, ReadsDocumentsThroughTheCallersDecoder) {
  Reader reader([](zendo_context* kit) {
    zendo_extension_hooks hooks;
    hooks.claims = [](const zendo_part_info& part) { return part.kind == ZENDO_KIND_PDF; };
    hooks.decode = [](zendo_context*, void*, const zendo_part_info&, std::string_view body, void*& state) {
      state = new std::string("text of " + std::string(body));
      return true;
    };
    hooks.read = [](void* state, char* buffer, size_t room) {
      auto* text = static_cast<std::string*>(state);
      size_t length = text->copy(buffer, std::min<size_t>(room, 3));
      text->erase(0, length);
      return length;
    };
    hooks.end = [](void*& state) {
      delete static_cast<std::string*>(state);
      state = nullptr;
    };
    zendo_set_extension_hooks(kit, hooks);
  });
  reader.read("Content-Type: application/pdf\nContent-Transfer-Encoding: base64\n\nSGVsbG8=\n");
  EXPECT_EQ(reader.text, "text of Hello");
  EXPECT_THAT(reader.only({ZENDO_LatinBasic, ZENDO_PART_END}), ElementsAre("text", "of", "Hello", ""));
}

TEST(Zendo, KeepsToTheOrderOfCalls) {
  EXPECT_EQ(zendo_start_process_message(nullptr, nullptr), nullptr);
  zendo_context* kit = zendo_init(1);
  ASSERT_EQ(zendo_prepare(kit), ZENDO_OK);
  scanninfo* scanner = zendo_start_process_message(kit, nullptr);
  EXPECT_EQ(zendo_process_chunk(scanner, "Subject: x\n"), ZENDO_OK);
  EXPECT_EQ(zendo_process_chunk(scanner, {}), ZENDO_OK);
  EXPECT_EQ(zendo_process_chunk(scanner, {}), ZENDO_OK);
  EXPECT_EQ(zendo_process_chunk(scanner, "more"), ZENDO_WRONG_SEQUENCE);
  EXPECT_EQ(zendo_stat_post_token(scanner, ZENDO_RULE, "123"), ZENDO_BAD_PARAMETER);
  EXPECT_EQ(zendo_end_process_message(scanner, true), ZENDO_OK);
  EXPECT_EQ(zendo_free(kit), ZENDO_OK);
  EXPECT_EQ(zendo_free(nullptr), ZENDO_OK);
  EXPECT_STREQ(zendo_result_text(16), "ZENDO failed because input data doesn't follow email format");
  EXPECT_EQ(zendo_result_text(18), nullptr);
  EXPECT_EQ(zendo_result_text(-1), nullptr);
  EXPECT_STREQ(zendo_decoder_result_text(-9), zendo_decoder_result_text(9));
  EXPECT_EQ(zendo_decoder_result_text(-2147483647 - 1), nullptr);
}

TEST(Zendo, TellsWhatItsScannersDid) {
  zendo_context* kit = zendo_init(2);
  EXPECT_EQ(zendo_set_target_rate(kit, 65'536), ZENDO_BAD_PARAMETER);
  EXPECT_EQ(zendo_set_target_rate(kit, 2), ZENDO_OK);
  ASSERT_EQ(zendo_prepare(kit), ZENDO_OK);
  for (int i = 0; i < 8; ++i) {
    scanninfo* scanner = zendo_start_process_message(kit, nullptr);
    zendo_process_chunk(scanner, i < 5 ? "\ntext" : "Content-Type: application/zip\n\ntext");
    zendo_process_chunk(scanner, {});
    EXPECT_EQ(zendo_timing_statistics(kit).messages, static_cast<uint64_t>(i));
    zendo_end_process_message(scanner, i == 0);
  }
  const zendo_timing timing = zendo_timing_statistics(kit);
  EXPECT_EQ(timing.messages, 8u);
  EXPECT_EQ(timing.aborted, 1u);
  EXPECT_EQ(timing.parts, 5u);
  EXPECT_EQ(timing.skipped_parts, 3u);
  EXPECT_GT(timing.microseconds, 0);
  EXPECT_GT(timing.lowest_rate, 0);
  EXPECT_EQ(timing.highest_rate, timing.lowest_rate);
  zendo_free(kit);
  EXPECT_EQ(zendo_timing_statistics(nullptr).messages, 0u);
}

// The count is an option that may say anything.
TEST(Zendo, ScannersThatNobodyNeedsTakeNoMemory) {
  const auto mostKilobytes = [] {
    rusage usage = {};
    getrusage(RUSAGE_SELF, &usage);
    return usage.ru_maxrss;
  };
  const long before = mostKilobytes();
  zendo_context* kit = zendo_init(2000);
  ASSERT_EQ(zendo_prepare(kit), ZENDO_OK);
  EXPECT_EQ(zendo_process_message(kit, nullptr, "Subject: x\n\ntext\n", {}), ZENDO_OK);
  zendo_free(kit);
  EXPECT_LT(mostKilobytes() - before, 40'000);
}

}  // namespace
}  // namespace Quellex
