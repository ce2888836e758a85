/*
 * Keeps phrases in a map from a normalised text to a packed record and writes them back as rule
 * lines. The parser calls back for each line of a file, and a version line decides whether the
 * phrase lines behind it count. Adding and removing build the key in the same way, so both meet
 * the same entry. Files must be read in order, as later lines replace or erase earlier entries.
 */
#include "engine/message/content/phrase_list.h"

#include <algorithm>

#include "engine/base/text.h"
#include "engine/kalto/lexemes/ip_import.h"
#include "engine/kalto/phrases/phrase_index.h"
#include "engine/zendo/text/utf8.h"

namespace Quellex {
namespace {

enum Field { kText = 2, kClass, kScore, kRuleId, kCaseFlag };

}  // namespace

std::string lowerCaseOf(std::string_view text) {
  // Lower case can take another number of bytes than the original: the call without a buffer only
  // measures, and the second one's result sets the length.
  std::string lower(zendo_utf8_strdown(text, nullptr, 0), '\0');
  lower.resize(zendo_utf8_strdown(text, lower.data(), lower.size()));
  return lower;
}

std::string phraseKeyOf(std::string_view text) {
  if (ip_is_range_text(text)) return std::string(trimmed(text));
  std::string words;
  for (const std::string_view word : split_phrase(text)) {
    if (word.size() > 1) words.append(words.empty() ? "" : " ").append(word);
  }
  return lowerCaseOf(words);
}

void PhraseList::read(std::string_view lines, bool isCustom) {
  isCustom_ = isCustom;
  // A version range left over from the file before must not hide the lines of this one.
  isVersionInRange_ = true;
  parse_rule_lines(lines, *this);
}

void PhraseList::line(const RuleLine& line) {
  if (line.is("phrasever", 4)) {
    isVersionInRange_ = engineVersion_ >= versionToInt(trimmed(line.field(2))) &&
                        engineVersion_ <= versionToInt(trimmed(line.field(3)));
  } else if (line.is("phrases", 6) && isVersionInRange_) {
    if (line.adds()) addPhrase(line);
    if (line.removes()) removePhrase(line);
  }
}

void PhraseList::addPhrase(const RuleLine& line) {
  std::string key = phraseKeyOf(line.field(kText)), word(trimmed(line.field(kClass)));
  toUpper(word);
  // Cut to its two bytes, a higher id would name another rule.
  const int32_t rule = line.number(kRuleId) > UINT16_MAX ? 0 : std::max(line.number(kRuleId), 0);
  // Seven bits of score and the case flag share one byte: 100 with the flag gives 0x64 | 0x80 =
  // 0xE4.
  const int32_t last = std::clamp(line.number(kScore), 0, 0x7F) | (line.number(kCaseFlag) ? 0x80 : 0);
  zendo_trust_class record;
  if (key.empty() ||
      !zendo_parse_trust_class(word + formatString(",%x,%x,%x", rule >> 8, rule, last), record))
    return;
  entries_[std::move(key)] = {record, isCustom_};
}

void PhraseList::removePhrase(const RuleLine& line) {
  const auto known = entries_.find(phraseKeyOf(line.field(kText)));
  // The text alone isn't enough: an entry that a later line gave to another rule stays.
  if (known != entries_.end() && ruleIdOf(known->second.record) == line.number(kRuleId))
    entries_.erase(known);
}

std::string PhraseList::dumpPhrases() const {
  std::string lines;
  for (const auto& [key, entry] : entries_) {
    const std::string text = zendo_format_trust_class(entry.record);
    lines += formatString("+,phrases,%s,%s,%d,%d,%d\n", escapeField(key).c_str(),
                          text.substr(0, text.find(',')).c_str(), trustScoreOf(entry.record),
                          ruleIdOf(entry.record), entry.record[3] >> 7);
  }
  return lines;
}

}  // namespace Quellex
