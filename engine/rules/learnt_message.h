#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "engine/rules/word_set.h"

namespace Quellex {

// All that the learning stores want to know of a message.
struct LearntMessage {
  WordSet words;
  std::vector<int32_t> ruleIds;  // rules that hit
  std::string fingerprint;
  std::vector<std::string> senders;
  std::vector<std::string> recipients;
};

enum class MessageKind : int32_t { spam = 1, ham = 2 };

}  // namespace Quellex
