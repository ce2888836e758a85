#pragma once

#include "engine/core/engine_statistics.h"
#include "engine/sender/dns_client.h"
#include "engine/sender/sender_services.h"
#include "engine/update/xml_rpc.h"

namespace Quellex {

// The engine's DNS client, joined to what it needs of the rest. Any thread may call.
class EngineDns final : private DnsClientHost {
 public:
  // All must outlive it.
  EngineDns(const QXXmlRpc& http, EngineStatistics& statistics, const SenderServices& senders,
            const Published<EngineSettings>& settings, const SiteSettings& site, QXLog& log)
      : http_(http), statistics_(statistics), senders_(senders), client_(*this, settings, site, log) {}

  QXDnsClient& client() { return client_; }
  // How the versions of rule files are published. Waits a few seconds at most.
  std::optional<uint32_t> firstAddress(const std::string& name);

 private:
  std::optional<std::string> spfListRecord(std::string_view domain) override {
    return senders_.spfListRecord(domain);
  }
  int httpPost(std::string_view body, const std::string& url, std::string& response,
               platform::Timeout limit) override {
    return http_.httpPost(body, url, response, limit);
  }
  void server2mstat(std::string_view server, uint32_t milliseconds, uint32_t timeouts,
                    uint32_t queries) override {
    statistics_.messages()->server2mstat(server, milliseconds, timeouts, queries);
  }
  void recordAssertion(bool answered) override {
    statistics_.recordAssertion(Assertion::liveFeedFailures, answered);
  }

  const QXXmlRpc& http_;
  EngineStatistics& statistics_;
  const SenderServices& senders_;
  QXDnsClient client_;
};

}  // namespace Quellex
