#pragma once

#include <cstdint>
#include <filesystem>
#include <functional>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <utility>

#include "engine/base/clock.h"
#include "engine/base/log.h"
#include "engine/base/mutex.h"
#include "engine/rules/store_file.h"
#include "platform/file.h"

namespace Quellex {

// Something learnt that lives in one file, which other processes read and write too. Saving
// adds what was learnt since the last save to what the file holds by then, under a lock that
// the other processes respect. So nobody's learning is lost, and a process that is killed
// loses what `keepUp` has not saved yet.
//
// A Content is a value that starts empty, is made of Counts and has
//   void addUnsaved(const Content& learnt);    // adds what `learnt` has not saved yet
//   void forgetSaved(const Snapshot& saved);   // what `saved` had not saved yet is on disk now
//   bool read(const TextSource& source);       // false when the text is damaged
//   void swap(Content& other);
// Its type Snapshot is made from it and has
//   void write(const TextSink& sink) const;    // its text, piece by piece
// Any thread may call anything.
template <class Content>
class SharedStore {
  struct State {
    Content content;
    int lessons = 0;  // not saved yet
    int64_t firstLesson = 0;
  };

 public:
  SharedStore(QXLog& log, std::string fileName) : log_(log), fileName_(std::move(fileName)) {}

  // Remembers the folder and reads the file there. True also when there is none yet.
  bool open(const std::filesystem::path& folder) {
    const std::lock_guard one(file_);
    path_ = (folder / fileName_).string();
    return catchUp();
  }

  // Goes on in another folder. What is known is written there, unless a file is there already: then that
  // one counts, with what was not saved yet. The old file stays for those who still use it.
  void moveTo(const std::filesystem::path& folder) {
    open(folder);
    learn([](Content&) {});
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

  // `change(content)` adds to the content.
  template <class Change>
  void learn(Change change) {
    auto state = state_.write();
    if (!state->lessons) state->firstLesson = getTimeOfDay().seconds;
    change(state->content);
    ++state->lessons;
  }

  // Reads the file again if another process has replaced it.
  bool reload() {
    const std::lock_guard one(file_);
    return catchUp();
  }

  // True when all that was learnt is on disk; else the log raises an alarm.
  bool save() { return saveOrAlarm(true); }

  // For the background loop: saves what is a minute old, or earlier when there are so many
  // lessons, else looks for a new file.
  void keepUp(int mostLessons = 1000) {
    constexpr int64_t kLongestWait = 60;
    const bool due = [&] {
      const auto state = state_.read();
      return state->lessons >= mostLessons ||
             (state->lessons && getTimeOfDay().seconds - state->firstLesson >= kLongestWait);
    }();
    if (due) {
      saveOrAlarm(false);
    } else {
      reload();
    }
  }

 private:
  bool saveOrAlarm(bool evenIfKnown) {
    std::unique_lock one(file_);
    const bool saved = writeUnsaved();
    const bool known = std::exchange(failing_, !saved);
    if (saved || (known && !evenIfKnown)) return saved;
    const std::string text = path_ + " can't be written. Is the disk full? Lessons that are not saved: " +
                             std::to_string(state_.read()->lessons);
    one.unlock();
    log_.alarm(text);
    return false;
  }

  // The caller holds `file_`.
  bool writeUnsaved() {
    if (path_.empty() || !state_.read()->lessons) return true;
    const auto lock = lockStoreFile(path_);
    if (!lock || !catchUp()) return false;
    // Writing takes long; scoring and learning go on meanwhile.
    const auto [saved, lessons] = [this] {
      const auto state = state_.read();
      return std::pair(typename Content::Snapshot(state->content), state->lessons);
    }();
    if (!writeStoreFile(path_, std::bind_front(&Content::Snapshot::write, &saved))) return false;
    seen_ = platform::fileStatus(path_);
    auto state = state_.write();
    state->content.forgetSaved(saved);
    state->lessons -= lessons;
    state->firstLesson = getTimeOfDay().seconds;
    return true;
  }

  // The caller holds `file_`. False when there is a file that can't be read.
  bool catchUp() {
    const auto status = path_.empty() ? std::nullopt : platform::fileStatus(path_);
    if (!status || status == seen_) return true;  // a file that is gone comes back with the next save
    Content content;
    if (!readStoreFile(path_, log_, [&](const TextSource& text) { return content.read(text); })) return false;
    auto state = state_.write();
    content.addUnsaved(state->content);
    state->content.swap(content);
    seen_ = status;
    return true;
  }

  QXLog& log_;
  const std::string fileName_;
  std::mutex file_;  // one at a time reads or writes the file
  std::string path_;
  std::optional<platform::FileStatus> seen_;  // the file whose content is in `content`
  bool failing_ = false;                      // the last save did
  Guarded<State> state_;
  const Content& content_ = state_.read()->content;
};

}  // namespace Quellex
