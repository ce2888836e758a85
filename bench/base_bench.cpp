// Speed of the base library beside that of the libraries it is measured by.

// Blowfish stands in OpenSSL's old interface only.
#define OPENSSL_SUPPRESS_DEPRECATED
#include <benchmark/benchmark.h>
#include <openssl/blowfish.h>
#include <openssl/evp.h>
#include <unistd.h>
#include <zlib.h>

#include <cstdint>
#include <filesystem>
#include <string>

#include "engine/base/blowfish.h"
#include "engine/base/data_file.h"
#include "engine/base/files.h"
#include "engine/base/md5.h"
#include "engine/base/php_serialize.h"
#include "engine/base/regex.h"
#include "engine/base/site_settings.h"

namespace Quellex {
namespace {

constexpr std::size_t megabyte = 1 << 20;

// Lines like those of a store: a word and its counts.
std::string storeText(std::size_t length) {
  std::string text;
  // The fixed seed gives the same text for the same length, so rival benchmarks work on equal
  // input.
  std::uint32_t random = 1;
  // The low bits of such a generator repeat after short periods, so only the upper 16 are used.
  const auto next = [&random] { return (random = random * 1103515245 + 12345) >> 16; };
  // The last line is always finished, so the text may be a little longer than asked.
  while (text.size() < length) {
    // 3 plus 0 to 8 gives words of 3 to 11 letters.
    for (std::uint32_t letters = 3 + next() % 9; letters > 0; letters--)
      text += "etaoinshrdlucmfw"[next() % 16];
    text += "," + std::to_string(next() % 100) + "," + std::to_string(next() % 100) + "\n";
  }
  return text;
}

void md5OfOurs(benchmark::State& state) {
  const std::string text = storeText(megabyte);
  // Without DoNotOptimize the compiler could drop a digest that nobody uses.
  for (auto _ : state) benchmark::DoNotOptimize(md5(text));
  state.SetBytesProcessed(state.iterations() * text.size());
}
BENCHMARK(md5OfOurs);

void md5OfOpenssl(benchmark::State& state) {
  const std::string text = storeText(megabyte);
  unsigned char digest[16];
  for (auto _ : state) EVP_Digest(text.data(), text.size(), digest, nullptr, EVP_md5(), nullptr);
  state.SetBytesProcessed(state.iterations() * text.size());
}
BENCHMARK(md5OfOpenssl);

void blowfishOfOurs(benchmark::State& state) {
  std::string text(megabyte, 'x');
  BlowfishCipher cipher;
  cipher.initKey("0123456789abcdef");
  // Works in place, so each pass deciphers what the last one left. That does no harm to the
  // timing, as Blowfish does the same steps whatever the data. The length must stay a multiple of
  // the 8-byte block.
  for (auto _ : state) cipher.decryptECB(text.data(), text.size());
  state.SetBytesProcessed(state.iterations() * text.size());
}
BENCHMARK(blowfishOfOurs);

void blowfishOfOpenssl(benchmark::State& state) {
  std::string text(megabyte, 'x');
  BF_KEY key;
  BF_set_key(&key, 16, reinterpret_cast<const unsigned char*>("0123456789abcdef"));
  for (auto _ : state) {
    // BF_ecb_encrypt handles a single block of 8 bytes, so a megabyte takes 131,072 calls. Input
    // and output may be the same block.
    for (std::size_t at = 0; at < text.size(); at += BF_BLOCK) {
      auto* const block = reinterpret_cast<unsigned char*>(text.data() + at);
      BF_ecb_encrypt(block, block, &key, BF_DECRYPT);
    }
  }
  state.SetBytesProcessed(state.iterations() * text.size());
}
BENCHMARK(blowfishOfOpenssl);

// Timed apart from deciphering, because Blowfish runs its own cipher hundreds of times to fill its
// tables from a key.
void blowfishKeyOfOurs(benchmark::State& state) {
  BlowfishCipher cipher;
  for (auto _ : state) cipher.initKey("0123456789abcdef");
}
BENCHMARK(blowfishKeyOfOurs);

void blowfishKeyOfOpenssl(benchmark::State& state) {
  BF_KEY key;
  for (auto _ : state) BF_set_key(&key, 16, reinterpret_cast<const unsigned char*>("0123456789abcdef"));
}
BENCHMARK(blowfishKeyOfOpenssl);

// A sealed data file of ten megabytes of content.
class Container : public benchmark::Fixture {
 public:
  void SetUp(benchmark::State&) override {
    content_ = storeText(10 * megabyte);
    // The process number keeps two runs at the same time from writing and removing each other's
    // file.
    path_ = std::filesystem::temp_directory_path() / ("base_bench." + std::to_string(getpid()));
    gzbf file(site_);
    // Written with the same site_ that the benchmarks read with, since the key comes from there.
    file.openWrite(path_, {.cipher = true, .digest = true});
    file.write(content_);
    file.close();
  }
  void TearDown(benchmark::State&) override { std::filesystem::remove(path_); }

