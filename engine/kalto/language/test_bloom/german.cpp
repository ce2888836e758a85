// A library for the tests that knows one word, "a", by its second hash.
#include <cstdint>

extern "C" [[gnu::visibility("default")]] int checkEntryInBloomEX(const uint32_t* hashes, int count) {
  return count == 20 && hashes[1] == 'a';
}
