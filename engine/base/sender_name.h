#pragma once

#include <string>
#include <string_view>

// By which name the lists know a sender, however he is written there and in his mail.
namespace Quellex {

// An address or domain in lower case, with its domain as DNS has it: "ann@xn--mller-kva.example" for
// "Ann@Müller.example". What stands before the "@" is written in that way, too, where a list would lose a
// letter or take it for a blank. So nobody passes for a friend by an invisible letter in the friend's
// address. The text may be UTF-8 or Windows-1252.
std::string senderName(std::string_view address);

// The name of whom a line of a list means, as senderEntry() finds him. Blanks of all kinds divide its words,
// and the invisible characters that come along with a pasted address don't count.
std::string listedSender(std::string_view line);
// The line by which a list means the sender of this name, also where the name begins like a comment.
std::string listEntry(const std::string& name);
// The line for a sender whom somebody types or pastes. Comments are for files: here no mark or separator in
// front hides him, and a mark that an address begins with belongs to it. Gives UTF-8, but only characters
// that Windows-1252 has.
std::string typedEntry(std::string_view text);

}  // namespace Quellex
