/*
 * Puts a spam threshold into words and moves it by one for the arrow buttons. strengthOf searches
 * a table of bands, while stepThreshold works on the text of a box and returns new text. Both give
 * an empty optional when they have no answer, so the caller has to check before using it.
 */
#include "gui/admin/model/strength.h"

#include <cmath>

#include "engine/base/text.h"
#include "gui/common/numbers.h"

namespace Quellex::admin {
namespace {

struct Band {
  int32_t upTo;
  Strength strength;
};

// The bands must stay in rising order, because the first one that reaches the threshold wins: 66
// passes 1 and 65 and lands in the band up to 79. The number that opens each Strength is an index
// into kStrengthPresets, and two bands share preset 1.
constexpr Band kBands[] = {
    {1,
     {0, "Exclusively allow email from your approved addresses.  All other email will be treated as spam."}},
    {65,
     {1,
      "Tolvane Anti-Spam is set to Very Aggressive. We do not recommend this setting because non-spam "
      "messages are very likely to be caught."}},
    {79,
     {1,
      "Tolvane Anti-Spam is set to Aggressive. Messages that are possibly spam will be filtered out, and "
      "non-spam messages are likely to be caught.  Be sure to regularly review messages that have been "
      "filtered out.  Adding addresses to your Approved Senders list will prevent them from being caught in "
      "the future."}},
    {89,
     {2,
      "Tolvane Anti-Spam is set to Moderate. Messages likely to be spam will be filtered out, which means "
      "some non-spam messages may also be caught.  Be sure to regularly review messages that have been "
      "filtered out.  Adding addresses to your Approved Senders list will prevent them from being caught in "
      "the future."}},
    {100,
     {3,
      "Tolvane Anti-Spam is set to Lenient. Most incoming email will be delivered normally. The most easily "
      "identified spam will be filtered out, but a significant amount of spam may be allowed through."}},
};

}  // namespace

std::optional<Strength> strengthOf(int32_t threshold) {
  if (threshold < kLowestThreshold) return {};
  for (const Band& band : kBands) {
    if (threshold <= band.upTo) return band.strength;
  }
  return {};
}

std::optional<std::string> stepThreshold(const StrengthPage& page, Arrow arrow, std::string_view text) {
  const bool up = arrow == Arrow::up;
  const auto real = realNumber(text);
  if (!real) return {};
  const double whole = std::nearbyint(*real);
  const bool fits = whole >= INT16_MIN && whole <= INT16_MAX;
  const bool rounds = up ? page.roundsUp : page.roundsDown;
  if (rounds && !fits) return {};

  const double compared = rounds ? whole : *real;
  // The ends are tested before `fits`, so on a page that doesn't round upwards 40000 still becomes
  // 100, while the way down gives nothing.
  if (up && compared >= kHighestThreshold) return intToString(kHighestThreshold);
  if (!up && compared <= kLowestThreshold) return intToString(kLowestThreshold);
  if (!fits) return {};
  // nearbyint takes a half to the even neighbour by default, so 12.5 counts as 12 and steps to 11
  // or 13.
  return intToString(static_cast<int32_t>(whole) + (up ? 1 : -1));
}

}  // namespace Quellex::admin
