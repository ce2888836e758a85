/*
 * Gives out memory by size: from half a large page on, a block is mapped on its own and aligned
 * for large pages, below that it comes from the heap. Nothing is noted in the block, so
 * freeBlock() decides by the size again and must get the same number of bytes as takeBlock().
 */
#include "platform/large_blocks.h"

#include <sys/mman.h>

#include <cstdint>
#include <new>

namespace Quellex::platform {
namespace {

constexpr std::size_t kLargePage = 2 << 20;

bool isLarge(std::size_t bytes) { return bytes >= kLargePage / 2; }
// Rounds up to a multiple of 2 MiB: 3 MiB become 4, and 4 stay 4.
std::size_t inWholePages(std::size_t bytes) { return (bytes + kLargePage - 1) / kLargePage * kLargePage; }

}  // namespace

void* takeBlock(std::size_t bytes) {
  if (!isLarge(bytes)) return ::operator new(bytes);
  // A large page begins at a multiple of its size: one more is mapped, and both ends are cut off.
  const std::size_t length = inWholePages(bytes);
  void* mapped =
      ::mmap(nullptr, length + kLargePage, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
  if (mapped == MAP_FAILED) throw std::bad_alloc();
  const auto address = reinterpret_cast<std::uintptr_t>(mapped);
  const std::size_t before = inWholePages(address) - address;
  char* block = static_cast<char*>(mapped) + before;
  // Nothing to cut when the mapping happens to be aligned; munmap() refuses a length of 0. The
  // rear part is never empty, as `before` is less than a page.
  if (before > 0) ::munmap(mapped, before);
  ::munmap(block + length, kLargePage - before);
  ::madvise(block, length, MADV_HUGEPAGE);
  return block;
}

void freeBlock(void* block, std::size_t bytes) {
  if (isLarge(bytes)) {
    ::munmap(block, inWholePages(bytes));
  } else {
    ::operator delete(block);
  }
}

}  // namespace Quellex::platform
