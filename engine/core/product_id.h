#pragma once

#include <filesystem>
#include <string>

namespace Quellex {

// The random name of one installation, 32 hexadecimal digits, kept in the folder's file
// "productid". The first call makes it. In a folder that can't be written each call
// gives another one.
std::string getProductId(const std::filesystem::path& folder);

}  // namespace Quellex
