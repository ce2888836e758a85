#pragma once

#include <compare>
#include <cstdint>
#include <filesystem>
#include <functional>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "engine/update/rule_lines.h"

namespace Quellex {

class QXLog;
struct SiteSettings;

// The rule server publishes 21 sets of files, "qx1.bin" to "qx21.bin". A set lies in the
// rules folder as full files, "qx1.bin.full.2026.12.14.07.21.42", and incremental files
// that change the full file before them, "qx1.bin.incr.2026.12.15.07.00.00". The newest
// full file and the incremental files after it are the set's current content.
//
// What they hold: 1 rules; 2 expressions for links; 4 or 10 offsets of known texts; 5 countries; 6 a word
// history; 7 or 11 reputations of senders and hosts; 8 or 12 of the domains of links; 9 places that wanted
// mail links to, which are only kept; 13 senders of newsletters; 14 profiles of languages; 15 SPF records;
// 17 hosters; 18 phrases; 19 addresses that say nothing about a sender; 21 options. Of two numbers the second
// counts with enable_spamcompiler_cache, when it has a full file. Nothing reads 3, 16 and 20.
//
// Files appear, grow and vanish at any time, made by other programs and by people. So a
// file is only ever used after it was read whole and found good.

inline constexpr int kRuleFileSets = 21;
inline constexpr uint32_t kRecentRuleSeconds = 7 * 24 * 60 * 60;
// "qx12.bin": the name of a set, and in sets 1 and 2 of a plain file that stands in when
// there is no full file.
std::string rule_file_base(int set);

// ---- Names

// What stands behind ".full." or ".incr."; empty in other names.
std::string rule_file_version(std::string_view name);
// A version as seconds since 1970; 0 unless it has all its 19 characters.
uint32_t rule_version_to_time(std::string_view version);
// The same for those who take it as local time.
int64_t rule_version_to_local_time(std::string_view version);
// Whether a file's version lies more than a day ahead of this computer's clock. No such file may be taken,
// for it would keep off all later ones.
bool is_rule_file_ahead(std::string_view name);
// Whether it is the name of a full or incremental file of the set, written exactly as it should be.
bool is_rule_file_name(std::string_view name, std::string_view base);

// ---- Content

// True for a rule data file whose content fits its digest.
bool validate_rule_file(std::string_view content, const SiteSettings& site, bool enciphered = true);
bool validate_rule_file_path(const std::filesystem::path& path, const SiteSettings& site,
                             bool enciphered = true);
// The check that a file of this name needs: full files of sets 1 and 2 are checksummed
// texts, set 5 has to hold a range of addresses, all others are rule data files.
bool verify_rule_file(const std::filesystem::path& path, const SiteSettings& site, QXLog& log);
bool verify_rule_content(std::string_view name, std::string_view content, const SiteSettings& site,
                         QXLog& log);
// That check for callers outside: `valid` becomes 1 or 0, and always 1 for set 5. 1001 when there is no such
// file, or its name is not that of a rule file.
int verifyRuleFileFormat(const std::filesystem::path& path, int* valid, const SiteSettings& site, QXLog& log);

// ---- One set in a folder

struct RuleFileSet {
  std::string full;                  // newest full file, empty without any
  std::string incremental;           // newest incremental file, current or not
  std::vector<std::string> current;  // the full file, then what changes it, oldest first

  // Of the newest current file; empty without a full file.
  std::string version() const;
};

// All files of the set, in byte order.
std::vector<std::string> list_rule_files(const std::filesystem::path& folder, std::string_view base);
// Chooses the current files among these. Files from days ahead count only where there is no other full file,
// as when the clock was set back.
RuleFileSet select_rule_file_set(std::vector<std::string> names);
RuleFileSet find_rule_file_set(const std::filesystem::path& folder, std::string_view base);

bool lacks_full_rule_file(const std::filesystem::path& folder, std::string_view base);
bool has_newer_incremental(const std::filesystem::path& folder, std::string_view base);
// Bytes in current incremental files of the sets that a reload may merge.
uint64_t pending_incremental_size(const std::filesystem::path& folder);

// The full file that a merge of the set would replace, and the one that it would write.
// Both are empty when there is no incremental file.
struct RuleMergePaths {
  std::filesystem::path current;
  std::filesystem::path merged;
};
RuleMergePaths find_latest_rule_files(const std::filesystem::path& folder, std::string_view base);

// ---- All sets

// What a folder's rule files look like from outside. Two that differ mean that rules
// should be loaded again.
struct RuleFileStamp {
  std::string name;
  uint64_t size;
  int64_t changeStamp;
  uint64_t number;     // of the file on disk
  bool ahead = false;  // of the clock, by days
  auto operator<=>(const RuleFileStamp&) const = default;
};
std::vector<RuleFileStamp> stamp_rule_files(const std::filesystem::path& folder);

// The newest version of them all as a time; 0 without any.
int64_t newest_rule_file_time(const std::filesystem::path& folder);
// Whether that is less than a week ago.
bool has_recent_rule_file(const std::filesystem::path& folder);

// ---- Reading and cleaning

// Where rule files lie and what reading them takes. The work folder holds the markers
// that tell other programs which file is in use; both may be the same.
struct RuleFolders {
  std::filesystem::path rules;
  std::filesystem::path work;
  const SiteSettings& site;
  QXLog& log;
  std::set<std::filesystem::path>* unreadable = nullptr;  // those for which there was an alarm
};

// One good file of a set: the body of a checksummed text, or the payload of a data file.
struct RuleFileContent {
  std::string name;
  std::string text;
};

struct RuleSetContent {
  std::vector<RuleFileContent> files;  // empty when there is no good full file
  std::string version;
  // False when a file is still being written, or is in use elsewhere for more than ten
  // seconds: it was left out, and the set should be read again soon.
  bool complete = true;

  RuleSource source() const;
};

// Reads the current files of a set and keeps the good ones. A bad one is set aside, with an
// alarm, once it has stopped changing; when it was the full file, the next
// older one takes its place. Takes at least a second when there is a bad file.
RuleSetContent read_rule_file_set(const RuleFolders& folders, std::string_view base);

enum class RuleSetState {
  loaded,      // all of it
  incomplete,  // files were left out, see RuleSetContent
  missing,     // no good full file; the store was not touched
};
// Reads a set and hands its lines to the store.
RuleSetState read_cache(const RuleFolders& folders, std::string_view base, RuleLineSink& store);

enum class RuleFileState {
  good,
  setAside,  // it was bad
  leftOut,   // it is still being written, or can't be read now
};
// Reads one rule data file that may be too large to hold: piece by piece, or line by line. What was handed
// over counts only when the file turns out good.
RuleFileState stream_rule_file(const RuleFolders& folders, const std::string& name,
                               const std::function<void(std::string_view piece)>& take);
RuleFileState stream_rule_lines(const RuleFolders& folders, const std::string& name, RuleLineSink& store);

// Whether a current file of the set was written after a file of the work folder, or that one is missing.
bool rule_files_newer_than(const RuleFolders& folders, std::string_view base, std::string_view name,
                           bool fullOnly);

// Gives files that were set aside under a wrong key their names again, once they pass their check.
void take_back_rule_files(const RuleFolders& folders);

// Removes what the newest full file replaces, once that file was found good, and what
// interrupted writes left behind more than ten minutes ago.
void cleanup_rule_file(const RuleFolders& folders, std::string_view base);

}  // namespace Quellex
