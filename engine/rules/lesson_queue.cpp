#include "engine/rules/lesson_queue.h"

#include <utility>

namespace Quellex {

void LessonQueue::teach(const LearntMessage& message, MessageKind kind, int score) {
  const std::unique_lock first(teaching_, std::try_to_lock);
  if (!first && leave({message, kind, score})) return;
  const std::lock_guard turn(turn_);
  learnWaiting();
  learn_(message, kind, score);
}

void LessonQueue::finish() {
  const std::lock_guard turn(turn_);
  learnWaiting();
}

bool LessonQueue::leave(Lesson lesson) {
  constexpr size_t kMostWaiting = 64;  // each holds some 20 KB, and one caller has to learn them all
  const auto waiting = waiting_.write();
  if (waiting->size() >= kMostWaiting) return false;
  waiting->push_back(std::move(lesson));
  return true;
}

// Learns only the lessons that wait now. With those that come meanwhile, the caller would never get away
// under steady load.
void LessonQueue::learnWaiting() {
  const std::vector<Lesson> lessons = std::exchange(*waiting_.write(), {});
  for (const Lesson& lesson : lessons) learn_(lesson.message, lesson.kind, lesson.score);
}

}  // namespace Quellex
