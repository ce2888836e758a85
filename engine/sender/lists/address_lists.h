#pragma once

#include <filesystem>
#include <set>
#include <string>
#include <vector>

#include "engine/base/published.h"

namespace Quellex {

enum class SenderListing { none = 0, approved = 1, blocked = 2 };

// The engine's own lists: approved and blocked senders, approved recipients and the
// user's own addresses. An entry is an address or a domain; a domain covers its
// subdomains. Any number of threads may ask while another loads: they see the lists
// before or after the load, never a part.
class QXAddressLists {
 public:
  // Reads approvedsenders, blockedsenders, approvedrcpt and quellexme.txt of the
  // folder in place of what was held. A missing file is an empty list.
  void load(const std::filesystem::path& folder);

  // The first address, and of it the longest part, that is on a list decides; an
  // approved entry beats the same entry blocked. An address without "@" that is on no
  // list ends the search.
  SenderListing checkSenders(const std::vector<std::string>& addresses) const;
  bool isMyAddress(const std::vector<std::string>& addresses) const;
  bool hasMyAddresses() const { return !lists_.get()->myAddresses.empty(); }
  bool isApprovedRecipient(const std::vector<std::string>& addresses) const;

 private:
  using Entries = std::set<std::string, std::less<>>;
  struct Lists {
    Entries approved, blocked, approvedRecipients, myAddresses;
  };
  static Entries readListFile(const std::filesystem::path& file);

  Published<Lists> lists_;
};

}  // namespace Quellex
