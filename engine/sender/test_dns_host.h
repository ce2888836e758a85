/*
 * Gives tests a QXDnsClient whose surroundings they control. The constructor publishes a set of
 * options, client() builds the client on demand, and the client's calls to its host end in the
 * overrides here, which answer from spfList and tunnel or add to the counters. Fill those two
 * before the calls that need them.
 */
#pragma once

#include <atomic>
#include <functional>

#include "engine/base/text.h"
#include "engine/sender/dns_client.h"

namespace Quellex {

// For tests: the real DNS client, and in place of its engine one that counts.
class TestDnsHost : public DnsClientHost {
 public:
  // With the options that an engine has by default.
  explicit TestDnsHost(const std::string& server = "127.0.0.1:9") {
    site.liveFeed = "feed.test";
    site.tunnelHost = "tunnel.test:8080";
    change([&](EngineSettings& all) {
      all.dns.enable_dnscache = all.dns.dnscache_enable_filecache = true;
      all.dns.dnscache_query_table_size = 1024;
      all.dns.dnscache_max_entries = 100'000;
      all.dns.dnscache_nsock = 128;
      all.dns.dnscache_bsc_size = 1024;
      all.dns.dnscache_bsc_updtime = all.dns.dnscache_close_fast = 1;
      all.dns.dnscache_nxdomain_ttl = 300;
      all.dns.dnscache_dns_server = server;
    });
  }
  virtual ~TestDnsHost() = default;

  void change(const std::function<void(EngineSettings&)>& edit) {
    // A copy is edited and published as a whole, so the current settings are not changed in place.
    EngineSettings next = *settings.get();
    edit(next);
    settings.set(std::move(next));
  }

  // Made at the first call.
  QXDnsClient& client() { return client_ ? *client_ : client_.emplace(*this, settings, site, log); }
  // The next call of client() then makes a new one, with nothing kept from the old.
  void endClient() { client_.reset(); }

  std::optional<std::string> spfListRecord(std::string_view domain) override {
    const auto found = spfList.find(domain);
    return found == spfList.end() ? std::nullopt : std::optional(found->second);
  }
  int httpPost(std::string_view body, const std::string& url, std::string& response,
               platform::Timeout) override {
    // tunnel must be set by then, as calling an empty std::function throws.
    response = tunnel(body, url);
    return 0;
  }
  void server2mstat(std::string_view, uint32_t, uint32_t timeouts, uint32_t queries) override {
    timedOut += timeouts;
    sent += queries;
  }
  void recordAssertion(bool wasAnswered) override { ++(wasAnswered ? answered : unanswered); }

  Published<EngineSettings> settings;
  SiteSettings site;
  QXLog log;
  TextMap<std::string> spfList;
  std::function<std::string(std::string_view body, const std::string& url)> tunnel;
  // Atomic, so that no count is lost when calls come from several threads.
  std::atomic<uint32_t> sent = 0, timedOut = 0, answered = 0, unanswered = 0;

 private:
  // Declared last and thus destroyed first, while the settings, site and log that it was given
  // still exist.
  std::optional<QXDnsClient> client_;
};

}  // namespace Quellex
