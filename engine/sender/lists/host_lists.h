#pragma once

#include <cstdint>
#include <string_view>

#include "engine/base/text.h"
#include "engine/sender/lists/ip_range_set.h"

// The user's lists of hosts, each made from the text of one option. They never change.
namespace Quellex {

// Items as parseRange takes them, with commas between them. Others are skipped.
class IpList {
 public:
  explicit IpList(std::string_view text = {});
  bool contains(uint32_t address) const { return findRangeContaining(ranges_, address) != ranges_.end(); }

 private:
  IpRanges ranges_;
};

// Domains with commas between them, in any letter case, also behind an "@".
class DomainSet {
 public:
  explicit DomainSet(std::string_view text = {});
  // For a host in lower case: whether it or a parent of it is listed. A last label alone is no parent.
  bool contains(std::string_view host) const;

 private:
  TextSet domains_;
};

}  // namespace Quellex
