#include "engine/zendo/decode.h"

#include <gtest/gtest.h>

#include <vector>

#include "engine/base/text.h"
#include "engine/zendo/zendo.h"

namespace Quellex {
namespace {

std::string parameter(std::string_view field, std::string_view name) {
  const size_t found = field.find(name);
  if (found == field.npos) return {};
  field.remove_prefix(found + name.size());
  return std::string(field.substr(0, field.find_first_of("; \n")));
}

// Reads messages as the scanner does, and writes down what it is told: fields as
// "Name:value", parts as "<kind", their text, and ">" at their end.
class Reader : public zendo_text_client {
 public:
  zendo_decode_options options;
  std::string defaultCharset;
  std::string log;
  std::string fieldChunks, bodyChunks;
  std::vector<int> errors;
  std::vector<std::string> bodies;
  bool truncated = false;
  zendo_charsets charsets;
  zendo_decoder_ptr decoder = zendo_decode_init(charsets, *this);

  int fieldChunk(std::string_view text) override {
    fieldChunks += text;
    return 0;
  }
  int bodyChunk(std::string_view data) override {
    bodyChunks += data;
    return 0;
  }
  void decoderError(std::string_view, int, int code) override { errors.push_back(code); }
  int registeredDomain(std::string_view, size_t&) override { return 0; }

  const std::string& read(std::string_view message, size_t chunkSize = 1 << 20, size_t room = 4096) {
    log.clear();
    fieldChunks.clear();
    bodyChunks.clear();
    errors.clear();
    bodies.clear();
    output_.assign(room, '\0');
    state_ = HEADERS;
    forgetEntity();
    zendo_decode_start_message(*decoder, options);
    EXPECT_EQ(zendo_decode_set_default_charset(*decoder, defaultCharset), 0);
    for (size_t i = 0; i < message.size(); i += chunkSize) {
      zendo_decode_set_input(*decoder, message.substr(i, chunkSize));
      run();
    }
    zendo_decode_set_input(*decoder, {});
    run();
    EXPECT_EQ(state_, OVER);
    EXPECT_EQ(zendo_decode_depth(*decoder), 0u);
    zendo_decode_end_message(*decoder);
    return log;
  }

 private:
  enum State { HEADERS, TEXT, OVER };

  void forgetEntity() {
    kind_ = ZENDO_KIND_NONE;
    encoding_ = ZENDO_ENCODING_NONE;
    charset_.clear();
    boundary_.clear();
  }

  void run() {
    while (state_ != OVER) {
      size_t length = 0;
      const int result = zendo_decode_next_utf8_chunk(*decoder, output_.data(), output_.size(), length);
      if (result == ZENDO_DECODE_NEED_INPUT) return;
      if (result == ZENDO_DECODE_END) {
        finishText();
        continue;
      }
      ASSERT_EQ(result, ZENDO_DECODE_OK);
      ASSERT_GT(length, 0u);
      const std::string_view text(output_.data(), length);
      if (state_ == TEXT) {
        (inField_ ? value_ : log) += text;
      } else if (text == "\n" || text == "\r\n") {
        startBody(length);
      } else if (const size_t colon = text.find(':'); colon != text.npos) {
        name_ = text.substr(0, colon);
        ASSERT_EQ(
            zendo_decode_start_field(*decoder, std::min(text.find_first_not_of(" \t", colon + 1), length)),
            0);
        state_ = TEXT;
        inField_ = true;
      }
    }
  }

  void startBody(size_t position) {
    ASSERT_EQ(zendo_decode_push_part(*decoder, kind_, encoding_, charset_, boundary_), 0);
    log += "<" + std::to_string(kind_) + " ";
    if (kind_ == ZENDO_KIND_MESSAGE) {
      zendo_decode_start_headers(*decoder, position);
    } else {
      zendo_decode_start_body(*decoder, position);
      if (kind_ == ZENDO_KIND_OTHER) zendo_decode_discard(*decoder);
      state_ = TEXT;
      inField_ = false;
    }
    forgetEntity();
  }

