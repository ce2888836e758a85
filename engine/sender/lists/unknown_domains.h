#pragma once

#include <cstdint>
#include <filesystem>
#include <map>
#include <optional>
#include <string>

#include "engine/base/mutex.h"

namespace Quellex {

// Domains that the block-list service did not know when a message named them, with the
// times (seconds since 1970) of the first and the last such message. Any thread may call
// anything.
class UnknownDomainCache {
 public:
  struct Seen {
    int32_t first;
    int32_t last;
  };

  // Notes that a message named the domain. Returns when the first one did.
  int64_t see(const std::string& domain, int64_t now);
  // When the first message named the domain, without noting anything; nothing when none did.
  std::optional<int64_t> firstSeen(const std::string& domain) const;
  void forget(const std::string& domain) { domains_.write()->erase(domain); }

  // Adds what the file holds. Lines that make no sense are left out.
  void load(const std::filesystem::path& file);
  // Forgets the domains that were last seen more than `lifetime` seconds before `now`.
  void prune(int64_t now, int32_t lifetime);
  // Replaces the file; false when that failed.
  bool dump(const std::filesystem::path& file) const;

 private:
  Guarded<std::map<std::string, Seen>> domains_;
};

}  // namespace Quellex
