#include "engine/base/blowfish_cbc.h"

namespace Quellex {
namespace {

constexpr size_t kBlock = BlowfishCipher::blockSize;

void chain(char* block, const BlowfishVector& vector) {
  for (size_t i = 0; i < kBlock; ++i) block[i] ^= vector[i];
}

}  // namespace

BlowfishCipher blowfish_set_key(std::string_view key) {
  BlowfishCipher cipher;
  cipher.bigEndian = true;
  cipher.initKey(key);
  return cipher;
}

std::string blowfish_cbc_encrypt(std::string_view plain, const BlowfishCipher& key, BlowfishVector& vector) {
  std::string cipher(plain);
  cipher.resize((plain.size() + kBlock - 1) / kBlock * kBlock);
  for (size_t at = 0; at < cipher.size(); at += kBlock) {
    chain(&cipher[at], vector);
    key.encryptECB(&cipher[at], kBlock);
    cipher.copy(vector.data(), kBlock, at);
  }
  return cipher;
}

std::string blowfish_cbc_decrypt(std::string_view cipher, const BlowfishCipher& key, BlowfishVector& vector) {
  std::string plain(cipher.substr(0, cipher.size() / kBlock * kBlock));
  key.decryptECB(plain.data(), plain.size());
  for (size_t at = 0; at < plain.size(); at += kBlock) {
    chain(&plain[at], vector);
    cipher.copy(vector.data(), kBlock, at);
  }
  return plain;
}

}  // namespace Quellex
