#pragma once

#include <cstdint>
#include <stop_token>
#include <string>

#include "apps/common/engine_protocol.h"
#include "platform/clock.h"

namespace Quellex::admin {

inline constexpr const char* kNoAnswer = " - ";
inline constexpr std::chrono::seconds kDaemonPatience(5);

int32_t GetDaemonPort();
void LogWinsockError(int code);

// Asks the scoring daemon, with one connection a question. It blocks, but all questions together for
// no longer than the patience. A failure is logged and gives kNoAnswer.
class DaemonClient {
 public:
  explicit DaemonClient(platform::Timeout patience, std::stop_token stop = {})
      : deadline_(patience), stop_(std::move(stop)) {}

  std::string GetRuleVersion(int index) const;
  // Date and time as the user's region writes them.
  std::string GetLastRuleUpdateTime() const;
  // The daemon looks for changed settings only when it is asked something. What it does by itself, such as
  // uploads, would go on by the old ones until the next mail.
  void passSettingsOn() const { GetLastRuleUpdateTime(); }

 private:
  // Empty after a failure.
  std::string ask(const EngineRequest& request) const;

  platform::Deadline deadline_;
  std::stop_token stop_;
};

}  // namespace Quellex::admin
