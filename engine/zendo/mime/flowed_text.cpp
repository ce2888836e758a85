/*
 * Drops the blank and line end of a line that goes on, and the quote marks in front of its
 * continuation. What is known of the current line stays in the members, so pieces may be cut
 * anywhere.
 */
#include "engine/zendo/mime/flowed_text.h"

namespace Quellex {

std::string FlowedText::join(std::string_view text) {
  constexpr std::string_view kSignature = "-- ";
  constexpr size_t kNone = kSignature.size() + 1;
  std::string joined;
  joined.reserve(text.size() + 1);
  for (const char c : text) {
    if (inQuotes_ && c == '>') {
      ++quotes_;
      if (!goesOn_) joined += c;
      continue;
    }
    if (inQuotes_) {
      inQuotes_ = false;
      if (goesOn_ && quotes_ != quotesBefore_) joined += '\n';
      // Senders put a blank in front of lines that start with one, or with a mark.
      if (goesOn_ && c == ' ') continue;
    }
    if (c == '\n') {
      // Behind exactly "-- " the count is 3 and the line ends; in "-- x " it is 4, so that one
      // goes on.
      goesOn_ = blankWaits_ && signature_ != kSignature.size();
      if (!goesOn_) {
        if (blankWaits_) joined += ' ';
        joined += c;
      }
      quotesBefore_ = quotes_;
      quotes_ = signature_ = 0;
      inQuotes_ = true;
      blankWaits_ = false;
      continue;
    }
    signature_ = signature_ < kSignature.size() && c == kSignature[signature_] ? signature_ + 1 : kNone;
    if (blankWaits_) joined += ' ';
    blankWaits_ = c == ' ';
    if (!blankWaits_) joined += c;
  }
  return joined;
}

}  // namespace Quellex
