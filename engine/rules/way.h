#pragma once

#include <cstdint>
#include <vector>

#include "engine/rules/calibration.h"
#include "engine/rules/word_set.h"

namespace Quellex {

// A word of a header by which a way may be known, for it speaks for spam.
struct WayWord {
  uint16_t way;  // by which the last spam with it came
  double spams;  // with it
  WordPlace place;
};

// Whether so much more spam than wanted mail had a word that it may be a way's own. WordTable has the odds.
inline bool speaksForSpam(double spams, double wanted, double odds) { return spams > odds * wanted; }

// What hands mail on, such as a website's form, a mailing list or the reader's own provider. It writes words
// of its own into each message.
struct Way {
  uint16_t id;
  double spams;   // with its commonest word
  bool isSender;  // it names itself among the senders, as the reader's provider never does

  // Whether a word may be its own: its last spam came this way, and it is not much rarer than the commonest.
  bool mayWrite(uint16_t lastWay, double spamsWithWord) const {
    return lastWay == id && spamsWithWord >= calibration::kPartOfWay * spams;
  }
};

// Those that a header tells by several words of their own. Who adds nothing but his name hands nothing on.
std::vector<Way> waysOf(const std::vector<WayWord>& header);

}  // namespace Quellex
