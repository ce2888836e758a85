#pragma once

#include <cstdint>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "engine/kalto/language/ngram_profiles.h"

namespace Quellex {

// Names the language of a text, by the profiles of rule file 14. Once it is loaded any thread may ask.
class QXLanguageGuesser {
 public:
  // The lines of the file, see NgramProfiles. They are put to use by the first question: most people
  // name no languages, and never ask.
  void load(std::string lines) { lines_ = std::move(lines); }

  bool hasProfile(std::string_view code) const;

  struct Rank {
    std::string_view code;
    bool isNear;  // to the best: the text may as well be in this language
  };
  // The best first; a language with two profiles stands there twice. Nothing for a text with fewer than
  // 100 bytes of words, or in a script that no profile knows. Latin words are left out where other scripts
  // make a third of the text: they are names, then.
  std::vector<Rank> rankLanguages(std::string_view text) const;

 private:
  const NgramProfiles& profiles() const;

  mutable std::string lines_;
  mutable std::once_flag built_;
  mutable std::optional<NgramProfiles> profiles_;
};

}  // namespace Quellex
