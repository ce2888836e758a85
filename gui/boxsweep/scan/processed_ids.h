#pragma once

#include <cstdint>
#include <string>
#include <vector>

namespace Quellex {

// The messages of one folder that have been learnt: a file with one id a line. What can't be read or
// written raises a RaisedError; a line that is no number is logged and dropped.
class ProcessedIds {
 public:
  explicit ProcessedIds(std::string path);

  bool contains(int32_t id) const;
  // Both replace the file.
  void add(const std::vector<int32_t>& ids);
  void clear();

 private:
  void save() const;

  const std::string path_;
  std::vector<int32_t> ids_;  // ascending
};

}  // namespace Quellex
