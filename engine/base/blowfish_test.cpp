/*
 * Runs the cipher through fixed vectors in both byte orders, then through the padding modes and
 * through lengths that aren't whole blocks. The first test sets a key once and drives the raw ECB
 * calls; the others mostly use the string calls, which take the key along with the text and deal
 * with padding. Where the padding itself is the matter, the result is opened with decryptECB,
 * which leaves it in place. Bytes are compared as hexadecimal text where they may be unprintable.
 */
#include "engine/base/blowfish.h"

#include <gtest/gtest.h>

#include <string>

#include "engine/base/text.h"

namespace Quellex {
namespace {

using Padding = BlowfishCipher::Padding;

// Taken as sixteen bytes of text, unlike the keys of the vectors below, which are decoded from
// hexadecimal to eight bytes.
constexpr std::string_view dataFileKey = "0123456789abcdef";

std::string fromHex(std::string_view digits) { return bytesFromHex(digits).value(); }

TEST(Blowfish, AgreesWithThePublishedTestVectors) {
  const struct {
    const char* key;
    const char* plain;
    const char* cipher;
  } cases[] = {
      {"0000000000000000", "0000000000000000", "4ef997456198dd78"},
      {"ffffffffffffffff", "ffffffffffffffff", "51866fd5b85ecb8a"},
      {"3000000000000000", "1000000000000001", "7d856f9a613063f2"},
      {"0123456789abcdef", "1111111111111111", "61f9c3802281b096"},
      {"7ca110454a1a6e57", "01a1d6d039776742", "59c68245eb05282b"},
  };
  for (const auto& c : cases) {
    // Five blocks: four that are worked on together, and one alone.
    std::string text, expected;
    for (int i = 0; i < 5; i++) {
      text += fromHex(c.plain);
      // ECB enciphers each block by itself, so five equal blocks must give the same eight bytes
      // five times. A difference between the grouped and the single path would show here.
      expected += c.cipher;
    }
    const std::string plain = text;
    BlowfishCipher cipher;
    cipher.bigEndian = true;
    cipher.initKey(fromHex(c.key));
    EXPECT_TRUE(cipher.encryptECB(text.data(), text.size()));
    EXPECT_EQ(hexFromBytes(text), expected);
    EXPECT_TRUE(cipher.decryptECB(text.data(), text.size()));
    EXPECT_EQ(text, plain);
  }
}

// The default byte order is the published cipher with the bytes of each half reversed.
TEST(Blowfish, EnciphersTextsInTheOrderOfTheDataFiles) {
  const struct {
    Padding mode;
    const char* plain;
    const char* cipher;
  } cases[] = {
      {Padding::counts, "quellex", "c3a2c38b97c2c0e3"},
      {Padding::zeros, "quellex", "7847a07f94629691"},
  };
  for (const auto& c : cases) {
    BlowfishCipher cipher;
    cipher.paddingMode = c.mode;
    // Seven characters that must still be there afterwards, as encryptString appends to its
    // output.
    std::string output = "before ";
    cipher.encryptString(c.plain, dataFileKey, output);
    EXPECT_EQ(output.substr(0, 7), "before ");
    // The text leaves one byte of the block free. It becomes 01 under counts and 00 under zeros,
    // and that byte alone changes the whole block.
    EXPECT_EQ(hexFromBytes(output.substr(7)), c.cipher);
  }
}

TEST(Blowfish, EachPaddingAddsItsBytes) {
  const struct {
    Padding mode;
    const char* shortText;   // behind five bytes
    const char* wholeBlock;  // behind eight
  } cases[] = {
      {Padding::spaces, "202020", ""},
      {Padding::zeros, "000000", ""},
      {Padding::zerosThenCount, "000003", "0000000000000008"},
      {Padding::counts, "030303", "0808080808080808"},
      {Padding::markThenZeros, "800000", "8000000000000000"},
  };
  for (const auto& c : cases) {
    BlowfishCipher cipher;
    cipher.paddingMode = c.mode;
    // The first text lacks three bytes of a block, the second lacks none. Spaces and zeros add
    // nothing to a full block, while the other three modes add a whole one.
    for (const auto& [text, padding] :
         {std::pair("hello", c.shortText), std::pair("whole-8b", c.wholeBlock)}) {
      std::string enciphered = text;
      cipher.encryptInPlace(enciphered, dataFileKey);
      // Uses the key that encryptInPlace left in the cipher.
      ASSERT_TRUE(cipher.decryptECB(enciphered.data(), enciphered.size()));
      EXPECT_EQ(hexFromBytes(enciphered), hexFromBytes(text) + padding);
    }
  }
}

TEST(Blowfish, DecipheringTakesThePaddingOff) {
  const struct {
    Padding mode;
    std::string plain;
    // Differs from the plain text where padding and content look alike. Eight zeros come back as
    // one, since at most seven bytes are taken off. Counted padding goes under zeros too, but only
    // one kind is removed: two threes and a padding zero lose just the zero. Spaces stay.
    std::string back;
  } cases[] = {
      {Padding::counts, "", ""},
      {Padding::counts, "hello", "hello"},
      {Padding::counts, "whole-8b", "whole-8b"},
      {Padding::zeros, "", ""},
      {Padding::zeros, "hello", "hello"},
      {Padding::zeros, std::string("whole\0\0\0", 8), "whole"},
      {Padding::zeros, std::string(8, '\0'), std::string(1, '\0')},
      {Padding::zeros, "whole\3\3\3", "whole"},  // looks like padding
      {Padding::zeros, "whole\3\3", "whole\3\3"},
      {Padding::spaces, "hello", "hello   "},
  };
  for (const auto& c : cases) {
    BlowfishCipher cipher;
    cipher.paddingMode = c.mode;
    std::string text = c.plain;
    cipher.encryptInPlace(text, "a key");
    // Ends like padding, so a removal that reached back past the newly added text would eat it.
    // The cases with an empty text test this hardest.
    std::string appended = "1\1\1";
    EXPECT_TRUE(cipher.decryptString(text, "a key", appended));
    EXPECT_EQ(appended, "1\1\1" + c.back);
    EXPECT_TRUE(cipher.decryptInPlace(text, "a key"));
    EXPECT_EQ(text, c.back);
  }
}

TEST(Blowfish, RefusesPartsOfBlocks) {
  BlowfishCipher cipher;
  std::string text;
  cipher.encryptString("hello, world!", "a key", text);
  // Thirteen characters were padded to sixteen; cutting the result to thirteen leaves one whole
  // block and five stray bytes.
  text.resize(13);
  const std::string before = text;
  EXPECT_FALSE(cipher.decryptInPlace(text, "a key"));
  EXPECT_FALSE(cipher.encryptECB(text.data(), text.size()));
  EXPECT_EQ(text, before);

  std::string output;
  EXPECT_FALSE(cipher.decryptString(text, "a key", output));
  // The whole block before the stray bytes is handed over even though the call reports failure.
  EXPECT_EQ(output, "hello, w");
}

}  // namespace
}  // namespace Quellex
