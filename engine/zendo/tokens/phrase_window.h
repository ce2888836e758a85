// The last words of a run of words, and the phrases that they make.
#pragma once

#include <cstddef>
#include <string>
#include <string_view>
#include <vector>

#include "engine/base/limit.h"

namespace Quellex {

class PhraseWindow {
 public:
  // Phrases of min to max words; a max below 2 only counts the words of a run.
  void configure(int min, int max);

  // Adds a word and calls emit(phrase, words) for each phrase it completes. Every
  // sequence of min to max words comes once; with a min above 2 some shorter ones
  // come too.
  template <typename Emit>
  void add(std::string_view word, Emit emit) {
    ++wordsInRun_;
    if (max_ < 2) return;
    while (!ends_.empty() && text_.size() + word.size() + 1 >= kRoom) dropFirst(emit);
    if (!ends_.empty()) text_ += ' ';
    text_ += word;
    ends_.push_back(text_.size());
    if (ends_.size() >= min_) emit(std::string_view(text_), ends_.size());
    if (ends_.size() == max_) dropFirst(emit);
  }

  // Ends the run. True when it held words.
  template <typename Emit>
  bool end(Emit emit) {
    bool had = wordsInRun_ > 0;
    while (max_ >= 2 && ends_.size() >= min_) dropFirst(emit);
    clear();
    return had;
  }
  void clear() {
    text_.clear();
    ends_.clear();
    wordsInRun_ = 0;
  }
  bool empty() const { return wordsInRun_ == 0; }

 private:
  static constexpr size_t kRoom = usualOrSmall(1024, 64);

  // Drops the first word, and emits the phrases that start with the next one. While the first was there, only
  // phrases that start with it came.
  template <typename Emit>
  void dropFirst(Emit emit) {
    removeFirst();
    for (size_t words = 2; words <= ends_.size(); ++words)
      emit(std::string_view(text_).substr(0, ends_[words - 1]), words);
  }
  void removeFirst();

  std::string text_;          // the words, joined by blanks
  std::vector<size_t> ends_;  // where each of them ends
  size_t min_ = 2;
  size_t max_ = 0;
  size_t wordsInRun_ = 0;
};

}  // namespace Quellex
