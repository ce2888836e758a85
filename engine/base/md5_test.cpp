/*
 * Compares the MD5 code with OpenSSL's, for whole texts and for texts fed in pieces.
 */
#include "engine/base/md5.h"

#include <gtest/gtest.h>
#include <openssl/evp.h>

#include <string>

namespace Quellex {
namespace {

MD5Digest opensslDigest(std::string_view bytes) {
  MD5Digest digest;
  EVP_Digest(bytes.data(), bytes.size(), digest.data(), nullptr, EVP_md5(), nullptr);
  return digest;
}

std::string someBytes(std::size_t length) {
  std::string bytes(length, '\0');
  // The i / 7 term keeps the bytes from repeating every 256 positions.
  for (std::size_t i = 0; i < length; i++) bytes[i] = static_cast<char>(i * 131 + i / 7);
  return bytes;
}

// Lengths around the ends of one, two and three blocks, where the padding changes.
TEST(Md5, AgreesWithOpensslAtEveryLength) {
  for (std::size_t length = 0; length < 200; length++) {
    const std::string bytes = someBytes(length);
    EXPECT_EQ(md5(bytes), opensslDigest(bytes)) << length;
  }
}

TEST(Md5, PiecesOfAnySizeGiveTheSameDigest) {
  const std::string bytes = someBytes(1000);
  const MD5Digest whole = opensslDigest(bytes);
  MD5Context context;
  for (std::size_t piece = 1; piece < 150; piece++) {
    // The context was used up by md5Final in the round before, so this also tests that md5Init
    // resets it fully.
    md5Init(context);
    for (std::size_t at = 0; at < bytes.size(); at += piece) {
      md5Update(context, std::string_view(bytes).substr(at, piece));
      // An empty piece, here with a null pointer, must change nothing wherever it falls within a
      // block.
      md5Update(context, {});
    }
    EXPECT_EQ(md5Final(context), whole) << piece;
  }
}

}  // namespace
}  // namespace Quellex
