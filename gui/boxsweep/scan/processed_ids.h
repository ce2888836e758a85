#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "gui/boxsweep/scan/trainer.h"

namespace Quellex {

// What can't be read or written raises a RaisedError; a line that is no number is logged and dropped.

// The messages of one folder that have been handled: a file with one id a line.
class ProcessedIds {
 public:
  explicit ProcessedIds(std::string path);

  bool contains(int32_t id) const;
  const std::vector<int32_t>& all() const { return ids_; }
  // Both replace the file.
  void add(const std::vector<int32_t>& ids);
  void clear();

 private:
  void save() const;

  const std::string path_;
  std::vector<int32_t> ids_;  // ascending
};

// What an older release noted beside the learning stores: which messages each had learnt, by their ids. Notes
// that can't be read are logged, and none.
class OlderNotes {
 public:
  OlderNotes(const std::string& path, const std::vector<int32_t>& processed);

  // The stores that had learnt the message, by the numbers that QX_takeOverLesson knows.
  std::vector<LessonKey> storesWith(int32_t id) const;

 private:
  struct Store {
    LessonKey number;
    std::vector<int32_t> ids;  // ascending
  };
  std::vector<Store> stores_;
};

}  // namespace Quellex
