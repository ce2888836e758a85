#pragma once

#include <cstdint>
#include <string_view>

#include "engine/base/text.h"
#include "engine/sender/lists/ip_range_set.h"

// The user's lists of hosts, each made from the text of one option. They never change.
namespace Quellex {

class QXLog;

// Where a list tells of its matches, if anywhere, and under which number.
struct HostListLog {
  enum Kind : int { blocked, approved, ignored, lblSkip };

  QXLog* log = nullptr;
  Kind kind = blocked;
};

// Items as parseRange takes them, with commas between them. Others are skipped.
class IpList {
 public:
  explicit IpList(std::string_view text = {}, HostListLog found = {});
  bool contains(uint32_t address) const;

 private:
  IpRanges ranges_;
  HostListLog found_;
};

// Domains with commas between them, in any letter case, also behind an "@".
class DomainSet {
 public:
  explicit DomainSet(std::string_view text = {}, HostListLog found = {});
  // For a host in lower case: whether it or a parent of it is listed. A last label alone is no parent.
  bool contains(std::string_view host) const;

 private:
  TextSet domains_;
  HostListLog found_;
};

}  // namespace Quellex
