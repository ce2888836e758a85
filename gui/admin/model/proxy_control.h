#pragma once

#include <chrono>
#include <stop_token>
#include <string>
#include <string_view>

#include "gui/common/messenger.h"

namespace Quellex::admin {

inline constexpr std::string_view kServiceRunning = "Service Is Running";
inline constexpr std::string_view kServiceStopped = "Service Is Stopped";

// Starts and stops the mail proxy. Any thread may use it; starting and stopping block, and tell the
// user when they fail.
class ProxyControl {
 public:
  enum PlatformId { asProcess = 1, asService = 2 };

  explicit ProxyControl(Messenger& user, PlatformId form = asService,
                        std::chrono::milliseconds patience = std::chrono::seconds(5))
      : user_(user), form_(form), patience_(patience) {}

  std::string_view ServiceStateText() const;
  bool running() const { return ServiceStateText() == kServiceRunning; }

  // True once it takes connections.
  bool StartProxy() const;
  // True once it is gone, also when it did not run.
  bool StopProxy(const std::stop_token& stop = {}) const;
  // In the form in which it ran.
  bool RestartProxy(const std::stop_token& stop = {}) const;

 private:
  // A proxy that somebody started as a plain process counts too, while the service doesn't run.
  PlatformId formInUse() const;
  bool startProcess() const;

  Messenger& user_;
  PlatformId form_;
  std::chrono::milliseconds patience_;
};

// The tip of the tray's icon.
std::string QXTray_Message(std::string_view stateText);

}  // namespace Quellex::admin
