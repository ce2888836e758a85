#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <string_view>

namespace Quellex {

// A set of bytes that is asked for every character of a text.
class CharacterSet {
 public:
  constexpr explicit CharacterSet(std::string_view members) {
    for (char c : members) holds_[static_cast<uint8_t>(c)] = true;
  }
  constexpr CharacterSet& addDigits() { return addRange('0', '9'); }
  constexpr CharacterSet& addLetters() { return addRange('a', 'z').addRange('A', 'Z'); }

  constexpr bool operator()(char c) const { return holds_[static_cast<uint8_t>(c)]; }

  // How many characters at the start of the text are in the set, or are not.
  size_t countIn(std::string_view text) const { return count(text, true); }
  size_t countOut(std::string_view text) const { return count(text, false); }

 private:
  constexpr CharacterSet& addRange(char first, char last) {
    for (char c = first; c <= last; ++c) holds_[static_cast<uint8_t>(c)] = true;
    return *this;
  }
  size_t count(std::string_view text, bool in) const {
    size_t i = 0;
    while (i < text.size() && (*this)(text[i]) == in) ++i;
    return i;
  }

  std::array<bool, 256> holds_{};
};

}  // namespace Quellex
