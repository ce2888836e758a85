#include "engine/zendo/html/turned_elements.h"

#include <algorithm>
#include <utility>

#include "engine/base/text.h"
#include "engine/kit/character_set.h"
#include "engine/zendo/html/html_reference.h"

namespace Quellex {
namespace {

constexpr CharacterSet kBetweenElements(" \t\r\n\f>+~");
constexpr CharacterSet kEndsTrait(" \t\r\n\f>+~.#[(:");

// All traits of an element, one behind the other.
std::string traitsOf(std::string_view element, const std::map<std::string, std::string>& attributes) {
  std::string written = " ";
  written.append(element) += ' ';
  for (const auto& [name, value] : attributes) {
    written += "[" + name + "] [" + name + "=" + value + "] ";
    const std::string_view mark = name == "class" ? "." : "#";
    if (name != "class" && name != "id") continue;
    for (const std::string_view each : splitViews(value, " \t\r\n"))
      written.append(mark).append(each.substr(0, kEndsTrait.countOut(each))) += ' ';
  }
  std::string traits;
  html_read_value(written, HtmlReading::BROWSERS_VALUE, traits);
  toLower(traits);
  return traits;
}

// A trait that a selector asks for, as it stands among all those of an element, or the part of it that has to
// be there. What is not understood gives none: then any element will do.
std::string readTrait(std::string trait) {
  std::erase_if(trait, [](char c) { return c == '"' || c == '\''; });
  const bool isKnown = isLetter(trait[0]) || trait[0] == '.' || trait[0] == '#' || trait[0] == '[';
  if (!isKnown) return {};
  const size_t equals = trait.find('=');
  const char mark = equals == trait.npos ? ' ' : trait[equals - 1];
  constexpr std::string_view kBeginsWith = "^|", kHolds = "~*$";
  if (kHolds.find(mark) != kHolds.npos) return trait.substr(equals + 1, trait.size() - equals - 2);
  if (kBeginsWith.find(mark) == kBeginsWith.npos) return " " + trait + " ";
  return trait.substr(0, equals - 1) + trait.substr(equals, trait.size() - equals - 1);
}

}  // namespace

void TurnedElements::add(std::string_view selectors, bool overrides, bool isRightToLeft) {
  constexpr size_t kMost = 20;
  for (const std::string_view text : splitViews(selectors, ",")) {
    std::optional<Selector> selector = read(text);
    if (!selector) continue;
    selector->overrides = overrides;
    selector->isRightToLeft = isRightToLeft;
    if (selectors_.size() < (overrides ? kMost : kMost / 2))
      selectors_.push_back(std::move(*selector));
    else if (overrides)
      selectors_.back() = {};  // all elements: nobody has so many but to hide one
  }
}

// A selector that concerns no text of the page, or only while the mouse points there, gives nothing.
std::optional<TurnedElements::Selector> TurnedElements::read(std::string_view text) {
  constexpr size_t kMostTraits = 5;
  constexpr std::string_view kPassing[] = {":hover", ":active", ":focus", ":before", ":after"};
  Selector selector;
  for (text = trimmed(text); !text.empty();) {
    size_t length = kBetweenElements.countIn(text);
    if (length > 0) {
      const Traits outer = std::exchange(selector.own, {});
      const bool isBeside = text.substr(0, length).find_first_of("+~") != text.npos;
      const bool isPage = outer.empty() || outer[0] == " html " || outer[0] == " body ";
      // A class says more than the name of a tag.
      if (!isBeside && !isPage && (selector.around.empty() || !isLetter(outer.back()[1])))
        selector.around = outer;
    } else {
      const char closer = text[0] == '[' ? ']' : text[0] == '(' ? ')' : '\0';
      length =
          closer ? std::min(text.find(closer), text.size() - 1) + 1 : 1 + kEndsTrait.countOut(text.substr(1));
      const std::string written = lowered(text.substr(0, length)), trait = readTrait(written);
      if (std::ranges::count(kPassing, written) > 0) return {};
      if (!trait.empty() && selector.own.size() < kMostTraits) selector.own.push_back(trait);
    }
    text.remove_prefix(length);
  }
  return selector;
}

html_turn TurnedElements::of(std::string_view name,
                             const std::map<std::string, std::string>& attributes) const {
  const std::string traits = traitsOf(name, attributes);
  constexpr size_t kLongest = 4096;  // more is there to hide one, and counts as having them all
  const auto hasAll = [&traits](const Traits& wanted) {
    const auto has = [&](const std::string& trait) { return traits.find(trait) != traits.npos; };
    return traits.size() > kLongest || std::ranges::all_of(wanted, has);
  };
  html_turn turn;
  uint64_t bit = html_turn::kAnywhere;
  for (const Selector& selector : selectors_) {
    bit <<= 1;
    const uint64_t inside = !hasAll(selector.own) ? 0 : selector.around.empty() ? html_turn::kAnywhere : bit;
    if (selector.overrides) turn.overrides |= inside;
    if (selector.isRightToLeft) turn.isRightToLeft |= inside;
    if (hasAll(selector.around)) turn.around |= bit;
  }
  return turn;
}

}  // namespace Quellex
