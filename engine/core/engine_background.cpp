// What the engine does by itself. One thread brings changed rule files in force and saves what was
// learnt and counted; another fetches rule files and uploads statistics.
#include <chrono>

#include "engine/core/engine.h"
#include "engine/update/statistics_files.h"

namespace Quellex {
namespace {

constexpr std::chrono::seconds kTick(5);
constexpr int32_t kUploadSeconds = 300;

bool hasTransfers(const EngineSettings& settings) {
  const auto& statistics = settings.statistics;
  const auto& dns = settings.dns;
  return statistics.enable_assert_file_upload_thread || statistics.enable_stat_file_upload_thread ||
         (dns.enable_direct_dns != "no" && dns.dns_server_check_interval != 0 &&
          dns.dnscache_dns_server.empty()) ||
         (settings.server.ruleupdate != 0 && settings.updates.enable_auto_update_data_thread);
}

bool hasWork(const EngineSettings& settings) {
  return settings.rules.enable_rules || settings.learning.enable_word_training || hasTransfers(settings);
}

}  // namespace

std::vector<BackgroundTask> QXEngine::backgroundTasks() {
  using Settings = const EngineSettings&;
  constexpr auto kEveryTick = nullptr;
  return {
      {"rule files", kEveryTick, [this](Settings) { updateRules(); }},
      {"learning", kEveryTick, [this](Settings) { learning_.keepUp(); }},
      {"greylist and unknown domains", [](Settings now) { return now.server.ruleupdate; },
       [this](Settings now) { senders_.save(now); }},
      {"message statistics", [](Settings now) { return now.statistics.zendo_stat_interval; },
       [this](Settings now) { statistics_.saveMessages(now); }},
      {"assertion statistics", [](Settings now) { return now.statistics.zendo_assert_stat_interval; },
       [this](Settings now) { statistics_.saveAssertions(now); }},
      // Not at once: those of last week may still be on their way out.
      {"old statistics", [](Settings) { return kUploadSeconds; },
       [](Settings now) { removeOldStatistics(now.folders.temporary); }},
  };
}

std::vector<BackgroundTask> QXEngine::transferTasks() {
  using Settings = const EngineSettings&;
  constexpr bool kAtStart = true;
  auto upload = [this](std::string_view prefix) {
    return [=, this](Settings now) {
      ruleServer_.uploadFiles(now.folders.temporary, now.statistics.stat_file_upload_url, prefix);
    };
  };
  return {
      {"rule retrieval", [](Settings now) { return now.server.ruleupdate; },
       [this](Settings) { doRuleUpdates(); }, kAtStart},
      {"upload of message statistics",
       [](Settings now) { return now.statistics.enable_stat_file_upload_thread ? kUploadSeconds : 0; },
       upload("mstat"), kAtStart},
      {"upload of assertion statistics",
       [](Settings now) { return now.statistics.enable_assert_file_upload_thread ? kUploadSeconds : 0; },
       upload("error"), kAtStart},
  };
}

void QXEngine::messageMade() {
  if (!threadStarted_ && settings()->updates.delay_bg_thread) startBackgroundThread(true);
}

void QXEngine::startBackgroundThread(bool delayed) {
  if (threadStarted_.exchange(true)) return;
  debugLog(log_, 8, "Creating %sdelayed background thread.\n", delayed ? "" : "non-");
  // Before initialisation there is nothing to look after.
  auto isReady = [this] { return ready(); };
  if (hasWork(*settings())) background_.start(backgroundTasks(), kTick, isReady);
  if (hasTransfers(*settings())) transfers_.start(transferTasks(), kTick, isReady);
}

void QXEngine::updateRules() {
  if (rules_.isDue(folder())) reloadRules(folder());
}

// Also a retrieval that failed may have brought some files.
void QXEngine::doRuleUpdates() {
  retrieveRules(folder(), ready());
  if (!ruleServer_.stopToken().stop_requested()) updateRules();
}

}  // namespace Quellex
