#include "engine/rules/address_scores.h"

#include <algorithm>

#include "engine/base/php_serialize.h"

namespace Quellex {
namespace {

std::string keyOf(std::string_view address) {
  std::string key(trimmed(address));
  toLower(key);
  return key;
}

void sumUp(AddressCounts::Entry& entry, const AddressCounts::Entry& more) {
  entry.toOffset += more.toOffset;
  entry.fromOffset += more.fromOffset;
  entry.messages += more.messages;
  entry.scores += more.scores;
}

bool isEmpty(const AddressCounts::Entry& entry) {
  return !entry.toOffset && !entry.fromOffset && !entry.messages;
}

}  // namespace

void AddressCounts::add(const AddressCounts& learnt) {
  for (const auto& [address, entry] : learnt.entries) sumUp(entries[address], entry);
}

void AddressCounts::write(const TextSink& sink) const {
  std::string text;
  QXPhpWriter php(text);
  php.open(static_cast<size_t>(
      std::ranges::count_if(entries, [](const auto& item) { return !isEmpty(item.second); })));
  for (const auto& [address, entry] : entries) {
    if (isEmpty(entry)) continue;
    php.writeString(address);
    php.open(4);
    for (int32_t i = 0;
         const int32_t number : {entry.toOffset, entry.fromOffset, entry.messages, entry.scores}) {
      php.writeInt(i++);
      php.writeInt(number);
    }
    php.close();
  }
  php.close();
  sink(text);
}

bool AddressCounts::read(std::string_view text) {
  QXPhpReader php(text);
  size_t count;
  if (!php.open(count)) return false;
  while (!php.close()) {
    std::string_view address;
    int32_t index;
    if (!php.readString(address) || !php.open(count)) return false;
    Entry& entry = entries[std::string(address)];
    for (int32_t* number : {&entry.toOffset, &entry.fromOffset, &entry.messages, &entry.scores}) {
      if (!php.readInt(index) || !php.readInt(*number)) return false;
    }
    if (!php.close()) return false;
  }
  return true;
}

void QXAddressScores::setOffset(std::string_view address, Offset which, int32_t offset, bool accumulate) {
  const std::string key = keyOf(address);
  if (key.empty()) return;
  store_.learn([&](AddressCounts& known, AddressCounts& unsaved) {
    AddressCounts::Entry& entry = known.entries[key];
    AddressCounts::Entry change;
    change.*which = accumulate ? offset : offset - entry.*which;
    sumUp(entry, change);
    sumUp(unsaved.entries[key], change);
  });
}

void QXAddressScores::addSpamAddrTo(std::string_view address, int32_t offset, int32_t accumulate) {
  setOffset(address, &AddressCounts::Entry::toOffset, offset, accumulate & 0xff);
}

void QXAddressScores::addSpamAddrFrom(std::string_view address, int32_t offset, int32_t accumulate) {
  setOffset(address, &AddressCounts::Entry::fromOffset, offset, accumulate & 0xff);
}

std::optional<AddressCounts::Entry> QXAddressScores::find(std::string_view address) const {
  const auto known = store_.read();
  const auto found = known->entries.find(keyOf(address));
  if (found == known->entries.end() || isEmpty(found->second)) return {};
  return found->second;
}

int32_t QXAddressScores::getSpamAddrFrom(std::string_view address) const {
  const auto entry = find(address);
  return entry ? entry->fromOffset : 0;
}

int32_t QXAddressScores::getOffset(std::string_view address) const {
  const auto entry = find(address);
  return entry ? entry->toOffset + entry->fromOffset : 0;
}

void QXAddressScores::remove(std::string_view address) {
  const auto entry = find(address);
  if (!entry) return;
  const std::string key = keyOf(address);
  store_.learn([&](AddressCounts& known, AddressCounts& unsaved) {
    sumUp(unsaved.entries[key], {-entry->toOffset, -entry->fromOffset, -entry->messages, -entry->scores});
    known.entries.erase(key);
  });
}

int32_t QXAddressScores::lookup(std::string_view address, int32_t score) {
  const std::string key = keyOf(address);
  auto entry = find(key);
  if (!entry) entry = find(std::string_view(key).substr(key.find('@') + 1));

  if (!key.empty()) {
    store_.learn([&](AddressCounts& known, AddressCounts& unsaved) {
      for (AddressCounts* counts : {&known, &unsaved}) sumUp(counts->entries[key], {0, 0, 1, score});
    });
  }
  if (!entry || entry->messages <= 0) return score;
  // The more is known of the address, the more it counts, up to a half.
  const int32_t mean = entry->scores / entry->messages;
  const int32_t blend = score + (mean - score) * entry->messages / (2 * (entry->messages + 1));
  return std::clamp(blend, 1, 99);
}

void QXAddressScores::importLine(std::string_view line) {
  const auto fields = splitViews(line, " ");
  if (fields.size() < 2) return;
  addSpamAddrTo(fields[0], leadingInt(fields[1]), 0);
  if (fields.size() > 2) addSpamAddrFrom(fields[0], leadingInt(fields[2]), 0);
}

}  // namespace Quellex
