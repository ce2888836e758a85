#include "engine/base/base_encoding.h"

#include <gtest/gtest.h>

#include <string>

namespace Quellex {
namespace {

TEST(BaseEncoding, EncodesTheTestVectorsOfRfc4648) {
  const struct {
    const char* bytes;
    const char* base64;
    const char* base32;
  } cases[] = {
      {"", "", ""},
      {"f", "Zg==", "MY======"},
      {"fo", "Zm8=", "MZXQ===="},
      {"foo", "Zm9v", "MZXW6==="},
      {"foob", "Zm9vYg==", "MZXW6YQ="},
      {"fooba", "Zm9vYmE=", "MZXW6YTB"},
      {"foobar", "Zm9vYmFy", "MZXW6YTBOI======"},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(base64Encode(c.bytes), c.base64);
    EXPECT_EQ(base32Encode(c.bytes), c.base32);
    EXPECT_EQ(base64Decode(c.base64), c.bytes);
  }
}

TEST(BaseEncoding, DecodesEveryByteValue) {
  std::string bytes;
  for (int i = 0; i < 256; i++) bytes += static_cast<char>(i);
  EXPECT_EQ(base64Decode(base64Encode(bytes)), bytes);
}

TEST(BaseEncoding, DecodesWhateverItIsGiven) {
  const struct {
    const char* text;
    const char* bytes;
  } cases[] = {
      {"Zm\r\n9v \xE4!Y-mFy", "foobar"},  // foreign characters are skipped
      {"Zg==Zm9v", "ffoo"},               // goes on behind the fill
      {"Zm9vY", "foo"},                   // one digit is no byte
      {"Zm9vYm", "foob"},
      {"Zm9vYmE", "fooba"},
      {"====", ""},
  };
  for (const auto& c : cases) EXPECT_EQ(base64Decode(c.text), c.bytes) << c.text;
}

}  // namespace
}  // namespace Quellex
