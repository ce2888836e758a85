/*
 * Runs PCRE2 behind QXRegex. compile() turns pattern and flags into a Compiled that copies share,
 * and searches go through Compiled::match(), which tries machine code first and falls back to the
 * interpreter when the JIT stack is too small. Offsets lie in a Matcher that belongs to the
 * thread, not to the expression, so they must be used before the same thread matches again.
 * Counting, replacing, splitting and matchAll() are visitors of eachMatch(), which alone decides
 * where the next search begins.
 */
#include "engine/base/regex.h"

#include <algorithm>
#include <mutex>

// Has to precede the include: the header maps its generic names to the 8-bit functions by it.
#define PCRE2_CODE_UNIT_WIDTH 8
#include <pcre2.h>

namespace Quellex {
namespace {

template <auto Free>
struct Release {
  template <typename T>
  void operator()(T* object) const {
    Free(object);
  }
};
using CompileContext = std::unique_ptr<pcre2_compile_context, Release<pcre2_compile_context_free>>;
using Code = std::unique_ptr<pcre2_code, Release<pcre2_code_free>>;
using MatchData = std::unique_ptr<pcre2_match_data, Release<pcre2_match_data_free>>;
using MatchContext = std::unique_ptr<pcre2_match_context, Release<pcre2_match_context_free>>;
using JitStack = std::unique_ptr<pcre2_jit_stack, Release<pcre2_jit_stack_free>>;

constexpr std::uint32_t maxSubstrings = 100;  // the whole match and 99 groups
constexpr std::size_t jitStackStart = 32 << 10;
constexpr std::size_t jitStackLimit = 1 << 20;
constexpr std::uint32_t heapLimitKiB = 64 << 10;  // of a match without JIT

// Asks for the library's limit as a number, because match() sets a limit every time and a 0 passed
// on would be a limit of no steps.
std::uint32_t defaultMatchLimit() {
  std::uint32_t limit = 0;
  pcre2_config(PCRE2_CONFIG_MATCHLIMIT, &limit);
  return limit;
}

// What one thread needs to match with any expression. Made once, so that a match
// allocates nothing.
struct Matcher {
  MatchData data{pcre2_match_data_create(maxSubstrings, nullptr)};
  MatchContext context{pcre2_match_context_create(nullptr)};
  JitStack stack{pcre2_jit_stack_create(jitStackStart, jitStackLimit, nullptr)};

  Matcher() {
    if (!data || !context || !stack) throw std::bad_alloc();
    // Without a callback the last argument is the stack itself. Two matches must not use one stack
    // at the same time, which is why it belongs to a thread.
    pcre2_jit_stack_assign(context.get(), nullptr, stack.get());
    pcre2_set_heap_limit(context.get(), heapLimitKiB);
  }
};

pcre2_code* compilePattern(const std::string& pattern, std::uint32_t options) {
  static const CompileContext context = [] {
    CompileContext made(pcre2_compile_context_create(nullptr));
    pcre2_set_compile_extra_options(made.get(), PCRE2_EXTRA_BAD_ESCAPE_IS_LITERAL);
    // Fixed here because the default depends on how the library was built; it decides what "."
    // leaves out and where "^" and "$" see a line.
    pcre2_set_newline(made.get(), PCRE2_NEWLINE_LF);
    return made;
  }();
  // PCRE2 requires both places for the error, but callers learn only that the result is null.
  int error;
  PCRE2_SIZE errorOffset;
  // A text is bytes, whatever a pattern says in front.
  return pcre2_compile(reinterpret_cast<PCRE2_SPTR>(pattern.data()), pattern.size(),
                       options | PCRE2_NEVER_UTF, &error, &errorOffset, context.get());
}

}  // namespace

class QXRegex::Compiled {
 public:
  Compiled(Code code, std::uint32_t matchLimit)
      : code_(std::move(code)), matchLimit_(matchLimit != 0 ? matchLimit : defaultMatchLimit()) {
    pcre2_pattern_info(code_.get(), PCRE2_INFO_CAPTURECOUNT, &groups_);
  }

  std::size_t groups() const { return groups_; }

