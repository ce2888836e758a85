#pragma once

#include <array>
#include <cstdint>
#include <string>
#include <vector>

namespace Quellex {

// The kinds of message that rules can ask for and the option `content_type` can weigh, block or approve.
enum MessageClass { kBlankClass, kForwardClass, kReplyClass, kBounceClass, kAutoReplyClass, kMessageClasses };

// What the stores of a rule copy made of one message.
struct Findings {
  struct Phrase {
    std::string text;
    int32_t points = 0;
    bool isCustom = false;
  };

  bool phrasesRead = false;
  bool kaltoRan = false;
  std::vector<Phrase> phrases;                 // those with points and those of custom files, each once
  std::vector<int32_t> ruleIds;                // that phrases or the kalto scanner make hit
  std::array<int, kMessageClasses> classes{};  // of each that the message is of: its cnt_class; else 0
  int linkSchemes = 0;                         // how suspect its links are, 0 to 95
  std::vector<std::string> pseudoDomains;      // each once
};

}  // namespace Quellex
