#pragma once

#include <string>
#include <string_view>

namespace Quellex {

// 32 hexadecimal digits by which a message is known again, whatever a mail program or server adds to its
// header.
struct MessageDigests {
  // Of its Message-ID, its date and its text. Without one of the first two the header counts, but for what
  // mail programs and the proxy write there. No kind of line end makes a difference.
  std::string current;
  // The digits by which an older release knew the message. They differ where that counted other lines.
  std::string older;
};

MessageDigests messageDigests(std::string_view message);

}  // namespace Quellex