  // PCRE's result: the number of substrings recorded, 0 when there were too many for the
  // room, negative without a match. `offsets` gets their starts and ends, which stay until
  // this thread's next match.
  int match(std::string_view text, std::size_t offset, const PCRE2_SIZE*& offsets) const {
    // The constructor runs at a thread's first match and may throw std::bad_alloc. The const
    // covers the pointers alone; PCRE2 still writes to what they point to.
    thread_local const Matcher matcher;
    offsets = pcre2_get_ovector_pointer(matcher.data.get());
    // Set before each match, as the context serves all expressions of the thread and would
    // otherwise keep the limit of the one before.
    pcre2_set_match_limit(matcher.context.get(), matchLimit_);

    // Many expressions are loaded and never tried, hence not before the first match.
    std::call_once(jitOnce_, [this] { hasJit_ = pcre2_jit_compile(code_.get(), PCRE2_JIT_COMPLETE) == 0; });
    if (hasJit_) {
      // Unlike pcre2_match(), this does not check its arguments, so the offset must not exceed the
      // text's size. find() tests that, and the loop in eachMatch() ensures it.
      const int result = pcre2_jit_match(code_.get(), reinterpret_cast<PCRE2_SPTR>(text.data()), text.size(),
                                         offset, 0, matcher.data.get(), matcher.context.get());
      // Other errors are final. Trying again after the match limit would only spend the steps
      // twice.
      if (result != PCRE2_ERROR_JIT_STACKLIMIT) return result;
    }
    return matchWithoutJit(text, offset, matcher);
  }

 private:
  // Slower, but with more room for going back. It has match data of its own because that
  // keeps the memory which the deepest match took.
  int matchWithoutJit(std::string_view text, std::size_t offset, const Matcher& matcher) const {
    const MatchData data(pcre2_match_data_create(maxSubstrings, nullptr));
    if (!data) return PCRE2_ERROR_NOMEMORY;
    // Without PCRE2_NO_JIT this call would take the machine code again and hit the same stack
    // limit.
    const int result = pcre2_match(code_.get(), reinterpret_cast<PCRE2_SPTR>(text.data()), text.size(),
                                   offset, PCRE2_NO_JIT, data.get(), matcher.context.get());
    if (result >= 0) {
      // The caller's pointer refers to the thread's match data, so the offsets must get there. A
      // result of 0 is copied too, since the first 100 pairs are filled even then.
      std::copy_n(pcre2_get_ovector_pointer(data.get()), 2 * maxSubstrings,
                  pcre2_get_ovector_pointer(matcher.data.get()));
    }
    return result;
  }

