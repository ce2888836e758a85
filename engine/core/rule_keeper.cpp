/*
 * Reads the rule files of a folder, builds a new RuleCopy from them and publishes it for scorings.
 * The options of rule file 21 come first, then the kept texts and the stores, then the copy, and
 * old files are removed last. A step that can't read something sets leftOut_, which holds back
 * later merges and brings another load. The kept texts change only for whole sets, or when there
 * was none before, so a damaged file doesn't push out good rules.
 */
#include "engine/core/rule_keeper.h"

#include <algorithm>
#include <iterator>

#include "engine/base/data_file.h"
#include "engine/base/files.h"
#include "engine/base/log.h"
#include "engine/base/result.h"
#include "engine/base/text.h"
#include "engine/options/option_keeper.h"

namespace Quellex {
namespace {

using namespace std::chrono_literals;

// Feeds the options of rule file 21 to the overrides. The result of begin() says whether the
// source brings anything new, and changed() repeats it after the reading.
class OverrideLines : public RuleLineSink {
 public:
  OverrideLines(QXOverride& overrides, bool isFirst) : overrides_(overrides), isFirst_(isFirst) {}

  // A source that was read in part is better than none, but must not be taken for known the next time.
  bool begin(const RuleSource& source) override {
    // Set even when the source is already in force, because merge() needs the version in that case
    // too.
    version_ = rule_file_version(source.incremental.empty() ? source.full : source.incremental);
    // A source read in part counts only while no overrides are in force. Later on beginSource()
    // isn't even called for it, so the options in force stay untouched.
    changed_ = (source.complete || isFirst_) &&
               overrides_.beginSource(source.full, source.complete ? source.incremental : "in part") !=
                   QX_UP_TO_DATE;
    return changed_;
  }
  void line(const RuleLine& line) override {
    if (!line.is("opt", 1) && !line.is("dns", 1)) return;
    splitEscaped(fields_, line.text(), "\\,\n", '\\', true);
    overrides_.parse_line(fields_);
  }

  bool changed() const { return changed_; }
  const std::string& version() const { return version_; }

 private:
  QXOverride& overrides_;
  const bool isFirst_;
  std::vector<std::string> fields_;
  std::string version_;
  bool changed_ = false;
};

// Applies the ranges in the order of the lines, so that a later removal can cut a piece out of a
// range added before. Fields 3 and 4 are the first and last address, field 2 is the value stored
// for them.
class IpRangeLines : public RuleLineSink {
 public:
  explicit IpRangeLines(QXIpRangeSet& ranges) : ranges_(ranges) {}

  void line(const RuleLine& line) override {
    // A range that runs backwards, such as 9 to 8, is skipped.
    if (!line.is("igip", 5) || line.address(3) > line.address(4)) return;
    if (line.adds()) ranges_.addRange(line.address(3), line.address(4), static_cast<int8_t>(line.number(2)));
    if (line.removes()) ranges_.removeRange(line.address(3), line.address(4));
  }

