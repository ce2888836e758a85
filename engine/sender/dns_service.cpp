/*
 * Sets up the look-up context and its answer cache in two stages, each run once by the first
 * thread that needs it while others wait up to their own deadline. prepare() copies the options,
 * makes context and cache and loads the cache file; start() then picks the name servers and opens
 * the service, so prepare() must have returned true before. stop() can come in between: it ends
 * the waits of a running service and keeps a stage from beginning.
 */
#include "engine/sender/dns_service.h"

#include <algorithm>

#include "engine/base/text.h"
#include "platform/file.h"

namespace Quellex {
namespace {

constexpr uint64_t kBytesPerEntry = 50;

}  // namespace

DnsService::~DnsService() {
  if (!context_) return;
  orvel_close(*context_);
  // The path is set only when the file cache is in use, but even if no file existed at the start,
  // so the first run creates it.
  if (cacheFile_.empty()) return;
  if (const int result = orvel_cachesave(*context_, cacheFile_)) {
    debugLog(log_, 5, "orvel_cachesave() error: %d, %s\n", result, cacheFile_.c_str());
  }
}

void DnsService::setFolder(const std::string& folder) {
  const std::lock_guard lock(mutex_);
  folder_ = folder;
}

void DnsService::stop() {
  const std::lock_guard lock(mutex_);
  stopped_ = true;
  // Before the stage is reached, another thread may be changing running_ and the context without
  // the lock. reach() then ends the waits itself.
  if (stage_ == started && running_) orvel_end_waits(*context_);
}

// The stage before the goal says that somebody is at work, which is done without the lock.
template <class Work>
bool DnsService::reach(Stage goal, const platform::Deadline& deadline, Work work) {
  if (stage_ >= goal) return true;
  std::unique_lock lock(mutex_);
  if (stage_ >= goal - 1) {
    // The hour keeps a huge timeout from overflowing when wait_for() adds it to the present time.
    const auto wait = std::min<platform::Timeout>(deadline.remaining(), std::chrono::hours(1));
    return stageChanged_.wait_for(lock, wait, [&] { return stage_ >= goal; });
  }
  if (stopped_) return false;
  stage_ = goal - 1;
  // Copied under the lock, as setFolder() may change it while the work runs.
  const std::string folder = folder_;
  lock.unlock();
  try {
    work(folder);
  } catch (const std::exception& failure) {
    debugLog(log_, 1, "The DNS client could not be set up: %s\n", failure.what());
  }
  lock.lock();
  // The stage counts as reached even after an exception: waiting threads go on and the work isn't
  // repeated. So true doesn't mean that it succeeded; running_ and context_ tell that.
  stage_ = goal;
  // Catches a stop() that came during the work.
  if (stopped_ && running_) orvel_end_waits(*context_);
  stageChanged_.notify_all();
  return true;
}

bool DnsService::prepare(const EngineSettings& settings, const platform::Deadline& deadline) {
  return reach(prepared, deadline, [&](const std::string& folder) {
    options_ = settings.dns;
    makeContext();
    makeCache(settings.blockLists.livefeed);
    if (context_ && options_.enable_dnscache && options_.dnscache_enable_filecache && !folder.empty())
      loadCache(folder + "/qxdns.bin");
  });
}

bool DnsService::start(const platform::Deadline& deadline) {
  return reach(started, deadline, [&](const std::string&) {
    if (!context_) return;
    // Finding the server's address uses up the time of the caller who happens to start the
    // service.
    if (!options_.dnscache_dns_server.empty()) chooseServers(deadline.remaining());
    const int result = orvel_open(*context_);
    if (result != ORVEL_OK) debugLog(log_, 5, "ORVEL: Could not orvel_open, error %d\n", result);
    running_ = result == ORVEL_OK;
  });
}

void DnsService::makeContext() {
  const int result = orvel_init(context_, options_.dnscache_query_table_size);
  debugLog(log_, 8, "ORVEL max_entries is %d \n", options_.dnscache_max_entries);
  debugLog(log_, 8, "ORVEL query_table_size is %d \n", options_.dnscache_query_table_size);
  if (result != ORVEL_OK) {
    debugLog(log_, 8, "ORVEL initialization error\n");
    return;
  }
  const std::pair<orvel_option, int32_t> values[] = {
      {ORVEL_NEGATIVE_TTL, options_.dnscache_nxdomain_ttl},
      {ORVEL_MINIMUM_TTL, options_.dnscache_min_ttl},
      {ORVEL_MIN_CACHE_DELAY, options_.dnscache_min_cache_delay},
      {ORVEL_CLOSE_FAST, options_.dnscache_close_fast},
      {ORVEL_MAX_LOOP, 100},
      {ORVEL_MAX_ALIAS, 16},
      {ORVEL_BSC_SIZE, options_.dnscache_bsc_size},
      {ORVEL_BSC_UPD_TIME, options_.dnscache_bsc_updtime},
      {ORVEL_NSOCK, options_.dnscache_nsock},
  };
  for (const auto& [option, value] : values) {
    // A refused value is logged, and the remaining options are still set.
    if (orvel_set_opt(*context_, option, value) == ORVEL_OK) continue;
    debugLog(log_, 5, "ORVEL: %d is no value for %s\n", value, orvel_opt_name(option));
  }
}

void DnsService::makeCache(const std::string& liveFeed) {
  // The store is measured in bytes: 1000 entries give 50,000. A negative option would turn into a
  // huge unsigned number, hence the lower bound of 0.
  cache_ = std::make_shared<dns_cache>(
      dns_store_shape{kBytesPerEntry * std::max(options_.dnscache_max_entries, 0)});
  if (options_.livefeed_min_ttl > 0) {
    cache_->slow_zone = dns_text_to_name(liveFeed).value_or("");
    cache_->slow_ttl = options_.livefeed_min_ttl;
  }
  // The cache is made even without a context, but then no service fills it.
  if (context_) orvel_set_ext_cache(*context_, DNS_ANSWER_CACHE, cache_);
}

void DnsService::loadCache(const std::string& path) {
  cacheFile_ = path;
  if (!platform::fileStatus(path)) return;
  if (const int result = orvel_cacheload(*context_, path)) {
    debugLog(log_, 8, "ORVEL: Could not load DNS cache file error %d: %s\n", result, path.c_str());
  }
}

// The option is "host", "host:port", or "zone:port:0" for the name servers of a zone.
void DnsService::chooseServers(platform::Timeout limit) {
  // "ns.test" gives port 53 by host, "ns.test:5353" another port, and "z.test:53:0" asks for the
  // servers of the zone. A third piece other than 0 means a host again.
  const std::vector<std::string> pieces = splitString(options_.dnscache_dns_server, ":");
  const int port = pieces.size() > 1 ? leadingInt(pieces[1]) : 53;
  const bool byHost = pieces.size() < 3 || leadingInt(pieces[2]) != 0;
  debugLog(log_, 8, "orvel_set_dns_server called with parameters %s\n", pieces[0].c_str());
  if (const int result = orvel_set_dns_server(*context_, pieces[0], port, byHost, limit)) {
    debugLog(log_, 1, "The name server %s was not found (%s); the system's are asked\n",
             options_.dnscache_dns_server.c_str(), orvel_strerror(result));
  }
}

}  // namespace Quellex
