#pragma once

#include <filesystem>
#include <string_view>
#include <vector>

// How other mail programs keep their folders.
namespace Quellex {

// A Maildir is a folder whose messages lie in its folder "cur".
bool isMaildir(const std::filesystem::path& folder);
// The folders inside the one whose messages lie in this "cur". Mail servers keep them in its Maildir or
// beside that, as ".Name.Inner", and Thunderbird in "Name.sbd". None for every other folder.
std::vector<std::filesystem::path> foldersInMaildir(const std::filesystem::path& cur);

// An mbox is one file for all messages of a folder, with a line "From ..." above each. Thunderbird keeps an
// index beside it, also when it is empty.
bool isMbox(const std::filesystem::path& file);
bool hasMboxIndex(const std::filesystem::path& file);
inline constexpr std::string_view kMboxIndexEnding = ".msf";
// A single message may begin with such a line, too, and have another one in its text.
bool holdsSeveralMessages(std::string_view text);

// A mail server may compress the messages of its Maildirs.
bool isCompressed(std::string_view message);

}  // namespace Quellex
