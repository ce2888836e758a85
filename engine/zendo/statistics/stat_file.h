// The binary statistics file: a map that tells which attributes its records have,
// the records, and a trailer. All numbers are little-endian. Written is version 9,
// read are versions 0 to 9. Paths that end in ".gz" are compressed.
#pragma once

#include <cstddef>
#include <cstdint>
#include <map>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "engine/zendo/statistics/stat_types.h"

namespace Quellex {

// Times in files.
constexpr int64_t ZENDO_FILE_EPOCH = 946'684'800;  // seconds from 1970 to 2000

// The number in up to 4 bytes, the lowest first, as files and some features have it.
uint32_t zendo_stat_number(std::string_view bytes);

struct zendo_file_form {
  bool long_indexes = false;  // of IP records: a context with scanners writes them
  size_t userdata_size = 0;
};

// Collects a file in memory: records are added under locks, where no disk is written.
class StatFileWriter {
 public:
  explicit StatFileWriter(zendo_file_form form);

  // short_term_only: the counts of messages are written as 0.
  void add(const zendo_stat_record& record, bool short_term_only = false);
  size_t recordCount() const { return recordCount_; }

  // Puts the file in place. 0 or 4; the old file then stays.
  int save(const std::string& path);
  // The whole file.
  const std::string& finish();

 private:
  const zendo_file_form form_;
  std::string bytes_;
  size_t recordCount_ = 0;
};

class StatFileReader {
 public:
  StatFileReader() = default;
  StatFileReader(const StatFileReader&) = delete;
  StatFileReader& operator=(const StatFileReader&) = delete;

  // 0, 2 when it is too large, 3 when it can't be opened, 9 for an empty file, 5 when
  // it is cut short, 6 when it is no statistics file.
  int open(const std::string& path);
  // The same for the content of a file; the name is for the log.
  int open(std::string bytes, std::string name);

  // 0 and the next record, 14 at the end, 5 or 6 for a damaged file. What an IP
  // record had as indexes comes as new counts.
  int next(zendo_stat_record& record);

 private:
  // Reads past the end give 0 and nothing, and are remembered.
  class Input {
   public:
    explicit Input(std::string_view bytes = {}) : rest_(bytes) {}
    uint32_t number(size_t width);
    std::string_view text(size_t length);
    bool atEnd() const { return rest_.empty(); }
    bool failed() const { return failed_; }

   private:
    std::string_view rest_;
    bool failed_ = false;
  };

  struct Field {
    uint8_t width;
    uint8_t index;
  };
  using Fields = std::vector<Field>;

  bool readMap(Input map);
  void setOldFields();
  void readFields(const Fields& fields, std::span<uint32_t> numbers, std::string& text);
  int readTypeFields(zendo_stat_record& record);

  std::string name_;
  std::string bytes_;
  Input input_;
  uint32_t version_ = 0;
  std::map<int, Fields> groups_;  // by type of record; those that all have under 0
};

}  // namespace Quellex
