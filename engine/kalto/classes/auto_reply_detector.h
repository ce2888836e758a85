#pragma once

#include <array>

#include "engine/kalto/classes/class_terms.h"

namespace Quellex {

// Tells what a machine wrote for a person: absence notes, challenges, confirmations and newsletters.
class AutoReplyDetector {
 public:
  void token(const cnt_token& token, cnt_state state);
  void header(int nameType, int valueType);
  void markBulk() { isBulk_ = true; }

  cnt_verdict verdict() const;
  cnt_verdict bulkVerdict() const {
    return isBulk_ ? cnt_verdict{CNT_BULK_LEGAL, 100} : cnt_verdict{CNT_BULK, 0};
  }

 private:
  struct Wording {
    int subject = 0;  // words; once the subject has ended, their share in percent
    int body = 0;     // hits
    int all() const { return subject + body; }
  };

  const Wording& of(int type) const { return wording_[type - CNT_TYPE_VACATION]; }
  int percentOfWords(int count) const;
  bool hasSignal() const { return strongSignal_ || weakSignal_ || bulkField_; }
  int score(int type, int release) const;
  int newsletterScore() const;

  std::array<Wording, CNT_TYPE_SAFELIST - CNT_TYPE_VACATION + 1> wording_{};
  int words_ = 0;
  int automaticWords_ = 0;
  bool strongSignal_ = false, weakSignal_ = false;
  bool bulkField_ = false, listField_ = false;
  bool safelistDomain_ = false;
  bool isBulk_ = false;
};

}  // namespace Quellex
