#include "engine/update/offset_file.h"

#include <gmock/gmock.h>

#include <map>

namespace Quellex {
namespace {

using Offsets = std::map<std::string, int32_t>;

// The offsets, and whether the text was whole.
std::pair<Offsets, bool> readOffsets(std::string_view text, size_t pieceSize) {
  Offsets offsets;
  OffsetFileReader reader(
      [&](const std::string& fingerprint, int32_t offset) { offsets[fingerprint] = offset; });
  for (size_t at = 0; at < text.size(); at += pieceSize) reader.take(text.substr(at, pieceSize));
  return {offsets, reader.isWhole()};
}

const std::string kStart(kOffsetFileStart), kEnd(kOffsetFileEnd);

TEST(OffsetFile, IsReadWhereverItIsCut) {
  const std::string text = kStart + offsetFileRecord("a<b", "-30") + offsetFileRecord("c", "none") +
                           "<value>stray</value>" + offsetFileRecord("d", "7") + kEnd;
  for (size_t pieceSize = 1; pieceSize <= text.size(); ++pieceSize)
    EXPECT_EQ(readOffsets(text, pieceSize), std::pair(Offsets{{"a<b", -30}, {"d", 7}}, true)) << pieceSize;
  EXPECT_EQ(readOffsets(text.substr(0, text.size() - kEnd.size() - 5), 4096),
            std::pair(Offsets{{"a<b", -30}}, false));
}

TEST(OffsetFile, MayBeLongButNotItsRecords) {
  std::string text = kStart;
  for (int i = 0; i < 20'000; ++i) text += offsetFileRecord(std::to_string(i), "1");
  EXPECT_THAT(readOffsets(text + kEnd, 4096), testing::Pair(testing::SizeIs(20'000), true));
  EXPECT_THAT(readOffsets(text + offsetFileRecord(std::string(2 << 20, 'x'), "1") + kEnd, 4096),
              testing::Pair(testing::SizeIs(20'000), false));
}

}  // namespace
}  // namespace Quellex
