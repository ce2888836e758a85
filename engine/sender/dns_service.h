#pragma once

#include <atomic>
#include <condition_variable>
#include <memory>
#include <mutex>
#include <string>

#include "engine/base/log.h"
#include "engine/dns/service/queries.h"
#include "engine/options/settings.h"

namespace Quellex {

// The cache and the look-up service of a DNS client, each made when it is first needed. Any thread may
// call; one that finds another at that work waits until its deadline.
class DnsService {
 public:
  explicit DnsService(QXLog& log) : log_(log) {}
  ~DnsService();

  void setFolder(const std::string& folder);
  void stop();

  // Makes the cache, from its file where the options want that. False when the deadline came first.
  bool prepare(const EngineSettings& settings, const platform::Deadline& deadline);
  // Once prepared. Null when there was no memory for it.
  dns_cache* cache() const { return cache_.get(); }
  // Once prepared: whether there is a context at all.
  bool usable() const { return context_ != nullptr; }

  // Once prepared: finds the servers and starts the thread. False when the deadline came first.
  bool start(const platform::Deadline& deadline);
  // Once started. Null when that failed.
  orvel_context* running() const { return running_ ? context_.get() : nullptr; }

  // A cache that is switched off at the end is not saved.
  void keepFileAsItIs() { cacheFile_.clear(); }

 private:
  enum Stage { idle, preparing, prepared, starting, started };

  template <class Work>
  bool reach(Stage goal, const platform::Deadline& deadline, Work work);
  void makeContext();
  void makeCache(const std::string& liveFeed);
  void chooseServers(platform::Timeout limit);
  void loadCache(const std::string& path);

  QXLog& log_;
  std::mutex mutex_;
  std::condition_variable stageChanged_;
  std::atomic<int> stage_ = idle;
  std::string folder_;    // under the mutex
  bool stopped_ = false;  // likewise

  // Written by the one who works on a stage, and only read behind it.
  EngineSettings::Dns options_;
  std::string cacheFile_;  // empty: none
  std::shared_ptr<dns_cache> cache_;
  std::unique_ptr<orvel_context> context_;
  bool running_ = false;
};

}  // namespace Quellex
