#include "engine/base/blowfish_cbc.h"

#include <gtest/gtest.h>

#include "engine/base/text.h"

namespace Quellex {
namespace {

TEST(BlowfishCbc, GivesThePublishedChainAlsoInPieces) {
  const BlowfishCipher key = blowfish_set_key(*bytesFromHex("0123456789abcdeff0e1d2c3b4a59687"));
  const BlowfishVector start = {'\xfe', '\xdc', '\xba', '\x98', '\x76', '\x54', '\x32', '\x10'};
  const std::string plain = "7654321 Now is the time for ";

  BlowfishVector vector = start;
  std::string cipher = blowfish_cbc_encrypt(plain.substr(0, 8), key, vector);
  cipher += blowfish_cbc_encrypt(plain.substr(8), key, vector);
  EXPECT_EQ(hexFromBytes(cipher), "6b77b4d63006dee605b156e27403979358deb9e7154616d959f1652bd5ff92cc");

  vector = start;
  EXPECT_EQ(blowfish_cbc_decrypt(cipher.substr(0, 16), key, vector), plain.substr(0, 16));
  EXPECT_EQ(blowfish_cbc_decrypt(cipher.substr(16), key, vector), plain.substr(16) + std::string(4, '\0'));
}

}  // namespace
}  // namespace Quellex
