#include "engine/update/rule_files.h"

#include <algorithm>
#include <chrono>
#include <ctime>
#include <mutex>
#include <optional>
#include <set>
#include <thread>
#include <utility>

#include "engine/base/bad_file.h"
#include "engine/base/checksummed_text.h"
#include "engine/base/data_file.h"
#include "engine/base/files.h"
#include "engine/base/log.h"
#include "engine/base/result.h"
#include "engine/base/text.h"
#include "engine/sender/lists/country_table.h"
#include "platform/clock.h"
#include "platform/file.h"

namespace Quellex {
namespace {

using std::filesystem::path;
using namespace std::chrono_literals;

constexpr std::string_view kFull = ".full.";
constexpr std::string_view kIncremental = ".incr.";
constexpr size_t kVersionLength = 19;            // "2026.12.14.07.21.42"
constexpr uint64_t kSmallestRuleFile = 60;       // bytes; the frame alone takes nearly as many
constexpr int64_t kTicksPerSecond = 10'000'000;  // of change stamps
constexpr int64_t kStaleAfterSeconds = 600;

bool isFull(std::string_view name) { return findNoCase(name, kFull) != std::string_view::npos; }

// Whether the name is the base with one of the two suffixes and a version behind it.
bool belongsTo(std::string_view name, std::string_view base) {
  if (name.size() != base.size() + kFull.size() + kVersionLength || !startsWithNoCase(name, base))
    return false;
  const std::string_view suffix = name.substr(base.size(), kFull.size());
  return equalNoCase(suffix, kFull) || equalNoCase(suffix, kIncremental);
}

// Whether the name is that of a rule file of any set.
bool isRuleFile(std::string_view name) {
  const std::string_view base = name.substr(0, name.find(".bin") + 4);
  const int set = startsWithNoCase(name, "qx") ? leadingInt(name.substr(2)) : 0;
  if (set < 1 || set > kRuleFileSets || !equalNoCase(base, rule_file_base(set))) return false;
  return belongsTo(name, base) || (set <= 2 && name.size() == base.size());
}

std::optional<std::tm> calendarTime(std::string_view version) {
  if (version.size() < kVersionLength) return {};
  auto number = [version](size_t start, size_t length) { return leadingInt(version.substr(start, length)); };
  std::tm time = {};
  time.tm_sec = number(17, 2);
  time.tm_min = number(14, 2);
  time.tm_hour = number(11, 2);
  time.tm_mday = number(8, 2);
  time.tm_mon = number(5, 2) - 1;
  time.tm_year = number(0, 4) - 1900;
  time.tm_isdst = -1;
  return time;
}

std::vector<std::string> namesIn(const path& folder) {
  return platform::listFolder(folder).value_or(std::vector<std::string>());
}

// ---- Judging one file

enum class Format { checksummedText, countryTable, dataFile };

Format formatOf(std::string_view name) {
  for (std::string_view base : {"qx1.bin", "qx2.bin"}) {
    if (equalNoCase(name, base) || startsWithNoCase(name, std::string(base) + ".ful"))
      return Format::checksummedText;
  }
  return startsWithNoCase(name, "qx5.bi") ? Format::countryTable : Format::dataFile;
}

// What a good file holds, nothing when it is bad.
std::optional<std::string> openRuleFile(std::string bytes, Format format, const SiteSettings& site,
                                        QXLog& log) {
  switch (format) {
    case Format::countryTable:
      // It has no digest, so only loading it tells it from a web page.
      if (!QXCountryTable().loadBytes(bytes)) return std::nullopt;
      return bytes;
    case Format::checksummedText:
      if (!verifyChecksummedText(bytes, true, log, site)) return std::nullopt;
      return bytes;
    case Format::dataFile:
      break;
  }
  return openDataFile(bytes, site, true);
}

// Another program that reads the same file is done within moments.
LockFile waitForMarker(const path& file, const RuleFolders& folders) {
  const platform::Deadline deadline(10s);
  for (;;) {
    LockFile marker = createLockFile(file, folders.rules, folders.work, true);
    if (marker || deadline.passed()) return marker;
    std::this_thread::sleep_for(50ms);
  }
}

// `isGood` reads the file; it gives nothing when that can't be done.
RuleFileState judge(const std::string& name, const RuleFolders& folders,
                    const std::function<std::optional<bool>(const path&)>& isGood) {
  const path file = folders.rules / name;
  const LockFile marker = waitForMarker(file, folders);
  if (!marker) {
    debugLog(folders.log, 5, "Could not open lock file for %s\n", file.c_str());
    return RuleFileState::leftOut;
  }

  const auto before = platform::fileStatus(file);
  const std::optional<bool> good = isGood(file);
  // One that vanished or can't be read says nothing about its content.
  if (!before || !good) {
    debugLog(folders.log, 5, "File %s can't be read, leaving it out for now\n", file.c_str());
    if (before && folders.unreadable && folders.unreadable->insert(file).second)
      folders.log.alarm("The rule file " + file.string() + " can't be read.");
    return RuleFileState::leftOut;
  }
  if (folders.unreadable) folders.unreadable->erase(file);
  if (*good) return RuleFileState::good;

  if (!isAtRest(file, before)) {
    debugLog(folders.log, 5, "File %s is still being written, leaving it out for now\n", file.c_str());
    return RuleFileState::leftOut;
  }
  debugLog(folders.log, 5, "File %s failed validation.  Removing\n", file.c_str());
  const std::string kept = putAside(file);
  if (kept.empty()) debugLog(folders.log, 5, "QXEngine: could not remove corrupt rulefile\n");
  folders.log.alarm("The rule file " + file.string() + " fails its check" +
                    (kept.empty() ? "." : " and is kept as " + kept + ".") +
                    " Do data_file_key and text_scramble in site.conf fit it?");
  return RuleFileState::setAside;
}

RuleFileState readWhole(const std::string& name, const RuleFolders& folders, std::string& text) {
  return judge(name, folders, [&](const path& file) -> std::optional<bool> {
    auto bytes = readFile(file);
    if (!bytes) return {};
    auto content = openRuleFile(std::move(*bytes), formatOf(name), folders.site, folders.log);
    if (content) text = std::move(*content);
    return content.has_value();
  });
}

// ---- Cleaning

void removeStaleSiblings(const path& folder, std::string_view base) {
  // The siblings of a database are called "qx12.bin.tmp", those of a full file like it, each with six more
  // characters.
  const std::string database = std::string(base) + ".tmp";
  const size_t fullFile = base.size() + kFull.size() + kVersionLength + 6;
  const int64_t oldest = platform::wallTicks() - kStaleAfterSeconds * kTicksPerSecond;
  for (const std::string& name : namesIn(folder)) {
    if (name.find(kPutAside) != std::string::npos) continue;
    const bool sibling = startsWithNoCase(name, database)
                             ? name.size() >= database.size() + 6
                             : startsWithNoCase(name, base) && name.size() >= fullFile;
    if (!sibling) continue;
    const auto status = platform::fileStatus(folder / name);
    if (status && !status->folder && status->changeStamp < oldest) platform::removeFile(folder / name);
  }
}

// A marker that a killed program left holds nobody off, so it is taken and given back.
void removeDeadMarkers(const RuleFolders& folders, std::string_view base) {
  for (const std::string& name : namesIn(folders.work)) {
    const bool reader = name.ends_with(".lkr0");
    if (!startsWithNoCase(name, base) || (!reader && !name.ends_with(".lkw0"))) continue;
    const std::string file = name.substr(0, name.size() - 5);
    createLockFile(folders.rules / file, folders.rules, folders.work, reader).removeLockFile();
  }
}

}  // namespace

std::string rule_file_base(int set) { return "qx" + std::to_string(set) + ".bin"; }

std::string rule_file_version(std::string_view name) {
  for (std::string_view suffix : {kFull, kIncremental}) {
    const size_t behind = findNoCase(name, suffix);
    if (behind != std::string_view::npos) return std::string(name.substr(behind));
  }
  return {};
}

uint32_t rule_version_to_time(std::string_view version) {
  auto time = calendarTime(version);
  return time ? static_cast<uint32_t>(timegm(&*time)) : 0;
}

int64_t rule_version_to_local_time(std::string_view version) {
  auto time = calendarTime(version);
  // The C library has a lock of its own around the time zone, but the thread sanitizer can't see that one.
  static std::mutex zone;
  const std::lock_guard lock(zone);
  return time ? std::mktime(&*time) : 0;
}

bool is_rule_file_ahead(std::string_view name) {
  const std::time_t tomorrow = std::time(nullptr) + 24 * 60 * 60;
  std::tm time;
  char latest[kVersionLength + 1];
  std::strftime(latest, sizeof latest, "%Y.%m.%d.%H.%M.%S", gmtime_r(&tomorrow, &time));
  return rule_file_version(name) > latest;  // compared as texts, as where the newest file is chosen
}

bool is_rule_file_name(std::string_view name, std::string_view base) {
  if (!belongsTo(name, base) || !name.starts_with(base)) return false;
  name.remove_prefix(base.size());
  return (name.starts_with(kFull) || name.starts_with(kIncremental)) &&
         name.find_first_not_of("0123456789.", kFull.size()) == std::string_view::npos;
}

bool validate_rule_file(std::string_view content, const SiteSettings& site, bool enciphered) {
  return isWholeDataFile(content, site, enciphered);
}

bool validate_rule_file_path(const path& file, const SiteSettings& site, bool enciphered) {
  const auto content = readFile(file);
  return content && validate_rule_file(*content, site, enciphered);
}

bool verify_rule_file(const path& file, const SiteSettings& site, QXLog& log) {
  const Format format = formatOf(file.filename().native());
  if (format == Format::dataFile) return validate_rule_file_path(file, site);
  auto content = readFile(file);
  return content && openRuleFile(std::move(*content), format, site, log);
}

bool verify_rule_content(std::string_view name, std::string_view content, const SiteSettings& site,
                         QXLog& log) {
  const Format format = formatOf(name);
  if (format == Format::dataFile) return validate_rule_file(content, site);
  return openRuleFile(std::string(content), format, site, log).has_value();
}

int verifyRuleFileFormat(const path& file, int* valid, const SiteSettings& site, QXLog& log) {
  debugLog(log, 5, "Reliability : Inside QXEngine::verifyRuleFileFormat %s\n", file.c_str());
  *valid = 0;
  if (!fileExists(file) || !startsWithNoCase(file.filename().native(), "qx")) return QX_ERR_NULL_HANDLE;
  *valid = formatOf(file.filename().native()) == Format::countryTable || verify_rule_file(file, site, log);
  return QX_OK;
}

std::string RuleFileSet::version() const {
  return current.empty() ? std::string() : rule_file_version(current.back());
}

std::vector<std::string> list_rule_files(const path& folder, std::string_view base) {
  std::vector<std::string> names = namesIn(folder);
  std::erase_if(names, [base](const std::string& name) { return !belongsTo(name, base); });
  return names;
}

RuleFileSet select_rule_file_set(std::vector<std::string> names) {
  const auto isUsable = [](const std::string& name) { return isFull(name) && !is_rule_file_ahead(name); };
  if (std::ranges::any_of(names, isUsable)) std::erase_if(names, is_rule_file_ahead);

  RuleFileSet set;
  for (const std::string& name : names) {
    std::string& newest = isFull(name) ? set.full : set.incremental;
    if (rule_file_version(name) > rule_file_version(newest)) newest = name;
  }
  if (set.full.empty()) return set;

  const std::string version = rule_file_version(set.full);
  set.current.push_back(set.full);
  for (const std::string& name : names) {
    if (!isFull(name) && rule_file_version(name) > version) set.current.push_back(name);
  }
  std::sort(set.current.begin() + 1, set.current.end());
  return set;
}

RuleFileSet find_rule_file_set(const path& folder, std::string_view base) {
  return select_rule_file_set(list_rule_files(folder, base));
}

bool lacks_full_rule_file(const path& folder, std::string_view base) {
  return find_rule_file_set(folder, base).full.empty();
}

bool has_newer_incremental(const path& folder, std::string_view base) {
  return find_rule_file_set(folder, base).current.size() > 1;
}

uint64_t pending_incremental_size(const path& folder) {
  uint64_t total = 0;
  for (int set = 1; set <= 18; ++set) {
    if (set == 16) continue;
    for (const std::string& name : find_rule_file_set(folder, rule_file_base(set)).current) {
      const auto status = isFull(name) ? std::nullopt : platform::fileStatus(folder / name);
      if (status) total += status->size;
    }
  }
  return total;
}

RuleMergePaths find_latest_rule_files(const path& folder, std::string_view base) {
  const RuleFileSet set = find_rule_file_set(folder, base);
  if (set.incremental.empty()) return {};
  const std::string merged = std::string(base) + std::string(kFull) + rule_file_version(set.incremental);
  return {folder / set.full, folder / merged};
}

std::vector<RuleFileStamp> stamp_rule_files(const path& folder) {
  std::vector<RuleFileStamp> stamps;
  for (std::string& name : namesIn(folder)) {
    if (!isRuleFile(name)) continue;
    const auto status = platform::fileStatus(folder / name);
    if (!status || status->folder) continue;
    const bool ahead = is_rule_file_ahead(name);
    stamps.push_back({std::move(name), status->size, status->changeStamp, status->number, ahead});
  }
  return stamps;
}

int64_t newest_rule_file_time(const path& folder) {
  std::string newest;
  for (int set = 1; set <= kRuleFileSets; ++set)
    newest = std::max(newest, find_rule_file_set(folder, rule_file_base(set)).version());
  return rule_version_to_local_time(newest);
}

bool has_recent_rule_file(const path& folder) {
  return std::time(nullptr) - newest_rule_file_time(folder) < kRecentRuleSeconds;
}

RuleSource RuleSetContent::source() const {
  RuleSource source;
  source.complete = complete;
  if (!files.empty()) source.full = files.front().name;
  if (files.size() > 1) source.incremental = files.back().name;
  return source;
}

RuleSetContent read_rule_file_set(const RuleFolders& folders, std::string_view base) {
  RuleSetContent content;
  std::set<std::string> unusable;
  for (;;) {
    std::vector<std::string> names = list_rule_files(folders.rules, base);
    std::erase_if(names, [&](const std::string& name) { return unusable.contains(name); });
    std::vector<std::string> wanted = select_rule_file_set(names).current;
    if (wanted.empty() && formatOf(base) == Format::checksummedText &&
        !unusable.contains(std::string(base)) && fileExists(folders.rules / base)) {
      wanted.emplace_back(base);
    }

    content.files.clear();
    bool fullFileIsGood = false;
    for (const std::string& name : wanted) {
      std::string text;
      const RuleFileState state = readWhole(name, folders, text);
      if (state == RuleFileState::good) {
        content.files.push_back({name, std::move(text)});
        fullFileIsGood = true;
        continue;
      }
      unusable.insert(name);
      if (state == RuleFileState::leftOut) content.complete = false;
      if (!fullFileIsGood) break;
    }
    if (fullFileIsGood || wanted.empty()) break;
  }
  if (!content.files.empty()) content.version = rule_file_version(content.files.back().name);
  return content;
}

RuleSetState read_cache(const RuleFolders& folders, std::string_view base, RuleLineSink& store) {
  const RuleSetContent content = read_rule_file_set(folders, base);
  if (!content.files.empty() && store.begin(content.source())) {
    for (const RuleFileContent& file : content.files) parse_rule_lines(file.text, store);
  }
  if (!content.complete) return RuleSetState::incomplete;
  return content.files.empty() ? RuleSetState::missing : RuleSetState::loaded;
}

RuleFileState stream_rule_file(const RuleFolders& folders, const std::string& name,
                               const std::function<void(std::string_view)>& take) {
  return judge(name, folders, [&](const path& file) -> std::optional<bool> {
    gzbf data(folders.site);
    if (data.openRead(file, {.cipher = true}) && streamDataFile(data, take)) return true;
    // The stream doesn't tell a disk that failed from a damaged file.
    const auto bytes = readFile(file);
    if (!bytes || validate_rule_file(*bytes, folders.site)) return {};
    return false;
  });
}

RuleFileState stream_rule_lines(const RuleFolders& folders, const std::string& name, RuleLineSink& store) {
  std::string line;  // that has not ended yet
  const RuleFileState state = stream_rule_file(folders, name, [&](std::string_view piece) {
    const size_t ended = piece.rfind('\n') + 1;
    if (ended > 0) parse_rule_lines(std::exchange(line, {}) += piece.substr(0, ended), store);
    line += piece.substr(ended);
  });
  parse_rule_lines(line, store);
  return state;
}

bool rule_files_newer_than(const RuleFolders& folders, std::string_view base, std::string_view name,
                           bool fullOnly) {
  const int64_t written = platform::changeStamp(folders.work / name);
  return std::ranges::any_of(find_rule_file_set(folders.rules, base).current, [&](const std::string& file) {
    return (!fullOnly || isFull(file)) && platform::changeStamp(folders.rules / file) > written;
  });
}

void take_back_rule_files(const RuleFolders& folders) {
  for (const std::string& name : namesIn(folders.rules)) {
    const std::string own = name.substr(0, name.find(kPutAside));
    if (own == name || !isRuleFile(own) || fileExists(folders.rules / own)) continue;
    const auto content = readFile(folders.rules / name);
    if (content && verify_rule_content(own, *content, folders.site, folders.log))
      replaceFile(folders.rules / name, folders.rules / own);
  }
}

void cleanup_rule_file(const RuleFolders& folders, std::string_view base) {
  removeStaleSiblings(folders.rules, base);
  if (folders.work != folders.rules) removeStaleSiblings(folders.work, base);
  removeDeadMarkers(folders, base);

  // A file that is too small to hold anything is bad, unless it has only begun to arrive. A country table has
  // no frame, and may have a single line.
  const int64_t settled = platform::wallTicks() - 2 * kTicksPerSecond;
  std::vector<std::string> names = list_rule_files(folders.rules, base);
  std::erase_if(names, [&](const std::string& name) {
    const auto status = platform::fileStatus(folders.rules / name);
    if (!status || status->size >= kSmallestRuleFile) return !status;
    if (status->changeStamp >= settled) return true;
    if (formatOf(name) == Format::countryTable &&
        verify_rule_file(folders.rules / name, folders.site, folders.log))
      return false;
    platform::removeFile(folders.rules / name);
    return true;
  });

  // The clock may be behind: files from days ahead count again once it is right.
  std::erase_if(names, is_rule_file_ahead);
  const RuleFileSet set = select_rule_file_set(names);
  if (set.full.empty() || set.current.size() == names.size()) return;
  if (!verify_rule_file(folders.rules / set.full, folders.site, folders.log)) return;
  for (const std::string& name : names) {
    if (std::find(set.current.begin(), set.current.end(), name) == set.current.end()) {
      platform::removeFile(folders.rules / name);
    }
  }
}

}  // namespace Quellex
