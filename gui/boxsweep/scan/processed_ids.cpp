#include "gui/boxsweep/scan/processed_ids.h"

#include <algorithm>

#include "engine/base/text.h"
#include "gui/common/console_log.h"
#include "gui/common/numbers.h"
#include "gui/common/text_file.h"

namespace Quellex {

ProcessedIds::ProcessedIds(std::string path) : path_(std::move(path)) {
  const std::string text = readTextFile(path_).value_or("");
  bool dropped = false;
  for (const std::string_view line : linesOf(text)) {
    if (const auto id = wholeNumber(trimmed(line))) {
      ids_.push_back(*id);
    } else if (!isBlank(line)) {
      WriteLog(path_ + ": dropped a line that is no number: " + std::string(line.substr(0, 40)));
      dropped = true;
    }
  }
  std::ranges::sort(ids_);
  if (dropped) save();
}

bool ProcessedIds::contains(int32_t id) const { return std::ranges::binary_search(ids_, id); }

void ProcessedIds::add(const std::vector<int32_t>& ids) {
  ids_.insert(ids_.end(), ids.begin(), ids.end());
  std::ranges::stable_sort(ids_);
  save();
}

void ProcessedIds::clear() {
  ids_.clear();
  save();
}

void ProcessedIds::save() const {
  std::string text;
  for (const int32_t id : ids_) text.append(std::to_string(id)).append("\r\n");
  writeTextFile(path_, text);
}

}  // namespace Quellex