  void finishText() {
    if (state_ == TEXT && inField_) {
      ASSERT_TRUE(value_.ends_with('\n'));
      log += name_ + ":" + value_;
      readMeaning();
      value_.clear();
    } else {
      bodies.emplace_back(zendo_decode_get_body(*decoder, truncated));
      const zendo_part* staysOpen = zendo_decode_boundary_part(*decoder);
      while (zendo_decode_top_part(*decoder) != staysOpen) {
        zendo_decode_pop_part(*decoder);
        log += ">";
      }
      if (zendo_decode_at_closing_boundary(*decoder)) log += ">>";
      forgetEntity();
    }
    state_ = zendo_decode_next_part(*decoder) == 0 ? HEADERS : OVER;
  }

  void readMeaning() {
    if (equalNoCase(name_, "Content-Type")) {
      kind_ = startsWithNoCase(value_, "multipart/")       ? ZENDO_KIND_MULTIPART
              : startsWithNoCase(value_, "message/rfc822") ? ZENDO_KIND_MESSAGE
              : startsWithNoCase(value_, "text/html")      ? ZENDO_KIND_HTML
              : startsWithNoCase(value_, "text/")          ? ZENDO_KIND_PLAIN
                                                           : ZENDO_KIND_OTHER;
      charset_ = parameter(value_, "charset=");
      boundary_ = parameter(value_, "boundary=");
    }
    if (equalNoCase(name_, "Content-Transfer-Encoding")) {
      if (startsWithNoCase(value_, "base64")) encoding_ = ZENDO_ENCODING_BASE64;
      if (startsWithNoCase(value_, "quoted")) encoding_ = ZENDO_ENCODING_QUOTED_PRINTABLE;
    }
  }

