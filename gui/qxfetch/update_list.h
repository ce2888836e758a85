#pragma once

#include <array>
#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

// The list of files that an update server offers:
//
//   <DesktopUpdates date="2026-01-31">
//     <qxrelay>6.0.1.0|MD5 digest|https://host/qxrelay|app</qxrelay>
//   </DesktopUpdates>
namespace Quellex {

struct UpdateEntry {
  std::string name;
  std::string version;
  std::string digest;  // in lower case
  std::string url;
  std::string destination;  // "conf", "sys", or anything else for the install folder
};

// Whether an entry with this destination is data. Any other is a program or a library.
inline bool isData(std::string_view destination) { return destination == "conf"; }

struct UpdateList {
  std::string date;  // any text; another one makes it a new list
  std::vector<UpdateEntry> entries;
};

using LogLine = std::function<void(std::string_view)>;

// Nothing when the text has no root element, no date, or a comment without an end. Entries that are malformed
// or have a name that is no plain file name are left out.
std::optional<UpdateList> ParseUpdateList(std::string_view text, const LogLine& log);

// Only letters, digits, ".", "_" and "-", and no "." in front: it can't lead out of a folder. Any other
// name is logged.
bool checkFileName(std::string_view name, const LogLine& log);

using Version = std::array<int32_t, 4>;

// Missing parts and parts that begin with no number are 0.
Version ParseVersion(std::string_view text);
inline bool IsNewerVersion(std::string_view older, std::string_view newer) {
  return ParseVersion(older) < ParseVersion(newer);
}

}  // namespace Quellex
