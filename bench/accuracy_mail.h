#pragma once

#include <filesystem>
#include <string>
#include <utility>
#include <vector>

// Mail to measure with, and ways to dress it up.
namespace Quellex {

struct Mail {
  std::string text;
  bool isSpam;
};
using Mails = std::vector<Mail>;

// Reads a folder in which every file is a raw message, in the order of their names.
Mails readFolder(const std::filesystem::path& folder, bool isSpam);

Mails operator+(Mails first, const Mails& second);
Mails shuffled(Mails mails, unsigned seed);
// The messages from `begin` on, at most `count`.
Mails slice(const Mails& mails, size_t begin, size_t count = SIZE_MAX);
Mails everyOther(const Mails& mails, size_t begin);
Mails inOrderOfArrival(const Mails& mails);

// HTML texts become wanted mail under a plain signed header, each from a sender of its own.
Mails underSignedHeaders(Mails bodies);
Mails fromOneSender(Mails mails);
// The messages as they would lie among the sent letters of so many people: without all that servers add.
Mails asSent(Mails mails, size_t people);
// For each mailing list with at least so many messages: its mail, and all the rest.
std::vector<std::pair<Mails, Mails>> byList(const Mails& mails, size_t least);

// Each spam brings, from one of the wanted messages, text that can be seen, or the header fields that
// it has no use for itself.
Mails withCopiedText(Mails spam, const Mails& wanted);
Mails withCopiedFields(Mails spam, const Mails& wanted);

}  // namespace Quellex
