/*
 * Counts one message and some events, saves them, and reads the file back through the kit's own
 * loader to see that both arrived. A second test checks that a raw table takes no events. The
 * listing of a fresh TestFolder shows whether a save made a file.
 */
#include "engine/core/qx_zendo.h"

#include <gmock/gmock.h>

#include "engine/base/log.h"
#include "engine/base/test_folder.h"
#include "engine/message/reading/mail_reader.h"
#include "engine/zendo/statistics.h"
#include "platform/file.h"

namespace Quellex {
namespace {

// Reads the lower two bytes of a counter, low byte first. Counters take 4 bytes each and start at
// byte 128, so the bytes 44 and 1 give 44 + 256 * 1 = 300. Numbers from 65,536 on come out cut.
uint32_t numberAt(const std::string& data, size_t index) {
  return static_cast<uint8_t>(data.at(128 + index * 4)) +
         256u * static_cast<uint8_t>(data.at(129 + index * 4));
}

// Events add up; a file tells both.
TEST(QXZendoStatistics, CountsMessagesAndEvents) {
  TestFolder folder;
  QXLog log;
  const QXZendo kit(log, {.threads = 2, .fileName = "error"});
  const MessageRecord message =
      MailReader(1, log).read({"Subject: hello\n\nsome words http://example.com/\n", {}, {}});
  ASSERT_TRUE(kit.saveStatistics(folder.path(), false, 0));
  EXPECT_TRUE(platform::listFolder(folder.path())->empty());

  kit.countMessage(message, {.spam = true});
  kit.api2mstat("SCORE", 4, 1);
  kit.api2mstat("SCORE", 4, 2);
  kit.api2mstat("SCORE", 19, 7);
  kit.error2mstat("ASSERT", 300, 2);
  // This save fails, so it must keep the counts in spite of `purge`; the next one writes them.
  EXPECT_FALSE(kit.saveStatistics(folder / "missing", true, 0));
  ASSERT_TRUE(kit.saveStatistics(folder.path(), true, 0));

  const std::vector<std::string> names = platform::listFolder(folder.path()).value();
  ASSERT_EQ(names.size(), 1u);
  EXPECT_TRUE(names[0].starts_with("error") && names[0].ends_with(".gz")) << names[0];
  std::vector<std::string> features;
  zendo_context* reader = zendo_init(0);
  zendo_load_options collect;
  // Checks in a branch that no record enters would pass unnoticed, so the names are collected and
  // looked up after the load.
  collect.preprocess = [&](const zendo_stat_record& record) {
    features.push_back(record.feature);
    const std::string& data = record.attributes.data;
    if (record.feature == "APISCORE") {
      EXPECT_STREQ(data.c_str(), "APISCORE");
      EXPECT_EQ(numberAt(data, 4), 3u);
      EXPECT_EQ(numberAt(data, 19), 7u);
    } else if (record.feature == "ASSERT") {
      EXPECT_EQ(numberAt(data, 0), 300u);
      EXPECT_EQ(numberAt(data, 1), 2u);
    } else if (record.feature == "words") {
      EXPECT_EQ(record.counters[ZENDO_COUNT_SPAM], 1u);
    }
    return int{ZENDO_ALTERNATIVE};
  };
  EXPECT_EQ(zendo_load_statistics(reader, folder / names[0], collect), ZENDO_OK);
  zendo_free(reader);
  for (const char* feature : {"APISCORE", "ASSERT", "words", "http://example.com/", "SUMMARY"})
    EXPECT_THAT(features, testing::Contains(feature));
}

TEST(QXZendoStatistics, TakesNoEventsInRawMode) {
  TestFolder folder;
  QXLog log;
  const QXZendo kit(log, {.raw = true});
  kit.feedback2mstat("someone@example.com");
  ASSERT_TRUE(kit.saveStatistics(folder.path(), true, 0));
  EXPECT_TRUE(platform::listFolder(folder.path())->empty());
}

}  // namespace
}  // namespace Quellex
