// What the engine does by itself. One thread brings changed rule files in force and saves what was
// learnt and counted; another fetches rule files and uploads statistics.
#include <chrono>

#include "engine/base/result.h"
#include "engine/core/engine.h"
#include "engine/update/statistics_files.h"

namespace Quellex {
namespace {

constexpr std::chrono::seconds kTick(5);
// Sixty ticks of five seconds. Also the interval for clearing out old statistics.
constexpr int32_t kUploadSeconds = 300;

// The tasks whose next run the log tells.
constexpr const char* kRetrieval = "rule retrieval";
constexpr const char* kMessageUpload = "upload of message statistics";
constexpr const char* kAssertionUpload = "upload of assertion statistics";
constexpr const char* kMessageWrite = "message statistics";
constexpr const char* kAssertionWrite = "assertion statistics";

// Decides whether the transfer loop is started at all, so a new task in transferTasks() needs its
// switch here too. Retrieval needs both its switch and a nonzero ruleupdate, just as its interval
// there becomes 0 when either is off.
bool hasTransfers(const EngineSettings& settings) {
  const auto& statistics = settings.statistics;
  const auto& dns = settings.dns;
  return statistics.enable_assert_file_upload_thread || statistics.enable_stat_file_upload_thread ||
         (dns.enable_direct_dns != "no" && dns.dns_server_check_interval != 0 &&
          dns.dnscache_dns_server.empty()) ||
         (settings.server.ruleupdate != 0 && settings.updates.enable_auto_update_data_thread);
}

// Transfers count as work as well, so an engine that only fetches or uploads still gets the loop
// that watches rule files and logs the schedule.
bool hasWork(const EngineSettings& settings) {
  const auto& learning = settings.learning;
  return settings.rules.enable_rules || settings.rules.enable_fingerprint_cache ||
         learning.enable_word_training || learning.use_score_offsets ||
         settings.autoIgnore.enable_autoignore || hasTransfers(settings);
}

}  // namespace

// Intervals are functions of the settings, not fixed numbers, and 0 stands for switched off: with
// enable_stat_file off the result is 0 whatever zendo_stat_interval says.
std::vector<BackgroundTask> QXEngine::backgroundTasks() {
  using Settings = const EngineSettings&;
  constexpr auto kEveryTick = nullptr;
  constexpr bool kNotAtStart = false;
  return {
      {"schedule", kEveryTick, [this](Settings) { logSchedule(); }},
      {"rule files", kEveryTick, [this](Settings) { updateRules(false); }},
      {"learning", kEveryTick, [this](Settings) { learning_.keepUp(); }},
      {"greylist and unknown domains", [](Settings now) { return now.server.ruleupdate; },
       [this](Settings now) { keepUpSenders(now); }},
      {kMessageWrite,
       [](Settings now) { return now.statistics.enable_stat_file ? now.statistics.zendo_stat_interval : 0; },
       [this](Settings now) { statistics_.saveMessages(now); }, kNotAtStart, "Writing mstat",
       "ruleUpdateLoop DONE writing mstat"},
      {kAssertionWrite,
       [](Settings now) {
         return now.statistics.enable_status_upload ? now.statistics.zendo_assert_stat_interval : 0;
       },
       [this](Settings now) { statistics_.saveAssertions(now); }, kNotAtStart, "Writing assertion mstat",
       "ruleUpdateLoop DONE writing assertion mstat"},
      {"automatic ignoring",
       [](Settings now) { return now.autoIgnore.enable_autoignore ? now.autoIgnore.autoignore_interval : 0; },
       [this](Settings now) { senders_.updateIgnoreList(now); }, kNotAtStart, "Refreshing autoIgnore list,",
       "Refreshing autoIgnore list  DONE"},
      // Not at once: those of last week may still be on their way out.
      {"old statistics", [](Settings) { return kUploadSeconds; },
       [](Settings now) { removeOldStatistics(now.folders.temporary); }},
  };
}

std::vector<BackgroundTask> QXEngine::transferTasks() {
  using Settings = const EngineSettings&;
  constexpr bool kAtStart = true;
  // The prefix is kept as a view, which works because both callers pass string literals. One made
  // from a temporary string would dangle by the time the task runs.
  auto upload = [this](std::string_view prefix) {
    return [=, this](Settings now) {
      ruleServer_.uploadFiles(now.folders.temporary, now.statistics.stat_file_upload_url, prefix);
    };
  };
  return {
      {kRetrieval,
       [](Settings now) { return now.updates.enable_auto_update_data_thread ? now.server.ruleupdate : 0; },
       [this](Settings) { doRuleUpdates(); }, kAtStart, "ruleUpdateLoop starting doRuleUpdates",
       "ruleUpdateLoop DONE doRuleUpdates"},
      {kMessageUpload,
       [](Settings now) { return now.statistics.enable_stat_file_upload_thread ? kUploadSeconds : 0; },
       upload("mstat"), kAtStart, "statfileUpdateLoop starting upload",
       "ruleUpdateLoop DONE statfileUpdates"},
      {kAssertionUpload,
       [](Settings now) { return now.statistics.enable_assert_file_upload_thread ? kUploadSeconds : 0; },
       upload("error"), kAtStart, "assertfileUpdateLoop starting upload",
       "ruleUpdateLoop DONE assertfileUpdates"},
  };
}

void QXEngine::messageMade() {
  // The flag is asked first, so that once the loops were started a message costs no look at the
  // settings.
  if (!threadStarted_ && settings()->updates.delay_bg_thread) startBackgroundThread(true);
}

void QXEngine::startBackgroundThread(bool delayed) {
  // The exchange sets the flag and returns its former value, so of two threads arriving together
  // one sees false and goes on, the other sees true and leaves. It also keeps a repeated
  // initialize() from starting the loops again. Which loops run is thus decided once, by the
  // settings of this moment.
  if (threadStarted_.exchange(true)) return;
  debugLog(log_, 8, "Creating %sdelayed background thread.\n", delayed ? "" : "non-");
  // Before initialisation there is nothing to look after.
  auto isReady = [this] { return ready(); };
  if (hasWork(*settings())) background_.start(backgroundTasks(), kTick, isReady);
  if (hasTransfers(*settings())) transfers_.start(transferTasks(), kTick, isReady);
}

void QXEngine::logSchedule() const {
  // Each name must be asked of the loop that has the task: retrieval and uploads of transfers_,
  // writes of background_.
  debugLog(log_, 8,
           "ruleUpdateLoop now %d, next rule update %d, next mstat upload %d, next assert upload %d, "
           "next mstat_write %d, next assert write %d\n",
           secondsNow(), transfers_.nextRun(kRetrieval), transfers_.nextRun(kMessageUpload),
           transfers_.nextRun(kAssertionUpload), background_.nextRun(kMessageWrite),
           background_.nextRun(kAssertionWrite));
}

void QXEngine::keepUpSenders(const EngineSettings& settings) {
  debugLog(log_, 3, "ruleUpdateLoop starting pruneUnknownDomainCache, now %d\n", secondsNow());
  // Pruning goes before saving, so that dropped entries don't reach the file.
  senders_.pruneUnknownDomainCache(settings);
  debugLog(log_, 3, "ruleUpdateLoop starting dumpUnknownDomainCache, now %d\n", secondsNow());
  senders_.save(settings);
  debugLog(log_, 3, "ruleUpdateLoop done dumpUnknownDomainCache, now %d\n", secondsNow());
}

// What was retrieved lies in the configuration folder.
void QXEngine::updateRules(bool retrieved) {
  // Held from the choice of the folder to the end of loading. Otherwise a reloadRules() for
  // another folder could come between, and this load would then undo it.
  const std::lock_guard lock(choosingRules_);
  // After reloadRules() with some other folder, the ticks keep watching that one. A successful
  // retrieval turns back to the configuration folder.
  const std::filesystem::path watched = retrieved ? folder() : rules_.folderInUse();
  if (rules_.isDue(watched)) loadRules(watched);
}

// Also a retrieval that failed may have brought some files.
void QXEngine::doRuleUpdates() {
  const bool news = retrieveRules(folder(), ready()) == QX_OK;
  // Once a stop is requested the destructor may be waiting for this thread, and loading rules
  // would only hold it up. Without news the folder in use is still checked, not the one retrieved
  // into.
  if (!ruleServer_.stopToken().stop_requested()) updateRules(news);
}

}  // namespace Quellex
