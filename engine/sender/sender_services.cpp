/*
 * Keeps what sender checks need from one message to the next: the policy made from the options,
 * the table of countries, and maps that outlive the process in files. configure() reads each file
 * when its feature is first found on, and publishes a new policy as its last step. save() writes
 * the maps back.
 */
#include "engine/sender/sender_services.h"

#include <ctime>

#include "engine/base/log.h"

namespace Quellex {
namespace {

std::string greylistFile(const EngineSettings& settings) {
  return settings.folders.confdir + "/qxgreylist.bin";
}
std::string unknownDomainFile(const EngineSettings& settings) {
  return settings.folders.temporary + "/unkdomcache.tmp";
}

void alarmUnsaved(QXLog& log, const std::string& path) {
  log.alarm(path + " can't be written. Is the disk full?");
}

}  // namespace

void SenderServices::configure(const EngineSettings& settings) {
  if (settings.greylisting.enable_greylisting && !greylistRead_) {
    debugLog(log_, 8, "qxGreylist Loading GreyList Map. FileName_in function:%s\n",
             greylistFile(settings).c_str());
    greylist_.loadMap(greylistFile(settings), std::time(nullptr));
    // Set only after loading, because save() in another thread takes the flag as leave to write
    // the map over the file. Later reloads don't read the file again, so entries made since then
    // stay.
    greylistRead_ = true;
  }
  if (settings.unknownDomains.enable_unknowndomain_check && !unknownDomainsRead_) {
    unknownDomains_.load(unknownDomainFile(settings));
    unknownDomainsRead_ = true;
  }
  configureAutoIgnore(settings);
  // The policy is complete before it is published. Whoever still holds the pointer from policy()
  // goes on with the old one.
  policy_.set(std::make_shared<const SenderPolicy>(settings, site_, log_));
}

void SenderServices::configureAutoIgnore(const EngineSettings& settings) {
  const auto& options = settings.autoIgnore;
  autoIgnore_.setMaxEntries(options.autoignore_max_entries);
  autoIgnore_.setMinIpsRequired(options.autoignore_min_required);
  autoIgnore_.setTtl(options.autoignore_ttl);
  // The exchange lets a single thread restore the map. It also marks a failed or expired map as
  // read, so no later reload tries again.
  if (options.enable_autoignore && !autoIgnoreRead_.exchange(true)) {
    const auto result = autoIgnore_.restoreIpMap(settings.folders.confdir, std::time(nullptr));
    if (result == QXAutoIgnore::done) debugLog(log_, 8, "AutoIgnore:Map restored successfully\n");
    if (result == QXAutoIgnore::failed) debugLog(log_, 5, "Warning: AutoIgnore IP Map Restore Failed\n");
    if (result == QXAutoIgnore::expired) debugLog(log_, 8, "AutoIgnore:Map expired\n");
  }
  // Comes last, so that the list isn't switched on before its map was restored.
  autoIgnore_.setEnabled(options.enable_autoignore);
}

void SenderServices::saveAutoIgnore(const EngineSettings& settings) {
  const std::string& folder = settings.folders.confdir;
  // With the option off the first test already returns, so saveIpMap() isn't called and the file
  // stays as it is.
  if (!settings.autoIgnore.enable_autoignore || autoIgnore_.saveIpMap(folder) == QXAutoIgnore::done) return;
  debugLog(log_, 8, "Warning: AutoIgnore IP map persist Failed\n");
  alarmUnsaved(log_, folder + "/qxai.bin");
}

void SenderServices::updateIgnoreList(const EngineSettings& settings) {
  autoIgnore_.updateIgnoreList(std::time(nullptr));
  saveAutoIgnore(settings);
}

void SenderServices::pruneUnknownDomainCache(const EngineSettings& settings) {
  if (settings.unknownDomains.enable_unknowndomain_check)
    unknownDomains_.prune(std::time(nullptr), settings.unknownDomains.unknowndomain_lifetime);
}

void SenderServices::save(const EngineSettings& settings) {
  const int64_t now = std::time(nullptr);
  // The greylist is written once it was read, even if its option has been switched off since; the
  // unknown domains need their option on as well.
  if (greylistRead_) {
    debugLog(log_, 8, "qxGreylist Writing GreyList Map. FileName:%s\n", greylistFile(settings).c_str());
    if (!greylist_.saveMap(greylistFile(settings), now)) alarmUnsaved(log_, greylistFile(settings));
  }
  if (unknownDomainsRead_ && settings.unknownDomains.enable_unknowndomain_check) {
    unknownDomains_.dump(unknownDomainFile(settings));
  }
  saveAutoIgnore(settings);
}

std::optional<std::string> SenderServices::spfListRecord(std::string_view domain) const {
  auto entries = policy()->spfList.lookup(domain);
  if (entries.empty()) return {};
  // Of several entries for the domain the last one counts.
  return std::move(entries.back().record);
}

bool SenderServices::lacksCountries(const EngineSettings& settings) const {
  return !countries() &&
         (settings.learning.enable_country_training || !settings.analysis.blocked_country_list.empty() ||
          !settings.analysis.home_country_list.empty());
}

bool SenderServices::loadCountries(const std::string& path) {
  // Filled apart from the one in force, so that no reader meets a half-read table and a failed
  // load changes nothing.
  auto table = std::make_shared<QXCountryTable>();
  const bool loaded = table->load(path);
  if (loaded) countries_.set(std::move(table));
  if (!loaded) debugLog(log_, 5, "There are no countries in %s\n", path.c_str());
  return loaded;
}

}  // namespace Quellex
