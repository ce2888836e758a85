// Random bytes for every reader of the base library that meets files or texts from
// outside. The first byte chooses the reader.

#include <unistd.h>

#include <algorithm>
#include <cstdint>
#include <cstdio>
#include <cstdlib>
#include <string>

#include "engine/base/address_text.h"
#include "engine/base/base_encoding.h"
#include "engine/base/blowfish.h"
#include "engine/base/cdb_store.h"
#include "engine/base/checksummed_text.h"
#include "engine/base/data_file.h"
#include "engine/base/files.h"
#include "engine/base/php_serialize.h"
#include "engine/base/regex.h"
#include "engine/base/site_settings.h"
#include "engine/base/text.h"

namespace Quellex {
namespace {

// Aborting makes the fuzzer record the input as a failure. Unlike assert, this still works in
// builds that define NDEBUG.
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
  // The remainder lies between 0 and the text's size, so the first piece can be empty or the whole
  // text: 9 bytes and a cut of 25 give 5. Adding 1 also avoids a division by zero for empty text.
  const bool firstGood = QXPhpSerialize::unserializeStream(text.substr(0, cut % (text.size() + 1)), again);
  // A beginning may be refused only when the whole text is refused too.
  require(firstGood || !good);
  if (firstGood) {
    // The second call gets the whole text again, not just the rest, and must reach the same
    // verdict and the same value as the reading in one go.
    require(QXPhpSerialize::unserializeStream(text, again) == good);
    require(QXPhpSerialize::serialize(pieces) == written);
  }

  std::size_t position = 0;
  QXRpcValue value;
  // What serialize wrote may be refused here. If it is accepted, it must be used up to its last
  // byte and give the same text when written again.
  if (QXPhpSerialize::unserializeValue(value, written, position)) {
    require(position == written.size());
    require(QXPhpSerialize::serialize(value) == written);
  }
}

// The first line is the pattern and the rest is the text, so "a+\nbaab" looks for "a+" in "baab".
// Input without a line end is skipped.
void matchPattern(std::string_view bytes) {
  const std::size_t end = bytes.find('\n');
  if (end == std::string_view::npos) return;
  const std::string_view text = bytes.substr(end + 1);
  const QXRegex regex(bytes.substr(0, end), "s", 1500);
  std::vector<std::vector<std::string>> found;
  // matchAll may report fewer matches than countMatches, but not more. The results of split and
  // replaceAll aren't compared with anything; those calls are there to run the code.
  require(regex.matchAll(text, found) <= regex.countMatches(text));
  std::vector<std::string> pieces;
  regex.split(text, pieces, false);
  regex.replaceAll(text, "-");
}

// Whatever text comes in, views stay inside it and what was written reads back.
void takeTextApart(std::string_view bytes) {
  std::string text(bytes);
  decodeHtmlEntities(text);
  decodePercentEscapes(text);
  // The second decoder works on the first one's output, and the two together must not make the
  // text longer.
  require(text.size() <= bytes.size());

  std::vector<std::string> fields;
  // Separators inside the bytes must survive as content: "a,b" has to come back as one field, not
  // two.
  require(splitEscaped(fields, escapeField(bytes), "\\,", '\\') && fields.size() == 1 && fields[0] == bytes);
  splitEscaped(fields, bytes, "\\,\n", '\\', true);
  parseDouble(bytes);
  int32_t number = 0;
  // A result other than 0 means that no number was read. Otherwise the number must survive being
  // written and read again.
  require(stringToLong(bytes, number) != 0 || parseLong(intToString(number)).value == number);
  require(registeredDomain(bytes).size() <= bytes.size());

  uint8_t address[16];
  uint8_t again[16];
  for (const int family : {kAddressIpv4, kAddressIpv6}) {
    if (dns_text_to_addr(family, bytes, address) != 1) continue;
    // The written form may differ from the input, so the address bytes are compared and not the
    // texts. For IPv4 that is 4 bytes, as the rest of both arrays is never set.
    require(dns_text_to_addr(family, dns_addr_to_text(family, address), again) == 1);
    require(std::equal(address, address + (family == kAddressIpv4 ? 4 : 16), again));
  }
}

void checkText(std::string_view bytes, const SiteSettings& site) {
  QXLog log;
  std::string text(bytes);
  scrambleBytes(text, site);
  verifyChecksummedText(text, false, log, site);
  verifyChecksummedText(text, true, log, site);
  // A text with a fresh checksum must pass, and the check must leave exactly the original bytes in
  // its place.
  text = makeChecksummedText(bytes, site);
  require(verifyChecksummedText(text, true, log, site) && text == bytes);
}

void searchDatabase(std::string_view bytes, const SiteSettings& site) {
  // The process number keeps fuzzers that run side by side from overwriting each other's file. One
  // process uses the same path for all its inputs.
  static const std::string path = "/dev/shm/base_fuzz." + std::to_string(getpid());
  if (const FileStream file = openFileShared(path, "wb"))
    std::fwrite(bytes.data(), 1, bytes.size(), file.get());
  cdbFindAll(path, "k", site);
  std::size_t read = 0;
  cdbForEach(path, site,
             [&](std::string_view key, std::string_view value) { read += key.size() + value.size(); });
  // Keys and values together can't exceed the file. Records that are reported repeatedly or reach
  // past the end could break this limit.
  require(read <= bytes.size());
  std::remove(path.c_str());
}

}  // namespace
}  // namespace Quellex

// Byte 0 chooses the reader by its remainder, so 15 gives case 1, and byte 1 serves only as the
// cut for PHP text. The reader's input starts at byte 2 and may be empty.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  using namespace Quellex;
  static const SiteSettings site;
  if (size < 2) return 0;
  const std::string_view bytes(reinterpret_cast<const char*>(data) + 2, size - 2);
  switch (data[0] % 7) {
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
      // Encoded bytes must decode to themselves. The raw bytes are then decoded as they are, with
      // no demand on the result.
      require(base64Decode(base64Encode(bytes)) == bytes);
      base64Decode(bytes);
      break;
    case 4:
      takeTextApart(bytes);
      break;
    case 5:
      checkText(bytes, site);
      break;
    case 6:
      searchDatabase(bytes, site);
      break;
  }
  return 0;
}
