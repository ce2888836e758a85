#pragma once

#include <algorithm>
#include <filesystem>
#include <fstream>
#include <string>
#include <string_view>

#include "platform/file.h"

// Configuration folders to measure with.
namespace Quellex {

// Copies from a build's folder `share` each set that has no full file yet, as the install script does.
inline void addStarterData(const std::filesystem::path& share, const std::string& folder) {
  const auto present = platform::listFolder(folder).value();
  for (const auto& file : std::filesystem::directory_iterator(share)) {
    const std::string name = file.path().filename();
    const size_t end = name.find(".full.");
    const auto isOfSet = [&](const std::string& other) {
      return other.starts_with(name.substr(0, end) + ".full.");
    };
    if (end != name.npos && std::ranges::none_of(present, isOfSet)) std::filesystem::copy(file, folder);
  }
}

constexpr const char* kAsShipped = "";

// `learnsAlone` becomes the copy's `auto_training_threshold`, unless that stays as shipped.
inline void copyConfiguration(const std::string& from, const std::string& to, std::string_view learnsAlone) {
  std::filesystem::copy(from, to, std::filesystem::copy_options::recursive);
  if (learnsAlone == kAsShipped) return;
  const std::string name = "auto_training_threshold", file = to + "/quellex.conf";
  std::string text = name + " = " + std::string(learnsAlone) + '\n';
  std::ifstream old(file);
  for (std::string line; std::getline(old, line);) {
    if (!line.starts_with(name)) text += line + '\n';
  }
  std::ofstream(file) << text;
}

}  // namespace Quellex
