#include "gui/boxsweep/scan/scan_lists.h"

#include <algorithm>
#include <iterator>

#include "engine/base/name_forms.h"
#include "engine/base/sender_name.h"
#include "engine/base/text.h"
#include "gui/common/raised_error.h"

namespace Quellex {
namespace {

// Whether a sender's name is an address that may go on a list. Senders write it, so it may be anything: a
// bare "com" would stand for every address below it, and "ann@x.example,eve@y.example" for Ann.
bool isAddress(const std::string& name) {
  return name.find('@') != name.npos && !name.starts_with('@') && !name.ends_with('@') &&
         listedSender(listEntry(name)) == name &&
         std::ranges::none_of(name, [](unsigned char c) { return c <= ' ' || c == 0x7f; });
}

}  // namespace

std::string FormatEmail(std::string_view text) {
  text = trimmed(text);
  if (text.starts_with('<')) text.remove_prefix(1);
  if (text.ends_with('>')) text.remove_suffix(1);
  std::string address(text);
  toLower(address);
  return address;
}

bool IsDomainListed(std::string_view address, const AddressList& list) {
  for (const std::string_view domain : domainAndParents(address.substr(address.find('@') + 1))) {
    if (list.Exists(listEntry(std::string(domain)))) return true;
    if (domain.starts_with('.')) break;  // nothing stands above a name without its first label
  }
  return false;
}

ScanLists::ScanLists(const std::string& confFolder) {
  blocked_.FileLocation(confFolder + "/blocked_senders");
  approved_.FileLocation(confFolder + "/approved_senders");
  ignored_.FileLocation(confFolder + "/quellexignored.txt");
}

// A list tells only that it can't be read. Without it nobody knows who must not be blocked.
void ScanLists::tell(const Notice& notice) { throw RaisedError(75, notice.text); }

void ScanLists::refresh() {
  for (AddressList* list : {&blocked_, &approved_, &ignored_}) list->reloadIfChanged();
}

bool ScanLists::names(const AddressList& list, const std::string& address) {
  return list.Exists(listEntry(address)) || IsDomainListed(address, list);
}

bool ScanLists::isListed(const std::string& address) const {
  return names(blocked_, address) || names(approved_, address) || names(ignored_, address);
}

std::vector<std::string> ScanLists::addSenders(Kind kind, std::vector<std::string> senders) {
  refresh();
  std::ranges::transform(senders, senders.begin(), senderName);
  std::erase_if(senders, [](const std::string& sender) { return !isAddress(sender); });
  const bool approves = kind == Kind::approved;
  std::vector<std::string> opposite;
  std::ranges::copy_if(senders, std::back_inserter(opposite), [&](const std::string& sender) {
    return names(approves ? blocked_ : approved_, sender);
  });
  std::erase_if(senders, [this](const std::string& sender) { return isListed(sender); });
  std::ranges::transform(senders, senders.begin(), listEntry);
  if (!senders.empty()) (approves ? approved_ : blocked_).Change({}, senders);
  return opposite;
}

void ScanLists::BlockedSenders(std::vector<std::string> entries) {
  std::ranges::transform(entries, entries.begin(), [](const std::string& entry) {
    const size_t behindName = entry.rfind('<') + 1;
    const std::string name = senderName(FormatEmail(std::string_view(entry).substr(behindName)));
    if (behindName <= 1 && name.find('@', 1) == name.npos) return name;  // a domain, and no torn address
    return isAddress(name) ? listEntry(name) : "";
  });
  std::erase(entries, "");
  if (!entries.empty()) blocked_.Change({}, entries);
}

}  // namespace Quellex
