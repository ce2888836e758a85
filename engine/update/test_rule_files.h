#pragma once

#include <stdexcept>
#include <string>
#include <string_view>

#include "engine/base/checksummed_text.h"
#include "engine/base/data_file.h"
#include "engine/base/files.h"
#include "engine/base/text.h"

namespace Quellex {

// For tests: rule files as the rule server publishes them.

// The nth version, each newer than the one before.
inline std::string ruleVersion(int n) {
  return formatString("2026.%02d.%02d.%02d.%02d.00", n / 40'320 + 1, n / 1440 % 28 + 1, n / 60 % 24, n % 60);
}

// A rule that hits where the body holds the word.
inline std::string ruleLine(int id, double points, const std::string& word = "message") {
  return std::to_string(id) + "\tbody\t" + word + '\t' + formatDouble("%g", points) + "\ti\n";
}

inline void writeRuleData(const std::string& path, std::string_view lines, const SiteSettings& site = {}) {
  gzbf file(site);
  const bool written =
      file.openWrite(path, {.cipher = true, .digest = true}) && file.write(lines) && file.close();
  if (!written) throw std::runtime_error("can't write " + path);
}

inline void writeRuleText(const std::string& path, std::string_view body, const SiteSettings& site = {}) {
  if (!writeStringToFile(makeChecksummedText(body, site), path))
    throw std::runtime_error("can't write " + path);
}

}  // namespace Quellex
