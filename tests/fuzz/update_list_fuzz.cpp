#include <cstdlib>

#include "gui/qxfetch/update_list.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  const std::string text(reinterpret_cast<const char*>(data), size);
  for (const std::string& start : {std::string(), std::string("<DesktopUpdates date=\"\">")}) {
    const auto list = Quellex::ParseUpdateList(start + text, [](std::string_view) {});
    if (!list) continue;
    for (const Quellex::UpdateEntry& entry : list->entries) {
      if (entry.name.starts_with('.') || entry.name.find('/') != std::string::npos) std::abort();
      Quellex::ParseVersion(entry.version);
    }
  }
  return 0;
}
