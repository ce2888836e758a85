// What the builders of a database need to hold more than fits in memory. Temporary files have no name,
// so nothing is left of them however the program ends.
#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "platform/descriptor.h"
#include "platform/mapped_file.h"

namespace Quellex {

struct SpoolRoom {
  std::string folder = ".";  // for what exceeds the memory
  size_t memory = 7 << 20;   // bytes, for each spool and each sort
};

// Bytes that are written once and then read.
class Spool {
 public:
  explicit Spool(SpoolRoom room) : room_(std::move(room)) {}

  void append(std::string_view bytes);
  uint64_t size() const { return size_; }
  // All that was appended, until the next call. Nothing when any of it could not be written.
  std::optional<std::string_view> bytes();

 private:
  void spill();

  SpoolRoom room_;
  std::string held_;
  uint64_t size_ = 0;
  platform::Descriptor writer_, reader_;
  platform::MappedFile map_;
  bool failed_ = false;
};

// Sorts records byte by byte: as many as fit in memory at a time, and these runs are merged.
class SpillingSort {
 public:
  explicit SpillingSort(const SpoolRoom& room) : memory_(room.memory), runs_(room) {}

  void add(std::string_view record);
  // Visits all records in order, equal ones too, until the visitor answers with a failure. They stay valid
  // until the sort is used again. Returns that failure, 0, or LEX_FILE_ERROR.
  int visit(const std::function<int(std::string_view)>& visitor);

 private:
  void endRun();

  size_t memory_;
  std::string held_;  // records, each behind its length
  size_t heldCount_ = 0;
  Spool runs_;
  std::vector<uint64_t> runEnds_;
};

}  // namespace Quellex
