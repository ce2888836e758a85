#pragma once

#include <cstdint>
#include <memory>
#include <string>

#include "engine/dns/service/queries.h"
#include "engine/sender/dkim/dkim_verify.h"

namespace Quellex {

inline constexpr std::chrono::milliseconds kDkimKeyTimeout(300);

// Fetches keys from the name system, for a user of the library who doesn't do that himself. Any thread may
// ask.
class dkim_resolver {
 public:
  struct Options {
    std::string server;  // an address, or a zone whose name servers are taken
    int port = 53;
    int64_t table_size = 1024;
    uint64_t cache_size = 0;
    uint32_t negative_ttl = 0;
    uint32_t minimum_ttl = 0;
    std::string cache_file = {};  // read at the start when it is there, written at the end
  };

  // The question for one key, for as long as it is held.
  using Query = std::shared_ptr<orvel_query_node>;

  // With a service of its own; null when that can't be set up.
  static std::unique_ptr<dkim_resolver> dkim_lib_init_resolver(const Options& options);
  // With the caller's, which is open and outlives it.
  explicit dkim_resolver(orvel_context& service) : service_(service) {}
  ~dkim_resolver();

  // DKIM_PENDING when no slot came free in time.
  dkim_status dkim_key_query_start(const dkim_sig& signature, platform::Timeout timeout, Query& query) const;
  // As a key source answers; DKIM_PENDING before the answer is there.
  dkim_status dkim_key_query_answer(const Query& query, std::string& record) const;
  // Asks and waits. The resolver must outlive it.
  dkim_key_source keySource(platform::Timeout timeout = kDkimKeyTimeout) const;

  orvel_context& service() const { return service_; }

 private:
  orvel_context& service_;
  std::unique_ptr<orvel_context> own_;
  std::string cacheFile_;
};

}  // namespace Quellex
