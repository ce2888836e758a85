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
  plain,         // any other mail without HTML
  html,          // any other mail with HTML
  draft,         // no server has written into it, such as a letter from the folder of sent mail
};

// All that the learning stores want to know of a message.
struct LearntMessage {
  LessonKey lesson = kNoLesson;  // a store learns it only once; without a key, each time
  WordSet words;
  std::vector<int32_t> ruleIds;   // rules that hit, but for some about the reader's provider
  std::string fingerprint;        // of the text that it shows
  std::string linkedFingerprint;  // of that text and of where its links lead; empty without links
  std::string fuzzyFingerprint;   // of its words alone; empty when they are too few
  MailSort sort = MailSort::conversation;
  std::string from;  // in lower case
  std::string list;  // the mailing list that handed it on, which is among the words, too; empty without one
  std::vector<std::string> senders;
  std::vector<std::string> recipients;

  // Whether the message came through a list on which people write. Newsletters name a list, too: they are
  // told by their HTML.
  bool isOfPeopleOnList() const { return !list.empty() && sort != MailSort::html; }
};

enum class MessageKind : int32_t { spam = 1, ham = 2 };

}  // namespace Quellex
