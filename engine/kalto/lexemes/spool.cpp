/*
 * Keeps bytes in memory up to a limit and moves them to a temporary file beyond it, and builds a
 * sort on that. SpillingSort sorts one memoryful of records at a time and appends each such run to
 * a Spool, noting where it ends. Its visit then views the whole spool and merges the runs through
 * a heap that holds the lowest record of each. A failed write only sets a flag, which shows when
 * the bytes are asked for.
 */
#include "engine/kalto/lexemes/spool.h"

#include <algorithm>
#include <queue>

#include "engine/kalto/lexemes/common.h"
#include "engine/kit/unique_file.h"

namespace Quellex {
namespace {

struct Run {
  std::string_view record;  // its lowest
  std::string_view rest;

  bool next() {
    const size_t length = readCounted(rest, record);
    rest.remove_prefix(length);
    return length > 0;
  }
  bool operator>(const Run& other) const { return record > other.record; }
};

}  // namespace

void Spool::append(std::string_view bytes) {
  held_ += bytes;
  size_ += bytes.size();
  if (held_.size() >= room_.memory) spill();
}

void Spool::spill() {
  if (!writer_ && !failed_) {
    std::string path = room_.folder + "/lexXXXXXX";
    writer_ = zendo_mkstemps(path, 0);
    if (writer_) {
      // Opens by path, so it must come before the name is removed.
      reader_ = platform::openFile(path, platform::Access::read);
      platform::removeFile(path);
    }
  }
  if (!failed_ && !platform::writeAll(writer_.get(), held_)) {
    ZENDO_LOG_ERROR(LEX_FILE_ERROR, "Unable to write data (%zu bytes) to temporary file", held_.size());
    failed_ = true;
  }
  held_.clear();
}

std::optional<std::string_view> Spool::bytes() {
  // Equal sizes mean that nothing was spilled.
  if (size_ == held_.size()) return held_;
  spill();
  map_ = platform::MappedFile(reader_.get());
  if (failed_ || map_.bytes().size() != size_) return {};
  return map_.bytes();
}

void SpillingSort::add(std::string_view record) {
  appendCounted(held_, record);
  // Counts the view that endRun will need for each record, too.
  if (held_.size() + ++heldCount_ * sizeof record >= memory_) endRun();
}

void SpillingSort::endRun() {
  std::vector<std::string_view> records;
  records.reserve(heldCount_);
  // The views point into held_, which may be cleared only after the run is built.
  for (Run unsorted{{}, held_}; unsorted.next();) records.push_back(unsorted.record);
  std::ranges::sort(records);
  std::string run;
  for (const std::string_view record : records) appendCounted(run, record);
  runs_.append(run);
  runEnds_.push_back(runs_.size());
  held_.clear();
  heldCount_ = 0;
}

int SpillingSort::visit(const std::function<int(std::string_view)>& visitor) {
  endRun();
  const auto bytes = runs_.bytes();
  if (!bytes) return LEX_FAIL(LEX_FILE_ERROR, "Sorting error");

  std::priority_queue<Run, std::vector<Run>, std::greater<>> runs;
  uint64_t start = 0;
  for (const uint64_t end : runEnds_) {
    if (Run run{{}, bytes->substr(start, end - start)}; run.next()) runs.push(run);
    start = end;
  }
  while (!runs.empty()) {
    Run run = runs.top();
    runs.pop();
    if (const int failure = visitor(run.record)) return failure;
    if (run.next()) runs.push(run);
  }
  return LEX_OK;
}

}  // namespace Quellex
