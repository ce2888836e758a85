#include <gtest/gtest.h>

#include <thread>

#include "engine/zendo/mime/charset.h"

namespace Quellex {
namespace {

TEST(CharsetThreads, ShareTheCache) {
  zendo_charsets charsets;
  auto work = [&charsets](int start) {
    constexpr std::string_view kNames[] = {"koi8-r", "cp1251", "gbk", "nosuch"};
    for (int i = start; i < start + 500; ++i) {
      zendo_converter_handle handle;
      zendo_iconv_lock_utf8(charsets, kNames[i % 4], handle);
      char place[16];
      TextRoom output(place, sizeof place);
      size_t consumed = 0;
      EXPECT_EQ(zendo_iconv_decode(handle, "abc", consumed, output), 0);
      EXPECT_EQ(output.text(), "abc");
    }
  };
  std::thread threads[] = {std::thread(work, 0), std::thread(work, 1), std::thread(work, 2)};
  for (std::thread& thread : threads) thread.join();
}

}  // namespace
}  // namespace Quellex
