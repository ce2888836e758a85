#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>

namespace Quellex {

// The Blowfish cipher over single blocks of eight bytes (ECB). It keeps data files
// and requests from casual eyes and is what the rule server speaks; it hides no
// repetition in a text.
//
// An object belongs to one thread at a time. The calls that take a key cost a whole
// key schedule, some 20 µs: for many buffers under one key call initKey once.
class BlowfishCipher {
 public:
  static constexpr std::size_t blockSize = 8;

  // What fills a text's last block before it is enciphered. The first two add nothing
  // to whole blocks, the others a block of their own.
  enum class Padding {
    spaces = 1,
    zeros = 2,
    zerosThenCount = 3,  // ANSI X.923
    counts = 4,          // PKCS #5: the only one that deciphering always removes exactly
    markThenZeros = 5,   // ISO/IEC 7816-4
  };

  Padding paddingMode = Padding::counts;
  // How the two halves of a block are read. The published test vectors need true; data
  // files and the rule server use false.
  bool bigEndian = false;

  BlowfishCipher();
  ~BlowfishCipher();
  BlowfishCipher(const BlowfishCipher&) = default;
  BlowfishCipher& operator=(const BlowfishCipher&) = default;

  // A key has any length; bytes behind the 72nd have no effect.
  void initKey(std::string_view key);

  // In place, under the key of the last initKey. False, with the buffer untouched,
  // when the length is no multiple of eight.
  bool encryptECB(void* buffer, std::size_t length) const;
  bool decryptECB(void* buffer, std::size_t length) const;

  // Append the cipher text of the padded input, or pad and encipher the text itself.
  void encryptString(std::string_view input, std::string_view key, std::string& output);
  void encryptInPlace(std::string& text, std::string_view key);

  // Decipher and take the padding off again. Texts that themselves end in bytes from
  // 0 to 8 can lose some of these, unless they were padded with `counts`.
  // False when the length is no multiple of eight: decryptString has then appended the
  // whole blocks, decryptInPlace has changed nothing.
  bool decryptString(std::string_view input, std::string_view key, std::string& output);
  bool decryptInPlace(std::string& text, std::string_view key);

 private:
  struct Subkeys {
    std::array<std::uint32_t, 18> p;
    std::array<std::array<std::uint32_t, 256>, 4> s;
  };
  static const Subkeys initialSubkeys;

  Subkeys keys_;
};

}  // namespace Quellex
