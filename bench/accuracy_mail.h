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

// Every file is a raw message; in the order of their names.
Mails readFolder(const std::filesystem::path& folder, bool isSpam);

Mails operator+(Mails first, const Mails& second);
Mails shuffled(Mails mails, unsigned seed);
// Those that there are from `begin` on, at most so many.
Mails slice(const Mails& mails, size_t begin, size_t count = SIZE_MAX);
Mails everyOther(const Mails& mails, size_t begin);
Mails inOrderOfArrival(const Mails& mails);

// HTML texts become wanted mail under a plain signed header, each from a sender of its own.
Mails underSignedHeaders(Mails bodies);
Mails fromOneSender(Mails mails);
// As in the folder of sent letters of so many people: without all that the way adds.
Mails asSent(Mails mails, size_t people);
// The mail of each list from which there is so much, and all the rest.
std::vector<std::pair<Mails, Mails>> byList(const Mails& mails, size_t least);

// Each spam brings, from one of the wanted messages, text that can be seen, or the header fields that
// it has no use for itself.
Mails withCopiedText(Mails spam, const Mails& wanted);
Mails withCopiedFields(Mails spam, const Mails& wanted);

}  // namespace Quellex
