#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <string_view>
#include <vector>

namespace Quellex {

// Stands for a message that a person has sorted, and for where he has put it.
using LessonKey = uint64_t;
inline constexpr LessonKey kNoLesson = 0;

// The lessons that a learning store takes only once. They lie in its file, behind its text: so lesson and
// note are written in one step, and a store that was lost, or is an older one, tells by itself what it lacks.
class TakenLessons {
 public:
  TakenLessons() = default;
  // Reads what stands behind the text of a store. Stores of older releases have no lessons there, but one
  // number that names the store, and the oldest have nothing. That number, or kOldestStore, counts as a
  // lesson: whoever knows what such a store was taught can ask for it, and note those lessons here.
  explicit TakenLessons(std::string_view stored);
  static constexpr LessonKey kOldestStore = 0;

  bool holds(LessonKey lesson) const;
  void set(LessonKey lesson, bool taken) { unsaved_[lesson] = taken; }

  // These three do what SharedStore asks of a Content.
  void addUnsaved(const TakenLessons& learnt) { unsaved_ = learnt.unsaved_; }
  void forgetSaved(const TakenLessons& saved);
  std::string text() const;

 private:
  std::vector<LessonKey> all() const;

  std::vector<LessonKey> saved_;       // those in the file, ascending
  std::map<LessonKey, bool> unsaved_;  // what has changed since it was written
};

// A store that takes lessons. Any thread may call anything.
class LessonTaker {
 public:
  virtual ~LessonTaker() = default;
  virtual bool holdsLesson(LessonKey lesson) const = 0;
  // Only notes whether the lesson was taken: what was learnt from it stays.
  virtual void setLesson(LessonKey lesson, bool taken) = 0;
  // Whether the store's file has gone. Another program that still knows the content may write it anew.
  virtual bool isLost() const = 0;
};

}  // namespace Quellex
