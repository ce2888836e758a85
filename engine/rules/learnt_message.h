#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "engine/rules/taken_lessons.h"
#include "engine/rules/word_set.h"

namespace Quellex {

// Wanted mail of one sort says little about that of another: receipts are not written like letters.
enum class MailSort : uint8_t {
  conversation,  // an answer, or sent to a list on which people write to each other
  plain,         // any other without HTML
  html,
  draft,  // no server has written into it, as in the letters that a person sent
};

// All that the learning stores want to know of a message.
struct LearntMessage {
  LessonKey lesson = kNoLesson;  // a store takes it once; others as often as they come
  WordSet words;
  std::vector<int32_t> ruleIds;   // rules that hit
  std::string fingerprint;        // of the text that it shows
  std::string linkedFingerprint;  // of that and of where its links lead; empty without links
  std::string fuzzyFingerprint;   // of its words alone; empty when they are too few
  MailSort sort = MailSort::conversation;
  std::string from;  // in lower case
  std::string list;  // that handed it on; empty without one. It is among the words, too: "field:list NAME"
  std::vector<std::string> senders;
  std::vector<std::string> recipients;

  // Newsletters name a list, too, but no people write there.
  bool isOfPeopleOnList() const { return !list.empty() && sort != MailSort::html; }
};

enum class MessageKind : int32_t { spam = 1, ham = 2 };

}  // namespace Quellex
