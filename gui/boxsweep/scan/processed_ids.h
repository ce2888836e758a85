#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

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

// In place of the identity of a learning store that has not been saved yet.
inline constexpr const char* kNoStore = "none";

// Those of them whose lessons are in a learning store: a file with the store's identity, then one id a line.
// An installation that has no such file yet learnt all that it handled, in the store of that time.
class LearntIds {
 public:
  LearntIds(std::string path, const ProcessedIds& processed);

  bool contains(int32_t id) const;
  // An empty identity means that the store learns nothing now.
  bool lacks(int32_t id, std::string_view identity) const;
  void add(const std::vector<int32_t>& ids, const std::string& identity);
  void save() const;

 private:
  const std::string path_;
  std::string identity_;
  std::vector<int32_t> ids_;  // ascending
};

}  // namespace Quellex
