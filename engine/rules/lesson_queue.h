#pragma once

#include <functional>
#include <mutex>
#include <vector>

#include "engine/base/mutex.h"
#include "engine/rules/learnt_message.h"

namespace Quellex {

// Stores learn one lesson at a time, and a scoring should not wait for that of another. So a lesson that
// finds them busy is left here, and whoever comes next takes it along. A caller who is alone has his lesson
// learnt when he returns. Any thread may call anything.
class LessonQueue {
 public:
  using Learn = std::function<void(const LearntMessage& message, MessageKind kind, int score)>;
  explicit LessonQueue(Learn learn) : learn_(std::move(learn)) {}

  // Waits for the lesson of another caller only when too many lessons are left here already.
  void teach(const LearntMessage& message, MessageKind kind, int score);
  // Returns when all that was taught before is learnt.
  void finish();

 private:
  struct Lesson {
    LearntMessage message;
    MessageKind kind;
    int score;
  };

  bool leave(Lesson lesson);
  void learnWaiting();

  const Learn learn_;
  // Held by the caller of `teach` who learns, so that others leave their lessons. `finish` doesn't hold it:
  // beside the background loop alone, a caller still has his lesson learnt when he returns.
  std::mutex teaching_;
  std::mutex turn_;  // held while `learn_` runs
  Guarded<std::vector<Lesson>> waiting_;
};

}  // namespace Quellex
