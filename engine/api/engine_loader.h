#pragma once

#include <condition_variable>
#include <filesystem>
#include <list>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <thread>
#include <utility>
#include <vector>

#include "engine/api/call_gate.h"
#include "engine/api/engine_slots.h"

namespace Quellex {

// Runs the engine of one configuration folder, the built-in one or that of a signed library, and
// replaces it underneath its callers. Any thread may call anything.
class QXEngineLoader {
 public:
  // One message of the engine that runs now; no other takes its place while it exists.
  class Message {
   public:
    explicit Message(QXEngineLoader& loader);
    ~Message() { call(&EngineSlots::messageDestructor); }

    template <class Slot, class... Arguments>
    int call(Slot EngineSlots::*slot, Arguments... arguments) {
      return invoke(slots_.*slot, handle_, arguments...);
    }

   private:
    const CallGate::Pass pass_;
    const EngineSlots& slots_;
    void* const handle_;
  };

  explicit QXEngineLoader(std::string configDir);
  // All messages must be gone, and no call may be under way.
  ~QXEngineLoader();

  // 1001 when the engine doesn't have that slot.
  template <class Slot, class... Arguments>
  int call(Slot EngineSlots::*slot, Arguments... arguments) {
    const CallGate::Pass pass(gate_);
    return invoke(slots_.*slot, engine_, arguments...);
  }

  // For the slots that put options in force: afterwards the update thread follows its two.
  int callAndConfigure(int (*EngineSlots::*slot)(void*));
  // The next engine gets it, too.
  int setOption(const char* name, const char* value);
  int setRuleUpdateCallback(void (*function)(void*), void* userData);
  int setRetrieveRuleProgressCallback(int (*function)(void*, int, int, int, int, int), void* userData);

  // Ends the engine and starts the folder's newest good one with the same options. 0; 1001 on a
  // thread that holds a message or is inside a callback.
  int swapEngine(std::stop_token stop = {});

 private:
  // The engine calls a program's function through this, so that the function may call the engine.
  struct Relay {
    CallGate& gate;
    void (*function)();
    void* userData;

    template <class Result, class... Arguments>
    static Result call(void* relay, Arguments... arguments);
  };

  template <class Slot, class... Arguments>
  static int invoke(Slot function, void* handle, Arguments... arguments) {
    return function && handle ? function(handle, arguments...) : QX_ERR_NULL_HANDLE;
  }
  template <class Slot, class Result, class... Arguments>
  int setCallback(Slot EngineSlots::*slot, Result (*function)(void*, Arguments...), void* userData);

  std::optional<platform::PublicKey> publicKey() const;
  bool hasGoodCandidate() const;
  void loadEngine();
  void unloadEngine();
  std::string effectiveOption(const std::string& name);
  void updateLoop(std::stop_token stop);

  const std::filesystem::path folder_;
  CallGate gate_;
  // These change only while the gate is closed.
  std::unique_ptr<platform::SignedLibrary> library_;
  EngineSlots slots_;
  void* engine_ = nullptr;

  std::mutex mutex_;  // guards what follows
  std::vector<std::pair<std::string, std::string>> replayOptions_;
  std::list<Relay> relays_;  // as long as the engine lives, it may still use an earlier one
  std::chrono::seconds updateInterval_{0};
  std::condition_variable_any intervalChanged_;
  std::jthread updateThread_;
};

}  // namespace Quellex
