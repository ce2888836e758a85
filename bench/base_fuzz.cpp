// Random bytes for every reader of the base library that meets files or texts from
// outside. The first byte chooses the reader.

#include <cstdint>
#include <cstdlib>
#include <string>

#include "engine/base/base_encoding.h"
#include "engine/base/blowfish.h"
#include "engine/base/data_file.h"
#include "engine/base/php_serialize.h"
#include "engine/base/regex.h"
#include "engine/base/site_settings.h"

namespace Quellex {
namespace {

void require(bool truth) {
  if (!truth) std::abort();
}

// Pads and enciphers first, so that the fuzzer need not find valid cipher text by chance.
void readDataFile(std::string_view bytes, const SiteSettings& site) {
  openDataFile(bytes, site, false);
  std::string enciphered(bytes);
  BlowfishCipher cipher;
  cipher.encryptInPlace(enciphered,
                        {reinterpret_cast<const char*>(site.dataFileKey.data()), site.dataFileKey.size()});
  openDataFile(enciphered, site);
}

// Text in two pieces must give the same as in one, and what was read must be writable.
void readPhpText(std::string_view text, std::size_t cut) {
  QXRpcValue whole;
  QXPhpSerialize::Stream stream(whole);
  const bool good = QXPhpSerialize::unserializeStream(text, stream);
  const std::string written = QXPhpSerialize::serialize(whole);

  QXRpcValue pieces;
  QXPhpSerialize::Stream again(pieces);
  const bool firstGood = QXPhpSerialize::unserializeStream(text.substr(0, cut % (text.size() + 1)), again);
  require(firstGood || !good);
  if (firstGood) {
    require(QXPhpSerialize::unserializeStream(text, again) == good);
    require(QXPhpSerialize::serialize(pieces) == written);
  }

  std::size_t position = 0;
  QXRpcValue value;
  if (QXPhpSerialize::unserializeValue(value, written, position)) {
    require(position == written.size());
    require(QXPhpSerialize::serialize(value) == written);
  }
}

void matchPattern(std::string_view bytes) {
  const std::size_t end = bytes.find('\n');
  if (end == std::string_view::npos) return;
  const std::string_view text = bytes.substr(end + 1);
  const QXRegex regex(bytes.substr(0, end), "s", 1500);
  std::vector<std::vector<std::string>> found;
  require(regex.matchAll(text, found) <= regex.countMatches(text));
  std::vector<std::string> pieces;
  regex.split(text, pieces, false);
  regex.replaceAll(text, "-");
}

}  // namespace
}  // namespace Quellex

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  using namespace Quellex;
  static const SiteSettings site;
  if (size < 2) return 0;
  const std::string_view bytes(reinterpret_cast<const char*>(data) + 2, size - 2);
  switch (data[0] % 4) {
    case 0:
      readDataFile(bytes, site);
      break;
    case 1:
      readPhpText(bytes, data[1]);
      break;
    case 2:
      matchPattern(bytes);
      break;
    case 3:
      require(base64Decode(base64Encode(bytes)) == bytes);
      base64Decode(bytes);
      break;
  }
  return 0;
}
