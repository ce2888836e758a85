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

  // Waits only when many lessons do.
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
  std::mutex teaching_;  // of a caller of `teach`; a `finish` in the background makes nobody leave his lesson
  std::mutex turn_;      // of the one who calls `learn_`
  Guarded<std::vector<Lesson>> waiting_;
};

}  // namespace Quellex
