#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "engine/sender/dns_query.h"

namespace Quellex {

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

}  // namespace Quellex
