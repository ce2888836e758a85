/*
 * Checks the serializer from both sides: exact texts for given values, and texts that rewritten()
 * reads into a tree and writes again, where the word "malformed" stands for a refusal.
 * sampleTree() supplies the nested tree for the round trip and for the reading in pieces. The last
 * test builds and reads a text by QXPhpWriter and QXPhpReader alone and holds it against the form
 * that a tree is written in.
 */
#include "engine/base/php_serialize.h"

#include <gtest/gtest.h>

#include <cstdint>
#include <limits>
#include <string>

namespace Quellex {
namespace {

// Text read and written again: equal texts are equal trees.
std::string rewritten(const std::string& text) {
  QXRpcValue value;
  std::size_t position = 0;
  if (!QXPhpSerialize::unserializeValue(value, text, position) || position != text.size()) return "malformed";
  return QXPhpSerialize::serialize(value);
}

QXRpcValue sampleTree() {
  QXRpcValue tree;
  tree.member("b") = "x\"y";
  tree.member("a") = 0.1;
  tree.member("list").element(0) = -5;
  tree.member("list").element(1) = true;
  // Key and text hold quotes, semicolons and braces, so a reader that looked for delimiters
  // instead of counting bytes would stop too early.
  tree.member("list").element(2).member("a;}\"key") = "}{;";
  tree.member("none").setType(QXRpcValue::Array);
  // The length is given because the literal alone would end at its zero byte: 4 + 1 + 4 = 9.
  tree.member("z") = std::string("zero\0byte", 9);
  return tree;
}

TEST(PhpSerialize, WritesEachKind) {
  QXRpcValue record;
  // Put in before "a" but expected after it: members are written in the order of their keys. The 3
  // in s:3 counts the bytes of x"y, whose quote stays unescaped.
  record.member("b") = "x\"y";
  record.member("a") = 0.1;
  QXRpcValue numbers;
  numbers.element(0) = 5;
  numbers.element(1) = 12;
  numbers.element(2) = 7;
  const struct {
    QXRpcValue value;
    const char* text;
  } cases[] = {
      {QXRpcValue(), ""},
      {true, "b:1;"},
      {false, "b:0;"},
      {-17, "i:-17;"},
      {0.0000004, "d:0.000000;"},
      {QXRpcDateTime{2024, 1, 2, 3, 4, 5}, "i:0;"},
      {QXRpcValue::Bytes{1, 2}, "s:0:\"\";"},
      {record, "a:2:{s:1:\"a\";d:0.100000;s:1:\"b\";s:3:\"x\"y\";}"},
      {numbers, "a:3:{i:0;i:5;i:1;i:12;i:2;i:7;}"},
  };
  for (const auto& c : cases) EXPECT_EQ(QXPhpSerialize::serialize(c.value), c.text);
}

TEST(PhpSerialize, ReadsBackWhatItWrites) {
  QXRpcValue extremes = sampleTree();
  extremes.member("lowest") = std::numeric_limits<std::int32_t>::min();
  extremes.member("highest") = std::numeric_limits<std::int32_t>::max();
  extremes.member("huge") = 1e300;
  const std::string text = QXPhpSerialize::serialize(extremes);
  EXPECT_EQ(rewritten(text), text);
  EXPECT_NE(text.find("i:2147483647;"), std::string::npos);

  // What was never filled in must not take the next key for its value.
  QXRpcValue gaps;
  // Naming a member is enough to create it. Unfilled, it is written as i:0; inside a container,
  // whereas an unfilled root gives an empty text.
  gaps.member("a");
  gaps.member("b").element(2) = "c";
  EXPECT_EQ(rewritten(QXPhpSerialize::serialize(gaps)),
            "a:2:{s:1:\"a\";i:0;s:1:\"b\";a:3:{i:0;i:0;i:1;i:0;i:2;s:1:\"c\";}}");
}

TEST(PhpSerialize, TextInPiecesGivesTheSameTree) {
  const std::string text = QXPhpSerialize::serialize(sampleTree());
  for (std::size_t cut = 0; cut <= text.size(); cut++) {
    QXRpcValue root;
    QXPhpSerialize::Stream stream(root);
    ASSERT_TRUE(QXPhpSerialize::unserializeStream(text.substr(0, cut), stream)) << cut;
    ASSERT_EQ(root.isComplete(), cut == text.size()) << cut;
    // The second call gets the whole text again, not the remainder, so the stream has to remember
    // how far it has read. At the last cut the tree is already complete and must stay as it is.
    ASSERT_TRUE(QXPhpSerialize::unserializeStream(text, stream)) << cut;
    EXPECT_TRUE(root.isComplete());
    EXPECT_EQ(QXPhpSerialize::serialize(root), text) << cut;
  }
}

TEST(PhpSerialize, ReadsTextsThatOthersWrote) {
  const struct {
    const char* text;
    // The text in the writer's own form: +7 loses its sign, entries come in the order of their
    // index, and r: turns into a:.
    const char* result;
  } cases[] = {
      {" \r\n\ti: +7;", "i:7;"},
      {"d:-1e3;", "d:-1000.000000;"},
      {"a:2:{i:1; b:1;i:0;i:5;}", "a:2:{i:0;i:5;i:1;b:1;}"},
      {"r:1:{s:1:\"a\";i:1;}", "a:1:{s:1:\"a\";i:1;}"},
      {"a:0:{}", "a:0:{}"},
      {"", "malformed"},
      {"x:5;", "malformed"},
      {"b:2;", "malformed"},
      {"i:;", "malformed"},
      {"i:2147483648;", "malformed"},
      {"i:5", "malformed"},
      {"d:1,5;", "malformed"},
      {"s:-1:\"\";", "malformed"},
      {"s:5:\"ab\";", "malformed"},
      {"a:1:{ i:0;i:5;}", "malformed"},               // white space before a key
      {"a:1:{i:0;i:5; }", "malformed"},               // and before an end
      {"a:2:{i:0;i:5;}", "malformed"},                // fewer than announced
      {"a:1:{i:0;i:5;s:1:\"a\";i:1;}", "malformed"},  // array or struct?
      {"a:1:{i:1;i:5;}", "malformed"},                // an index beyond the count
      {"a:1:{i:-1;i:5;}", "malformed"},
  };
  for (const auto& c : cases) EXPECT_EQ(rewritten(c.text), c.result) << c.text;
}

TEST(PhpSerialize, TheStreamTakesFewerEntriesThanAnnounced) {
  QXRpcValue root;
  QXPhpSerialize::Stream stream(root);
  EXPECT_TRUE(QXPhpSerialize::unserializeStream("a:9:{s:1:\"a\";i:1;}", stream));
  EXPECT_TRUE(root.isComplete());
  EXPECT_EQ(root.size(), 1u);
}

TEST(PhpSerialize, HostileTextsTakeNoMemoryAndNoStack) {
  // The index is within the announced count, so that check alone would let it pass, and filling
  // the gap would take two billion elements.
  EXPECT_EQ(rewritten("a:2000000000:{i:1999999999;i:5;}"), "malformed");
  std::string nested;
  for (int i = 0; i < 1'000'000; i++) nested += "a:1:{i:0;";
  EXPECT_EQ(rewritten(nested), "malformed");

  // Many arrays with a modest gap each.
  std::string gaps = "a:1000:{";
  // Gaps add up: 1000 arrays of 60001 elements are about 60 million, from some 30 bytes of text
  // for each.
  for (int i = 0; i < 1000; i++) gaps += "i:" + std::to_string(i) + ";a:60001:{i:60000;i:1;}";
  QXRpcValue root;
  QXPhpSerialize::Stream stream(root);
  EXPECT_FALSE(QXPhpSerialize::unserializeStream(gaps + "}", stream));
}

TEST(PhpSerialize, RecordsCanBeWrittenAndReadWithoutATree) {
  std::string text;
  QXPhpWriter out(text);
  out.open(2);
  for (const char* word : {"free", "offer"}) {
    out.writeString(word);
    // The count is of pairs, not of values: 0 => 3 and 1 => 0.5 take four writes.
    out.open(2);
    out.writeInt(0);
    out.writeInt(3);
    out.writeInt(1);
    out.writeDouble(0.5);
    out.close();
  }
  out.close();
  EXPECT_EQ(rewritten(text), text);

  QXPhpReader in(text);
  std::size_t count;
  ASSERT_TRUE(in.open(count));
  EXPECT_EQ(count, 2u);
  std::string words;
  // close() doubles as the loop's condition: while another key follows, it has to fail without
  // moving on.
  while (!in.close()) {
    std::string_view word;
    std::int32_t key, hits;
    double weight;
    // The second readInt(hits) must fail on the d: value, leave the position for readDouble() and
    // keep hits, or the words would not end in 3.
    ASSERT_TRUE(in.readString(word) && in.open(count) && in.readInt(key) && in.readInt(hits) &&
                in.readInt(key) && !in.readInt(hits) && in.readDouble(weight) && in.close());
    words += std::string(word) + std::to_string(hits);
  }
  EXPECT_EQ(words, "free3offer3");
  EXPECT_EQ(in.position(), text.size());
}

}  // namespace
}  // namespace Quellex