 private:
  QXIpRangeSet& ranges_;
};

// While the engine runs it may be removed, and made again by anybody.
bool hasLostTemporaryFolder(const EngineSettings::Folders& folders) {
  return folders.temporary != folders.confdir && platform::ownFolder(folders.temporary) != folders.temporary;
}

}  // namespace

// Loads nothing yet. The options, settings, site and log are kept as references and must outlive
// the keeper.
RuleKeeper::RuleKeeper(OptionKeeper& options, const Published<EngineSettings>& settings,
                       const SiteSettings& site, QXLog& log, std::chrono::milliseconds patience)
    : options_(options), settings_(settings), site_(site), log_(log), patience_(patience) {}

// Takes the temporary folder from the settings of this moment, so reload() may call it only after
// settleTemporaryFolder(). The result points to unreadable_, which therefore carries over from
// load to load.
RuleFolders RuleKeeper::foldersAt(const std::filesystem::path& rules) {
  return {rules, settings_.get()->folders.temporary, site_, log_, &unreadable_};
}

int RuleKeeper::reload(const std::filesystem::path& folder, const QXRuleHistory* history) {
  const std::lock_guard lock(loading_);
  debugLog(log_, 6, "Started reloading rules...\n");
  options_.settleTemporaryFolder();
  const RuleFolders folders = foldersAt(folder);
  // True for the first load as well, as folder_ is still empty then.
  if (folder != folder_) take_back_rule_files(folders);
  // Must be taken before anything is read; otherwise a change during the reading would go
  // unnoticed.
  const std::vector<RuleFileStamp> before = stamp_rule_files(folder);
  // A load that returns early or throws leaves this time behind, so isDue() is true right away.
  retry_ = std::chrono::steady_clock::now();  // until all is done
  leftOut_ = false;
  folder_ = folder;
  home_ = settings_.get()->folders.confdir;

  // The options first: they have a say in how rules are built.
  const std::string overrides = loadOverrides(folders);
  // Fetched anew, since loadOverrides() may just have put other options in force.
  const auto settings = settings_.get();
  mergeFailed_ = false;
  // A max_incr_size of 0 makes a merge due whatever the size of the pending changes.
  mergeIsDue_ = settings->rules.enable_filemerge_on_reload &&
                pending_incremental_size(folder) >= static_cast<uint64_t>(settings->rules.max_incr_size);
  merge(folders, 21, overrides,
        [this](const std::string& path) { return options_.overrides().mergeQX21(path) == 0; });
  readText(folders, 1, texts_.rules);
  readText(folders, 2, texts_.urls);
  readText(folders, 14, texts_.languages);
  for (const auto stores : {senderStores_.load(folders, *settings), globalStores_.load(folders, *settings)}) {
    if (!stores.complete) leftOut_ = true;
    if (!stores.merged) mergeFailed_ = true;
  }
  // Nothing is cleaned up in this case, and retry_ keeps the start time, so the load stays due.
  if (!replaceCopy(folders, history)) return QX_OK;
  cleanUp(folders);

  // Files that changed during the load are news for the next one; those that it removed itself are not.
  const std::vector<RuleFileStamp> after = stamp_rule_files(folder);
  seen_.clear();
  // Needs both lists sorted. A file that changed meanwhile has a different stamp in each and drops
  // out, so isDue() finds it on disk but not in seen_. One that cleanUp() removed is missing in
  // both places and makes no difference.
  std::set_intersection(before.begin(), before.end(), after.begin(), after.end(), std::back_inserter(seen_));
  failures_ = leftOut_ ? failures_ + 1 : 0;
  // The pause counts from the start of this load: 0 after the first failure, 30 s after the
  // second, 60 s after the third, and 10 minutes from the 21st on.
  if (leftOut_) {
    *retry_ += std::min<std::chrono::seconds>(30s * (failures_ - 1), 10min);
  } else {
    retry_.reset();
  }
  debugLog(log_, 6, "Finished reloading rules\n");
  return mergeFailed_ ? QX_WARN_RULE_FILES : QX_OK;
}

// False when the only copy was in use all the time.
bool RuleKeeper::replaceCopy(const RuleFolders& folders, const QXRuleHistory* history) {
  // The old copy goes on serving while the new one is built, so both are in memory for a while.
  if (settings_.get()->rules.num_rule_copies != 1) {
    active_.publish(build(folders, history), patience_);
    return true;
  }
  // Made beforehand, so that the handler below has a copy ready and needn't allocate one.
  const RuleSnapshot noRules = std::make_shared<const RuleCopy>();
  if (!active_.vacate(patience_)) {
    debugLog(log_, 5, "The rules are in use all the time, loading them later\n");
    return false;
  }
  try {
    active_.publish(build(folders, history), patience_);
  } catch (...) {
    // Scorings then run without rules until a later load succeeds; retry_ makes that load due at
    // once.
    active_.publish(noRules, patience_);  // scorings wait for something
    throw;
  }
  return true;
}

// Compares the present state with what the last load recorded; build() and loadContent() must
// therefore note the weights and sources they used. It waits while a load runs.
bool RuleKeeper::isDue(const std::filesystem::path& folder) const {
  const std::lock_guard lock(loading_);
  const auto settings = settings_.get();
  return (retry_ && *retry_ <= std::chrono::steady_clock::now()) || stamp_rule_files(folder) != seen_ ||
         hasLostTemporaryFolder(settings->folders) || settings->rules.ruleWeights != ruleWeights_ ||
         ContentSources(*settings) != content_ || senderStores_.isDue(*settings) ||
         globalStores_.isDue(*settings);
}

std::filesystem::path RuleKeeper::folderInUse() const {
  const std::string home = settings_.get()->folders.confdir;
  const std::lock_guard lock(loading_);
  // Before the first load home_ is empty, which leads to the configuration folder too.
  return home == home_ ? folder_ : std::filesystem::path(home);
}

// Only takes the lock and hands over. loading_ can't be locked twice by one thread, so code that
// holds it, such as reload(), must call the overload that takes RuleFolders.
void RuleKeeper::loadOverrides(const std::filesystem::path& folder) {
  const std::lock_guard lock(loading_);
  loadOverrides(foldersAt(folder));
}

void RuleKeeper::cleanUp(const std::filesystem::path& folder) {
  const std::lock_guard lock(loading_);
  cleanUp(foldersAt(folder));
}

// Returns the version that was read.
std::string RuleKeeper::loadOverrides(const RuleFolders& folders) {
  OverrideLines lines(options_.overrides(), !hasOverrides_);
  const RuleSetState state = read_cache(folders, rule_file_base(21), lines);
  if (state == RuleSetState::missing) debugLog(log_, 6, "qx21 read_cache FAILED\n");
  // Only an incomplete set asks for another load; a missing one is a normal state.
  if (state == RuleSetState::incomplete) leftOut_ = true;
  if (lines.changed()) {
    hasOverrides_ = true;
    options_.reload();
  }
  return lines.version();
}

// Lets `write` make one full file of a set and its changes up to `version`, when that is due.
void RuleKeeper::merge(const RuleFolders& folders, int set, const std::string& version,
                       const std::function<bool(const std::string&)>& write) {
  const std::string base = rule_file_base(set);
  // After an incomplete reading a merged file would lack the changes that couldn't be read, and
  // would still pass for the newest.
  if (!mergeIsDue_ || leftOut_ || !has_newer_incremental(folders.rules, base)) return;
  // The merged file's name ends with the newest version on disk. If version 2 was read and 3 has
  // arrived since, the name would promise more than the content holds.
  const RuleMergePaths paths = find_latest_rule_files(folders.rules, base);
  if (version.empty() || !paths.merged.native().ends_with(version))
    return;  // a change came after the reading
  const LockFile writing = createLockFile(paths.current, folders.rules, folders.work, false);
  // Without the lock `write` isn't called. An earlier failure stays noted.
  mergeFailed_ |= !writing || !write(paths.merged);
}

// The offer refers to `folders` and must be used while they exist. `content` may be null as long
// as the offer isn't taken up. The text is made by lines() only when the merge really goes ahead.
MergeOffer RuleKeeper::mergeOffer(const RuleFolders& folders, int set, const RuleSetContent* content) {
  return [this, &folders, set, content](const std::function<std::string()>& lines) {
    merge(folders, set, content->version, [&](const std::string& path) {
      gzbf file(site_);
      return file.openWrite(path, {.cipher = true, .digest = true}) && file.write(lines()) && file.close();
    });
  };
}

void RuleKeeper::loadContent(const RuleFolders& folders, const EngineSettings& settings, RuleCopy& copy) {
  content_ = ContentSources(settings);
  if (content_.pseudoDomains) readText(folders, 17, texts_.hosters);
  if (content_.phraseFile) readText(folders, 18, texts_.phrases);
  // Taken after the reading, because readText() may replace the contents these point to.
  const RuleSetContent *hosters = texts_.hosters.get(), *phrases = texts_.phrases.get();
  copy.pseudoDomains = loadPseudodomainFile(content_, hosters, settings.rules.pcre_match_limit,
                                            mergeOffer(folders, 17, hosters), log_);
  copy.phrases = loadPhraseFile(content_, phrases, folders, mergeOffer(folders, 18, phrases));
}

// Replaces the text only by a whole set, or by a partial one when there is none yet. If version 3
// is held and 4 is read in part, 3 stays and leftOut_ asks for another load.
void RuleKeeper::readText(const RuleFolders& folders, int set, std::shared_ptr<const RuleSetContent>& text) {
  RuleSetContent content = read_rule_file_set(folders, rule_file_base(set));
  if (!content.complete) leftOut_ = true;
  if (!content.files.empty() && (content.complete || !text)) {
    text = std::make_shared<const RuleSetContent>(std::move(content));
    return;
  }
  if (text) {
    debugLog(log_, 1, "Rule file %d is missing or not whole, version %s stays in force\n", set,
             text->version.c_str());
  } else {
    debugLog(log_, 5, "There is no rule file %d\n", set);
  }
}

// Nobody else sees the copy until it is returned, so it can be filled without regard to scorings.
RuleSnapshot RuleKeeper::build(const RuleFolders& folders, const QXRuleHistory* history) {
  const auto settings = settings_.get();
  ruleWeights_ = settings->rules.ruleWeights;
  auto copy = std::make_shared<RuleCopy>();
  if (texts_.rules) buildRuleSet(*texts_.rules, settings->rules.pcre_match_limit, copy->ruleSet);
  for (const std::string& problem : copy->ruleSet.rules.takeProblems())
    debugLog(log_, 6, "%s\n", problem.c_str());
  if (texts_.urls) copy->urlExpressions = compileUrlRegexes(*texts_.urls, log_);
  if (texts_.languages) copy->languages.load(texts_.languages->files.front().text);

  copy->senders = senderStores_.stores();
  copy->global = globalStores_.stores();
  const bool asked =
      settings->rules.extended_rules || !settings->blockLists.livefeed.empty() || settings->sender.enable_spf;
  if (asked && settings->rules.enable_disk_mode) {
    // These ranges are read from disk for every copy and not kept in texts_, so after an
    // incomplete reading there is no earlier state to fall back on.
    IpRangeLines lines(copy->ipRanges);
    if (read_cache(folders, rule_file_base(19), lines) == RuleSetState::incomplete) leftOut_ = true;
  }

  loadContent(folders, *settings, *copy);
  setupMessageClasses(*copy, *settings);
  // Comes after setupMessageClasses(), which reorders the rules and switches them on or off.
  copy->wordIndex.build(&copy->ruleSet.rules);
  if (history) dumpRuleHitStats(copy->ruleSet, *history, *settings, log_);
  return copy;
}

// reload() calls this only once the new copy is in force. Set 20 is left alone.
void RuleKeeper::cleanUp(const RuleFolders& folders) {
  if (!settings_.get()->rules.enable_filecleanup_on_retrieve) return;
  debugLog(log_, 5, "Cleaning up old rule files\n");
  for (int set = 1; set <= kRuleFileSets; ++set) {
    if (set != 20) cleanup_rule_file(folders, rule_file_base(set));
  }
}

}  // namespace Quellex
