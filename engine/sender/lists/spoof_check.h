#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "engine/base/cached_table.h"
#include "engine/base/text.h"
#include "engine/sender/lists/ip_range_set.h"

namespace Quellex {

class QXLog;

// Addresses and domains that send only from known IPv4 ranges: a list from the options, and one from a
// rule file. Nothing locks here: fill it before others read it.
class QXSpoofCheck {
 public:
  explicit QXSpoofCheck(StoreCache cache = nullptr) : frip_(std::move(cache)) {}

  // ---- The user's list

  // Items "sender:range" or "sender:range:offset" with commas between them; the offset is 100 unless given.
  void setSpoofedSenderList(std::string_view text);

  struct Spoofed {
    std::string sender;  // the first one
    int32_t offset;      // the highest of all
  };
  // Nothing unless one of the senders is listed and the client lies outside its ranges.
  std::optional<Spoofed> checkSenders(uint32_t client, const std::vector<std::string>& senders) const;
  // Writes the list into the log, whatever its level.
  void dump(QXLog& log) const;

  // ---- The rule file's list

  // The ranges have colons between them.
  bool addFrip(std::string_view sender, std::string_view offset, std::string_view ranges);
  bool removeFrip(std::string_view sender) { return frip_.erase(lowered(sender)); }
  // The sender's offset for a client within its ranges, else -1; nothing when it is not listed.
  std::optional<int32_t> checkFromIp(uint32_t client, std::string_view sender) const;

  void exportCdb(QXCdbWriter& writer) const { frip_.exportCdb(writer); }

 private:
  struct Allowed {
    IpRange range;
    int32_t offset;
  };

  std::optional<int32_t> checkSender(uint32_t client, std::string_view sender) const;

  TextMap<std::vector<Allowed>> allowed_;
  CachedTable frip_;
};

}  // namespace Quellex
