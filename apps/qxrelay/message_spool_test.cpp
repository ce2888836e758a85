/*
 * Checks that a spool joins its memory and file parts without a seam, refuses reads past the end
 * and starts afresh after clear().
 */
#include "apps/qxrelay/message_spool.h"

#include <gtest/gtest.h>

#include <string>

namespace Quellex {
namespace {

std::string read(MessageSpool& spool, uint64_t offset, size_t length) {
  std::string bytes(length, '\0');
  return spool.read(bytes.data(), offset, length) ? bytes : "failed";
}

TEST(MessageSpool, KeepsTheOrderAcrossMemoryAndFile) {
  MessageSpool spool;
  ASSERT_TRUE(spool.append(std::string(MessageSpool::kMemoryPart - 2, 'm')));
  // Only "ab" still fits in memory; "cdef" opens the file.
  ASSERT_TRUE(spool.append("abcdef"));
  ASSERT_TRUE(spool.append("gh"));
  EXPECT_EQ(spool.size(), MessageSpool::kMemoryPart + 6);
  // "mab" comes from memory, "cde" from the start of the file.
  EXPECT_EQ(read(spool, MessageSpool::kMemoryPart - 3, 6), "mabcde");
  EXPECT_EQ(read(spool, MessageSpool::kMemoryPart + 2, 4), "efgh");
  EXPECT_EQ(read(spool, MessageSpool::kMemoryPart + 2, 5), "failed");
  // Reading nothing right at the end is within bounds.
  EXPECT_EQ(read(spool, spool.size(), 0), "");

  spool.clear();
  EXPECT_EQ(spool.size(), 0u);
  EXPECT_EQ(read(spool, 0, 1), "failed");
  ASSERT_TRUE(spool.append("new"));
  EXPECT_EQ(read(spool, 0, 3), "new");
}

}  // namespace
}  // namespace Quellex
