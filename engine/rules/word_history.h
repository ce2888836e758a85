#pragma once

#include <functional>
#include <memory>
#include <span>
#include <string_view>
#include <vector>

#include "engine/rules/history.h"

namespace Quellex {

// How often each word occurred in ham and in spam.
class QXWordHistory : public QXHistory {
 public:
  explicit QXWordHistory(QXLog& log);
  ~QXWordHistory() override;

  bool init(const std::filesystem::path& directory, const std::filesystem::path& temporaryDirectory) override;
  bool train(const LearntMessage& message, MessageKind kind, int weight, int score) override;
  bool reload() override;
  bool save() override;
  void keepUp() override;
  void setMultiplier(int messages) override;
  bool isTrained(int minTraining) const override;
  MessageTotals totals() const override;

  // When there are more words than this, words seen once go first, the oldest before others.
  void setWordLimit(int32_t words);

  // The global history is a read-only file that comes with the rules.
  void setGlobalMode(bool global);

  struct WordCounts {  // in whole messages
    uint32_t word;     // its place in the set
    int32_t ham;
    int32_t spam;
  };
  struct Lookup {
    MessageTotals totals;
    std::vector<WordCounts> known;  // in the order of the set
  };

  // The counts of the set's words that the history knows, all of one moment.
  Lookup lookUp(const WordSet& words) const;

 private:
  class Body;
  std::unique_ptr<Body> body_;
};

}  // namespace Quellex
