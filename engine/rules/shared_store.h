#pragma once

#include <cstdint>
#include <filesystem>
#include <mutex>
#include <string>
#include <string_view>
#include <utility>

#include "engine/base/clock.h"
#include "engine/base/log.h"
#include "engine/base/mutex.h"
#include "engine/rules/store_file.h"

namespace Quellex {

// Something learnt that lives in one file, which other processes read and write too.
// What was learnt since the last save is kept apart: saving adds it to what the file
// holds by then, under a lock that the other processes respect. So nobody's learning
// is lost, and a process that is killed loses what `keepUp` has not saved yet.
//
// A Content is a value that starts empty and has
//   void add(const Content& learnt);                     // sums up
//   void write(const TextSink& sink) const;              // its text, piece by piece
//   bool read(std::string_view text);                    // false when the text is damaged
// Any thread may call anything.
template <class Content>
class SharedStore {
 public:
  SharedStore(QXLog& log, std::string fileName) : log_(log), fileName_(std::move(fileName)) {}

  // Remembers the folder and reads the file there. True also when there is none yet.
  bool open(const std::filesystem::path& folder) {
    const std::lock_guard one(file_);
    path_ = (folder / fileName_).string();
    return catchUp();
  }

  // What is known: the file's content and what was learnt since.
  auto read() const { return Reader(state_.read()); }

  // `change(known, unsaved)` teaches both the same; returns how many lessons wait to be saved.
  template <class Change>
  int learn(Change change) {
    auto state = state_.write();
    if (!state->lessons) state->firstLesson = getTimeOfDay().seconds;
    change(state->known, state->unsaved);
    return ++state->lessons;
  }

  // Reads the file again if another process has replaced it.
  bool reload() {
    const std::lock_guard one(file_);
    return catchUp();
  }

  // True when all that was learnt is on disk.
  bool save() {
    const std::lock_guard one(file_);
    if (path_.empty() || !state_.read()->lessons) return true;
    const auto lock = lockStoreFile(path_);
    if (!lock || !catchUp()) {
      debugLog(log_, 1, "%s can't be updated\n", path_.c_str());
      return false;
    }
    State saved;
    {
      auto state = state_.write();
      saved = {state->known, std::exchange(state->unsaved, {}), std::exchange(state->lessons, 0),
               state->firstLesson};
    }
    if (writeStoreFile(path_, [&](const TextSink& sink) { saved.known.write(sink); })) {
      stamp_ = storeFileStamp(path_);
      return true;
    }
    debugLog(log_, 1, "%s can't be written\n", path_.c_str());
    auto state = state_.write();
    state->unsaved.add(saved.unsaved);
    state->lessons += saved.lessons;
    state->firstLesson = saved.firstLesson;
    return false;
  }

  // For the background loop: saves what is a minute old, else looks for a new file.
  void keepUp() {
    const auto [lessons, first] = [this] {
      const auto state = state_.read();
      return std::pair(state->lessons, state->firstLesson);
    }();
    if (lessons && getTimeOfDay().seconds - first >= kLongestWait) {
      save();
    } else {
      reload();
    }
  }

 private:
  static constexpr int64_t kLongestWait = 60;

  struct State {
    Content known;
    Content unsaved;
    int lessons = 0;  // in `unsaved`
    int64_t firstLesson = 0;
  };

  class Reader {
   public:
    explicit Reader(typename Guarded<State>::template Access<const State> state) : state_(std::move(state)) {}
    const Content* operator->() const { return &state_->known; }
    const Content& operator*() const { return state_->known; }

   private:
    typename Guarded<State>::template Access<const State> state_;
  };

  // The caller holds `file_`. False when there is a file that can't be read.
  bool catchUp() {
    const int64_t stamp = path_.empty() ? 0 : storeFileStamp(path_);
    if (!stamp || stamp == stamp_) return true;  // a file that is gone comes back with the next save
    Content known;
    if (!readStoreFile(path_, log_, [&](std::string_view text) { return known.read(text); })) {
      return false;
    }
    auto state = state_.write();
    known.add(state->unsaved);
    std::swap(state->known, known);
    stamp_ = stamp;
    return true;
  }

  QXLog& log_;
  const std::string fileName_;
  std::mutex file_;  // one at a time reads or writes the file
  std::string path_;
  int64_t stamp_ = 0;  // of the file as `known` has it; 0: no file
  Guarded<State> state_;
};

}  // namespace Quellex
