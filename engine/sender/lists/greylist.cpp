#include "engine/sender/lists/greylist.h"

#include <algorithm>
#include <cstdlib>
#include <vector>

#include "engine/base/files.h"
#include "engine/base/text.h"

namespace Quellex {
namespace {

constexpr size_t kPrunedFromWithoutLimit = 10'000;
constexpr size_t kLongestLine = 1023;

}  // namespace

qxGreylist::Answer qxGreylist::scoreTriplet(std::string_view client, std::string_view sender,
                                            std::string_view recipient,
                                            const EngineSettings::Greylisting& settings, int64_t now) {
  const std::string key = std::string(client) + ':' + std::string(sender) + ':' + std::string(recipient);
  const Record fresh{now, now + settings.greylisting_fail_lifetime, false};
  auto entries = entries_.write();
  const auto found = entries->find(key);
  if (found == entries->end()) {
    const bool limited = settings.greylisting_max_entries >= 0;
    const size_t most =
        limited ? static_cast<size_t>(settings.greylisting_max_entries) : kPrunedFromWithoutLimit;
    if (entries->size() >= most) prune(*entries, settings, now);
    if (limited && entries->size() >= most) return full;
    entries->emplace(key, fresh);
    return waiting;
  }

  Record& record = found->second;
  record.firstSeen = std::min(record.firstSeen, now);  // the clock may have been ahead
  if (now >= record.expiry) {
    record = fresh;
  } else if (now - settings.greylisting_initial_delay > record.firstSeen) {
    record.passed = true;
    record.expiry = now + settings.greylisting_pass_lifetime;
  }
  return record.passed ? passed : waiting;
}

// Makes room. Expired entries go, and those made while the clock was ahead. Where there are none, up to a
// fifth of all go: of the passed ones those that expire first.
void qxGreylist::prune(Entries& entries, const EngineSettings::Greylisting& settings, int64_t now) {
  const int64_t longest = std::max(settings.greylisting_fail_lifetime, settings.greylisting_pass_lifetime);
  const auto isOver = [&](const auto& entry) {
    return now >= entry.second.expiry || entry.second.expiry > now + longest;
  };
  if (std::erase_if(entries, isOver) > 0) return;
  std::vector<Entries::iterator> candidates;
  for (auto entry = entries.begin(); entry != entries.end(); ++entry) {
    if (entry->second.passed) candidates.push_back(entry);
  }
  std::ranges::sort(candidates, {}, [](Entries::iterator entry) { return entry->second.expiry; });
  candidates.resize(std::min(candidates.size(), std::max<size_t>(entries.size() / 5, 1)));
  for (const auto entry : candidates) entries.erase(entry);
}

void qxGreylist::loadMap(const std::string& path, int64_t now) {
  const std::string text = readFile(path).value_or("");
  auto entries = entries_.write();
  for (const std::string_view line : splitViews(text, "\n")) {
    const auto fields = splitString(line, ",");
    if (fields.size() != 4) continue;
    const Record record{std::strtoll(fields[1].c_str(), nullptr, 10),
                        std::strtoll(fields[2].c_str(), nullptr, 10), leadingInt(fields[3]) != 0};
    if (now < record.expiry) entries->insert_or_assign(fields[0], record);
  }
}

bool qxGreylist::saveMap(const std::string& path, int64_t now) const {
  std::string text;
  {
    const auto entries = entries_.read();
    if (entries->empty()) return true;
    for (const auto& [key, record] : *entries) {
      // A sender whose address holds a line end or a comma could else write himself an entry that has passed.
      if (now >= record.expiry || key.find_first_of(",\r\n") != key.npos) continue;
      const std::string line = key + ',' + std::to_string(record.firstSeen) + ',' +
                               std::to_string(record.expiry) + (record.passed ? ",1\n" : ",0\n");
      if (line.size() <= kLongestLine) text += line;
    }
  }
  return platform::writeFile(path, text, platform::kPrivateFile);
}

}  // namespace Quellex
