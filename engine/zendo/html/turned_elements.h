// The elements whose letters a style sheet shows from right to left, whatever they are. Spam disguises words
// so, and honest pages count stars.
#pragma once

#include <cstddef>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "engine/zendo/html/html_page.h"

namespace Quellex {

class TurnedElements {
 public:
  // The selectors of a rule, as they stand in front of its "{", and what it says: that letters of all kinds
  // have one direction, and that it is from right to left. Only both together turn them.
  void add(std::string_view selectors, bool overrides, bool isRightToLeft);
  size_t size() const { return selectors_.size(); }
  // What the rules say about the element with this name and these attributes.
  html_turn of(std::string_view name, const std::map<std::string, std::string>& attributes = {}) const;

 private:
  // What an element has to be, such as " p ", " .x " or " [lang=he] ".
  using Traits = std::vector<std::string>;
  struct Selector {
    Traits own;
    Traits around;  // of an element around it
    bool overrides = true, isRightToLeft = true;
  };

  static std::optional<Selector> read(std::string_view text);

  std::vector<Selector> selectors_;
};

}  // namespace Quellex
