#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <vector>

namespace Quellex {

// The names of a folder's files by their ids, which are kept in the file at `path`. A name keeps its id as
// long as it is there, and no id is given twice: the scanner would take a new message for a learnt one.
// Throws std::runtime_error.
std::map<uint32_t, std::string> giveIds(const std::vector<std::string>& names, const std::string& path);

}  // namespace Quellex
