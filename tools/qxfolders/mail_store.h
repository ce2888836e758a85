#pragma once

#include <filesystem>

namespace Quellex {

// Makes a store of the folders right below `mail`, one message of each plain file, and tells their numbers.
// Maildirs and mbox files are passed over and named. Throws std::runtime_error.
void writeStore(const std::filesystem::path& mail, const std::filesystem::path& store);

// An older release told its messages apart only by the store, which may go: notes what was learnt from it.
void takeOverStore(const std::filesystem::path& store);

}  // namespace Quellex
