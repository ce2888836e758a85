#pragma once

#include "engine/message/checks/hearing.h"

// The checks by what the engine has learnt.
namespace Quellex {

// How much the word history is to be believed about this message, from 0 to 1. So far it takes over
// from the rules whose points are guesses.
double surenessOf(const Hearing& hearing);

void checkHistories(Hearing& hearing);
// Judges by the words that came with the rules, as far as the user's own history is not believed yet.
void checkGlobalWords(Hearing& hearing);
void checkMessageOffset(Hearing& hearing);
// Comes last, for it compares with what the others found.
void checkAddressHistory(Hearing& hearing);

}  // namespace Quellex
