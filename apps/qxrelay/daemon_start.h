#pragma once

#include <optional>
#include <string>

#include "apps/common/logger.h"
#include "platform/clock.h"

namespace Quellex {

// Starts the scoring daemon of a folder. One that finds another running ends by itself.
class DaemonStart {
 public:
  // `folder` ends with "/". A failure is logged.
  DaemonStart(const std::string& folder, Logger& logger);

  // Whether a daemon that can't be reached is worth waiting for. Any thread may ask.
  bool isUnderWay() const;

 private:
  const std::optional<int> process_;
  const platform::Deadline patience_;
};

}  // namespace Quellex
