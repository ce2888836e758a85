#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "platform/clock.h"
#include "platform/file.h"

namespace Quellex::platform {

// What one program tells another: a name such as "close" or "QX_ENGINE_RELOAD", and a
// number where the name alone doesn't say it all.
struct ProgramMessage {
  static constexpr size_t kLongestName = 1000;

  std::string name;
  int32_t number = 0;
};

// Receives the messages for one class of program, such as "QXSERVE". Only programs of the
// same user get through.
class MessageBox {
 public:
  // Gives the answer that the sender receives.
  using Handler = std::function<int32_t(const ProgramMessage&)>;

  // Null when another program, or another box here, receives for this class, or when
  // the socket can't be had; errno is EADDRINUSE in the first case.
  static std::unique_ptr<MessageBox> open(std::string_view className);
  ~MessageBox();

  // Calls the handler for one message after another, on this thread, until quit(). A
  // message that came before quit() and was not yet handled is dropped with the box.
  void run(const Handler& handler);

  // Ends run(), also one that has yet to begin. For any thread, the handler and signal
  // handlers.
  void quit();

 private:
  MessageBox(FileLock lock, std::string socketPath, Descriptor listener);

  FileLock lock_;
  std::string socketPath_;
  Descriptor listener_;
  WakeUp wakeUp_;
  std::atomic<bool> quit_ = false;
};

// True while a program receives for the class.
bool hasReceiver(std::string_view className);

// Waits until the message was handled and gives the handler's answer. Nothing when there is
// no receiver, when it ended before it answered or took longer than the timeout.
std::optional<int32_t> sendMessage(std::string_view className, const ProgramMessage& message,
                                   Timeout timeout = kForever);

// Leaves the message with the receiver and does not wait. False when there is no receiver
// or too many messages wait for it.
bool postMessage(std::string_view className, const ProgramMessage& message);

}  // namespace Quellex::platform
