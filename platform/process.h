#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "platform/clock.h"

namespace Quellex::platform {

struct Command {
  // The program's path, or a name that is looked up in $PATH, and its arguments. No shell
  // reads them, so they may hold any characters.
  std::vector<std::string> words;
  std::string folder = {};                    // working folder; empty: the caller's
  std::vector<std::string> environment = {};  // "NAME=value", beside what the caller has
  // For startDetached(): a descriptor that becomes the program's error output.
  int errorOutput = -1;
};

// A program that was started by this one. Destroying the object leaves the program running.
class ChildProcess {
 public:
  // Nothing when the program can't be run; errno tells why.
  static std::optional<ChildProcess> start(const Command& command);

  int id() const { return id_; }
  // The exit code once the program has ended, 128 and the signal's number when a signal
  // ended it; nothing after a timeout. May be asked again after the end.
  std::optional<int> wait(Timeout timeout = kForever);
  // Ends the program at once.
  void kill();

 private:
  explicit ChildProcess(int id) : id_(id) {}

  int id_;
  std::optional<int> exitCode_;
};

// Starts a program that lives on by itself, without this program's terminal, input and
// output. Gives its process id; nothing when it can't be run, and errno tells why.
std::optional<int> startDetached(const Command& command);

// The running programs of which the file name holds `text`, without regard to case; a text
// with "/" in it has to be the whole path instead. In the order of their process ids.
std::vector<int> findPrograms(std::string_view text);

// The file that a process runs. Empty when it is gone or another user's.
std::string programOf(int processId);
// The words that a process was started with, and its working folder. No words when it is gone.
Command commandOf(int processId);

// True when the program has ended in time, also when there never was one.
bool waitForEnd(int processId, Timeout timeout = kForever);

// Lets a program go on that Ctrl-Z has stopped. Until then it hears nothing.
void resumeProgram(int processId);

enum class Ending { notFound, byItself, killed, refused };

// Asks a program to end (SIGTERM) and kills it when it still runs after `patience`.
Ending endProgram(int processId, Timeout patience);

// For a program that lives long: from now on the memory of large blocks goes back to the system
// as soon as they are freed. Call it before any thread starts.
void returnFreedMemory();
// Gives back now what many small blocks have left, after a large piece of work.
void releaseFreeMemory();

std::string ownProgramPath();
std::string ownProgramFolder();  // with "/" at the end
// The kernel's number of the calling thread, unique in the whole system.
uint32_t ownThreadId();

}  // namespace Quellex::platform
