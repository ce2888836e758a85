#include "tools/qxfolders/message_ids.h"

#include <algorithm>

#include "engine/base/text.h"
#include "tools/qxfolders/store_writer.h"

// The file's first line is the highest id ever given. Each further one has an id, a blank and a key.
namespace Quellex {
namespace {

// No name holds a "/", but it may hold a line end.
std::string keyOf(const std::filesystem::path& file) {
  std::string name = file.filename();
  std::ranges::replace(name, '\n', '/');
  return std::to_string(std::filesystem::file_size(file)) + " " + name;
}

struct KnownIds {
  uint32_t highest = 0;
  TextMap<uint32_t> byKey;
};

KnownIds readIds(const std::string& path) {
  std::string text;
  if (!platform::readFile(path, text) && errno != ENOENT) throw fileFailure(path);
  KnownIds known;
  for (const std::string_view line : splitViews(text, "\n")) {
    if (line.empty()) continue;
    const ParsedLong id = parseLong(line);
    if (id.end == 0 || id.value < 0) throw std::runtime_error(path + " is damaged");
    known.highest = std::max<uint32_t>(known.highest, id.value);
    if (id.end < line.size()) known.byKey.emplace(line.substr(id.end + 1), id.value);
  }
  return known;
}

}  // namespace

std::map<uint32_t, std::string> giveIds(const std::filesystem::path& folder,
                                        const std::vector<std::string>& names, const std::string& path) {
  KnownIds known = readIds(path);
  std::map<uint32_t, std::string> ids;
  std::string lines;
  for (const std::string& name : names) {
    const std::string key = keyOf(folder / name);
    const auto old = known.byKey.find(key);
    const uint32_t id = old != known.byKey.end() ? old->second : ++known.highest;
    ids.emplace(id, name);
    lines += std::to_string(id) + " " + key + "\n";
  }
  if (known.highest > StoreWriter::kHighestId) throw std::runtime_error(path + ": all ids are used up");

  const std::string text = std::to_string(known.highest) + "\n" + lines;
  if (!platform::writeFile(path, text, platform::kPrivateFile)) throw fileFailure(path);
  return ids;
}

}  // namespace Quellex
