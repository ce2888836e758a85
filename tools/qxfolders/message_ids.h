#pragma once

#include <cstdint>
#include <filesystem>
#include <map>
#include <string>
#include <vector>

namespace Quellex {

// The names of a folder's files by their ids, which are kept in the file at `path`. A file keeps its id as
// long as it is there, and no id is given twice: the scanner would take a new message for a learnt one.
// A file is known by name and size, for mail programs that number their files use a number again.
// Throws std::runtime_error.
std::map<uint32_t, std::string> giveIds(const std::filesystem::path& folder,
                                        const std::vector<std::string>& names, const std::string& path);

}  // namespace Quellex
