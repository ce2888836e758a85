#include "apps/qxrelay/daemon_start.h"

#include <cerrno>

#include "apps/common/installation.h"
#include "platform/named_signal.h"
#include "platform/process.h"

namespace Quellex {

namespace {

// A daemon that has no port after this time will never have one. Mail must not wait for it any longer.
constexpr platform::Timeout kLongestStart = std::chrono::minutes(1);

}  // namespace

DaemonStart::DaemonStart(const std::string& folder, Logger& logger)
    : process_(platform::startDetached({.words = {folder + "qxserve"}, .folder = folder})),
      patience_(kLongestStart) {
  if (process_) return;
  const std::string error = std::to_string(errno);
  logger.log(Logger::Level::warning, "Could not start " + folder + "qxserve, error: " + error);
}

bool DaemonStart::isUnderWay() const {
  if (patience_.passed()) return false;
  const bool oursRuns = process_ && !platform::waitForEnd(*process_, platform::Timeout::zero());
  return oursRuns || platform::NamedSignal::exists(kDaemonStopEvent);
}

}  // namespace Quellex
