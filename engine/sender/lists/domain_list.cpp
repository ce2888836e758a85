#include "engine/sender/lists/domain_list.h"

#include "engine/base/data_file.h"
#include "engine/base/name_forms.h"
#include "engine/base/text.h"

namespace Quellex {
namespace {

QXDomainList::Numbers unpack(std::string_view value) {
  const auto packed = static_cast<uint32_t>(leadingInt(value));
  return {static_cast<uint16_t>(packed), static_cast<uint16_t>(packed >> 16)};
}

}  // namespace

bool QXDomainList::add(std::string_view name, int32_t first, int32_t second) {
  if (name.empty()) return false;
  const uint32_t packed = static_cast<uint32_t>(second) << 16 | static_cast<uint16_t>(first);
  const std::string value = intToString(static_cast<int32_t>(packed));
  if (name.starts_with('.')) table_.set(lowered(name.substr(1)), value);
  table_.set(lowered(name), value);
  return true;
}

bool QXDomainList::remove(std::string_view name) { return table_.erase(lowered(name)); }

std::optional<QXDomainList::Numbers> QXDomainList::lookup(std::string_view name) const {
  if (table_.unused()) return {};
  for (const std::string_view form : domainAndParents(name)) {
    const auto value = table_.find(form);
    if (!value) continue;
    if (form != name && table_.find('.' + std::string(form))) return {};
    return unpack(*value);
  }
  return {};
}

void QXDomainList::writeText(gzbf& file) const {
  // A dotted line sets the plain name as well, so those come first.
  for (const bool dotted : {true, false}) {
    table_.forEach([&](const std::string& name, const std::string& value) {
      if (name.starts_with('.') != dotted) return;
      const Numbers numbers = unpack(value);
      file.write(formatString("+,dom,%d,%s,%d\n", numbers.first, name.c_str(), numbers.second));
      if (dotted && !table_.find(name.substr(1))) file.write("-,dom,0," + name.substr(1) + '\n');
    });
  }
}

}  // namespace Quellex