 protected:
  SiteSettings site_;
  std::string content_;
  std::string path_;
};

// The least that must be done: read, decipher, inflate and digest, each in one go.
BENCHMARK_F(Container, readByHand)(benchmark::State& state) {
  // Z_FINISH wants the whole stream in one call, so the buffer must hold all that comes out, which
  // may be more than the content alone. If it is too small, the run is reported as damaged.
  std::string inflated(content_.size() + 32, '\0');
  BlowfishCipher cipher;
  // The key is raw bytes, so its length is passed along and a zero byte would not end it.
  cipher.initKey({reinterpret_cast<const char*>(site_.dataFileKey.data()), site_.dataFileKey.size()});
  for (auto _ : state) {
    // Read anew in each pass: reading is part of the cost, and decryptECB overwrites the bytes.
    std::string bytes = readFile(path_).value();
    cipher.decryptECB(bytes.data(), bytes.size());
    z_stream stream = {};
    // Adding 16 to the window bits makes zlib expect a gzip header and trailer. The stream is
    // zeroed above so that zlib uses its default allocator.
    inflateInit2(&stream, MAX_WBITS + 16);
    stream.next_in = reinterpret_cast<Bytef*>(bytes.data());
    stream.avail_in = static_cast<uInt>(bytes.size());
    stream.next_out = reinterpret_cast<Bytef*>(inflated.data());
    stream.avail_out = static_cast<uInt>(inflated.size());
    if (inflate(&stream, Z_FINISH) != Z_STREAM_END) state.SkipWithError("damaged");
    inflateEnd(&stream);
    // Only the content is digested, not what else the buffer holds.
    benchmark::DoNotOptimize(md5(std::string_view(inflated).substr(0, content_.size())));
  }
  state.SetBytesProcessed(state.iterations() * content_.size());
}

// The same file as in readByHand, read whole and opened by the library, so the difference between
// the two is the library's own overhead.
BENCHMARK_F(Container, openDataFile)(benchmark::State& state) {
  for (auto _ : state) {
    if (!openDataFile(readFile(path_).value(), site_)) state.SkipWithError("damaged");
  }
  state.SetBytesProcessed(state.iterations() * content_.size());
}

BENCHMARK_F(Container, readLines)(benchmark::State& state) {
  for (auto _ : state) {
    gzbf file(site_);
    file.openRead(path_, {.cipher = true, .digest = true});
    while (const auto line = file.readLine()) benchmark::DoNotOptimize(line->data());
    // The verdict on the file is taken from close(), after the last line has been read.
    if (!file.close()) state.SkipWithError("damaged");
  }
  state.SetBytesProcessed(state.iterations() * content_.size());
}

void regexOnALine(benchmark::State& state) {
  const QXRegex regex("\\b(?:free|cheap)\\W+(?:offer|pills)\\b", "i");
  // The match stands near the end, so most of the line is searched first. It needs both the "i"
  // option, for CHEAP, and \W+, for the three blanks.
  const std::string text = "Dear customer, this is no ordinary letter: it holds a CHEAP   offer for you";
  for (auto _ : state) benchmark::DoNotOptimize(regex.matches(text));
}
BENCHMARK(regexOnALine);

void readRecords(benchmark::State& state) {
  std::string text;
  QXPhpWriter out(text);
  // The count given to open() must agree with the pairs of key and value written before its
  // close(). Here word5 gets the array 0 => 0, 1 => 5, 2 => 10.
  out.open(10000);
  for (int i = 0; i < 10000; i++) {
    out.writeString("word" + std::to_string(i));
    out.open(3);
    for (int key = 0; key < 3; key++) {
      out.writeInt(key);
      out.writeInt(i * key);
    }
    out.close();
  }
  out.close();
  for (auto _ : state) {
    QXRpcValue value;
    // Reading moves the position forward, so each pass needs a new one, along with an empty value.
    std::size_t position = 0;
    if (!QXPhpSerialize::unserializeValue(value, text, position)) state.SkipWithError("malformed");
  }
  state.SetBytesProcessed(state.iterations() * text.size());
}
BENCHMARK(readRecords);

}  // namespace
}  // namespace Quellex
