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
  // Reads what stands behind the text of a store. Those of older releases have no lessons there, but one
  // number that names the store, and the oldest have nothing. That number, or kOldestStore, counts as a
  // lesson, so that others can be taken over from it.
  explicit TakenLessons(std::string_view stored);
  static constexpr LessonKey kOldestStore = 0;

  bool holds(LessonKey lesson) const;
  void set(LessonKey lesson, bool taken) { unsaved_[lesson] = taken; }

  // These three as a Content of SharedStore has them.
  void addUnsaved(const TakenLessons& learnt) { unsaved_ = learnt.unsaved_; }
  void forgetSaved(const TakenLessons& saved);
  std::string text() const;

 private:
  std::vector<LessonKey> all() const;

  std::vector<LessonKey> saved_;       // ascending
  std::map<LessonKey, bool> unsaved_;  // what has changed since
};

// A store that takes lessons. Any thread may call anything.
class LessonTaker {
 public:
  virtual ~LessonTaker() = default;
  virtual bool holdsLesson(LessonKey lesson) const = 0;
  // Only notes whether the lesson was taken: what was learnt from it stays.
  virtual void setLesson(LessonKey lesson, bool taken) = 0;
  // Its file has gone. Another program that still knows the content may write it anew.
  virtual bool isLost() const = 0;
};

}  // namespace Quellex
