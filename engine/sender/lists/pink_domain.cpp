#include "engine/sender/lists/pink_domain.h"

#include "engine/base/data_file.h"
#include "engine/base/name_forms.h"

namespace Quellex {

bool QXPinkDomain::add(std::string_view key, int32_t value) {
  if (!key.empty()) table_.set(lowered(key), intToString(value));
  return !key.empty();
}

void QXPinkDomain::writeText(gzbf& file) const {
  table_.forEach([&](const std::string& key, const std::string& value) {
    file.write("+,pink," + value + ',' + key + '\n');
  });
}

bool QXPinkDomain::lookupUrl(std::string_view url, const TextSet& names) {
  const std::string text = (url.find("://") == url.npos ? "http://" : "") + lowered(url);
  const UrlParts parts = parseUrl(text);
  const std::string dotted = '.' + std::string(parts.host);
  for (const std::string_view host : domainAndParents(dotted)) {
    for (std::string_view path = parts.path;; path = path.substr(0, path.rfind('/'))) {
      path = path.substr(0, path.find_last_not_of('/') + 1);
      if (names.contains(std::string(host) += path)) return true;
      if (path.empty()) break;
    }
  }
  return false;
}

}  // namespace Quellex
