/*
 * Walks a raw message part by part and hands each rule hit to a callback. A walk alternates
 * between a header, whose fields are matched as they are read, and a body, which is cut at the
 * innermost boundary, decoded and then matched. Both consume the same remaining text from its
 * front, so their order matters. What the header says about type and encoding decides how the body
 * behind it is treated. An attached message gets a walk of its own, one level deeper.
 */
#include "engine/kalto/scanner/message_walk.h"

#include <algorithm>
#include <vector>

#include "engine/base/base_encoding.h"
#include "engine/base/limit.h"
#include "engine/base/text.h"
#include "engine/kit/character_set.h"
#include "engine/kit/kit_log.h"
#include "engine/zendo/mime/transfer_encoding.h"

namespace Quellex {
namespace {

constexpr size_t kLongestBoundary = usualOrSmall(1001, 20);
constexpr size_t kLongestSubject = usualOrSmall(8190, 60);
constexpr size_t kLongestFrom = usualOrSmall(1022, 30);
// A message attached to one at this depth is passed over, which bounds the recursion.
constexpr int kDeepestMessage = usualOrSmall(50, 3);

constexpr CharacterSet kBlanks(" \t");
constexpr CharacterSet kLineBreaks("\r\n");
// Unlike the two sets below, this one has no quote, since a value may begin with one; like
// kEndsName it leaves out "=", so that a boundary such as "=_a" stays whole.
constexpr CharacterSet kEndsValue(" \t\r\n;");
constexpr CharacterSet kEndsName(" \t\r\n;\"");
constexpr CharacterSet kEndsWord(" \t\r\n;\"=");

// ---- Transfer encodings

enum class Encoding { none, base64, quotedPrintable };

// Stops at the first "=": of "YQ==YQ==" only "YQ" is decoded. Without a "=" the whole text is
// taken, as substr limits the length.
std::string kalto_part_base64(std::string_view text) { return base64Decode(text.substr(0, text.find('='))); }

// "_" is a blank in bodies too. Unless it is lenient, it ends at a broken escape.
std::string kalto_part_qp(std::string_view text, bool lenient) {
  const Reading reading = lenient ? Reading::LENIENT : Reading::STRICT;
  // As much room as the text has is enough, because an escape such as "=41" shrinks from three
  // characters to one. The string is cut to what was written afterwards.
  std::string decoded(text.size(), '\0');
  TextRoom output(decoded.data(), decoded.size());
  readQuotedPrintable(text, true, QuotedText::HEADER, reading, output);
  decoded.resize(output.size());
  return decoded;
}

// ---- Lines

std::string_view take(std::string_view& text, size_t length) {
  // A length beyond the end, npos included, takes everything. Callers pass the result of a failed
  // find on purpose.
  const std::string_view taken = text.substr(0, length);
  text.remove_prefix(taken.size());
  return taken;
}
std::string_view takeIn(std::string_view& text, const CharacterSet& set) {
  return take(text, set.countIn(text));
}
std::string_view takeUntil(std::string_view& text, const CharacterSet& set) {
  return take(text, set.countOut(text));
}

// With its continuation lines and its last line break.
std::string_view takeField(std::string_view& text) {
  // A line break followed by a blank does not end the field: of "a\n b\nc" this takes "a\n b\n".
  // When nothing is found, npos fails the loop's test and the whole text is taken, also when it is
  // empty.
  size_t end = text.find('\n');
  while (end < text.size() - 1 && kBlanks(text[end + 1])) end = text.find('\n', end + 1);
  return take(text, end == text.npos ? end : end + 1);
}

// Takes one line break at most and tells whether there was one. A "\r" alone does not count.
bool takeLineBreak(std::string_view& text) {
  return !take(text, text.starts_with("\r\n") ? 2 : text.starts_with('\n') ? 1 : 0).empty();
}

std::string_view withoutLineBreak(std::string_view text) {
  if (text.ends_with('\n')) text.remove_suffix(text.ends_with("\r\n") ? 2 : 1);
  return text;
}

bool endsWithNoCase(std::string_view text, std::string_view end) {
  return text.size() >= end.size() && equalNoCase(text.substr(text.size() - end.size()), end);
}

// A parameter's value ends at a blank, also within quotes.
std::string_view takeValue(std::string_view& text) {
  // Blanks and semicolons before the value are passed over, then quotes are stripped from what was
  // cut: "\"a b\"" gives "a", and the rest stays in the text for the caller.
  takeIn(text, kEndsValue);
  std::string_view value = takeUntil(text, kEndsValue);
  if (!value.starts_with('"')) return value;
  value.remove_prefix(1);
  if (value.ends_with('"')) value.remove_suffix(1);
  return value;
}

// One message, the outer one or one that is attached. Whatever answers false has ended the whole walk.
class MessageWalk {
 public:
  MessageWalk(std::string_view message, const kalto_on_match& found, int depth)
      : rest_(message), found_(found), depth_(depth) {}

