/*
 * Checks the decoder through TestReader, which reads a whole message and returns a log of what
 * came out, so a case is just a message and the log expected for it. The table of cases serves two
 * tests: one reads it plainly, the other varies the size of the pieces, the room and the line
 * ends. The tests behind it switch on single options or build messages too long for a table. Each
 * test has one reader for all its messages, so state left over from one message would show in the
 * next.
 */
#include "engine/zendo/mime/decode.h"

#include <gtest/gtest.h>

#include <vector>

#include "engine/base/base_encoding.h"
#include "engine/zendo/html/test_reader.h"

namespace Quellex {
namespace {

// Puts a CR before each LF. The text must hold bare LFs only, as the cases do; a CR LF in it would
// get a second CR.
std::string withReturns(std::string_view text) {
  std::string result;
  for (char c : text) {
    if (c == '\n') result += '\r';
    result += c;
  }
  return result;
}

// The log has the name, a colon and the value for a header field. "<", the number of the content
// kind and a blank open a body, and ">" ends it; a closing boundary adds one more ">". So
// "--abc--" behind the only part of a multipart gives ">>>": the part, the boundary, the
// multipart. An empty body that is read shows as a single LF, one passed over as nothing.
struct Case {
  const char* what;
  std::string message;
  std::string expected;
};

// The blank line is included and nothing follows it, so the log of such a message ends in "<0
// \n>".
std::string field(const std::string& value) { return "S: " + value + "\n\n"; }
// The headers bring the LF of their last line along; the one added here is the blank line.
std::string part(const std::string& headers, const std::string& body) { return headers + "\n" + body; }

// These strings must stand before kCases: they are built at run time, in the order of their
// definitions, and the table copies from them.
const std::string kMixed = "Content-Type: multipart/mixed; boundary=abc\n";
const std::string kMixedLog = "Content-Type:multipart/mixed; boundary=abc\n";
const std::string kBase64 = "Content-Transfer-Encoding: base64\n";
const std::string kQuoted = "Content-Transfer-Encoding: quoted-printable\n";

// Some cases turn on single bytes. "w6nD" is C3 A9 C3 and "qQ==" is A9, so the second é is
// complete only when the bytes of both words are joined. In "SGVsb*G8=" the group "SGVs" gives
// "Hel", and the * inside the next group ends the data, while between two groups it is skipped. In
// the gb2312 case C4 E3 is a character and the lone BA behind it is dropped. Headers that a
// boundary cuts off never open a body, so "A:1" has no "<" behind it.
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
    {"base64 without its padding", part(kMixed, "--abc\n" + kBase64 + "\nSGk\n--abc--"),
     kMixedLog + "<27 \nContent-Transfer-Encoding:base64\n<0 Hi\n>>>"},
    {"a word without its padding", field("=?utf-8?B?SGk?="), "S:Hi\n<0 \n>"},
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
  TestReader reader;
  for (const Case& item : kCases) {
    SCOPED_TRACE(item.what);
    EXPECT_EQ(reader.read(item.message), item.expected);
  }
}

// How the message arrives, how much room there is for its text and how its lines
// end must not show.
TEST(Decode, PiecesDoNotShow) {
  TestReader reader;
  for (const Case& item : kCases) {
    SCOPED_TRACE(item.what);
    const std::string returns = withReturns(item.message);
    // Pieces of one byte cut between CR and LF and inside boundaries, escapes and characters; 4096
    // holds any of these messages whole.
    for (size_t chunk : {1, 2, 7, 4096}) {
      for (size_t room : {64, 4096}) {
        SCOPED_TRACE(chunk);
        EXPECT_EQ(reader.read(item.message, chunk, room), item.expected);
        EXPECT_EQ(reader.read(returns, chunk, room), item.expected);
      }
    }
  }
}

// In UCS-4 there are characters of six bytes, and in JIS X 0213 some that become two.
TEST(Decode, NoCharacterIsStuckWhereTheRoomEnds) {
  const std::string header = "Content-Type: text/plain; charset=shift_jisx0213\n";
  std::string words, longest, pairs, letters;
  for (int i = 0; i < 99; ++i) {
    // These 16 letters are 12 bytes, three times 7F FF FF FF, the highest UCS-4 character. In
    // UTF-8 each takes the six bytes FD BF BF BF BF BF.
    words += "f////3////9/////";
    for (int k = 0; k < 3; ++k) longest += "\xfd\xbf\xbf\xbf\xbf\xbf";
    // One character of two bytes here, but two characters of three bytes each in UTF-8, which
    // makes six again.
    pairs += "\x82\xf5";
    letters += "か\u309a";
  }
  TestReader reader;
  // Six sizes in a row leave each remainder from 0 to 5 when divided by six, so the end of the
  // room meets a six-byte unit at every offset.
  for (size_t room = 64; room < 70; ++room) {
    EXPECT_EQ(reader.read(field("=?ucs-4?b?" + words + "?="), 4096, room), "S:" + longest + "\n<0 \n>");
    EXPECT_EQ(reader.read(header + "\n" + pairs, 4096, room),
              "Content-Type:text/plain; charset=shift_jisx0213\n<5 " + letters + "\n>");
  }
}

TEST(Decode, LongTextsPassInPieces) {
  std::string body;
  // The growing numbers change the length of the lines, so the two bytes of é meet the ends of
  // pieces at different places. The body ends in a LF already, so none is added in the log.
  for (int i = 0; body.size() < 100000; ++i) body += "line " + std::to_string(i) + " é\n";
  // A single header line far longer than the room, which therefore has to come in many pieces.
  const std::string longField(40000, 'x');
  TestReader reader;
  EXPECT_EQ(reader.read("S: " + longField + "\n\n" + body), "S:" + longField + "\n<0 " + body + ">");
  EXPECT_EQ(reader.read("S: " + longField + "\n\n" + body, 999, 100),
            "S:" + longField + "\n<0 " + body + ">");
}

TEST(Decode, ReadsWhatMailProgramsReadOnRequest) {
  const std::string message = "Content-Type: message/rfc822\n", type = "Content-Type:message/rfc822\n";
  // Here "S*GVsb*G8=" reads as "SGVsbG8=", and blanks behind a boundary are allowed. Behind
  // padding the data goes on: "SA==" gives "H" and the next line "Hello". The encoded attached
  // message holds a line "--abc--"; it must not close the outer multipart and is expected with a
  // blank in front.
  const Case cases[] = {
      {"blanks and foreign characters",
       part(kMixed, "--abc \t\n" + kBase64 + "\nS*GVsb*G8=\n--abc--" + std::string(300, ' ')),
       kMixedLog + "<27 \nContent-Transfer-Encoding:base64\n<0 Hello\n>>>"},
      {"padding in the middle", part(kBase64, "SA==\nSGVs=bG8="),
       "Content-Transfer-Encoding:base64\n<0 HHello\n>"},
      {"an attached message in base64, with a boundary in it that is none",
       part(kMixed, "--abc\n" + message + kBase64 + "\nUzogeAoKaGkKLS1hYmMtLQpobw==\n--abc\n\nb\n--abc--"),
       kMixedLog + "<27 \n" + type +
           "Content-Transfer-Encoding:base64\n<1 S:x\n<0 hi\n --abc--\nho\n>><0 b\n>>>"},
      {"an attached message in quoted-printable", part(message + kQuoted, "S: =78\n\nh=\ni=21"),
       type + "Content-Transfer-Encoding:quoted-printable\n<1 S:x\n<0 hi!\n>>"},
      {"Hebrew words", field("=?windows-1255?b?+ew=?= a =?windows-1255?b?+ew=?="), "S:של a של\n<0 \n>"},
  };
  TestReader reader;
  reader.options.as_mail_programs = true;
  for (const Case& item : cases) {
    SCOPED_TRACE(item.what);
    // The room is small in all of these reads, so that decoded attached messages also have to pass
    // in pieces.
    for (const size_t chunk : {1, 7, 4096}) EXPECT_EQ(reader.read(item.message, chunk, 64), item.expected);
  }
}

TEST(Decode, AMessageInBase64ReadsAsIfItHadComePlain) {
  const std::string attached = "Content-Type: message/rfc822\n";
  std::string plain = "S: x\n\n" + std::string(30000, 'x') + "\n", encoded = plain;
  // Each round wraps two copies of the message so far, so the text is there eight times at the end
  // and is encoded three times over. The boundary changes with the round because an inner one must
  // not match that of a level around it.
  for (const std::string boundary : {"a", "b", "c"}) {
    const std::string headers = "Content-Type: multipart/mixed; boundary=" + boundary + "\n\n";
    const std::string start = "--" + boundary + "\n", rest = start + "\nbehind\n--" + boundary + "--\n";
    const std::string one = start + attached + "\n" + plain;
    const std::string other = start + attached + kBase64 + "\n" + base64Encode(encoded) + "\n";
    plain = headers + one + one + rest;
    // Both copies were put together from the old values above, so plain and encoded may be
    // replaced now and stay the same message in two forms.
    encoded = headers + other + other + rest;
  }
  TestReader reader;
  const std::string expected = reader.read(plain);
  reader.options.as_mail_programs = true;
  // The encoded message has about 570,000 bytes: many pieces in the first read, a single one in
  // the second.
  for (const size_t chunk : {1000, 1 << 20}) {
    std::string log = reader.read(encoded, chunk);
    const std::string_view encoding = "Content-Transfer-Encoding:base64\n";
    // Only the encoded form has these header lines; without them the two logs must be equal.
    for (size_t at; (at = log.find(encoding)) != log.npos;) log.erase(at, encoding.size());
    EXPECT_EQ(log, expected);
  }
}

TEST(Decode, ReportsWhatItCannotRead) {
  TestReader reader;
  // Four faults in the order of the expected errors: a charset name of 64 bytes where 62 are
  // allowed, the encoding "x", a word that lacks a question mark, and a * inside a Base64 group.
  // The bad words leave nothing behind, so only " b" remains of the field.
  reader.read("S: =?" + std::string(64, 'c') + "?q?a?= =?utf-8?x?a?= =?utf-8?qa?= b\n" + kBase64 +
              "\nSGVsb*G8=");
  EXPECT_EQ(reader.errors, (std::vector<int>{ZENDO_DECODE_BAD_CHARSET, ZENDO_DECODE_BAD_ENCODING,
                                             ZENDO_DECODE_BAD_WORD, ZENDO_DECODE_BAD_BASE64}));
  EXPECT_EQ(reader.log, "S: b\nContent-Transfer-Encoding:base64\n<0 Hel\n>");
}

TEST(Decode, TellsOfAWordBehindTheTextBeforeIt) {
  TestReader reader;
  reader.notesCharsets = true;
  const std::string log = reader.read("S: a =?utf-8?q?=C3?= =?Latin1?q?b?=\n\n");
  // The C3 begins a character that the next word does not complete, so it is held back until the
  // charset changes and comes out behind {LATIN1}. The literal is split because "\xC3b" would be
  // read as one escape.
  EXPECT_EQ(log,
            "S:a{UTF-8} {LATIN1}\xC3"
            "b\n<0 \n>");
}

TEST(Decode, PassesChunksOnBeforeTheirCharsetChanges) {
  TestReader reader;
  reader.options.field_chunks = reader.options.body_chunks = reader.options.keep_body = true;
  const std::string headers =
      "S: =?iso-8859-1?q?caf=E9?= =?iso-8859-1?q?_ok?=\nContent-Type: text/plain; charset=latin1\n";
  reader.read(headers + kQuoted + "\ncaf=E9\n");
  // Chunks of a field are UTF-8 already, while those of a body, like the body that is kept, are
  // freed of quoted-printable but still in Latin-1: é is the one byte E9.
  EXPECT_TRUE(reader.fieldChunks.starts_with("café ok"));
  EXPECT_EQ(reader.bodyChunks, "caf\xe9\n");
  EXPECT_EQ(reader.bodies, std::vector<std::string>{"caf\xe9\n"});
}

TEST(Decode, KeepsABodyUpToItsLimit) {
  TestReader reader;
  reader.options.keep_body = true;
  reader.options.body_hard_limit = 8192;
  reader.read("\n" + std::string(20000, 'x'));
  // The limit is an upper bound: of 20000 bytes 8190 are kept, not the full 8192.
  EXPECT_EQ(reader.bodies.at(0).size(), 8190u);
  EXPECT_TRUE(reader.truncated);
}

TEST(Decode, ReadsNothingBelowAHundredParts) {
  std::string message;
  for (int i = 0; i < 300; ++i) message += "Content-Type: message/rfc822\n\n";
  TestReader reader;
  const std::string& log = reader.read(message + "S: x\n\nhidden");
  // The hundred parts that are read and one more, which is opened and closed but whose content is
  // passed over. The other 199 are just text in it.
  EXPECT_EQ(std::count(log.begin(), log.end(), '<'), 101);
  EXPECT_EQ(std::count(log.begin(), log.end(), '>'), 101);
  EXPECT_EQ(log.find("hidden"), log.npos);
}

TEST(Decode, UsesTheDefaultCharsetForTextWithoutOne) {
  TestReader reader;
  reader.defaultCharset = "koi8-r";
  EXPECT_EQ(reader.read("Content-Type: text/plain\n\n\xd0\xd2"), "Content-Type:text/plain\n<5 пр\n>");
  // One byte above the longest name allowed.
  EXPECT_EQ(zendo_decode_set_default_charset(*reader.decoder, std::string(63, 'x')), 7);
}

}  // namespace
}  // namespace Quellex
