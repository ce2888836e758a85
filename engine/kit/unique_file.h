// Files and folders with a name that nobody else has.
#pragma once

#include <cstddef>
#include <string>

#include "platform/file.h"

namespace Quellex {

// The X characters before the suffix are replaced by others, until there is no such
// file yet: with a suffix length of 3, "mstatXXXXXXXX.gz" becomes "mstat4f0Zq1Bc.gz".
// Creates the file. Nothing, and the reason in errno, when that fails; EINVAL for a
// path without X there.
platform::Descriptor zendo_mkstemps(std::string& path, size_t suffix_length,
                                    unsigned permissions = platform::kPrivateFile);
// The same, with the file left closed.
bool zendo_mktemps(std::string& path, size_t suffix_length, unsigned permissions = platform::kPrivateFile);
// The same for a folder that only its owner may enter.
bool zendo_mkdtemp(std::string& path, size_t suffix_length = 0);

}  // namespace Quellex
