#include "engine/zendo/html/turned_elements.h"

#include <algorithm>

#include "engine/base/text.h"

namespace Quellex {
namespace {

// The words that a selector asks of one element: " p ", " x ", " dir " and " rtl " for "p.x[dir='rtl']:y".
std::vector<std::string> wordsIn(std::string_view element) {
  constexpr size_t kMost = 5;
  std::vector<std::string> words;
  for (const std::string_view word : splitViews(element.substr(0, element.find(':')), ".#[]='\"^$|*"))
    if (words.size() < kMost && word.find_first_not_of("<!-") != word.npos)
      words.push_back(" " + lowered(word) + " ");
  return words;
}

}  // namespace

void TurnedElements::add(std::string_view selectors) {
  constexpr size_t kMost = 30;  // each has a bit in html_turn
  for (std::string_view selector : splitViews(selectors, ",")) {
    selector = selector.substr(0, selector.find('('));
    selector.remove_prefix(selector.find_last_of("+~") + 1);  // a neighbour in front is taken as given
    Selector read;
    for (const std::string_view element : splitViews(trimmed(selector), " \t\r\n\f>", false, true)) {
      if (read.outside.empty()) read.outside = std::move(read.words);
      read.words = wordsIn(element);
    }
    if (std::ranges::count(read.words, " bdo ") > 0) continue;  // its "dir" tells how a "bdo" is read
    if (selectors_.size() < kMost)
      selectors_.push_back(std::move(read));
    else
      selectors_.back() = {};  // it turns all elements: only spam that hides a selector has so many
  }
}

html_turn TurnedElements::of(std::string_view tag) const {
  std::string words = " " + lowered(tag) + " ";
  std::ranges::replace_if(words, isSpace, ' ');
  const auto hasAll = [&words](const std::vector<std::string>& wanted) {
    return std::ranges::all_of(wanted,
                               [&](const std::string& each) { return words.find(each) != words.npos; });
  };
  html_turn turn;
  uint32_t bit = html_turn::kAnywhere;
  for (const Selector& selector : selectors_) {
    bit <<= 1;
    if (hasAll(selector.words)) turn.turned |= selector.outside.empty() ? html_turn::kAnywhere : bit;
    if (hasAll(selector.outside)) turn.opens |= bit;
  }
  return turn;
}

}  // namespace Quellex