  const Code code_;
  const std::uint32_t matchLimit_;
  std::uint32_t groups_ = 0;
  mutable std::once_flag jitOnce_;
  mutable bool hasJit_ = false;
};

bool QXRegex::compile(std::string_view pattern, std::string_view flags, std::uint32_t matchLimit) {
  const auto has = [flags](char flag) { return flags.find(flag) != std::string_view::npos; };
  std::uint32_t options = 0;
  if (has('i')) options |= PCRE2_CASELESS;
  if (has('m')) options |= PCRE2_MULTILINE;
  if (has('s')) options |= PCRE2_DOTALL;

  std::string rewritten(pattern);
  if (has('s')) {
    // A backslash and an "n" as they stand in the pattern, not a line feed. "a(.|\n)b(.|\n)(c)"
    // becomes "a.b.(c)", so "(c)" is group 1 instead of 3.
    constexpr std::string_view anything = "(.|\\n)";
    for (std::size_t at = 0; (at = rewritten.find(anything, at)) != std::string::npos; at++) {
      rewritten.replace(at, anything.size(), ".");
    }
  }

  Code code(compilePattern(rewritten, options));
  // A failure drops the former expression as well. Copies made earlier hold their own share and go
  // on matching.
  compiled_ = code ? std::make_shared<const Compiled>(std::move(code), matchLimit) : nullptr;
  return compiled_ != nullptr;
}

bool QXRegex::matches(std::string_view text) const {
  const PCRE2_SIZE* offsets;
  // A result of 0 means a match with more groups than there is room for, and it counts here,
  // unlike in find().
  return compiled_ && !text.empty() && compiled_->match(text, 0, offsets) >= 0;
}

std::optional<QXRegex::Match> QXRegex::find(std::string_view text, std::size_t offset) const {
  const PCRE2_SIZE* offsets;
  // An offset equal to the size is allowed, as "$" can match there.
  if (!compiled_ || text.empty() || offset > text.size()) return {};
  if (compiled_->match(text, offset, offsets) <= 0) return {};
  return Match{offsets[0], offsets[1]};
}

QXRegex::Outcome QXRegex::capture(std::string_view text, std::vector<std::string_view>& groups) const {
  groups.clear();
  if (!compiled_ || text.empty()) return Outcome::noMatch;
  const PCRE2_SIZE* offsets;
  const int substrings = compiled_->match(text, 0, offsets);
  if (substrings == PCRE2_ERROR_NOMATCH) return Outcome::noMatch;
  if (substrings <= 0) return substrings == 0 ? Outcome::tooManyGroups : Outcome::beyondLimit;
  for (int i = 0; i < substrings; i++) {
    const std::size_t start = offsets[2 * i], end = offsets[2 * i + 1];
    // A group that took no part has PCRE2_UNSET at both ends, so start < end fails and the view is
    // empty. A group that matched nothing looks the same and does not point into the text.
    groups.push_back(start < end ? text.substr(start, end - start) : std::string_view());
  }
  return Outcome::match;
}

// Calls `visit` with the offsets and the number of substrings of one match after the
// other, until it returns false.
template <typename Visit>
void QXRegex::eachMatch(std::string_view text, Visit visit) const {
  if (!compiled_) return;
  std::size_t offset = 0;
  while (offset < text.size()) {
    const PCRE2_SIZE* offsets;
    const int substrings = compiled_->match(text, offset, offsets);
    // Limits and errors end the walk like the lack of a match, so the visitor keeps what it got
    // until then.
    if (substrings <= 0) return;
    const std::size_t end = offsets[1];
    // An empty match would be found again at the same place forever. "x*" in "axxb" matches at 0,
    // from 1 to 3 and at 3; then the offset is 4, the size, and the loop ends.
    offset = end > offsets[0] ? end : end + 1;
    if (!visit(offsets, static_cast<std::size_t>(substrings))) return;
  }
}

int QXRegex::countMatches(std::string_view text) const {
  int count = 0;
  eachMatch(text, [&](const std::size_t*, std::size_t) { return ++count > 0; });
  return count;
}

std::string QXRegex::replaceAll(std::string_view text, std::string_view replacement, int maxCount) const {
  std::string result;
  std::size_t done = 0;
  int count = 0;
  eachMatch(text, [&](const std::size_t* offsets, std::size_t) {
    // Copies from the end of the last match, not from the search offset, so the byte skipped after
    // an empty match is kept.
    result += text.substr(done, offsets[0] - done);
    result += replacement;
    done = offsets[1];
    // Tested after replacing: with a maximum of 0 the count is 1 by then, and the walk stops.
    return ++count < maxCount || maxCount == -1;
  });
  result += text.substr(done);
  return result;
}

void QXRegex::split(std::string_view text, std::vector<std::string>& out, bool skipEmpty) const {
  // Without this test a faulty expression, which visits nothing, would let the last add() append
  // the whole text.
  if (!compiled_ || text.empty()) return;
  const auto add = [&](std::string_view piece) {
    if (!piece.empty() || !skipEmpty) out.emplace_back(piece);
  };
  std::size_t done = 0;
  eachMatch(text, [&](const std::size_t* offsets, std::size_t) {
    add(text.substr(done, offsets[0] - done));
    done = offsets[1];
    return true;
  });
  add(text.substr(done));
}

int QXRegex::matchAll(std::string_view text, std::vector<std::vector<std::string>>& out) const {
  out.clear();
  eachMatch(text, [&](const std::size_t* offsets, std::size_t substrings) {
    // PCRE's number ends at the last group that took part, so the row is sized by the pattern
    // instead. "(a)|(b)" matching "a" reports 2 substrings, but the row has 3 entries, the last
    // one empty.
    std::vector<std::string>& entry = out.emplace_back(compiled_->groups() + 1);
    for (std::size_t i = 0; i < substrings; i++) {
      const std::size_t start = offsets[2 * i];
      if (start != PCRE2_UNSET) entry[i] = text.substr(start, offsets[2 * i + 1] - start);
    }
    return true;
  });
  return static_cast<int>(out.size());
}

}  // namespace Quellex
