#pragma once

#include <optional>
#include <string>

#include "platform/program_messages.h"

namespace Quellex {

// The message box of a program that has no windows. The tray program shows it, where one runs.
struct RemoteBox {
  std::string title;  // one line
  std::string text;

  // Returns at once: nobody waits for the user.
  void show() const;

  // What another program asks to be shown; nothing when the message is about something else.
  static std::optional<RemoteBox> in(const platform::ProgramMessage& message);
};

}  // namespace Quellex
