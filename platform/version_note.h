#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string>

namespace Quellex::platform {

// Major, minor, build and revision.
using FileVersion = std::array<uint16_t, 4>;

// The version that the build put into a program or library (quellex_installed in cmake/install.cmake).
// Nothing for a file that has none, whatever it holds.
std::optional<FileVersion> fileVersion(const std::string& path);

// Of the running program, also after its file was replaced; zeros when it has none.
inline FileVersion ownVersion() { return fileVersion("/proc/self/exe").value_or(FileVersion()); }

}  // namespace Quellex::platform
