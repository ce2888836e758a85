#include "apps/qxrelay/message_end.h"

#include <algorithm>

#include "engine/base/limit.h"

namespace Quellex {

namespace {

// A dot with more carriage returns than this isn't held any longer: they could fill the memory.
constexpr size_t kLongestDotLine = usualOrSmall(1000, 20);

}  // namespace

bool MessageEnd::isEnd() const {
  if (dotLine_ == ".\r\n") return rule_ != Rule::smtp || afterCrLf_;
  return dotLine_ == ".\n" && rule_ == Rule::pop3BareLineFeeds;
}

bool MessageEnd::take(std::string_view& input, std::string& message) {
  while (!input.empty()) {
    if (atLineStart_ && (!dotLine_.empty() || input.front() == '.')) {
      // Some servers ignore every carriage return before a line feed, so all of them belong here.
      const size_t held = dotLine_.empty() ? 1 : std::min(input.find_first_not_of('\r'), input.size());
      dotLine_ += input.substr(0, held);
      input.remove_prefix(held);
      const bool tooLong = dotLine_.size() > kLongestDotLine;
      if (!tooLong) {
        if (input.empty()) return false;
        if (input.front() == '\r') continue;
      }

      const bool onlyDot = !tooLong && input.front() == '\n';
      if (onlyDot) {
        dotLine_ += '\n';
        input.remove_prefix(1);
        if (isEnd()) {
          message += dotLine_;
          return true;
        }
        afterCrLf_ = dotLine_.ends_with("\r\n");
      }
      if (rule_ == Rule::smtp && (onlyDot || tooLong)) message += '.';
      message += dotLine_;
      last_ = dotLine_.back();
      dotLine_.clear();
      atLineStart_ = onlyDot;
      continue;
    }

    // Everything up to the next line that begins with a dot goes over in one step.
    const size_t beforeDot = input.find("\n.");
    const size_t length = beforeDot == std::string_view::npos ? input.size() : beforeDot + 1;
    atLineStart_ = input[length - 1] == '\n';
    afterCrLf_ = atLineStart_ && (length > 1 ? input[length - 2] : last_) == '\r';
    last_ = input[length - 1];
    message += input.substr(0, length);
    input.remove_prefix(length);
  }
  return false;
}

}  // namespace Quellex
