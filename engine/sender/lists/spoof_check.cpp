#include "engine/sender/lists/spoof_check.h"

#include <algorithm>

#include "engine/base/log.h"
#include "engine/base/name_forms.h"

namespace Quellex {
namespace {

std::optional<IpRange> usableRange(std::string_view text) {
  const auto range = parseRange(text);
  return range && range->start != 0 ? range : std::nullopt;
}

}  // namespace

void QXSpoofCheck::setSpoofedSenderList(std::string_view text) {
  allowed_.clear();
  for (const std::string_view item : splitViews(text, ",")) {
    auto parts = splitViews(item, ":");
    parts.resize(3);
    const auto range = usableRange(parts[1]);
    if (isBlank(parts[0]) || !range) continue;
    allowed_[lowered(trimmed(parts[0]))].push_back({*range, isBlank(parts[2]) ? 100 : leadingInt(parts[2])});
  }
}

std::optional<int32_t> QXSpoofCheck::checkSender(uint32_t client, std::string_view sender) const {
  const std::string address = lowered(sender);
  const auto holdsClient = [client](const Allowed& allowed) { return allowed.range.contains(client); };
  for (const std::string_view form : formsOf(address)) {
    const auto found = allowed_.find(form);
    if (found != allowed_.end() && std::ranges::none_of(found->second, holdsClient))
      return std::ranges::max(found->second, {}, &Allowed::offset).offset;
  }
  return {};
}

std::optional<QXSpoofCheck::Spoofed> QXSpoofCheck::checkSenders(
    uint32_t client, const std::vector<std::string>& senders) const {
  if (allowed_.empty()) return {};
  std::optional<Spoofed> spoofed;
  for (const std::string& sender : senders) {
    const auto offset = checkSender(client, sender);
    if (!offset) continue;
    if (!spoofed) spoofed = Spoofed{sender, *offset};
    spoofed->offset = std::max(spoofed->offset, *offset);
  }
  return spoofed;
}

void QXSpoofCheck::dump(QXLog& log) const {
  for (const auto& [sender, ranges] : allowed_) {
    debugLog(log, 0, "\nSpoofed Sender: --%s--\n", sender.c_str());
    for (const auto& [range, offset] : ranges)
      debugLog(log, 0, "\tIPRange %u-%u, offset --%d--\n", range.start, range.end, offset);
  }
}

bool QXSpoofCheck::addFrip(std::string_view sender, std::string_view offset, std::string_view ranges) {
  if (!sender.empty()) frip_.set(lowered(sender), (std::string(offset) += ',') += ranges);
  return !sender.empty();
}

std::optional<int32_t> QXSpoofCheck::checkFromIp(uint32_t client, std::string_view sender) const {
  const std::string address = lowered(sender);
  std::optional<int32_t> outside;
  for (const std::string_view form : formsOf(address)) {
    const auto entry = frip_.find(form);
    if (!entry) continue;
    for (const auto text : splitViews(std::string_view(*entry).substr(entry->find(',') + 1), ":")) {
      if (const auto range = usableRange(text); range && range->contains(client)) return leadingInt(*entry);
    }
    outside = -1;
  }
  return outside;
}

}  // namespace Quellex
