#pragma once

#include <signal.h>

namespace Quellex {

// SIGINT, SIGTERM and the end of the terminal as something that one thread waits for. Create it
// before the first thread, so that no thread is interrupted by them, and after the last program was
// started: programs inherit it.
class StopSignals {
 public:
  StopSignals();

  // Gives the signal's number once one has come.
  int wait() const;
  // Lets wait() return as if the signal had come from outside. Any thread may.
  void stop() const;

 private:
  sigset_t signals_;
};

}  // namespace Quellex
