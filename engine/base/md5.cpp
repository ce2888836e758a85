/*
 * Computes MD5 digests, in one call or from pieces of any size. md5Update first fills up a block
 * left incomplete by an earlier call, then hashes whole blocks straight from the caller's bytes
 * and keeps the rest in the context. The byte count, taken modulo 64, is the sole record of how
 * much of that block is in use. md5Final feeds the padding and the length through md5Update as
 * well, so that the last block takes the same path as the others.
 */
#include "engine/base/md5.h"

#include <algorithm>
#include <bit>
#include <cstring>

namespace Quellex {
namespace {

// Puts the lowest byte first by shifting, so the result depends neither on the machine's byte
// order nor on alignment: 01 02 03 04 gives 0x04030201.
std::uint32_t loadWord(const std::uint8_t* bytes) {
  return std::uint32_t{bytes[0]} | std::uint32_t{bytes[1]} << 8 | std::uint32_t{bytes[2]} << 16 |
         std::uint32_t{bytes[3]} << 24;
}

void storeWord(std::uint8_t* bytes, std::uint32_t word) {
  for (int i = 0; i < 4; i++) bytes[i] = static_cast<std::uint8_t>(word >> (8 * i));
}

// One step of a round. `mix` is the round's function of b, c and d.
template <int Shift>
inline void step(std::uint32_t& a, std::uint32_t b, std::uint32_t mix, std::uint32_t word,
                 std::uint32_t constant) {
  // The sums wrap at 32 bits, as MD5 requires. `mix` is added last because it may need the result
  // of the step before, while the other three terms can be added up ahead of it.
  a = std::rotl(a + word + constant + mix, Shift) + b;
}

// The round functions, written so that each step waits as little as possible for
// the one before: in `g` both halves have no bit in common, so "+" does for "|".
inline std::uint32_t f(std::uint32_t b, std::uint32_t c, std::uint32_t d) { return d ^ (b & (c ^ d)); }
inline std::uint32_t g(std::uint32_t b, std::uint32_t c, std::uint32_t d) { return (c & ~d) + (b & d); }
// Here b is the newest word, so c ^ d can be formed before b is known; the brackets matter for
// speed, not for the result.
inline std::uint32_t h(std::uint32_t b, std::uint32_t c, std::uint32_t d) { return b ^ (c ^ d); }
inline std::uint32_t i(std::uint32_t b, std::uint32_t c, std::uint32_t d) { return c ^ (b | ~d); }

// Hashes `blocks` consecutive blocks of 64 bytes into the state. It works on local copies and
// stores them at the end; with 0 blocks the state stays as it was.
void md5Transform(std::array<std::uint32_t, 4>& state, const std::uint8_t* bytes, std::size_t blocks) {
  auto [a, b, c, d] = state;
  for (; blocks > 0; blocks--, bytes += 64) {
    std::uint32_t w[16];
    for (int n = 0; n < 16; n++) w[n] = loadWord(bytes + 4 * n);
    const std::uint32_t a0 = a, b0 = b, c0 = c, d0 = d;

    // The first round takes the words in order. The roles move on by one with each step, so that
    // the word just changed is passed as b to the next one; after four steps they are back where
    // they began.
    step<7>(a, b, f(b, c, d), w[0], 0xd76aa478);
    step<12>(d, a, f(a, b, c), w[1], 0xe8c7b756);
    step<17>(c, d, f(d, a, b), w[2], 0x242070db);
    step<22>(b, c, f(c, d, a), w[3], 0xc1bdceee);
    step<7>(a, b, f(b, c, d), w[4], 0xf57c0faf);
    step<12>(d, a, f(a, b, c), w[5], 0x4787c62a);
    step<17>(c, d, f(d, a, b), w[6], 0xa8304613);
    step<22>(b, c, f(c, d, a), w[7], 0xfd469501);
    step<7>(a, b, f(b, c, d), w[8], 0x698098d8);
    step<12>(d, a, f(a, b, c), w[9], 0x8b44f7af);
    step<17>(c, d, f(d, a, b), w[10], 0xffff5bb1);
    step<22>(b, c, f(c, d, a), w[11], 0x895cd7be);
    step<7>(a, b, f(b, c, d), w[12], 0x6b901122);
    step<12>(d, a, f(a, b, c), w[13], 0xfd987193);
    step<17>(c, d, f(d, a, b), w[14], 0xa679438e);
    step<22>(b, c, f(c, d, a), w[15], 0x49b40821);

    // The second round takes word (5n + 1) % 16 in its step n, counted from 0: 1, 6, 11, 0 and so
    // on.
    step<5>(a, b, g(b, c, d), w[1], 0xf61e2562);
    step<9>(d, a, g(a, b, c), w[6], 0xc040b340);
    step<14>(c, d, g(d, a, b), w[11], 0x265e5a51);
    step<20>(b, c, g(c, d, a), w[0], 0xe9b6c7aa);
    step<5>(a, b, g(b, c, d), w[5], 0xd62f105d);
    step<9>(d, a, g(a, b, c), w[10], 0x02441453);
    step<14>(c, d, g(d, a, b), w[15], 0xd8a1e681);
    step<20>(b, c, g(c, d, a), w[4], 0xe7d3fbc8);
    step<5>(a, b, g(b, c, d), w[9], 0x21e1cde6);
    step<9>(d, a, g(a, b, c), w[14], 0xc33707d6);
    step<14>(c, d, g(d, a, b), w[3], 0xf4d50d87);
    step<20>(b, c, g(c, d, a), w[8], 0x455a14ed);
    step<5>(a, b, g(b, c, d), w[13], 0xa9e3e905);
    step<9>(d, a, g(a, b, c), w[2], 0xfcefa3f8);
    step<14>(c, d, g(d, a, b), w[7], 0x676f02d9);
    step<20>(b, c, g(c, d, a), w[12], 0x8d2a4c8a);

    // Word (3n + 5) % 16: 5, 8, 11, 14, 1 and so on.
    step<4>(a, b, h(b, c, d), w[5], 0xfffa3942);
    step<11>(d, a, h(a, b, c), w[8], 0x8771f681);
    step<16>(c, d, h(d, a, b), w[11], 0x6d9d6122);
    step<23>(b, c, h(c, d, a), w[14], 0xfde5380c);
    step<4>(a, b, h(b, c, d), w[1], 0xa4beea44);
    step<11>(d, a, h(a, b, c), w[4], 0x4bdecfa9);
    step<16>(c, d, h(d, a, b), w[7], 0xf6bb4b60);
    step<23>(b, c, h(c, d, a), w[10], 0xbebfbc70);
    step<4>(a, b, h(b, c, d), w[13], 0x289b7ec6);
    step<11>(d, a, h(a, b, c), w[0], 0xeaa127fa);
    step<16>(c, d, h(d, a, b), w[3], 0xd4ef3085);
    step<23>(b, c, h(c, d, a), w[6], 0x04881d05);
    step<4>(a, b, h(b, c, d), w[9], 0xd9d4d039);
    step<11>(d, a, h(a, b, c), w[12], 0xe6db99e5);
    step<16>(c, d, h(d, a, b), w[15], 0x1fa27cf8);
    step<23>(b, c, h(c, d, a), w[2], 0xc4ac5665);

    // Word 7n % 16: 0, 7, 14, 5, 12 and so on.
    step<6>(a, b, i(b, c, d), w[0], 0xf4292244);
    step<10>(d, a, i(a, b, c), w[7], 0x432aff97);
    step<15>(c, d, i(d, a, b), w[14], 0xab9423a7);
    step<21>(b, c, i(c, d, a), w[5], 0xfc93a039);
    step<6>(a, b, i(b, c, d), w[12], 0x655b59c3);
    step<10>(d, a, i(a, b, c), w[3], 0x8f0ccc92);
    step<15>(c, d, i(d, a, b), w[10], 0xffeff47d);
    step<21>(b, c, i(c, d, a), w[1], 0x85845dd1);
    step<6>(a, b, i(b, c, d), w[8], 0x6fa87e4f);
    step<10>(d, a, i(a, b, c), w[15], 0xfe2ce6e0);
    step<15>(c, d, i(d, a, b), w[6], 0xa3014314);
    step<21>(b, c, i(c, d, a), w[13], 0x4e0811a1);
    step<6>(a, b, i(b, c, d), w[4], 0xf7537e82);
    step<10>(d, a, i(a, b, c), w[11], 0xbd3af235);
    step<15>(c, d, i(d, a, b), w[2], 0x2ad7d2bb);
    step<21>(b, c, i(c, d, a), w[9], 0xeb86d391);

    // Adding the values from before the block chains the blocks together; without it the steps
    // could be run backwards.
    a += a0;
    b += b0;
    c += c0;
    d += d0;
  }
  state = {a, b, c, d};
}

}  // namespace

void md5Init(MD5Context& context) { context = MD5Context{}; }

void md5Update(MD5Context& context, std::string_view bytes) {
  // An empty view may hold a null pointer, which must not reach memcpy even with length 0.
  if (bytes.empty()) return;
  // Must be read before the count grows, as it tells where in the block the new bytes belong.
  const std::size_t held = context.byteCount % 64;
  context.byteCount += bytes.size();
  if (held > 0) {
    // With 60 bytes held and 10 new ones, 4 complete the block, which is hashed, and the other 6
    // end up at the front of the block.
    const std::size_t taken = std::min(bytes.size(), 64 - held);
    std::memcpy(context.block.data() + held, bytes.data(), taken);
    bytes.remove_prefix(taken);
    if (held + taken < 64) return;
    md5Transform(context.state, context.block.data(), 1);
  }
  const std::size_t blocks = bytes.size() / 64;
  md5Transform(context.state, reinterpret_cast<const std::uint8_t*>(bytes.data()), blocks);
  bytes.remove_prefix(blocks * 64);
  // Nothing is held any more at this point, so the rest, at most 63 bytes, starts at the front.
  if (!bytes.empty()) std::memcpy(context.block.data(), bytes.data(), bytes.size());
}

MD5Digest md5Final(MD5Context& context) {
  // Taken before the padding goes through md5Update, which raises byteCount too. The length must
  // cover the message alone.
  const std::uint64_t bits = context.byteCount * 8;
  std::uint8_t ending[72] = {0x80};
  // Between 1 and 64 bytes, so that padding and the 8 length bytes end exactly on a block. With 55
  // bytes held it is 1 (55 + 1 + 8 = 64); with 56 the length no longer fits, and 64 bytes carry it
  // into a further block (56 + 64 + 8 = 128). The largest case fills all 72 bytes of `ending`.
  const std::size_t padding = 1 + (119 - context.byteCount % 64) % 64;
  storeWord(ending + padding, static_cast<std::uint32_t>(bits));
  storeWord(ending + padding + 4, static_cast<std::uint32_t>(bits >> 32));
  md5Update(context, {reinterpret_cast<const char*>(ending), padding + 8});

  MD5Digest digest;
  for (std::size_t n = 0; n < 4; n++) storeWord(digest.data() + 4 * n, context.state[n]);
  return digest;
}

MD5Digest md5(std::string_view bytes) {
  MD5Context context;
  md5Update(context, bytes);
  return md5Final(context);
}

}  // namespace Quellex
