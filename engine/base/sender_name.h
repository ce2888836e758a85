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

// Whom one line of a list of senders means: the address or domain that it begins with, without an "@" or "."
// in front. So "@x.example my shop" and "x.example" are one. Of "Info Desk <ann@x.example>", as people copy a
// sender, it is the address in brackets, whatever the name, and of "Ann Lee ann@x.example" or a table's line
// the one behind it. Empty for several words that name no address or domain, for an address that is torn at
// its "@", as in "ann @x.example", and for a comment: it begins with "#", "//", "/*", "-- " or a single ";".
std::string_view senderEntry(std::string_view line);

// The name of whom a line of a list means, as senderEntry() finds him. Blanks of all kinds divide its words,
// and the invisible characters that come along with a pasted address don't count.
std::string listedSender(std::string_view line);
// The line by which a list means the sender of this name, also where the name begins like a comment.
std::string listEntry(const std::string& name);
// The line for a sender whom somebody types or pastes. Comments are for files: here no mark or separator in
// front hides him, and a mark that an address begins with belongs to it. Gives UTF-8, but only characters
// that Windows-1252 has.
std::string typedEntry(std::string_view text);
// Those of several pasted lines that name the first sender: of "From: Eve <eve@x.example>" above "To: Me
// <me@y.example>" the first. The address may stand below the name.
std::string_view firstSenderOf(std::string_view lines);

}  // namespace Quellex
