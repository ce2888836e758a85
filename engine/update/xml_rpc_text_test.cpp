/*
 * Tests the writer and both readers of XML-RPC text against each other. Two helpers do much of the
 * work: rewritten() reads a text whole and writes the result again, and streamed() does the same
 * with pieces of a given size. They give back failures as strings too, so values, refusals and
 * unfinished texts are compared in one way. Further cases cover the depth limit, long broken
 * texts, and the envelopes with their replaced characters.
 */
#include "engine/update/xml_rpc_text.h"

#include <gtest/gtest.h>

#include "engine/update/xml_rpc_stream.h"

namespace Quellex {
namespace {

std::string repeated(std::string_view piece, size_t times) {
  std::string text;
  for (size_t i = 0; i < times; ++i) text += piece;
  return text;
}

std::string nestedArrays(size_t levels) {
  return repeated("<value><array><data>", levels) + repeated("</data></array></value>", levels);
}

// What the text is read as, written again; "failed" when it can't be read.
std::string rewritten(std::string_view text) {
  // Starts with a kind, so a failure that leaves the old value in place shows up below.
  QXRpcValue value = 1;
  size_t position = 0;
  if (fromXml(value, text, position)) return toXml(value);
  return position == 0 && value.getType() == QXRpcValue::Invalid ? "failed" : "failed, and left a trace";
}

// The same by the streaming reader, which gets it in pieces of that size.
std::string streamed(std::string_view text, size_t pieceSize) {
  QXRpcValue root;
  std::vector<RpcTag> tags;
  std::vector<QXRpcValue*> values = {&root};
  std::string held;
  for (size_t start = 0; start < text.size(); start += pieceSize) {
    held += text.substr(start, pieceSize);
    // Begins at 0 each time, because the text before the last position has been dropped. The two
    // stacks alone carry the state on.
    size_t position = 0;
    if (!parseRpcValueStream(held, position, tags, values)) return "failed";
    held.erase(0, position);
  }
  // Values that are left mean that the text ended too early, though no tag was wrong.
  return values.empty() ? toXml(root) : "unfinished";
}

QXRpcValue everyKind() {
  QXRpcValue value;
  // Set before "a", but the expected text has "a" first: members come out by name.
  value.member("b") = "a<b & 'c'";
  value.member("a").element(0) = true;
  value.member("a").element(1) = -7;
  value.member("a").element(2).element(0) = 0.5;
  value.member("a").element(3).member("k") = QXRpcDateTime{2024, 3, 1, 8, 5, 9};
  value.member("a").element(4) = QXRpcValue::Bytes{'h', 'i'};
  value.member("c") = "";
  return value;
}

TEST(XmlRpcText, EveryKindIsWrittenAndReadBack) {
  const std::string text =
      "\n<value><struct>\n<member><name>a</name><value><array><data><value><boolean>1</boolean></value>"
      "<value><i4>-7</i4></value><value><array><data><value><double>0.500000</double></value></data></array>"
      "</value>\n<value><struct>\n<member><name>k</name><value><dateTime.iso8601>20240301T08:05:09"
      "</dateTime.iso8601></value></member></struct></value><value><base64>aGk=</base64></value></data></"
      "array>"
      "</value></member>\n<member><name>b</name><value><string>a&lt;b &amp; &apos;c&apos;</string></value>"
      "</member>\n<member><name>c</name><value><string></string></value></member></struct></value>";
  EXPECT_EQ(toXml(everyKind()), text);
  EXPECT_EQ(rewritten(text), text);
  // With pieces of 1 a tag is cut at every place, while 10'000 hands over all at once. BEGIN is
  // passed over as text outside a value; END is never looked at, since no values are left by then.
  for (size_t pieceSize : {1, 2, 7, 10'000})
    EXPECT_EQ(streamed("BEGIN\r\n" + text + "\r\nEND", pieceSize), text);
}

TEST(XmlRpcText, ReadsWhatOthersWrite) {
  QXRpcValue one, first;
  // This is the array that ends before its second element, as "<nil/>" is no known tag.
  one.element(0) = 1;
  first.member("a") = "1";
  // In the base64 case the references stand for "a" and a line break, so "aG", CR LF and "k=" are
  // decoded to "hi". The number beyond 32 bits is held at INT32_MAX.
  const std::pair<const char*, QXRpcValue> cases[] = {
      {"<value>42</value>", "42"},
      {" <value>  </value>", "  "},
      {"<value><string/></value>", ""},
      {"<value>&lt;&amp;x;&copy;&</value>", "<&x;&copy;&"},
      {"<value>\n<int> -7</int>\n</value>", -7},
      {"<value><i4>99999999999</i4></value>", INT32_MAX},
      {"<value><base64>&#97;G&#13;&#10;k=</base64></value>", QXRpcValue::Bytes{'h', 'i'}},
      {"<value><array><data><value><i4>1</i4></value><value><nil/></value></data></array></value>", one},
      {"<value><struct><member><name>a</name><value>1</value></member>"
       "<member><name>a</name><value>2</value></member></struct></value>",
       first},
  };
  for (const auto& [text, value] : cases) EXPECT_EQ(rewritten(text), toXml(value)) << text;
  // Four digits, no digit and a missing ";" leave the text alone; 321 - 256 is 65, the letter A.
  EXPECT_EQ(decodeCharRefs("&#1234;&#;&#321;&#65"), "&#1234;&#;A&#65");

  // "<int >" fails because tags are compared byte for byte, the array because it has no "<data>",
  // and the struct because its member has no value.
  for (const char* text :
       {"", "<value>cut", "<value><boolean>true</boolean></value>", "<value><boolean>2</boolean></value>",
        "<value><int >1</int></value>", "<value><double>0x10</double></value>",
        "<value><dateTime.iso8601>20240301</dateTime.iso8601></value>", "<value><array></array></value>",
        "<value><struct><member><name>a</name></member></struct></value>"}) {
    EXPECT_EQ(rewritten(text), "failed") << text;
  }
}

TEST(XmlRpcText, ADateNeedsAllItsNumbers) {
  // Five numbers are read here, and six are needed.
  EXPECT_EQ(readRpcScalar(QXRpcValue::DateTime, "20240301T08:05").getType(), QXRpcValue::Invalid);
  EXPECT_EQ(readRpcScalar(QXRpcValue::DateTime, "20240301T08:05:09").asDateTime(),
            (QXRpcDateTime{2024, 3, 1, 8, 5, 9}));
}

TEST(XmlRpcText, NoTextIsTooDeepOrTooSlow) {
  // 100 is kMostRpcLevels, the last depth that both readers take.
  EXPECT_EQ(rewritten(nestedArrays(100)), nestedArrays(100));
  EXPECT_EQ(streamed(nestedArrays(100), 50), nestedArrays(100));
  // 101 is the first depth refused. With 100'000 the recursion has to stop at the limit instead of
  // following the text down.
  for (size_t levels : {101, 100'000}) {
    EXPECT_EQ(rewritten(nestedArrays(levels)), "failed");
    EXPECT_EQ(streamed(nestedArrays(levels), 50), "failed");
  }
  // Read in quadratic time, each of these would outlast the test.
  constexpr size_t kMany = 500'000;
  // No member has a name, so the first is kept under the empty one and the others are dropped. The
  // missing end costs a single setback, which is forgiven.
  EXPECT_NE(rewritten("<value><struct>" + repeated("<member><value>x</value></member>", kMany)), "failed");
  // No value is closed, so each search for "</value>" runs to the end of the text, and the ninth
  // is one setback too many.
  EXPECT_EQ(rewritten("<value><array><data>" + repeated("<value><i4>1", kMany)), "failed");
  // Each search for "</name>" scans all the rest in vain. The struct fails, the array around it
  // goes back and counts a setback, and after more than eight the whole text fails.
  EXPECT_EQ(rewritten("<value><array><data>" +
                      repeated("<value><array><data><value><struct><member><name></value>", kMany)),
            "failed");
}

TEST(XmlRpcText, TheStreamingReaderRefusesTagsThatDontFit) {
  // Wrong children, a wrong closing tag, an array closed before its data, a value inside a name,
  // and an end without a start.
  for (const char* text : {"<value><array><member>", "<value><struct><data>", "<value><i4>1</string></value>",
                           "<value><array><data></array>", "<value><data>", "<name>a<value/>", "</value>"}) {
    EXPECT_EQ(streamed(text, 100), "failed") << text;
  }
  // Text with no "<" behind it may still go on, so the reader waits.
  EXPECT_EQ(streamed("<value><array><data><value>cu", 100), "unfinished");
  // A single tag that opens and closes the data gives an empty array.
  EXPECT_EQ(streamed("<value><array><data/></array></value>", 3), nestedArrays(1));
}

TEST(XmlRpcText, Envelopes) {
  QXRpcValue two;
  two.asArray() = {1, 1};
  const std::string start = "<?xml version=\"1.0\"?>\r\n<methodCall><methodName>m</methodName>\r\n";
  const std::string one = "<param><value><i4>1</i4></value></param>";
  EXPECT_EQ(buildMethodCall("m", {}), start + "</methodCall>\r\n");
  EXPECT_EQ(buildMethodCall("m", 1), start + "<params>" + one + "</params></methodCall>\r\n");
  EXPECT_EQ(buildMethodCall("m", two), start + "<params>" + one + one + "</params></methodCall>\r\n");

  // FC and 85 are no UTF-8 and count as Latin-1, and C0 BC is a "<" in two bytes. ED A0 80 is a
  // surrogate and EF BF BF is 0xFFFF, so each gives one "?". The cut E2 82 and the F4 sequence,
  // which lies beyond 0x10FFFF, are taken byte by byte.
  const std::pair<const char*, const char*> texts[] = {
      {"m\xFC\x85ller@x", "m\u00fc\u0085ller@x"},
      {"\u00fc\t\U0001F600", "\u00fc\t\U0001F600"},
      {"a\x01\x1F\x7F\xC0\xBC/x>", "a??\x7F?/x&gt;"},
      {"\xED\xA0\x80\xEF\xBF\xBF\xE2\x82", "??\u00e2\u0082"},
      {"\xF4\x90\x80\x80", "\u00f4\u0090\u0080\u0080"},
  };
  for (const auto& [held, written] : texts) {
    EXPECT_EQ(buildMethodCall("m", held), start + "<params><param><value><string>" + written +
                                              "</string></value></param></params></methodCall>\r\n");
  }

  // The first flag is the result, the second whether the text is kept. The last case fails only
  // after the text was taken, so it is emptied all the same.
  const std::tuple<std::string, bool, bool> cases[] = {
      {"<?xml?><methodResponse> <params> <param><value>x</value>", true, false},
      {"<methodResponse><fault><value>x</value></fault>", false, true},
      {"<html>", false, true},
      {"<methodResponse><params></params>", false, false},
  };
  // Copied, since parseMethodResponse() empties the string it gets and the cases are const.
  for (auto [text, good, kept] : cases) {
    SCOPED_TRACE(text);
    QXRpcValue result;
    EXPECT_EQ(parseMethodResponse(result, text), good);
    EXPECT_EQ(!text.empty(), kept);
  }
}

}  // namespace
}  // namespace Quellex
