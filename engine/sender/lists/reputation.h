#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "engine/base/cached_table.h"
#include "engine/sender/lists/ip_range_set.h"

// How senders have behaved: above 0 well, below 0 badly. Nothing locks here: fill a list before others read
// it.
namespace Quellex {

class gzbf;

// The reputation of senders, by address or domain.
class QXSenderRep {
 public:
  explicit QXSenderRep(StoreCache cache = nullptr) : table_(std::move(cache)) {}

  bool add(std::string_view sender, int32_t value);
  bool remove(std::string_view sender);

  // The address's own entry; unless `exact`, else that of its domain or a parent of it.
  std::optional<int32_t> lookup(std::string_view sender, bool exact = false) const;
  // The value of the first address that has one, negated; `found` becomes that address, else "none".
  int32_t lookupAddresses(const std::vector<std::string>& addresses, std::string& found) const;

  void writeText(gzbf& file) const;
  void exportCdb(QXCdbWriter& writer) const { table_.exportCdb(writer); }

 private:
  CachedTable table_;
};

// The reputation of hosts, by IPv4 address. Narrow ranges are exceptions from the wide ones around them;
// among ranges of one sort the later one counts.
class QXSenderIPRep {
 public:
  explicit QXSenderIPRep(StoreCache cache = nullptr);

  // Both expect start <= end.
  void addRange(uint32_t start, uint32_t end, int8_t value);
  void removeRange(uint32_t start, uint32_t end);

  std::optional<int32_t> lookup(uint32_t address) const;

  void writeText(gzbf& file) const;
  void exportCdb(QXCdbWriter& writer) const;

 private:
  StoreCache cache_;  // has a record for each address of a narrow range
  IpRanges removed_;  // from those
  IpRanges narrow_;
  IpRanges wide_;
};

// Both come from one rule file and share one cache.
struct Reputation {
  explicit Reputation(const StoreCache& cache = nullptr) : senders(cache), addresses(cache) {}

  void writeText(gzbf& file) const {
    senders.writeText(file);
    addresses.writeText(file);
  }
  void exportCdb(QXCdbWriter& writer) const {
    senders.exportCdb(writer);
    addresses.exportCdb(writer);
  }

  QXSenderRep senders;
  QXSenderIPRep addresses;
};

}  // namespace Quellex
