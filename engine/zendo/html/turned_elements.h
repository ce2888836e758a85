#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "engine/zendo/html/html_page.h"

namespace Quellex {

// The elements whose letters a style sheet shows from right to left, whatever letters they are. Spam writes
// words backwards and has them turned so. Honest pages turn a row of stars, so a rule counts only for the
// elements that it names.
class TurnedElements {
 public:
  // The selectors of a rule, as they stand in front of its "{". They count for a tag that holds all their
  // words, wherever it does: nothing else is looked at.
  void add(std::string_view selectors);
  bool empty() const { return selectors_.empty(); }
  // The name of a tag and its attributes, without punctuation.
  html_turn of(std::string_view tag) const;

 private:
  struct Selector {
    std::vector<std::string> words;    // of the element
    std::vector<std::string> outside;  // of the outermost that has to stand around it
  };
  std::vector<Selector> selectors_;
};

}  // namespace Quellex
