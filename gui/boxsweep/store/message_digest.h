#pragma once

#include <string>
#include <string_view>

namespace Quellex {

// The digests by which a message is known again, whatever a mail program or server adds to its header. Each
// has 32 hexadecimal digits.
struct MessageDigests {
  // The digest of the message's Message-ID, date and text. Where it lacks one of the first two, the whole
  // header counts in their place, but for what mail programs and the proxy write there. Line ends make no
  // difference.
  std::string current;
  // The digest by which an older release noted the message, so that those notes still count. It differs from
  // the current one only where the header counts.
  std::string older;
};

MessageDigests messageDigests(std::string_view message);

}  // namespace Quellex
