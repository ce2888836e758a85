// Finds an address in disguise at one place of a text, and gives it its plain form.
#pragma once

#include <cstddef>
#include <string>
#include <string_view>

#include "engine/kit/character_set.h"
#include "engine/zendo/text/token.h"

namespace Quellex {

inline constexpr CharacterSet kInLabel = CharacterSet("-_").addLetters().addDigits();

struct obf_address {
  std::string text;  // as the token of a plain one would have it
  zendo_disguise index;
};

// These return how much of the text is such an address; 0 when none begins there.

// "example dot com", "www example com", "johnATexampleD0Tcom". The result is the whole host name.
size_t deobfuscate_domain(std::string_view text, bool behind_scheme, obf_address& address);
// "555.123.4567", "555 l23 4567". `looked_at`: so much of the text holds the start of no other.
size_t deobfuscate_phone(std::string_view text, obf_address& address, size_t& looked_at);

// Like suffix_known, but without those that are words too: "at", "it", "shop".
bool suffix_known_word_safe(std::string_view name);

}  // namespace Quellex
