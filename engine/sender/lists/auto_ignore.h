#pragma once

#include <atomic>
#include <cstdint>
#include <filesystem>
#include <map>
#include <set>
#include <string_view>

#include "engine/base/mutex.h"

namespace Quellex {

class QXLog;

// Finds the relays of the user's own provider: the /24 networks that pass on wanted mail of very many
// other hosts. Times are seconds since 1970. Any thread may call anything.
class QXAutoIgnore {
 public:
  explicit QXAutoIgnore(QXLog& log) : log_(log) {}

  // While it is off nothing is noted or ignored.
  void setEnabled(bool on) { enabled_ = on; }
  // When there are more networks, those with the fewest hosts go.
  void setMaxEntries(int32_t networks);
  void setMinIpsRequired(int32_t hosts);
  // After so long the map starts empty; 0 or less: never.
  void setTtl(int64_t seconds);

  // The relay has passed on wanted mail from that host.
  void note(uint32_t relay, std::string_view host, int64_t now);
  // Only here does a network become ignored, or cease to be.
  void updateIgnoreList(int64_t now);
  bool ignores(uint32_t address) const;

  // The file is "qxai.bin". What is restored is in force at once.
  enum Result { done = 0, failed = 1, expired = 2 };
  Result restoreIpMap(const std::filesystem::path& folder, int64_t now);
  // A map in which nothing changed is not written: another engine may have a newer one.
  Result saveIpMap(const std::filesystem::path& folder);

 private:
  struct State {
    size_t maxEntries = 0;
    size_t required = 1;
    int64_t ttl = 0;

    int64_t begun = 0;
    std::map<uint32_t, std::set<uint32_t>> hosts;  // by network; no more than are required
    std::set<uint32_t> ignored;
    bool changed = false;

    bool hasExpired(int64_t start, int64_t now) const { return ttl > 0 && now - start >= ttl; }
    void expire(int64_t now);
    void trim();
  };

  QXLog& log_;
  std::atomic<bool> enabled_ = false;
  Guarded<State> state_;
};

}  // namespace Quellex
