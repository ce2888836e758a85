#pragma once

#include <cstddef>
#include <string>
#include <vector>

// Memory for tables of megabytes. Where the kernel has large pages, such a block is made of them: it costs a
// handful of page faults in place of thousands, and is faster to search. It goes back to the system when it
// is freed. Small blocks come from the heap as ever.
namespace Quellex::platform {

// Throws std::bad_alloc.
void* takeBlock(std::size_t bytes);
void freeBlock(void* block, std::size_t bytes);

template <class T>
struct LargeBlocks {
  using value_type = T;

  LargeBlocks() = default;
  template <class Other>
  LargeBlocks(const LargeBlocks<Other>&) {}
  bool operator==(const LargeBlocks&) const = default;

  T* allocate(std::size_t count) { return static_cast<T*>(takeBlock(count * sizeof(T))); }
  void deallocate(T* block, std::size_t count) { freeBlock(block, count * sizeof(T)); }
};

template <class T>
using LargeVector = std::vector<T, LargeBlocks<T>>;
using LargeText = std::basic_string<char, std::char_traits<char>, LargeBlocks<char>>;

}  // namespace Quellex::platform
