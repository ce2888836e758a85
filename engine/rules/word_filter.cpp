#include "engine/rules/word_filter.h"

#include <algorithm>
#include <map>
#include <string>

#include "engine/base/text.h"
#include "engine/rules/rule.h"

namespace Quellex {

void RuleWordFilter::build(const std::vector<std::unique_ptr<QXRule>>& rules) {
  *this = {};
  std::map<std::string, uint32_t> numbers;
  for (const auto& rule : rules) {
    const auto position = static_cast<uint32_t>(rule->position);
    if (!rule->word.empty()) continue;  // the word matcher finds it
    if (rule->requiredWords.empty()) {
      withoutWords_.push_back(position);
      continue;
    }
    Need need{position, rule->type == RuleType::body, {}};
    for (const auto& words : rule->requiredWords) {
      WordGroup group;
      for (const auto& word : words) {
        group.push_back(numbers.try_emplace(word, static_cast<uint32_t>(numbers.size())).first->second);
      }
      need.groups.push_back(std::move(group));
    }
    needs_.push_back(std::move(need));
  }
  askedBy_.resize(numbers.size());
  for (uint32_t i = 0; i < needs_.size(); ++i) {
    for (const uint32_t word : needs_[i].groups.front()) askedBy_[word].push_back(i);
  }

  pieces_.resize(numbers.size());
  size_t letters = 0;
  for (const auto& [word, number] : numbers) {
    letters += word.size();
    for (const char c : word) {
      uint8_t& column = column_[static_cast<uint8_t>(c)];
      if (!column) column = static_cast<uint8_t>(columns_++);
    }
  }
  for (char c = 'a'; c <= 'z'; ++c) {
    column_[static_cast<uint8_t>(upperCase(c))] = column_[static_cast<uint8_t>(c)];
  }
  next_.reserve((letters + 1) * columns_);
  next_.assign(columns_, 0);
  ends_.resize(1);
  for (const auto& [word, number] : numbers) addWord(word, number);
  link();
}

void RuleWordFilter::addWord(std::string_view word, uint32_t number) {
  constexpr std::string_view kGap = "\\s";
  std::vector<std::string> pieces;
  for (size_t gap; (gap = word.find(kGap)) != word.npos && gap + kGap.size() < word.size();) {
    if (gap > 0 || pieces.empty()) pieces.emplace_back(word.substr(0, gap));
    word.remove_prefix(gap + kGap.size());
  }
  pieces.emplace_back(word);
  const auto longest = std::ranges::max_element(pieces, {}, &std::string::size);
  pieces_[number] = {{std::make_reverse_iterator(longest), pieces.rend()}, {longest + 1, pieces.end()}};
  word = *longest;

  longestWord_ = std::max(longestWord_, word.size());
  uint32_t state = 0;
  for (const char c : word) {
    const size_t step = state * columns_ + column_[static_cast<uint8_t>(c)];
    if (!next_[step]) {
      next_[step] = static_cast<uint32_t>(ends_.size());
      ends_.emplace_back();
      next_.resize(next_.size() + columns_, 0);
    }
    state = next_[step];
  }
  ends_[state].push_back({number, word.size()});
}

void RuleWordFilter::link() {
  // Breadth first: the state for the text without its first byte is complete before the
  // states that need it.
  std::vector<uint32_t> order = {0};
  std::vector<uint32_t> shorter(ends_.size(), 0);
  for (size_t i = 0; i < order.size(); ++i) {
    const uint32_t state = order[i];
    for (uint32_t column = 1; column < columns_; ++column) {
      uint32_t& step = next_[state * columns_ + column];
      const uint32_t fallback = state ? next_[shorter[state] * columns_ + column] : 0;
      if (!step) {
        step = fallback;
        continue;
      }
      shorter[step] = fallback;
      ends_[step].insert(ends_[step].end(), ends_[fallback].begin(), ends_[fallback].end());
      order.push_back(step);
    }
  }
  for (uint32_t& step : next_) {
    if (!ends_[step].empty()) step |= kWordEnds;
  }
}

void RuleWordFilter::scan(std::string_view text, Seen& seen) const {
  if (askedBy_.empty()) return;
  seen.marks_.resize(askedBy_.size());
  // Every step waits for the one before, so a long text is read at several places at once.
  constexpr size_t kLanes = 4;
  if (text.size() < 2 * kLanes * longestWord_) return scanInLanes<1>(text, 0, seen);
  scanInLanes<kLanes>(text, (text.size() - longestWord_) / kLanes, seen);
}

// The lanes begin `distance` apart, and the last one ends with the text. They must overlap by a word.
template <size_t Lanes>
void RuleWordFilter::scanInLanes(std::string_view text, size_t distance, Seen& seen) const {
  constexpr size_t kStretch = 128;
  const size_t length = text.size() - (Lanes - 1) * distance;
  std::array<uint32_t, Lanes> states{};
  for (size_t at = 0; at < length;) {
    // Word ends are noted without a branch, for the processor can't foresee them.
    std::array<uint32_t, Lanes * kStretch> withWords;
    std::array<size_t, Lanes * kStretch> places;
    size_t count = 0;
    for (const size_t end = std::min(at + kStretch, length); at < end; ++at) {
#pragma GCC unroll 4
      for (size_t lane = 0; lane < Lanes; ++lane) {
        places[count] = lane * distance + at;
        const auto byte = static_cast<uint8_t>(text[lane * distance + at]);
        const uint32_t step = next_[states[lane] * columns_ + column_[byte]];
        withWords[count] = states[lane] = step & ~kWordEnds;
        count += (step & kWordEnds) != 0;
      }
    }
    for (size_t i = 0; i < count; ++i) noteWords(withWords[i], text, places[i] + 1, seen);
  }
}

void RuleWordFilter::noteWords(uint32_t state, std::string_view text, size_t end, Seen& seen) const {
  for (const WordEnd& word : ends_[state]) {
    if (!seen.marks_[word.number] &&
        pieces_[word.number].surround(text.substr(0, end - word.length), text.substr(end)))
      seen.add(word.number);
  }
}

bool RuleWordFilter::Pieces::surround(std::string_view textBefore, std::string_view textBehind) const {
  for (const std::string& piece : before) {
    if (textBefore.empty() || !isSpace(textBefore.back())) return false;
    while (!textBefore.empty() && isSpace(textBefore.back())) textBefore.remove_suffix(1);
    if (textBefore.size() < piece.size() ||
        !equalNoCase(textBefore.substr(textBefore.size() - piece.size()), piece))
      return false;
    textBefore.remove_suffix(piece.size());
  }
  for (const std::string& piece : behind) {
    if (textBehind.empty() || !isSpace(textBehind.front())) return false;
    while (!textBehind.empty() && isSpace(textBehind.front())) textBehind.remove_prefix(1);
    if (!startsWithNoCase(textBehind, piece)) return false;
    textBehind.remove_prefix(piece.size());
  }
  return true;
}

bool RuleWordFilter::isMet(const Need& need, const Seen& seen) {
  return std::ranges::all_of(need.groups, [&](const WordGroup& group) {
    return std::ranges::any_of(group, [&](uint32_t word) { return seen.has(word); });
  });
}

std::vector<uint32_t> RuleWordFilter::select(const Seen& headers, const Seen& body) const {
  std::vector<uint32_t> rules = withoutWords_;
  for (const Seen* seen : {&headers, &body}) {
    for (const uint32_t word : seen->words_) {
      for (const uint32_t asking : askedBy_[word]) {
        const Need& need = needs_[asking];
        if (need.inBody == (seen == &body) && isMet(need, *seen)) rules.push_back(need.rule);
      }
    }
  }
  std::ranges::sort(rules);
  rules.erase(std::unique(rules.begin(), rules.end()), rules.end());
  return rules;
}

}  // namespace Quellex
