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
  // Adds the selectors of a rule, as they stand in front of its "{". Each counts for every tag that holds all
  // its words, whether as a name, a class or a value.
  void add(std::string_view selectors);
  bool empty() const { return selectors_.empty(); }
  // What the selectors say of a tag. It is given by its name and its attributes, without punctuation.
  html_turn of(std::string_view tag) const;

 private:
  struct Selector {
    std::vector<std::string> words;    // of the element
    std::vector<std::string> outside;  // of the outermost element that has to stand around it
  };
  std::vector<Selector> selectors_;
};

}  // namespace Quellex
