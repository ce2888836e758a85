#pragma once

#include <chrono>
#include <filesystem>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <tuple>
#include <utility>

#include "engine/base/bad_file.h"
#include "engine/base/log.h"
#include "engine/base/mutex.h"
#include "engine/rules/store_file.h"
#include "engine/rules/taken_lessons.h"
#include "platform/file.h"

namespace Quellex {

// Something learnt that lives in one file, which other processes read and write too. Saving
// adds what was learnt since the last save to what the file holds by then, under a lock that
// the other processes respect. So nobody's learning is lost, and a process that is killed
// loses what `keepUp` has not saved yet.
//
// A file that is damaged or can't be read is set aside, with an alarm that names it. A process that still
// knows its content writes that anew, also when the file is gone.
//
// A Content is a value that starts empty, is made of Counts and has
//   void addUnsaved(const Content& learnt);  // adds what `learnt` has not saved yet
//   void forgetSaved(const Snapshot& saved);  // what `saved` had not saved yet is on disk now
//   bool read(const TextSource& source, std::string* behind);  // `behind` gets what follows the content;
//                                                              // false when damaged
//   void swap(Content& other);
// Its type Snapshot is made from it and has
//   void write(const TextSink& sink) const;    // its text, piece by piece
// Any thread may call anything.
template <class Content>
class SharedStore : public LessonTaker {
  using Clock = std::chrono::steady_clock;
  struct State {
    Content content;
    TakenLessons taken;
    int lessons = 0;  // not saved yet
    Clock::time_point firstLesson;
  };

 public:
  SharedStore(QXLog& log, std::string fileName) : log_(log), fileName_(std::move(fileName)) {}

  // Remembers the folder and reads the file there. True also when there is none yet.
  bool open(const std::filesystem::path& folder) {
    return useFile([&] {
      path_ = (folder / fileName_).string();
      bringInLine(false);
      return alarm_.empty();
    });
  }

  // Goes on in another folder. What is known is written there, unless a file is there already: then that
  // one counts, with what was not saved yet. The old file stays for those who still use it.
  void moveTo(const std::filesystem::path& folder) {
    open(folder);
    save();
  }

  // What is known: the file's content and what was learnt since. Keep it as short as a lock.
  class Reader {
   public:
    const Content* operator->() const { return &state_->content; }

   private:
    friend class SharedStore;
    explicit Reader(typename Guarded<State>::template Access<const State> state) : state_(std::move(state)) {}
    typename Guarded<State>::template Access<const State> state_;
  };
  Reader read() const { return Reader(state_.read()); }
  // The same without waiting for lessons and saves, for a Content that has a guard of its own for that.
  const Content& whileLearning() const { return content_; }

  // `change(content)` adds to the content, but not for a lesson that was taken before.
  template <class Change>
  void learn(Change change, LessonKey lesson = kNoLesson) {
    const auto state = state_.write();
    if (lesson != kNoLesson && state->taken.holds(lesson)) return;
    change(state->content);
    if (lesson != kNoLesson) state->taken.set(lesson, true);
    countLesson(*state);
  }

  bool holdsLesson(LessonKey lesson) const override { return state_.read()->taken.holds(lesson); }
  void setLesson(LessonKey lesson, bool taken) override {
    if (holdsLesson(lesson) == taken) return;
    const auto state = state_.write();
    state->taken.set(lesson, taken);
    countLesson(*state);
  }
  bool isLost() const override { return wasStoreFileUsed(path_) && !platform::fileStatus(path_); }

  // Reads the file again if another process has replaced it.
  bool reload() {
    return useFile([this] { return bringInLine(false); });
  }

  // True when all that was learnt is on disk; else the log raises an alarm.
  bool save() { return saveOrAlarm(true, true); }

  // For the background loop: saves what is a minute old, or earlier when there are so many
  // lessons, else looks for a new file.
  void keepUp(int mostLessons = 1000) {
    constexpr std::chrono::minutes kLongestWait(1);
    const bool due = [&] {
      const auto state = state_.read();
      return state->lessons >= mostLessons ||
             (state->lessons && Clock::now() - state->firstLesson >= kLongestWait);
    }();
    saveOrAlarm(due, false);
  }

 private:
  static void countLesson(State& state) {
    if (state.lessons++ == 0) state.firstLesson = Clock::now();
  }