  // Each round reads one header and the body behind it. The part's state starts afresh, while the
  // open boundaries are kept from round to round. An empty message ends at once, with false.
  bool run() {
    do {
      part_ = {};
      if (!readHeader() || !readBody()) return false;
    } while (!rest_.empty());
    return true;
  }

 private:
  // At least one line is taken as a field before an empty line can end the header. Text that runs
  // out before that empty line has no body, and ends the walk.
  bool readHeader() {
    while (!rest_.empty()) {
      if (!readField(takeField(rest_))) return false;
      if (takeLineBreak(rest_)) return true;
    }
    return false;
  }

  // Only a content type can end the walk, by a boundary that is too long. A line without a colon
  // is ignored. Fields without special treatment are matched undecoded, and only when there are
  // rules for their name.
  bool readField(std::string_view field) {
    const size_t colon = field.find(':');
    if (colon == field.npos) return true;
    const std::string_view name = field.substr(0, colon), value = field.substr(colon + 1);
    if (equalNoCase(name, "Content-Type")) return readContentType(value);
    if (equalNoCase(name, "Content-Transfer-Encoding")) {
      readEncoding(value);
    } else if (equalNoCase(name, "Subject")) {
      readSubject(withoutLineBreak(value));
    } else if (equalNoCase(name, "From")) {
      readFrom(withoutLineBreak(value));
    } else if (const kalto_condition* rules = kalto_field_condition(name)) {
      kalto_match(*rules, value, false, found_);
    }
    return true;
  }

  void readSubject(std::string_view value) {
    // Nothing is matched when only blanks stand before the first line break, even if continuation
    // lines follow.
    if (kLineBreaks.countOut(value.substr(kBlanks.countIn(value))) == 0) return;
    const auto decoded = kalto_rfc2047_decode_chunk(value);
    if (!decoded) return found_(KALTO_UNDECODABLE_SUBJECT, value);
    matchDecoded(kalto_subject_condition(), std::string_view(*decoded).substr(0, kLongestSubject));
  }

  // Only where the value follows the colon directly.
  void readFrom(std::string_view value) {
    if (value.empty() || kBlanks(value[0]) || kLineBreaks(value[0])) return;
    const auto decoded = kalto_rfc2047_decode_chunk(value);
    // A long value is reported only if decoding left it unchanged; one that was decoded is cut to
    // the limit and matched.
    if (!decoded || (decoded->size() > kLongestFrom && decoded == value))
      return found_(KALTO_UNDECODABLE_FROM, value);
    matchDecoded(kalto_from_condition(), std::string_view(*decoded).substr(0, kLongestFrom));
  }

  // A line break that was encoded ends the value, but begins no other field.
  void matchDecoded(const kalto_condition& rules, std::string_view value) {
    if (!value.empty()) kalto_match(rules, takeField(value), true, found_);
  }

  void readEncoding(std::string_view value) {
    // Only the first line counts. An unknown name means no encoding, so the body is matched as it
    // stands.
    const std::string_view name = trimmed(takeUntil(value, kLineBreaks));
    part_.encoding = equalNoCase(name, "base64")             ? Encoding::base64
                     : equalNoCase(name, "quoted-printable") ? Encoding::quotedPrintable
                                                             : Encoding::none;
  }

  bool readContentType(std::string_view value) {
    // Separators are skipped before each test, so a word has at least one character and the size()
    // - 1 below cannot wrap around.
    while (takeIn(value, kEndsWord), !value.empty()) {
      const std::string_view word = takeUntil(value, kEndsWord);
      // The "=" must follow the word directly; "boundary =x" is no parameter here.
      const bool isParameter = value.starts_with('=');
      // A slash inside the word makes it a media type: "text/html" is one, "/html" and "text/" are
      // not.
      if (word.find('/', 1) < word.size() - 1) {
        // Matched by its ending, so a longer name such as "xboundary" counts too.
        readMediaType(word, value);
      } else if (isParameter && endsWithNoCase(word, "boundary")) {
        take(value, 1);
        if (!push_bound(takeValue(value))) return false;
      } else if (isParameter && endsWithNoCase(word, "charset")) {
        take(value, 1);
        // A copy, because capitals are written in place. The callback gets a view of it that ends
        // with this block.
        std::string charset(takeValue(value));
        toUpper(charset);
        found_(KALTO_CHARSET, charset);
      }
    }
    return true;
  }

  // Decides what readBody does with the part. Outside of any boundary, a type that is neither text
  // nor multipart changes nothing, so its body is matched like text.
  void readMediaType(std::string_view type, std::string_view& parameters) {
    if (startsWithNoCase(type, "text/")) {
      part_.isSkipped = false;
    } else if (startsWithNoCase(type, "multipart/")) {
      part_.isSkipped = true;  // what stands before its first part
    } else if (!boundaries_.empty()) {
      (equalNoCase(type, "message/rfc822") ? part_.isMessage : part_.isSkipped) = true;
      // Of an attachment's parameters only those behind its name count.
      take(parameters, findNoCase(parameters, "name="));
      takeIn(parameters, kEndsName);
      takeUntil(parameters, kEndsName);
    }
  }

