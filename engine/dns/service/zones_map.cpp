#include "engine/dns/service/zones_map.h"

#include <algorithm>

#include "engine/base/text.h"
#include "engine/dns/wire/bytes.h"
#include "engine/kit/kit_log.h"
#include "platform/file.h"

namespace Quellex {
namespace {

// By list.
constexpr std::string_view kSections[] = {"",   "IP", "DOMAIN", "IP_TXT", "DOMAIN_TXT",
                                          "A6", "MX", "SRV",    "CNAME",  "NS"};

size_t listOf(int queryType) { return queryType >= BL_IP && queryType <= BL_NS ? queryType - BL_IP + 1 : 0; }

int indexOf(orvel_zonesmap& map, std::string_view zone) {
  const size_t index = std::find(map.names.begin() + 1, map.names.end(), zone) - map.names.begin();
  if (index == map.names.size()) map.names.emplace_back(zone);
  return static_cast<int>(index);
}

bool readText(orvel_zonesmap& map, std::string_view text) {
  std::vector<int>* section = nullptr;
  for (std::string_view line : splitViews(text, "\n")) {
    if (line.ends_with('\r')) line.remove_suffix(1);
    if (line.starts_with('#')) {
      const size_t list =
          std::find(std::begin(kSections) + 1, std::end(kSections), line.substr(1)) - kSections;
      if (list == map.lists.size()) {
        ZENDO_LOG_INFO("Wrong line \"%s\" in the config file", std::string(line).c_str());
        return false;
      }
      (section = &map.lists[list])->clear();
    } else if (line.empty() || !section) {
      section = nullptr;
    } else if (section->size() < map.zones_per_type) {
      section->push_back(indexOf(map, line));
    } else {
      ZENDO_LOG_INFO("Invalid zones configuration file structure");
      return false;
    }
  }
  return true;
}

bool readBinary(orvel_zonesmap& map, dns_bytes in) {
  for (uint32_t count = in.u32LowFirst(); count > 1 && in.ok(); --count) {
    const std::string_view name = in.take(in.u32LowFirst());
    map.names.emplace_back(name.substr(0, std::min(name.find('\0'), name.size() - 1)));
  }
  while (const uint32_t list = in.u32LowFirst()) {
    const uint32_t count = in.u32LowFirst();
    if (list >= map.lists.size() || count > map.zones_per_type) return false;
    map.lists[list].resize(count);
    for (int& zone : map.lists[list]) {
      zone = static_cast<int>(in.u32LowFirst());
      if (zone < 0 || zone >= std::ssize(map.names)) return false;
    }
  }
  return in.ok();
}

int unreadable(orvel_zonesmap& map) {
  map.names.resize(1);
  map.lists = {};
  return ORVEL_FILE_ERROR;
}

}  // namespace

std::span<const int> orvel_zonesmap::zones_of(int queryType) const { return lists[listOf(queryType)]; }

std::string_view orvel_zonesmap_section_name(int queryType) { return kSections[listOf(queryType)]; }

int orvel_zonesmap_add_zone(orvel_zonesmap& map, int queryType, std::string_view zone) {
  if (zone.empty() || zone.size() >= 255 || listOf(queryType) == 0) return ORVEL_BAD_PARAMETER;
  std::vector<int>& list = map.lists[listOf(queryType)];
  if (std::ranges::any_of(list, [&](int index) { return map.names[index] == zone; })) return ORVEL_OK;
  if (list.size() == map.zones_per_type) {
    ZENDO_LOG_WARNING("Too many zones too for one query type");
    return ORVEL_NO_MEMORY;
  }
  list.push_back(indexOf(map, zone));
  return ORVEL_OK;
}

int orvel_zonesmap_init_cfg(orvel_zonesmap& map, const std::string& path) {
  if (path.empty()) return ORVEL_BAD_PARAMETER;
  map = orvel_zonesmap(map.zones_per_type);
  std::string text;
  if (!platform::readFile(path, text)) {
    ZENDO_LOG_INFO("Unable to open zones config file");
    return unreadable(map);
  }
  return readText(map, text) ? ORVEL_OK : unreadable(map);
}

int orvel_zonesmap_save_cfg(const orvel_zonesmap& map, const std::string& path) {
  std::string text;
  for (size_t list = 1; list < map.lists.size(); ++list) {
    text.append("#").append(kSections[list]) += '\n';
    for (const int zone : map.lists[list]) text += map.names[zone] + '\n';
    text += '\n';
  }
  return platform::writeFile(path, text) ? ORVEL_OK : ORVEL_FILE_ERROR;
}

int orvel_zonesmap_init_bin(orvel_zonesmap& map, std::string_view bytes) {
  map = orvel_zonesmap(map.zones_per_type);
  return readBinary(map, dns_bytes(bytes)) ? ORVEL_OK : unreadable(map);
}

std::string orvel_zonesmap_save_bin(const orvel_zonesmap& map) {
  std::string bytes;
  dns_write_u32_low_first(bytes, map.names.size());
  for (const std::string& name : std::span(map.names).subspan(1)) {
    dns_write_u32_low_first(bytes, name.size() + 1);
    bytes += name + '\0';
  }
  for (size_t list = 1; list < map.lists.size(); ++list) {
    dns_write_u32_low_first(bytes, list);
    dns_write_u32_low_first(bytes, map.lists[list].size());
    for (const int zone : map.lists[list]) dns_write_u32_low_first(bytes, zone);
  }
  dns_write_u32_low_first(bytes, 0);
  return bytes;
}

}  // namespace Quellex
