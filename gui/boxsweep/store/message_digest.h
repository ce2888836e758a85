#pragma once

#include <string>
#include <string_view>

namespace Quellex {

// 32 hexadecimal digits by which a message is known again, whatever a mail program or server adds to its
// header: of its Message-ID, its date and its text. Without one of the first two the whole header counts, but
// not what mail programs note there, as that a message was read. No kind of line end makes a difference.
std::string messageDigest(std::string_view message);

}  // namespace Quellex