  // An empty boundary is logged but not kept, as every line that begins with "--" would match it.
  // One that is too long ends the walk.
  bool push_bound(std::string_view boundary) {
    if (boundary.size() > kLongestBoundary) {
      ZENDO_LOG_INFO("the bound ID length %zu is too long", boundary.size());
      return false;
    }
    if (boundary.empty()) {
      ZENDO_LOG_INFO("Found boundary with zero length");
    } else {
      boundaries_.push_back(boundary);
    }
    return true;
  }

  bool readBody() {
    // Taken even for a skipped part, since this moves the walk on to the next header.
    std::string_view body = takeBody();
    if (part_.isSkipped) return true;
    // Lives until the method returns, because body becomes a view of it and a nested walk keeps
    // views into it as well.
    std::string decoded;
    if (part_.encoding == Encoding::base64) body = decoded = kalto_part_base64(body);
    if (part_.encoding == Encoding::quotedPrintable) body = decoded = kalto_part_qp(body, true);
    if (body.empty()) return true;
    // Beyond the deepest level the attached message is left out and this walk goes on. Otherwise a
    // nested walk that ends early ends this one too.
    if (part_.isMessage) return depth_ == kDeepestMessage || MessageWalk(body, found_, depth_ + 1).run();
    kalto_match(kalto_body_condition(), body, true, found_);
    return true;
  }

  // Up to the innermost boundary; the next header begins behind that and all line breaks.
  std::string_view takeBody() {
    const size_t line = findBoundaryLine();
    if (line == rest_.npos) return take(rest_, line);
    // The line break before the boundary line belongs to the boundary, not to the body.
    const std::string_view body = withoutLineBreak(take(rest_, line));
    take(rest_, 2 + boundaries_.back().size());
    if (rest_.size() > 3) {
      // Only "--" with a line break behind it closes the boundary; then the one around it counts
      // again. The size test above keeps the read of the third character within the text.
      const bool closes = rest_.starts_with("--") && kLineBreaks(rest_[2]);
      take(rest_, rest_[0] == '-' ? 2 : 1);
      if (closes) boundaries_.pop_back();
    }
    takeIn(rest_, kLineBreaks);
    return body;
  }

  // Looks at the beginning of each line for "--" and the innermost boundary. The comparison is by
  // prefix: with the boundary "b", a line "--bc" is found as well.
  size_t findBoundaryLine() const {
    if (boundaries_.empty()) return rest_.npos;
    for (size_t line = 0;; ++line) {
      if (rest_.substr(line).starts_with("--") && rest_.substr(line + 2).starts_with(boundaries_.back()))
        return line;
      line = rest_.find('\n', line);
      if (line == rest_.npos) return line;
    }
  }

  std::string_view rest_;
  // A reference, so the callback must outlive the walk.
  const kalto_on_match& found_;
  const int depth_;
  // The innermost one is last. They are views into the message, which must stay unchanged during
  // the walk.
  std::vector<std::string_view> boundaries_;
  struct Part {
    Encoding encoding = Encoding::none;
    bool isSkipped = false;
    bool isMessage = false;
  } part_;
};

}  // namespace

void kalto_walk_message(std::string_view message, const kalto_on_match& found) {
  // The result is dropped: a walk that ended early has already reported its hits.
  MessageWalk(message, found, 0).run();
}

std::optional<std::string> kalto_rfc2047_decode_chunk(std::string_view value) {
  constexpr size_t kLongestCharset = 63, kShortestText = 3;
  std::string decoded;
  for (;;) {
    // Looks at the first "=" only. If no "?" follows it, decoding ends there, even if an encoded
    // word stands further on.
    std::string_view word = value.substr(std::min(value.find('='), value.size()));
    if (take(word, 2) != "=?") break;
    const std::string_view charset = take(word, word.find('?'));
    // Takes the "?" on both sides of the letter, as in "?Q?". So a text that begins with an
    // escape, as in "?Q?=41?=", is not mistaken for the end of the word.
    const std::string_view encoding = take(word, 3);
    const size_t end = word.find("?=");
    if (encoding.size() < 3 || encoding[2] != '?' || end == word.npos || end < kShortestText) break;

    const char letter = upperCase(encoding[1]);
    if ((letter != 'B' && letter != 'Q') || charset.size() > kLongestCharset) return {};
    decoded +=
        letter == 'B' ? kalto_part_base64(word.substr(0, end)) : kalto_part_qp(word.substr(0, end), false);
    // For "=?utf-8?Q?abc?= x" the end is at 3, "abc" is kept and " x" is searched next. As no word
    // follows, " x" is dropped and "abc" is the result.
    value = word.substr(end + 2);
  }
  return decoded.empty() ? std::string(value) : decoded;
}

}  // namespace Quellex
