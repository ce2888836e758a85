#include "engine/sender/lists/unknown_domains.h"

#include <algorithm>

#include "engine/base/files.h"
#include "engine/base/text.h"

namespace Quellex {

int64_t UnknownDomainCache::see(const std::string& domain, int64_t now) {
  const auto time = static_cast<int32_t>(now);
  auto domains = domains_.write();
  Seen& seen = domains->try_emplace(domain, Seen{time, time}).first->second;
  seen = {std::min(seen.first, time), time};  // the clock may have been ahead
  return seen.first;
}

std::optional<int64_t> UnknownDomainCache::firstSeen(const std::string& domain) const {
  const auto domains = domains_.read();
  const auto found = domains->find(domain);
  return found == domains->end() ? std::nullopt : std::optional<int64_t>(found->second.first);
}

void UnknownDomainCache::load(const std::filesystem::path& file) {
  const std::string text = readFile(file).value_or("");
  auto domains = domains_.write();
  std::string_view rest = text;
  for (size_t end; (end = rest.find('\n')) != std::string_view::npos; rest.remove_prefix(end + 1)) {
    const auto fields = splitViews(rest.substr(0, end), ",");
    if (fields.size() < 3) continue;
    domains->insert_or_assign(std::string(trimmed(fields[2])),
                              Seen{leadingInt(fields[0]), leadingInt(fields[1])});
  }
}

void UnknownDomainCache::prune(int64_t now, int32_t lifetime) {
  auto domains = domains_.write();
  for (auto& [domain, seen] : *domains) seen.last = std::min(seen.last, static_cast<int32_t>(now));
  std::erase_if(*domains, [&](const auto& entry) { return now - entry.second.last > lifetime; });
}

bool UnknownDomainCache::dump(const std::filesystem::path& file) const {
  std::string text;
  for (auto domains = domains_.read(); const auto& [name, seen] : *domains) {
    text += std::to_string(seen.first) + ',' + std::to_string(seen.last) + ',' + name + '\n';
  }
  return writeStringToFile(text, file);
}

}  // namespace Quellex
