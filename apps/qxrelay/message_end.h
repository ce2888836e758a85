#pragma once

#include <string>
#include <string_view>

namespace Quellex {

// Finds the end of a message, or of a list, in the stream of a mail protocol: a line of one dot.
//
// What counts as such a line decides whether somebody can hide a second message in a first one,
// so the rules differ by who stands behind us.
class MessageEnd {
 public:
  enum class Rule {
    // From a server that ends its lines in CR LF: "." CR LF.
    pop3,
    // From a server whose status line ended in a bare line feed: "." with either line end.
    pop3BareLineFeeds,
    // To a mail server: "." CR LF right after a CR LF. Any other line of one dot passes with a second
    // dot, so that a server that is less strict doesn't see an end there.
    smtp,
  };

  // `afterCrLf`: the line before the message ended in CR LF.
  explicit MessageEnd(Rule rule, bool afterCrLf = true) : rule_(rule), afterCrLf_(afterCrLf) {}

  // Appends the input to `message`, up to and with the end line, and takes it off the input. True
  // when the end has gone over; the object has then done its work. A dot at the start of a line is
  // held until the bytes behind it tell what it is.
  bool take(std::string_view& input, std::string& message);

 private:
  bool isEnd() const;

  const Rule rule_;
  bool atLineStart_ = true;
  bool afterCrLf_;       // at a line's start: how the line before ended
  char last_ = '\n';     // the byte that went over last
  std::string dotLine_;  // "." and carriage returns at the start of a line
};

}  // namespace Quellex
