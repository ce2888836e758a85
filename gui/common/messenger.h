#pragma once

#include <string>

namespace Quellex {

// A message that the user only takes note of.
struct Notice {
  enum class Kind { plain, information, warning, error };

  std::string text;
  std::string title = {};  // empty: the program's
  Kind kind = Kind::plain;
};

// How code without windows tells the user. A window program shows a message box; a test keeps a list.
class Messenger {
 public:
  virtual ~Messenger() = default;
  virtual void tell(const Notice& notice) = 0;
};

}  // namespace Quellex