  // Does some work with the file, one thread at a time. An alarm is raised only after that, for whoever hears
  // it must not hold up the others.
  template <class Work>
  bool useFile(Work work) {
    std::unique_lock one(file_);
    const bool done = work();
    const std::string alarm = std::exchange(alarm_, {});
    one.unlock();
    if (!alarm.empty()) log_.alarm(alarm);
    return done;
  }

  // Where saving has failed before, a new failure raises an alarm only with `evenIfKnown`.
  bool saveOrAlarm(bool withLessons, bool evenIfKnown) {
    return useFile([&] {
      const bool saved = bringInLine(withLessons);
      const bool known = std::exchange(failing_, !saved);
      if (saved || (known && !evenIfKnown)) return saved;
      if (!alarm_.empty()) alarm_ += ' ';
      alarm_ += path_ + " can't be written. Is the disk full? " + std::string(kLessonsNotSaved) + ": " +
                std::to_string(state_.read()->lessons);
      return false;
    });
  }

  // ---- The caller holds `file_`

  // Reads what other processes wrote, and writes what the file lacks: lessons, if asked to, and all that is
  // known when there is no good file any more. False when that failed.
  bool bringInLine(bool withLessons) {
    const auto isDone = [&](StoreFileState found) {
      const bool complete = found == StoreFileState::good || (found == StoreFileState::missing && !seen_);
      return complete && !(withLessons && state_.read()->lessons);
    };
    if (path_.empty() || isDone(look())) return true;  // as nearly always: that needs no lock
    const auto lock = lockStoreFile(path_);
    if (!lock) return false;
    const auto status = platform::fileStatus(path_);
    StoreFileState found = look();
    if (found == StoreFileState::bad && setAside(status)) found = StoreFileState::missing;
    if (found == StoreFileState::bad || found == StoreFileState::unclear) return !withLessons;
    return isDone(found) || write();
  }

  // Reads the file when it is another than the one that was read last.
  StoreFileState look() {
    const auto status = platform::fileStatus(path_);
    if (!status) return StoreFileState::missing;
    if (status == seen_) return StoreFileState::good;
    if (status == refused_) return StoreFileState::bad;
    Content content;
    std::string lessons;
    const StoreFileState found =
        readStoreFile(path_, [&](const TextSource& text) { return content.read(text, &lessons); });
    if (found != StoreFileState::good) return found;
    auto state = state_.write();
    content.addUnsaved(state->content);
    state->content.swap(content);
    TakenLessons taken(lessons);
    taken.addUnsaved(state->taken);
    state->taken = std::move(taken);
    seen_ = status;
    return found;
  }

  // Moves a bad file out of the way. False when it stays where it is: because it is still being written, or
  // can't be moved.
  bool setAside(const std::optional<platform::FileStatus>& status) {
    if (status == refused_ || !isAtRest(path_, status)) return false;
    const std::string kept = putAside(path_);
    refused_ = kept.empty() ? status : std::nullopt;
    alarm_ = path_ + " is damaged or can't be read" + (kept.empty() ? "." : " and is kept as " + kept + ".");
    return !kept.empty();
  }

  // Writes all that is known. The caller also holds the lock that other processes respect.
  bool write() {
    // A copy is written, for that takes long, and scoring and learning go on meanwhile.
    const auto [saved, taken, lessons] = [this] {
      const auto state = state_.read();
      return std::tuple(typename Content::Snapshot(state->content), state->taken, state->lessons);
    }();
    const auto writeAll = [&saved = saved, &taken = taken](const TextSink& sink) {
      saved.write(sink);
      sink(taken.text());
    };
    if (!writeStoreFile(path_, writeAll)) return false;
    seen_ = platform::fileStatus(path_);
    auto state = state_.write();
    state->content.forgetSaved(saved);
    state->taken.forgetSaved(taken);
    state->lessons -= lessons;
    state->firstLesson = Clock::now();
    return true;
  }

  QXLog& log_;
  const std::string fileName_;
  std::mutex file_;  // one at a time reads or writes the file
  std::string path_;
  std::optional<platform::FileStatus> seen_;     // the file whose content is in `content`
  std::optional<platform::FileStatus> refused_;  // a bad file that can't be moved
  bool failing_ = false;                         // the last save failed
  std::string alarm_;                            // to be raised when the work with the file is done
  Guarded<State> state_;
  const Content& content_ = state_.read()->content;
};

}  // namespace Quellex
