#include "gui/boxsweep/scan/processed_ids.h"

#include <algorithm>
#include <cstdlib>
#include <span>
#include <utility>

#include "engine/base/settings_text.h"
#include "engine/base/text.h"
#include "gui/common/console_log.h"
#include "gui/common/numbers.h"
#include "gui/common/text_file.h"

namespace Quellex {
namespace {

constexpr LessonKey kOldestStore = 0;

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

}  // namespace

ProcessedIds::ProcessedIds(std::string path) : path_(std::move(path)) {
  const std::string text = readTextFile(path_).value_or("");
  if (readIds(path_, linesOf(text), ids_)) save();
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

// An even older release wrote no such notes: it had learnt all messages that it had handled.
OlderNotes::OlderNotes(const std::string& path, const std::vector<int32_t>& processed) {
  for (const char* ending : {".words", ".rules"}) try {
      const auto text = readTextFile(path + ending);
      if (!text) {
        stores_.push_back({kOldestStore, processed});
        continue;
      }
      const auto lines = linesOf(*text);
      Store store{std::strtoull(lines.empty() ? "" : std::string(lines.front()).c_str(), nullptr, 16), {}};
      if (!lines.empty()) readIds(path + ending, std::span(lines).subspan(1), store.ids);
      stores_.push_back(std::move(store));
    } catch (const RaisedError& error) {
      LogError("OlderNotes", error);  // better learnt twice than never
    }
}

std::vector<LessonKey> OlderNotes::storesWith(int32_t id) const {
  std::vector<LessonKey> numbers;
  for (const Store& store : stores_) {
    if (std::ranges::binary_search(store.ids, id)) numbers.push_back(store.number);
  }
  return numbers;
}

}  // namespace Quellex
