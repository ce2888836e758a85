/*
 * Brings both kinds of digest to their end. The plain metric has hashed its tokens as they came
 * and is only finalised here. The window metric stores its words instead, since the longest is
 * known only at the end, and then feeds the chosen run through a fresh plain metric.
 */
#include "engine/zendo/digest/metrics.h"

#include <algorithm>

#include "engine/base/text.h"
#include "engine/zendo/text/feature_types.h"

namespace Quellex {

fl_metric_result fl_metric::finish() {
  // The counts decide: with nothing counted, the digest stays empty instead of being the hash of
  // an empty text.
  if (fl_is_stat_empty(stat_)) return {};
  const MD5Digest digest = md5Final(md5_);
  return {hexFromBytes({reinterpret_cast<const char*>(digest.data()), digest.size()}), stat_,
          fl_stat_quality(stat_)};
}

void fl_window_metric::add(const fl_token& word) {
  // Offsets stay right when texts_ grows and moves, which views into it would not.
  words_.push_back(
      {static_cast<uint32_t>(texts_.size()), static_cast<uint32_t>(word.text.size()), word.weight});
  texts_ += word.text;
}

fl_metric_result fl_window_metric::finish() const {
  constexpr int kFewestWords = 7;
  const auto count = static_cast<int>(words_.size());
  if (count < kFewestWords) return {};

  // The middle three fifths are searched.
  const double tenth = count / 10.0;
  const int centre = count / 2 + 1;
  // For 100 words the centre is 51, low is 20 and high, itself left out, is 80.
  const int low = tenth < 1 ? 1 : static_cast<int>(centre - 3 * tenth - 1);
  const int high = tenth < 1 ? count - 1 : static_cast<int>(centre + 3 * tenth - 1);
  int longest = low;
  for (int i = low + 1; i < high; ++i) {
    const uint32_t length = words_[longest].length;
    // Among equal lengths the choice moves on only within the first tenth, from 20 to 30 for 100
    // words.
    if (words_[i].length > length || (words_[i].length == length && longest - low < tenth)) longest = i;
  }

  const int half = tenth < 2 ? 2 : tenth < 5 ? static_cast<int>(tenth) : 5 * static_cast<int>(tenth / 5);
  // The run is 2 * half words: from the longest on when that is near low, from half before it when
  // there is room behind, or else ending with it.
  const int start = longest - low < half    ? longest
                    : high - longest > half ? longest - half
                                            : longest - 2 * half + 1;
  fl_metric run;
  for (int i = std::max(start, 0); i < std::min(start + 2 * half, count); ++i) {
    const Word& word = words_[i];
    run.add({FL_BODY, FL_SCANNER_TOKEN, ZENDO_WORD, std::string_view(texts_).substr(word.offset, word.length),
             word.weight});
  }
  return run.finish();
}

}  // namespace Quellex
