#pragma once

#include <array>
#include <cstdint>

// The numbers that turn learnt counts into points. They were fitted with bench/accuracy on
// real mail; docs/scoring.md says how. Change them only with that program's table.
namespace Quellex::calibration {

// Added to both counts of a word or a rule before they are compared.
inline constexpr double kUnseen = 0.13;
// Items with odds below the first number, either way, say nothing; none is surer than the second.
inline constexpr double kLeastOdds = 9;
inline constexpr double kHighestOdds = 999;
// Every group is judged as if it had so many more items that say nothing: one word alone may be chance.
inline constexpr double kSilentItems = 2;

// Points for each unit of a group's log-odds, in the order of EvidenceGroup.
inline constexpr std::array<double, 8> kPointsPerLogOdds = {7, 3.5, 6, 7, 5, 4, 8, 4.5};

// What a spammer can copy from wanted mail gives no more points than these for "wanted".
inline constexpr double kMostForCopies = 20;

// What the words, phrases and links of unknown wanted mail give together for "spam" is seldom more.
inline constexpr double kMostOfUnknown = 40;

// Of a message's phrases, so large a part that only spam has had makes it look like sorted spam, and the
// second number makes it a copy.
inline constexpr double kPartOfLikeness = 0.3;
inline constexpr double kPartOfCopy = 0.5;

// Up to so many points every piece of what was learnt counts in full. Beyond it, the rest counts
// less and less and never reaches the second number: who wants to be very sure still finds a
// threshold above 90 that makes a difference.
inline constexpr double kFullPoints = 40;
inline constexpr double kMostPoints = 49;

// What the engine learnt alone counts at most as this part of what a person taught.
inline constexpr double kOwnPart = 0.3;

// When the engine's own counts exceed this part of what a person taught, they are halved. It lies well above
// `kOwnPart`, so what it learnt lately always fills that.
inline constexpr double kMostOwn = 0.6;

// What is in a larger part of all spam than this, outside its text, is no sign of spam.
inline constexpr double kPartOfReceiver = 0.9;

// What hands mail on is known by so many words of the header, where senders count twice: fewer may agree by
// chance.
inline constexpr int kWordsOfWay = 4;
// What it adds changes from mail to mail, so a word may be its own that so large a part of its spams had.
inline constexpr double kPartOfWay = 0.25;
// A word counts there when so many times more spam than wanted mail had it. Where more wanted mail was
// sorted, fewer do.
inline constexpr double kOddsOfWay = 4;
// By up to so many spams nobody is taken for a spammer, who hands nothing on.
inline constexpr double kFewSpams = 10;

// Spam has words of its own. So a message's words may be so many times commoner in spam than in wanted mail
// before their language seems to be the reason. Wanted mail must have had so many of them, and so large a
// part, to tell that: any two languages share some words, and of a language in which little was sorted only
// spam's own may be known.
inline constexpr double kOddsOfSubject = 1.25;
inline constexpr double kWordsOfLanguage = 8;
inline constexpr double kPartOfLanguage = 0.1;

// From so many messages of each kind on, what is learnt counts in full; before, rules whose points
// are guesses make up for the rest.
inline constexpr int32_t kMessagesToBeSure = 50;

}  // namespace Quellex::calibration
