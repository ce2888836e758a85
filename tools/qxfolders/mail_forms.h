#pragma once

#include <filesystem>
#include <string_view>

// How other mail programs keep their folders.
namespace Quellex {

// A Maildir is a folder whose messages lie in its folder "cur".
bool isMaildir(const std::filesystem::path& folder);

// An mbox is one file for all messages of a folder, with a line "From ..." above each. Thunderbird keeps an
// index beside it, also when it is empty.
bool isMbox(const std::filesystem::path& file);
bool hasMboxIndex(const std::filesystem::path& file);
inline constexpr std::string_view kMboxIndexEnding = ".msf";
// A single message may begin with such a line, too, and have another one in its text.
bool holdsSeveralMessages(std::string_view text);

}  // namespace Quellex
