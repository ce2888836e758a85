#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace Quellex {

// A regular expression in PCRE's language, over bytes. Escapes that the language
// doesn't know stand for the character itself.
//
// Any number of threads may match with one object at once, and matching allocates
// nothing but the results. Copies share the compiled expression, so they are cheap.
// compile() and assignment need the object to themselves.
//
// An expression never fails loudly: one that does not compile matches nothing, and a
// match that needs more steps or memory than its limits is no match.
//
// No expression matches in an empty text, not even one for the empty text.
class QXRegex {
 public:
  struct Match {
    std::size_t start;
    std::size_t end;  // behind the last byte
  };

  QXRegex() = default;
  // Flags: "i" for letters of either case, "m" for "^" and "$" at every line, "s" for
  // "." to match line feeds too; others mean nothing. With "s" each "(.|\n)" of the
  // pattern becomes ".", so the groups behind it count one less.
  // The match limit bounds the steps from any one start in the text; 0 is the library's.
  explicit QXRegex(std::string_view pattern, std::string_view flags = {}, std::uint32_t matchLimit = 0) {
    compile(pattern, flags, matchLimit);
  }

  // False when the pattern is faulty; the object then matches nothing.
  bool compile(std::string_view pattern, std::string_view flags = {}, std::uint32_t matchLimit = 0);
  explicit operator bool() const { return compiled_ != nullptr; }

  bool matches(std::string_view text) const;

  // The operations below count a match that sets more than 99 groups as none.

  // The first match that begins at `offset` or later; "^" and "\b" see what stands before.
  std::optional<Match> find(std::string_view text, std::size_t offset = 0) const;

  // The first match with its groups, as parts of the text: the whole match first, up to the last group
  // that took part; those before it that took none are empty.
  enum class Outcome { match, noMatch, tooManyGroups, beyondLimit };
  Outcome capture(std::string_view text, std::vector<std::string_view>& groups) const;

  // Successive matches: each search begins where the last match ended, one byte further
  // when that was empty, and none begins at the end of the text.
  int countMatches(std::string_view text) const;
  // The replacement is taken as it stands. With a maximum of 0 the first match is still
  // replaced; -1 replaces all.
  std::string replaceAll(std::string_view text, std::string_view replacement, int maxCount = -1) const;
  // Appends what lies between the matches; nothing for an empty text or expression.
  void split(std::string_view text, std::vector<std::string>& out, bool skipEmpty) const;
  // For each match the whole of it and every group, empty for a group that took no part.
  // Returns their number.
  int matchAll(std::string_view text, std::vector<std::vector<std::string>>& out) const;

 private:
  class Compiled;

  template <typename Visit>
  void eachMatch(std::string_view text, Visit visit) const;

  std::shared_ptr<const Compiled> compiled_;
};

}  // namespace Quellex