  std::string output_, name_, value_;
  State state_ = HEADERS;
  bool inField_ = false;
  int kind_ = 0, encoding_ = 0;
  std::string charset_, boundary_;
};

std::string withReturns(std::string_view text) {
  std::string result;
  for (char c : text) {
    if (c == '\n') result += '\r';
    result += c;
  }
  return result;
}

struct Case {
  const char* what;
  std::string message;
  std::string expected;
};

std::string field(const std::string& value) { return "S: " + value + "\n\n"; }
std::string part(const std::string& headers, const std::string& body) { return headers + "\n" + body; }

const std::string kMixed = "Content-Type: multipart/mixed; boundary=abc\n";
const std::string kMixedLog = "Content-Type:multipart/mixed; boundary=abc\n";
const std::string kBase64 = "Content-Transfer-Encoding: base64\n";
const std::string kQuoted = "Content-Transfer-Encoding: quoted-printable\n";

const Case kCases[] = {
    // Header fields
    {"encoded words join", field("=?iso-8859-1?q?caf=E9?= =?iso-8859-1?q?_ok?="), "S:café ok\n<0 \n>"},
    {"a language suffix", field("=?utf-8*en?B?SGk=?="), "S:Hi\n<0 \n>"},
    {"words among text", field("a  =?utf-8?q?b?=\n\t c"), "S:a b c\n<0 \n>"},
    {"a stray = hides nothing", field("a = =?utf-8?q?b?="), "S:a = b\n<0 \n>"},
    {"a line feed inside a word", field("=?utf-8?q?a=0Ab?="), "S:a b\n<0 \n>"},
    {"a character over two words", field("=?utf-8?B?w6nD?= =?utf-8?B?qQ==?="), "S:éé\n<0 \n>"},
    {"an unknown charset stays", field("=?nosuch?q?a=20b?="), "S:a b\n<0 \n>"},
    {"a word without its end", field("=?utf-8?B?SGk="), "S:Hi\n<0 \n>"},
    {"no word at all", field("is a=?b so"), "S:is a=?b so\n<0 \n>"},
    {"an empty field", "S:\nT: x\n\n", "S:\nT:x\n<0 \n>"},
    {"headers without a body", "S: a", "S:a\n"},
    // Transfer encodings
    {"base64", part(kBase64, "SGVs\nbG8=\nZZZZ"), "Content-Transfer-Encoding:base64\n<0 Hello\n>"},
    {"base64 with a blank inside a group", part(kBase64, "SGVs bG8="),
     "Content-Transfer-Encoding:base64\n<0 Hello\n>"},
    {"base64 with * between groups", part(kBase64, "SGVs*bG8="),
     "Content-Transfer-Encoding:base64\n<0 Hello\n>"},
    {"base64 with * inside a group", part(kBase64, "SGVsb*G8="),
     "Content-Transfer-Encoding:base64\n<0 Hel\n>"},
    {"quoted-printable",
     part("Content-Type: text/plain; charset=utf-8\n" + kQuoted, "caf=C3=A9=\n=zz a=3db\n"),
     "Content-Type:text/plain; charset=utf-8\nContent-Transfer-Encoding:quoted-printable\n<5 café=zz a=b\n>"},
    // Charsets
    {"windows-1251", part("Content-Type: text/plain; charset=windows-1251\n", "\xcf\xf0\xe8 ok\n"),
     "Content-Type:text/plain; charset=windows-1251\n<5 При ok\n>"},
    {"iso-2022-jp", part("Content-Type: text/plain; charset=iso-2022-jp\n", "\x1b$B$3$s\x1b(B!\n"),
     "Content-Type:text/plain; charset=iso-2022-jp\n<5 こん!\n>"},
    {"gb2312 cut off", part("Content-Type: text/plain; charset=gb2312\n", "\xc4\xe3\xba"),
     "Content-Type:text/plain; charset=gb2312\n<5 你\n>"},
    // Parts
    {"preamble, parts and epilogue",
     part(kMixed, "pre\n--abc\nA: 1\n\none\n\n--abc\n\ntwo\n--abc--\nepilogue\n"),
     kMixedLog + "<27 pre\nA:1\n<0 one\n\n><0 two\n>>>"},
    {"no blanks behind a boundary", part(kMixed, "--abc\n\none\n--abc  \n--abcd\n--abc--"),
     kMixedLog + "<27 \n<0 one\n--abc  \n--abcd\n>>>"},
    {"an = before the boundary", part(kMixed, "--abc\n" + kQuoted + "\na=Z\n--abc\n\nb"),
     kMixedLog + "<27 \nContent-Transfer-Encoding:quoted-printable\n<0 a=Z\n><0 b\n>>"},
    {"base64 then a boundary", part(kMixed, "--abc\n" + kBase64 + "\nSGVsbG8=\nrest\n--abc--"),
     kMixedLog + "<27 \nContent-Transfer-Encoding:base64\n<0 Hello\n>>>"},
    {"an inner multipart is never closed",
     part(kMixed,
          "--abc\nContent-Type: multipart/alternative; boundary=in\n\n--in\n\na\n--abc\n\nb\n--abc--"),
     kMixedLog + "<27 \nContent-Type:multipart/alternative; boundary=in\n<27 \n<0 a\n>><0 b\n>>>"},
    {"an inner multipart has an epilogue",
     part(
         kMixed,
         "--abc\nContent-Type: multipart/x; boundary=in\n\n--in\n\na\n--in--\nepi\n--abc\n\nb\n--abc--\nepi"),
     kMixedLog + "<27 \nContent-Type:multipart/x; boundary=in\n<27 \n<0 a\n>>><0 b\n>>>"},
    {"an attached message", part(kMixed, "--abc\nContent-Type: message/rfc822\n\nS: x\n\nhi\n--abc--"),
     kMixedLog + "<27 \nContent-Type:message/rfc822\n<1 S:x\n<0 hi\n>>>>"},
    {"headers cut off by a boundary", part(kMixed, "--abc\nA: 1\n--abc\n\nb\n--abc--"),
     kMixedLog + "<27 \nA:1\n<0 b\n>>>"},
    {"an attachment is passed over", part(kMixed, "--abc\nContent-Type: image/png\n\nxyz\n--abc\n\nb"),
     kMixedLog + "<27 \nContent-Type:image/png\n<2 ><0 b\n>>"},
    {"a charset is inherited",
     part("Content-Type: multipart/x; boundary=abc; charset=koi8-r\n",
          "--abc\nContent-Type: text/plain\n\n\xd0\xd2\n--abc--"),
     "Content-Type:multipart/x; boundary=abc; charset=koi8-r\n<27 \nContent-Type:text/plain\n<5 пр\n>>>"},
};

TEST(Decode, ReadsMessages) {
  Reader reader;
  for (const Case& item : kCases) {
    SCOPED_TRACE(item.what);
    EXPECT_EQ(reader.read(item.message), item.expected);
  }
}

// How the message arrives, how much room there is for its text and how its lines
// end must not show.
TEST(Decode, PiecesDoNotShow) {
  Reader reader;
  for (const Case& item : kCases) {
    SCOPED_TRACE(item.what);
    const std::string returns = withReturns(item.message);
    for (size_t chunk : {1, 2, 7, 4096}) {
      for (size_t room : {64, 4096}) {
        SCOPED_TRACE(chunk);
        EXPECT_EQ(reader.read(item.message, chunk, room), item.expected);
        EXPECT_EQ(reader.read(returns, chunk, room), item.expected);
      }
    }
  }
}

TEST(Decode, LongTextsPassInPieces) {
  std::string body;
  for (int i = 0; body.size() < 100000; ++i) body += "line " + std::to_string(i) + " é\n";
  const std::string longField(40000, 'x');
  Reader reader;
  EXPECT_EQ(reader.read("S: " + longField + "\n\n" + body), "S:" + longField + "\n<0 " + body + ">");
  EXPECT_EQ(reader.read("S: " + longField + "\n\n" + body, 999, 100),
            "S:" + longField + "\n<0 " + body + ">");
}

TEST(Decode, ReportsWhatItCannotRead) {
  Reader reader;
  reader.read("S: =?" + std::string(64, 'c') + "?q?a?= =?utf-8?x?a?= =?utf-8?qa?= b\n" + kBase64 +
              "\nSGVsb*G8=");
  EXPECT_EQ(reader.errors, (std::vector<int>{ZENDO_DECODE_BAD_CHARSET, ZENDO_DECODE_BAD_ENCODING,
                                             ZENDO_DECODE_BAD_WORD, ZENDO_DECODE_BAD_BASE64}));
  EXPECT_EQ(reader.log, "S: b\nContent-Transfer-Encoding:base64\n<0 Hel\n>");
}

TEST(Decode, PassesChunksOnBeforeTheirCharsetChanges) {
  Reader reader;
  reader.options.field_chunks = reader.options.body_chunks = reader.options.keep_body = true;
  const std::string headers =
      "S: =?iso-8859-1?q?caf=E9?= =?iso-8859-1?q?_ok?=\nContent-Type: text/plain; charset=latin1\n";
  reader.read(headers + kQuoted + "\ncaf=E9\n");
  EXPECT_TRUE(reader.fieldChunks.starts_with("café ok"));
  EXPECT_EQ(reader.bodyChunks, "caf\xe9\n");
  EXPECT_EQ(reader.bodies, std::vector<std::string>{"caf\xe9\n"});
}

TEST(Decode, KeepsABodyUpToItsLimit) {
  Reader reader;
  reader.options.keep_body = true;
  reader.options.body_hard_limit = 8192;
  reader.read("\n" + std::string(20000, 'x'));
  EXPECT_EQ(reader.bodies.at(0).size(), 8190u);
  EXPECT_TRUE(reader.truncated);
}

TEST(Decode, ReadsNothingBelowAHundredParts) {
  std::string message;
  for (int i = 0; i < 300; ++i) message += "Content-Type: message/rfc822\n\n";
  Reader reader;
  const std::string& log = reader.read(message + "S: x\n\nhidden");
  EXPECT_EQ(std::count(log.begin(), log.end(), '<'), 101);
  EXPECT_EQ(std::count(log.begin(), log.end(), '>'), 101);
  EXPECT_EQ(log.find("hidden"), log.npos);
}

TEST(Decode, UsesTheDefaultCharsetForTextWithoutOne) {
  Reader reader;
  reader.defaultCharset = "koi8-r";
  EXPECT_EQ(reader.read("Content-Type: text/plain\n\n\xd0\xd2"), "Content-Type:text/plain\n<5 пр\n>");
  EXPECT_EQ(zendo_decode_set_default_charset(*reader.decoder, std::string(63, 'x')), 7);
}

}  // namespace
}  // namespace Quellex
