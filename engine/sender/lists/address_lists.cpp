#include "engine/sender/lists/address_lists.h"

#include <algorithm>

#include "engine/base/files.h"
#include "engine/base/name_forms.h"
#include "engine/base/sender_name.h"
#include "engine/base/text.h"
#include "platform/file.h"

namespace Quellex {
namespace {

constexpr size_t kLongestLine = 1022;

// Asks `isListed` for the whole address, then for its domain and each parent domain.
template <class IsListed>
bool walk(const std::vector<std::string>& addresses, IsListed isListed) {
  for (const std::string& written : addresses) {
    const std::string address = senderName(written);
    if (std::ranges::any_of(formsOf(address), isListed)) return true;
    if (address.find('@') == std::string::npos) return false;
  }
  return false;
}

}  // namespace

QXAddressLists::Entries QXAddressLists::readListFile(const std::filesystem::path& file) {
  Entries entries;
  const std::string text = readFile(platform::findIgnoringCase(file)).value_or("");
  for (std::string_view line : splitViews(withoutByteOrderMark(text), "\n")) {
    // Longer lines count as several.
    do {
      std::string entry = listedSender(line.substr(0, kLongestLine));
      if (!entry.empty()) entries.insert(std::move(entry));
      line.remove_prefix(std::min(line.size(), kLongestLine));
    } while (!line.empty());
  }
  return entries;
}

void QXAddressLists::load(const std::filesystem::path& folder) {
  lists_.set(Lists{.approved = readListFile(folder / "approvedsenders"),
                   .blocked = readListFile(folder / "blockedsenders"),
                   .approvedRecipients = readListFile(folder / "approvedrcpt"),
                   .myAddresses = readListFile(folder / "quellexme.txt")});
}

SenderListing QXAddressLists::checkSenders(const std::vector<std::string>& addresses) const {
  const auto lists = lists_.get();
  SenderListing listing = SenderListing::none;
  walk(addresses, [&](std::string_view candidate) {
    if (lists->approved.contains(candidate)) {
      listing = SenderListing::approved;
    } else if (lists->blocked.contains(candidate)) {
      listing = SenderListing::blocked;
    }
    return listing != SenderListing::none;
  });
  return listing;
}

bool QXAddressLists::isMyAddress(const std::vector<std::string>& addresses) const {
  const auto lists = lists_.get();
  return walk(addresses, [&](std::string_view candidate) { return lists->myAddresses.contains(candidate); });
}

bool QXAddressLists::isApprovedRecipient(const std::vector<std::string>& addresses) const {
  const auto lists = lists_.get();
  return walk(addresses,
              [&](std::string_view candidate) { return lists->approvedRecipients.contains(candidate); });
}

}  // namespace Quellex
