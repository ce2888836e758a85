#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

// How strict a spam threshold is, in words.
namespace Quellex::admin {

inline constexpr int kLowestThreshold = 1;
inline constexpr int kHighestThreshold = 100;

struct StrengthPreset {
  std::string_view caption;
  int number;  // ends the button's name
  int threshold;
};

// From the strictest to the mildest, as the slider runs.
inline constexpr std::array<StrengthPreset, 4> kStrengthPresets = {
    {{"Exclusive", 4, 1}, {"Aggressive", 3, 70}, {"Moderate", 2, 80}, {"Lenient", 1, 90}}};

struct Strength {
  size_t preset;  // its place in kStrengthPresets
  std::string_view description;
};

// Nothing for a threshold that the slider can't show.
std::optional<Strength> strengthOf(int32_t threshold);

// What differs between the pages that have a threshold.
struct StrengthPage {
  std::string_view slider, arrows, buttons, description;  // names of the controls
  std::string_view arrowTitle;                            // of the message when an arrow finds no number
  // Whether an arrow rounds the box's number before it compares it with the end of the range.
  bool roundsDown = false;
  bool roundsUp = false;
};

enum class Arrow { down, up };

// The box's text after a click on an arrow. Nothing when it holds no number, or one beyond 16 bits.
std::optional<std::string> stepThreshold(const StrengthPage& page, Arrow arrow, std::string_view text);

}  // namespace Quellex::admin
