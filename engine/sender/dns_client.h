#pragma once

#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "engine/base/log.h"
#include "engine/base/published.h"
#include "engine/base/site_settings.h"
#include "engine/options/settings.h"
#include "engine/sender/dns_query.h"

namespace Quellex {

class DnsService;

// What the DNS client needs of its engine. It is called on the threads that ask, several at once.
class DnsClientHost {
 public:
  // The record that the option spf_list gives for a domain.
  virtual std::optional<std::string> spfListRecord(std::string_view domain) = 0;
  // 0, or the engine's code for what failed. Returns within the limit.
  virtual int httpPost(std::string_view body, const std::string& url, std::string& response,
                       platform::Timeout limit) = 0;
  virtual void server2mstat(std::string_view server, uint32_t milliseconds, uint32_t timeouts,
                            uint32_t queries) = 0;
  // Counts a question that was answered in time, or not.
  virtual void recordAssertion(bool answered) = 0;

 protected:
  ~DnsClientHost() = default;
};

// The record type that is asked for a QXDnsQuery::Type.
int dnsRecordType(int type);

// An engine's way to the name system. It answers from the spf_list option and from its cache on the
// caller's thread; the rest goes to the look-up service, through the tunnel, or, when the service can't
// be started, to the system's resolver. A name under ".invalid" doesn't exist, and nobody is asked.
//
// Cache and service are set up by the first question that needs them, with the options of that moment.
// Only enable_dnscache, dns_server_retries, orvel_override and lbl8server_ip count again later.
class QXDnsClient final : public DnsSource {
 public:
  // All must outlive it.
  QXDnsClient(DnsClientHost& host, const Published<EngineSettings>& settings, const SiteSettings& site,
              QXLog& log);
  // Closes the service and saves the cache. No round may be left.
  ~QXDnsClient() override;

  // Notes the folder of the cache file.
  void ensureInit(const std::string& folder);
  // For an engine that is about to end: waits for name servers end, and none is asked any more.
  void stop();

  std::unique_ptr<DnsRound> send(std::span<QXDnsQuery> queries, platform::Timeout wait, bool cacheOnly,
                                 bool viaTunnel) override;
  bool useTunnel(std::span<const QXDnsQuery> queries) const override;
  int listRetryDelay(std::span<QXDnsQuery> queries, int remainingSeconds, bool& stillOpen) const override;

 private:
  class Round;

  DnsClientHost& host_;
  const Published<EngineSettings>& settings_;
  QXLog& log_;
  const std::string lblZone_, dnsblZone_;  // the maker's
  const std::string tunnelHost_;
  const std::unique_ptr<DnsService> service_;
};

}  // namespace Quellex
