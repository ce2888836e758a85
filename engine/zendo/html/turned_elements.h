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
  // The selectors of a rule, as they stand in front of its "{". Names of tags, classes and ids count. What
  // else a selector asks for is taken as given.
  void add(std::string_view selectors);
  bool empty() const { return selectors_.empty(); }
  html_turn of(std::string_view name, std::string_view classes = {}, std::string_view id = {}) const;

 private:
  struct Selector {
    std::vector<std::string> names;    // of the element, such as " p ", " .x " and " #y "
    std::vector<std::string> outside;  // of the outermost that has to stand around it
  };
  std::vector<Selector> selectors_;
};

}  // namespace Quellex
