#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <string_view>

#include "engine/base/mutex.h"
#include "engine/options/settings.h"

namespace Quellex {

// Attempts at delivery, by client, sender and recipient. A real mail server comes back after a while;
// most spam doesn't. Times are seconds since 1970. Any thread may call anything.
class qxGreylist {
 public:
  enum Answer : int { waiting = 0, passed = 1, full = 3 };

  Answer scoreTriplet(std::string_view client, std::string_view sender, std::string_view recipient,
                      const EngineSettings::Greylisting& settings, int64_t now);

  // Adds the entries of the file that have not expired.
  void loadMap(const std::string& path, int64_t now);
  // Without entries the file stays as it is. False when it could not be written.
  bool saveMap(const std::string& path, int64_t now) const;

 private:
  struct Record {
    int64_t firstSeen;
    int64_t expiry;
    bool passed;
  };
  using Entries = std::map<std::string, Record>;

  static void prune(Entries& entries, const EngineSettings::Greylisting& settings, int64_t now);

  Guarded<Entries> entries_;
};

}  // namespace Quellex
