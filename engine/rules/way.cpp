#include "engine/rules/way.h"

#include <set>
#include <utility>

namespace Quellex {

std::vector<Way> waysOf(const std::vector<WayWord>& header) {
  std::set<std::pair<uint16_t, double>> candidates;  // a header may have thousands of words, but few of these
  for (const WayWord& word : header) candidates.emplace(word.way, word.spams);
  std::vector<Way> ways;
  for (const auto& [id, spams] : candidates) {
    Way way{id, spams, false};
    int senders = 0, others = 0;
    for (const WayWord& word : header) {
      if (word.spams <= spams && way.mayWrite(word.way, word.spams))
        ++(word.place == WordPlace::sender ? senders : others);
    }
    way.isSender = senders > 0;
    // The same fields may come from a mail program that many use.
    if (others > 0 && 2 * senders + others >= calibration::kWordsOfWay) ways.push_back(way);
  }
  return ways;
}

}  // namespace Quellex
