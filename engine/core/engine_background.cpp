// What the engine does by itself: it brings changed rule files in force and saves what was
// learnt and counted.
#include <chrono>
#include <ctime>

#include "engine/base/result.h"
#include "engine/core/engine.h"

namespace Quellex {
namespace {

constexpr std::chrono::seconds kTick(5);

bool hasWork(const EngineSettings& settings) {
  const auto& statistics = settings.statistics;
  const auto& dns = settings.dns;
  return settings.rules.enable_rules || settings.learning.enable_word_training ||  // learning is to be saved
         statistics.enable_assert_file_upload_thread || statistics.enable_stat_file_upload_thread ||
         (dns.enable_direct_dns != "no" && dns.dns_server_check_interval != 0 &&
          dns.dnscache_dns_server.empty()) ||
         (settings.server.ruleupdate != 0 && settings.updates.enable_auto_update_data_thread);
}

}  // namespace

std::vector<BackgroundTask> QXEngine::backgroundTasks() {
  using Settings = const EngineSettings&;
  constexpr auto kEveryTick = nullptr;
  return {
      {"rule files", kEveryTick, [this](Settings) { updateRules(); }},
      {"learning", kEveryTick, [this](Settings) { learning_.keepUp(); }},
      {"unknown domains", [](Settings now) { return now.server.ruleupdate; },
       [this](Settings now) { keepUnknownDomains(now); }},
      {"message statistics", [](Settings now) { return now.statistics.zendo_stat_interval; },
       [this](Settings now) { statistics_.saveMessages(now); }},
      {"assertion statistics", [](Settings now) { return now.statistics.zendo_assert_stat_interval; },
       [this](Settings now) { statistics_.saveAssertions(now); }},
      {"old statistics", kEveryTick, [](Settings now) { removeOldStatistics(now.folders.temporary); }},
  };
}

void QXEngine::messageMade() {
  if (!threadStarted_ && settings()->updates.delay_bg_thread) startBackgroundThread(true);
}

void QXEngine::startBackgroundThread(bool delayed) {
  if (threadStarted_.exchange(true)) return;
  debugLog(log_, 8, "Creating %sdelayed background thread.\n", delayed ? "" : "non-");
  // Before initialisation there is nothing to look after.
  if (hasWork(*settings())) background_.start(backgroundTasks(), kTick, [this] { return ready(); });
}

void QXEngine::updateRules() {
  if (!rules_.isDue(folder()) || reloadRules(folder()) == QX_ERR_DIRECTORY) return;
  const auto callback = ruleUpdateCallback_.get();
  if (callback->function) callback->function(callback->userData);
}

void QXEngine::keepUnknownDomains(const EngineSettings& settings) {
  if (!settings.unknownDomains.enable_unknowndomain_check) return;
  unknownDomains_.prune(std::time(nullptr), settings.unknownDomains.unknowndomain_lifetime);
  unknownDomains_.dump(unknownDomainFile());
}

std::filesystem::path QXEngine::unknownDomainFile() const {
  return std::filesystem::path(settings()->folders.temporary) / "unkdomcache.tmp";
}

}  // namespace Quellex
