/*
 * Feeds hand-made bytes to StatFileReader and checks the codes and records that come out. number,
 * header and feature build the parts of a file: magic, version, map and records. readAll opens the
 * bytes and reads on until something other than a record comes, so an undamaged file ends in
 * ZENDO_NOTHING_TO_DO, which is 14. Records also go through StatFileWriter and back, plain and
 * compressed.
 */
#include "engine/zendo/statistics/stat_file.h"

#include <gmock/gmock.h>

#include "engine/base/test_folder.h"
#include "engine/zendo/statistics/stat_record.h"
#include "platform/file.h"

namespace Quellex {
namespace {

using testing::ElementsAre;

// The cast drops the higher bits after the shift, so number(0x0102, 2) gives the bytes 2 and 1. A
// width above 4 would shift by more bits than the value has.
std::string number(uint32_t value, size_t width) {
  std::string bytes;
  for (size_t i = 0; i < width; ++i) bytes += static_cast<char>(value >> 8 * i);
  return bytes;
}

// The start of a file whose records have just these attributes.
std::string header(uint32_t version, std::initializer_list<uint32_t> common,
                   std::initializer_list<uint32_t> ip = {}) {
  std::string map;
  for (const auto& [type, ids] : {std::pair(0u, common), std::pair(5u, ip)}) {
    // The common group, type 0, is written even when it is empty, the IP group only with ids. A
    // group is its type, its number of ids and the ids, 2 bytes each: header(9, {3}) has a map of
    // 6 bytes after the 8 bytes of magic, version and length.
    if (type != 0 && ids.size() == 0) continue;
    map += number(type, 2) + number(static_cast<uint32_t>(ids.size()), 2);
    for (uint32_t id : ids) map += number(id, 2);
  }
  return number(0x4E1157A7, 4) + number(version, 2) + number(static_cast<uint32_t>(map.size()), 2) + map;
}

std::string feature(int type, const std::string& text) {
  // The length in front counts the type byte too, so "w" has the length 2.
  return number(static_cast<uint32_t>(text.size() + 1), 2) + number(static_cast<uint32_t>(type), 1) + text;
}

// Opens the bytes and reads until something else than a record comes.
int readAll(const std::string& bytes, std::vector<zendo_stat_record>* records = nullptr) {
  StatFileReader file;
  int result = file.open(bytes, "test");
  for (zendo_stat_record record; result == ZENDO_OK;) {
    result = file.next(record);
    if (result == ZENDO_OK && records) records->push_back(record);
  }
  return result;
}

TEST(ZendoStatFile, HasOneOfFourMaps) {
  const struct {
    zendo_file_form form;
    size_t length;
  } cases[] = {{{false, 0}, 128}, {{false, 4}, 130}, {{true, 0}, 136}, {{true, 4}, 138}};
  // A file without records is 8 bytes of head, the map and the 2 bytes that end the records. Long
  // indexes add 8 bytes to the map, user data adds 2.
  for (const auto& [form, length] : cases) {
    // Has to be a copy: finish gives a reference into the writer, which is gone after this
    // statement.
    const std::string bytes = StatFileWriter(form).finish();
    EXPECT_EQ(bytes.substr(0, 8),
              number(0x4E1157A7, 4) + number(9, 2) + number(static_cast<uint32_t>(length), 2));
    EXPECT_EQ(bytes.size(), 8 + length + 2);
    EXPECT_EQ(readAll(bytes), ZENDO_NOTHING_TO_DO);
  }
}

TEST(ZendoStatFile, GivesBackWhatWasWritten) {
  TestFolder folder;
  std::vector<zendo_stat_record> written;
  for (int code : {ZENDO_WORD, ZENDO_IP, ZENDO_IP6, ZENDO_RULE, ZENDO_RAW, ZENDO_SUMMARY}) {
    zendo_stat_record record;
    record.type = static_cast<uint8_t>(code - ZENDO_FEATURE_BASE);
    record.feature = "f\xc3\xa9\n" + std::to_string(code);
    // Neighbours differ in all four bytes, as 0x01010102 and 0x02020203, so a number read from the
    // wrong place shows up.
    for (uint32_t i = 0; i < ZENDO_COUNTERS; ++i) record.counters[i] = i * 0x01010101 + 1;
    record.attributes.values.resize(zendo_value_count(record.type), 7);
    if (code == ZENDO_RAW || code == ZENDO_RULE) record.attributes.data = std::string("a\0b", 3);
    record.attributes.user_data = "mine";
    written.push_back(record);
  }
  for (const char* name : {"plain", "packed.gz"}) {
    StatFileWriter file({.long_indexes = true, .userdata_size = 4});
    for (const zendo_stat_record& record : written) file.add(record);
    ASSERT_EQ(file.save(folder / name), ZENDO_OK);

    StatFileReader reader;
    ASSERT_EQ(reader.open(folder / name), ZENDO_OK);
    for (const zendo_stat_record& expected : written) {
      zendo_stat_record record;
      ASSERT_EQ(reader.next(record), ZENDO_OK);
      EXPECT_EQ(record.feature, expected.feature);
      EXPECT_EQ(record.type, expected.type);
      EXPECT_EQ(record.counters, expected.counters);
      EXPECT_EQ(record.attributes.data, expected.attributes.data);
      EXPECT_EQ(record.attributes.user_data, "mine");
    }
    zendo_stat_record end;
    EXPECT_EQ(reader.next(end), ZENDO_NOTHING_TO_DO);
  }
}

TEST(ZendoStatFile, ReadsOldVersions) {
  std::vector<zendo_stat_record> records;
  const std::string five = number(1, 4) + number(2, 4) + number(3, 4) + number(4, 4) + number(5, 4);
  // Nine bytes that version 2 has after the counts of a record, words included. The IP record
  // takes its TTL, 64, from the fourth number; for the word they are read over and its values stay
  // empty.
  const std::string connection =
      number(25, 1) + number(2, 1) + number(3, 2) + number(64, 1) + number(5, 2) + number(6, 2);
  const std::string magic = number(0x4E1157A7, 4);
  // The calls append to the same vector, so the checks at the end see five records.
  EXPECT_EQ(readAll(magic + number(1, 2) + feature(7, "w") + five + number(0, 2), &records), 14);
  EXPECT_EQ(readAll(magic + number(2, 2) + feature(5, "1.2.3.4") + five + connection + feature(7, "w") +
                        five + connection + number(0, 2),
                    &records),
            14);
  // Version 8 counted messages in its indexes; version 4 had other numbers.
  EXPECT_EQ(readAll(header(8, {8, 9, 10}) + feature(7, "w") + number(7, 4) + number(5, 4) + number(2, 4) +
                        number(0, 2),
                    &records),
            14);
  // Type 193 uses the IP group, which stands under 5. Its numbers follow the common ones: 9 and 1
  // for ids 3 and 11, then 6 for id 14 and a single byte, 64, for id 10.
  EXPECT_EQ(readAll(header(4, {3, 11}, {14, 10}) + feature(193, "::1") + number(9, 4) + number(1, 4) +
                        number(6, 4) + number(64, 1) + number(0, 2),
                    &records),
            14);
  ASSERT_EQ(records.size(), 5u);
  EXPECT_THAT(std::vector(records[0].counters.begin(), records[0].counters.begin() + 6),
              ElementsAre(3, 2, 1, 3, 4, 5));
  EXPECT_EQ(records[1].attributes.values[ZENDO_IP_TTL], 64u);
  EXPECT_TRUE(records[2].attributes.values.empty());
  EXPECT_EQ(records[3].counters[ZENDO_MESSAGES_ALL], 7u);
  EXPECT_EQ(records[3].counters[ZENDO_MESSAGES_SPAM], 5u);
  EXPECT_EQ(records[4].attributes.values[ZENDO_IP_PERIOD_MESSAGES], 6u);
  EXPECT_EQ(records[4].attributes.values[ZENDO_IP_TTL], 64u);
}

TEST(ZendoStatFile, RefusesDamagedFiles) {
  const std::string good = header(9, {3}) + feature(7, "word") + number(1, 4) + number(0, 2);
  ASSERT_EQ(readAll(good), ZENDO_NOTHING_TO_DO);
  // Three bytes are too few for the magic and count as cut short, while twelve wrong ones are no
  // statistics file. In the last case a length of 0xFFFFFFFF stands before 4 bytes of data.
  const std::pair<std::string, int> cases[] = {
      {"", ZENDO_EMPTY_FILE},
      {"abc", ZENDO_TRUNCATED_FILE},
      {"abcdefghijkl", ZENDO_BAD_FILE_FORMAT},
      {header(10, {3}), ZENDO_BAD_FILE_FORMAT},
      {header(9, {3}).substr(0, 10), ZENDO_TRUNCATED_FILE},
      {header(9, {3, 99}) + number(0, 2), ZENDO_BAD_FILE_FORMAT},  // an attribute of unknown width
      {header(8, {3, 56}) + number(0, 2), ZENDO_BAD_FILE_FORMAT},  // one that came later
      {good.substr(0, good.size() - 2), ZENDO_TRUNCATED_FILE},
      {good.substr(0, good.size() - 3), ZENDO_TRUNCATED_FILE},
      {header(9, {3}) + feature(7, "") + number(1, 4), ZENDO_TRUNCATED_FILE},
      {header(9, {3}) + feature(196, "x") + number(1, 4), ZENDO_TRUNCATED_FILE},
      {header(9, {3}) + feature(7, std::string(1024, 'x')) + number(1, 4), ZENDO_TRUNCATED_FILE},
      {header(9, {3}) + feature(5, "1.2.3.4") + number(1, 4), ZENDO_BAD_FILE_FORMAT},  // no IP group
      {header(9, {56}) + feature(7, "x") + number(0xFFFFFFFF, 4) + "data", ZENDO_TRUNCATED_FILE},
  };
  for (const auto& [bytes, result] : cases)
    EXPECT_EQ(readAll(bytes), result) << testing::PrintToString(bytes);

  TestFolder folder;
  StatFileReader file;
  EXPECT_EQ(file.open(folder / "missing"), ZENDO_CANT_OPEN);
  // Without a single byte, not even a gzip header, this counts as empty and not as damaged.
  ASSERT_TRUE(platform::writeFile(folder / "empty.gz", ""));
  EXPECT_EQ(file.open(folder / "empty.gz"), ZENDO_EMPTY_FILE);
}

}  // namespace
}  // namespace Quellex
