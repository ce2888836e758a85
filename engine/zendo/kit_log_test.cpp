/*
 * Checks which lines the log writes and which of them it counts in the statistics of a context. A
 * callback catches the written lines, and posted reads the counted ones back, so that a test can
 * compare both. SetUp installs the callbacks but leaves the log closed, so a test that expects
 * lines has to open it first.
 */
#include "engine/kit/kit_log.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cstdio>
#include <string>
#include <vector>

#include "engine/zendo/statistics.h"

namespace Quellex {
namespace {

std::vector<std::string> written;

void write(int, const char* format, va_list arguments) {
  // Has room for the longest line below, 8191 letters and a prefix, so the cut tested there isn't
  // made here.
  char text[10000];
  std::vsnprintf(text, sizeof text, format, arguments);
  written.emplace_back(text);
}

class KitLog : public ::testing::Test {
 protected:
  void SetUp() override {
    written.clear();
    zendo_log_set_callbacks([](const char*) { return true; }, [] { return 0; }, write);
    ASSERT_EQ(zendo_prepare(context_), ZENDO_OK);
  }
  void TearDown() override {
    // The log was opened with the context, so it is closed before that is freed.
    zendo_log_close();
    zendo_log_set_callbacks(nullptr, nullptr, nullptr);
    zendo_log_set_level(ZENDO_LOG_LEVEL_ERROR);
    zendo_free(context_);
  }
  // The lines that were counted as ERROR features.
  std::vector<std::string> posted() const {
    std::vector<std::string> lines;
    zendo_view_statistics(context_, [&](const zendo_stat_record& record) {
      EXPECT_EQ(record.type + ZENDO_FEATURE_BASE, ZENDO_ERROR);
      lines.push_back(record.feature);
      return 0;
    });
    return lines;
  }
  zendo_context* const context_ = zendo_init(0);
};

TEST_F(KitLog, WritesNothingUntilItIsOpen) {
  ZENDO_LOG_ERROR(2, "lost");
  EXPECT_TRUE(written.empty());
}

// Both the sink and the statistics walk through the arguments.
TEST_F(KitLog, WritesAndPostsTheSameLine) {
  zendo_log_open(nullptr, context_);
  // The macro's line shows this number, while zendo_log_error_nostat shows the 0 that it is
  // passed.
  errno = 5;
  ZENDO_LOG_ERROR(2, "%s is %d", "answer", 42);
  ZENDO_LOG_WARNING("above the level");
  zendo_log_error_nostat(false, "file.cpp", "f", 7, 0, 3, "kept out");
  ASSERT_EQ(written.size(), 2u);
  EXPECT_THAT(written[0], ::testing::MatchesRegex("\\[error \\(errno 5, specific err 2\\) at "
                                                  "kit_log_test.cpp:TestBody\\(\\):[0-9]+\\] answer is 42"));
  EXPECT_EQ(written[1], "[error (errno 0, specific err 3) at file.cpp:f():7] kept out");
  EXPECT_THAT(posted(), ::testing::ElementsAre(written[0]));

  // From here on lines still reach the callback, but the context counts no more of them.
  zendo_log_detach(context_);
  ZENDO_LOG_ERROR(2, "%s", std::string(9000, 'x').c_str());
  EXPECT_EQ(posted().size(), 1u);
  // The prefix ends with "] ", and of the 9000 letters behind it 8191 are left.
  EXPECT_EQ(written.back().substr(written.back().find(']') + 2), std::string(8191, 'x'));
}

}  // namespace
}  // namespace Quellex
