#include "engine/rules/taken_lessons.h"

#include <algorithm>
#include <charconv>

#include "engine/base/text.h"

namespace Quellex {
namespace {

constexpr std::string_view kHeading = "\nlessons";

}  // namespace

TakenLessons::TakenLessons(std::string_view stored) {
  if (stored.empty()) saved_.push_back(kOldestStore);
  const size_t first = std::min(stored.find(' '), stored.size());  // behind the heading
  for (const std::string_view word : splitViews(stored.substr(first), " ")) {
    LessonKey lesson = kNoLesson;
    if (std::from_chars(word.begin(), word.end(), lesson, 16).ec == std::errc()) saved_.push_back(lesson);
  }
  std::ranges::sort(saved_);
}

bool TakenLessons::holds(LessonKey lesson) const {
  const auto changed = unsaved_.find(lesson);
  return changed != unsaved_.end() ? changed->second : std::ranges::binary_search(saved_, lesson);
}

std::vector<LessonKey> TakenLessons::all() const {
  std::vector<LessonKey> lessons;
  lessons.reserve(saved_.size() + unsaved_.size());
  std::ranges::copy_if(saved_, std::back_inserter(lessons),
                       [this](LessonKey lesson) { return !unsaved_.contains(lesson); });
  for (const auto& [lesson, taken] : unsaved_)
    if (taken) lessons.push_back(lesson);
  std::ranges::sort(lessons);
  return lessons;
}

void TakenLessons::forgetSaved(const TakenLessons& saved) {
  saved_ = saved.all();
  std::erase_if(unsaved_, [&](const auto& change) {
    const auto written = saved.unsaved_.find(change.first);
    return written != saved.unsaved_.end() && written->second == change.second;
  });
}

std::string TakenLessons::text() const {
  std::string text(kHeading);
  for (const LessonKey lesson : all())
    text += formatString(" %016llx", static_cast<unsigned long long>(lesson));
  return text;
}

}  // namespace Quellex
