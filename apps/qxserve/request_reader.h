#pragma once

#include <string>
#include <string_view>

namespace Quellex {

// Collects one request as its bytes arrive. It is complete once "</qx_engine>" is in it.
//
// A request takes at most about 250 KB of memory, however long it gets: of a long mail the
// engine uses only the beginning, so what lies between that and the newest bytes is dropped.
class RequestReader {
 public:
  // True when these bytes complete the request. Those behind its end tag stay part of it.
  bool add(std::string_view bytes);

  const std::string& text() const { return text_; }

 private:
  std::string text_;
  size_t joint_ = 0;  // what stands before this position and behind it did not arrive together
};

// A request as the functions see it: the mail, and around it everything else. Nothing in the mail
// can pass for a parameter. What a web browser sends is empty: any web page can make it post a text
// to this port, and none may teach the engine.
class RequestView {
 public:
  explicit RequestView(std::string_view text);

  // Empty when the request has none.
  std::string_view mail() const { return mail_; }
  // The first element of this name outside the mail; empty when there is none.
  std::string_view value(std::string_view element) const;

 private:
  std::string_view before_;
  std::string_view mail_;
  std::string_view behind_;
};

}  // namespace Quellex
