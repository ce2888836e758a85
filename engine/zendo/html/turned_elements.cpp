#include "engine/zendo/html/turned_elements.h"

#include <algorithm>

#include "engine/base/text.h"

namespace Quellex {
namespace {

// Of "p.x[y]:z" these are " p " and " .x ".
std::vector<std::string> namesIn(std::string_view element) {
  element = element.substr(0, element.find_first_of("[:"));
  std::vector<std::string> names;
  while (!element.empty()) {
    const std::string_view name = element.substr(0, element.find_first_of(".#", 1));
    if (name != "*") names.push_back(" " + lowered(name) + " ");
    element.remove_prefix(name.size());
  }
  return names;
}

}  // namespace

void TurnedElements::add(std::string_view selectors) {
  constexpr size_t kMost = 30;  // each has a bit in html_turn
  for (std::string_view selector : splitViews(selectors, ",")) {
    selector.remove_prefix(selector.find_last_of("+~") + 1);  // in front of these stands a neighbour
    Selector read;
    for (const std::string_view element : splitViews(trimmed(selector), " \t\r\n\f>", false, true)) {
      if (read.outside.empty()) read.outside = std::move(read.names);
      read.names = namesIn(element);
    }
    if (std::ranges::count(read.names, " bdo ") > 0) continue;  // the tag says itself how it is read
    if (selectors_.size() < kMost)
      selectors_.push_back(std::move(read));
    else
      selectors_.back() = {};  // turns all elements: only who hides one selector writes so many
  }
}

html_turn TurnedElements::of(std::string_view name, std::string_view classes, std::string_view id) const {
  std::string names = " ";
  names.append(name).append(" #").append(id) += ' ';
  for (const std::string_view each : splitViews(classes, " \t\r\n\f")) names.append(".").append(each) += ' ';
  toLower(names);
  const auto hasAll = [&names](const std::vector<std::string>& wanted) {
    return std::ranges::all_of(wanted,
                               [&](const std::string& each) { return names.find(each) != names.npos; });
  };
  html_turn turn;
  uint32_t bit = html_turn::kAnywhere;
  for (const Selector& selector : selectors_) {
    bit <<= 1;
    if (hasAll(selector.names)) turn.turned |= selector.outside.empty() ? html_turn::kAnywhere : bit;
    if (hasAll(selector.outside)) turn.opens |= bit;
  }
  return turn;
}

}  // namespace Quellex
