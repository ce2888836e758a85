#pragma once

#include <string>
#include <string_view>

namespace Quellex::platform {

// Where the settings of this user live: $QUELLEX_HOME, else the folder "quellex" in
// the user's data folder ($XDG_DATA_HOME, else ~/.local/share). Programs see each
// other's settings, signals, messages and services only when they share it.
std::string userFolder();

// A folder below it for locks and sockets, which nobody else may enter. It is created
// when missing. Empty, with errno set, when it can't be had or belongs to someone else.
std::string runtimeFolder();

// Makes a file name of any text: letters become lower case, and what can't stand in a
// file name, or would begin it with ".", is written as "%" and two hexadecimal digits.
std::string fileNameFor(std::string_view text);

}  // namespace Quellex::platform
