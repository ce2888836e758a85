#include "gui/boxsweep/scan/processed_ids.h"

#include <algorithm>
#include <span>
#include <utility>

#include "engine/base/text.h"
#include "gui/common/console_log.h"
#include "gui/common/numbers.h"
#include "gui/common/text_file.h"

namespace Quellex {
namespace {

constexpr const char* kStoreOfOldInstallations = "0000000000000000";

// True when a line was dropped.
bool readIds(const std::string& path, std::span<const std::string_view> lines, std::vector<int32_t>& ids) {
  bool dropped = false;
  for (const std::string_view line : lines) {
    if (const auto id = wholeNumber(trimmed(line))) {
      ids.push_back(*id);
    } else if (!isBlank(line)) {
      WriteLog(path + ": dropped a line that is no number: " + std::string(line.substr(0, 40)));
      dropped = true;
    }
  }
  std::ranges::sort(ids);
  return dropped;
}

void addIds(std::vector<int32_t>& ids, const std::vector<int32_t>& more) {
  ids.insert(ids.end(), more.begin(), more.end());
  std::ranges::stable_sort(ids);
}

void writeIds(const std::string& path, std::string text, const std::vector<int32_t>& ids) {
  for (const int32_t id : ids) text.append(std::to_string(id)).append("\r\n");
  writeTextFile(path, text);
}

}  // namespace

ProcessedIds::ProcessedIds(std::string path) : path_(std::move(path)) {
  const std::string text = readTextFile(path_).value_or("");
  if (readIds(path_, linesOf(text), ids_)) save();
}

bool ProcessedIds::contains(int32_t id) const { return std::ranges::binary_search(ids_, id); }

void ProcessedIds::add(const std::vector<int32_t>& ids) {
  addIds(ids_, ids);
  save();
}

void ProcessedIds::clear() {
  ids_.clear();
  save();
}

void ProcessedIds::save() const { writeIds(path_, "", ids_); }

LearntIds::LearntIds(std::string path, const ProcessedIds& processed)
    : path_(std::move(path)), identity_(kStoreOfOldInstallations), ids_(processed.all()) {
  const auto text = readTextFile(path_);
  if (!text) return;
  const auto lines = linesOf(*text);
  ids_.clear();
  identity_ = lines.empty() ? "" : trimmed(lines.front());
  if (!lines.empty()) readIds(path_, std::span(lines).subspan(1), ids_);
}

bool LearntIds::contains(int32_t id) const { return std::ranges::binary_search(ids_, id); }

bool LearntIds::lacks(int32_t id, std::string_view identity) const {
  return !identity.empty() && (identity != identity_ || !contains(id));
}

void LearntIds::add(const std::vector<int32_t>& ids, const std::string& identity) {
  if (!identity.empty() && identity != kNoStore) {
    if (identity != std::exchange(identity_, identity)) ids_.clear();
    addIds(ids_, ids);
  }
  save();
}

void LearntIds::save() const { writeIds(path_, identity_ + "\r\n", ids_); }

}  // namespace Quellex
