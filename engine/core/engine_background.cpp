// The engine's background thread: brings changed rule files in force and saves what was
// learned and counted. It reads the options at every tick, so those set meanwhile count
// at once.
#include <chrono>
#include <ctime>
#include <exception>

#include "engine/base/result.h"
#include "engine/core/engine.h"
#include "engine/rules/rule_history.h"
#include "engine/rules/score_offsets.h"
#include "engine/rules/word_history.h"

namespace Quellex {
namespace {

using std::chrono::steady_clock;

constexpr std::chrono::seconds kTick(5);

// Tells when an interval has passed since it last did. One of 0 or less never passes.
class Timer {
 public:
  bool passed(int32_t seconds) {
    const auto now = steady_clock::now();
    if (seconds <= 0 || now - last_ < std::chrono::seconds(seconds)) return false;
    last_ = now;
    return true;
  }

 private:
  steady_clock::time_point last_ = steady_clock::now();
};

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

void QXEngine::messageMade() {
  if (!threadStarted_ && settings()->updates.delay_bg_thread) startBackgroundThread(true);
}

void QXEngine::startBackgroundThread(bool delayed) {
  if (threadStarted_.exchange(true)) return;
  debugLog(log_, 8, "Creating %sdelayed background thread.\n", delayed ? "" : "non-");
  if (hasWork(*settings())) thread_ = std::thread([this] { ruleUpdateLoop(); });
}

void QXEngine::ruleUpdateLoop() {
  Timer domains, messageStatistics, assertionStatistics;
  auto tick = [&](const EngineSettings& settings) {
    if (rules_.isDue(folder())) updateRules();
    if (const auto history = ruleHistory()) history->keepUp();
    if (const auto history = wordHistory()) history->keepUp();
    if (const auto offsets = scoreOffsets()) offsets->keepUp();
    publishTrainingTotals();  // other programs train, too

    if (domains.passed(settings.server.ruleupdate) && settings.unknownDomains.enable_unknowndomain_check) {
      unknownDomains_.prune(std::time(nullptr), settings.unknownDomains.unknowndomain_lifetime);
      unknownDomains_.dump(unknownDomainFile());
    }
    if (messageStatistics.passed(settings.statistics.zendo_stat_interval)) statistics_.saveMessages(settings);
    if (assertionStatistics.passed(settings.statistics.zendo_assert_stat_interval)) {
      statistics_.saveAssertions(settings);
    }
    removeOldStatistics(settings.folders.temporary);
  };

  while (!stop_.wait(kTick)) {
    // Before initialisation there is nothing to look after.
    if (!ready()) continue;
    try {
      tick(*settings());
    } catch (const std::exception& failure) {
      debugLog(log_, 1, "The background thread could not finish its work: %s\n", failure.what());
    }
  }
  debugLog(log_, 8, "exiting ruleUpdateLoop\n");
}

void QXEngine::updateRules() {
  if (reloadRules(folder()) == QX_ERR_DIRECTORY) return;
  const auto callback = ruleUpdateCallback_.get();
  if (callback->function) callback->function(callback->userData);
}

std::filesystem::path QXEngine::unknownDomainFile() const {
  return std::filesystem::path(settings()->folders.temporary) / "unkdomcache.tmp";
}

}  // namespace Quellex
