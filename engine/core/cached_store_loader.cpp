/*
 * Loads a set of rule files into the next store and puts it in force once the chosen files have
 * been read. load() works out what the options want; loadFiles() picks the files, plans, reads
 * them in order, then merges and compiles where the plan asks for it. A file that turns out bad is
 * shut out and the work begins again without it. The stamps in loaded_ let a later load with
 * nothing new return early.
 */
#include "engine/core/cached_store_loader.h"

#include <algorithm>

#include "engine/base/data_file.h"
#include "engine/base/log.h"
#include "engine/base/text.h"
#include "engine/options/settings.h"
#include "platform/process.h"

namespace Quellex {
namespace {

// A cache names the files that it was made from: times alone don't tell, for a copied file may keep its own.
constexpr std::string_view kSourceKey = "\nsource";

// An empty list stands for the default one below, not for no sets.
bool cacheFlag(const EngineSettings::Rules& options, int set) {
  const std::string& list = options.spamcompiler_cache_list;
  const auto items =
      splitViews(list.empty() ? "1,2,5,6,9,10,11,12,13,14,15,17,18,19,20,21" : std::string_view(list), ",");
  return options.enable_spamcompiler_cache &&
         std::ranges::any_of(items, [set](auto item) { return leadingInt(item) == set; });
}

std::vector<RuleFileStamp> stampsOf(const RuleFolders& folders, const std::vector<std::string>& names) {
  std::vector<RuleFileStamp> stamps;
  for (const std::string& name : names) {
    const auto status = platform::fileStatus(folders.rules / name).value_or(platform::FileStatus());
    stamps.push_back({name, status.size, status.changeStamp, status.number});
  }
  return stamps;
}

}  // namespace

CachedStoreLoader::Wish CachedStoreLoader::wishOf(const EngineSettings& settings) const {
  if (!kind_.wanted(settings)) return Wish::off;
  return cacheFlag(settings.rules, kind_.set) ? Wish::cached : Wish::inMemory;
}

std::string CachedStoreLoader::chooseBase(const RuleFolders& folders) const {
  const std::string base = rule_file_base(kind_.set);
  // When no cache is wanted, a set that has a fallback reads the fallback even if its own full
  // file is there.
  const bool fallsBack =
      kind_.fallbackSet != 0 && (wish_ != Wish::cached || lacks_full_rule_file(folders.rules, base));
  return fallsBack ? rule_file_base(kind_.fallbackSet) : base;
}

CachedStoreLoader::Outcome CachedStoreLoader::load(const RuleFolders& folders,
                                                   const EngineSettings& settings) {
  // Must come before wish_ is set: afterwards the two would agree, and unchanged files would pass
  // for a store already loaded.
  if (isDue(settings)) loaded_.reset();
  wish_ = wishOf(settings);
  // Each further round has one more name in `bad`, so the loop ends at the latest when no file is
  // left.
  for (std::set<std::string> bad;;) {
    const auto outcome = loadFiles(folders, settings, bad);
    if (!outcome) continue;
    prepare(nullptr);  // drops what a broken read left
    return *outcome;
  }
}

// Nothing when a file turned out bad: its lines are in the next store, which has to begin again.
std::optional<CachedStoreLoader::Outcome> CachedStoreLoader::loadFiles(const RuleFolders& folders,
                                                                       const EngineSettings& settings,
                                                                       std::set<std::string>& bad) {
  const std::string base = chooseBase(folders);
  Names names = wish_ == Wish::off ? Names() : list_rule_files(folders.rules, base);
  std::erase_if(names, [&](const std::string& name) { return bad.contains(name); });
  names = select_rule_file_set(names).current;
  if (names.empty() && wish_ != Wish::off) debugLog(folders.log, 6, "qx%d read_cache FAILED\n", kind_.set);

  auto stamps = stampsOf(folders, names);
  const Plan plan = makePlan(folders, settings, base, names);
  // At first loaded_ holds no list, which differs even from an empty one, so the first load puts a
  // store in force even without files.
  if (stamps == loaded_ && !plan.merge) return Outcome();

  prepare(plan.cache);
  // With three names of which the cache holds two, only names[2] is read.
  for (size_t i = plan.compiled; i < names.size(); ++i) {
    const RuleFileState state = read(folders, names[i]);
    // loaded_ stays as it is, so the next load tries these files again.
    if (state == RuleFileState::leftOut) return Outcome{.complete = false};
    if (state == RuleFileState::good) continue;
    bad.insert(names[i]);
    return {};
  }

  Outcome outcome;
  if (plan.merge) outcome.merged = merge(folders, settings, base, names);
  if (plan.merge && !outcome.merged)
    debugLog(folders.log, 5, "The files of %s could not be merged\n", base.c_str());
  // `names` now holds just the merged file; with the old stamps the next load would take it for a
  // change.
  if (plan.merge && outcome.merged) stamps = stampsOf(folders, names);
  // Comes after the merge, so that the cache names the new full file as its source, and before the
  // store goes in force, since compile() begins the next store again on the cache.
  if (plan.rebuild) compile(folders, names);
  putInForce();
  loaded_ = std::move(stamps);
  return outcome;
}

CachedStoreLoader::Plan CachedStoreLoader::makePlan(const RuleFolders& folders,
                                                    const EngineSettings& settings, const std::string& base,
                                                    const Names& names) const {
  if (names.empty()) return {};
  const bool hasChanges = names.size() > 1;
  const bool changesAreDue = hasChanges && (kind_.merging == Kind::always ||
                                            pending_incremental_size(folders.rules) >=
                                                static_cast<uint64_t>(settings.rules.max_incr_size));
  Plan plan;
  if (wish_ == Wish::cached) {
    plan.cache = std::make_shared<const QXCdbReader>(folders.work / cacheName(), folders.site);
    const Names sources = plan.cache->findAll(kSourceKey);
    plan.compiled = sources.size();
    // The sources must be the beginning of the names. Sources a, b fit names a, b, c, and only c
    // is left to read; with names a, c the comparison stops at b and the cache is made again.
    plan.rebuild = sources.empty() || std::ranges::mismatch(sources, names).in1 != sources.end() ||
                   rule_files_newer_than(folders, base, cacheName(), !changesAreDue);
  }
  plan.merge = hasChanges && kind_.merging != Kind::never && settings.rules.enable_filemerge_on_reload &&
               (changesAreDue || plan.rebuild);
  // Both need the contents of every file in the store, so there is no cache to begin with and
  // reading starts at the first name. A merge also changes the file names, which is why a wanted
  // cache is then rebuilt.
  if (plan.merge || plan.rebuild)
    return {.cache = nullptr, .rebuild = wish_ == Wish::cached, .merge = plan.merge};
  return plan;
}

// The new full file takes the place of all names.
bool CachedStoreLoader::merge(const RuleFolders& folders, const EngineSettings& settings,
                              const std::string& base, Names& names) const {
  const std::string merged = base + ".full." + rule_file_version(names.back());
  const LockFile writing = createLockFile(folders.rules / names.front(), folders.rules, folders.work, false);
  gzbf file(folders.site);
  if (!writing || !file.openWrite(folders.rules / merged, {.cipher = true, .digest = true})) return false;
  writeText(file, settings);
  if (!file.close()) return false;
  // Replaced only once the file is closed; after a failure the caller goes on with the separate
  // files.
  names = {merged};
  return true;
}

// When the cache can't be written the store stays in memory.
void CachedStoreLoader::compile(const RuleFolders& folders, const Names& names) {
  const std::string path = folders.work / cacheName();
  QXCdbWriter writer(path, folders.site);
  exportCdb(writer);
  for (const std::string& name : names) writer.add(kSourceKey, name);
  const auto cache = writer.commit() ? std::make_shared<const QXCdbReader>(path, folders.site) : nullptr;
  // Another program may have put its own there in the meantime.
  if (!cache || cache->findAll(kSourceKey) != names) {
    debugLog(folders.log, 5, "The cache %s could not be written\n", path.c_str());
    return;
  }
  prepare(cache);
  platform::releaseFreeMemory();
}

}  // namespace Quellex
