#include "engine/rules/wanted_senders.h"

namespace Quellex {
namespace {

void keep(std::set<std::string>& addresses, std::string_view address) {
  if (!address.empty() && addresses.size() < WantedSenders::kEnough) addresses.emplace(address);
}

void writeList(QXPhpWriter& php, std::string_view name, const std::set<std::string>& addresses) {
  php.writeString(name);
  php.open(addresses.size());
  for (int32_t i = 0; const std::string& address : addresses) {
    php.writeInt(i++);
    php.writeString(address);
  }
  php.close();
}

bool readList(QXPhpReader& php, std::string_view name, std::set<std::string>& addresses) {
  std::string_view text;
  size_t count;
  if (!php.readString(text) || text != name || !php.open(count)) return false;
  while (!php.close()) {
    int32_t index;
    if (!php.readInt(index) || !php.readString(text)) return false;
    keep(addresses, text);
  }
  return true;
}

}  // namespace

void WantedSenders::add(MailSort sort, std::string_view address) {
  if (sort != MailSort::conversation) keep(all_, address);
  if (sort == MailSort::html) keep(ofHtml_, address);
}

void WantedSenders::addAll(const WantedSenders& other) {
  for (const std::string& address : other.all_) keep(all_, address);
  for (const std::string& address : other.ofHtml_) keep(ofHtml_, address);
}

size_t WantedSenders::count(MailSort sort) const {
  if (sort == MailSort::conversation) return kEnough;
  return (sort == MailSort::html ? ofHtml_ : all_).size();
}

void WantedSenders::write(QXPhpWriter& php) const {
  php.open(2);
  writeList(php, "all", all_);
  writeList(php, "html", ofHtml_);
  php.close();
}

bool WantedSenders::read(QXPhpReader& php) {
  size_t count;
  return php.open(count) && readList(php, "all", all_) && readList(php, "html", ofHtml_) && php.close();
}

}  // namespace Quellex
