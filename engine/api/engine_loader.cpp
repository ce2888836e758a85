/*
 * Keeps one engine handle with the function table it belongs to, and exchanges both while callers
 * go on calling. Calls hold a pass of the gate, while a swap and the destructor hold its closure,
 * so no call mixes the handle of one engine with the functions of another. Options are recorded as
 * they are set and replayed into the next engine; relays for callbacks live as long as their
 * engine. When the options ask for it, a thread fetches a new library and swaps it in.
 */
#include "engine/api/engine_loader.h"

#include "engine/base/files.h"
#include "engine/base/site_settings.h"
#include "engine/base/text.h"
#include "engine/update/engine_update.h"

namespace Quellex {

using namespace std::chrono_literals;

// Members are initialised in the order of their declaration, so the pass is held before slots and
// engine are read. Without an engine the handle is null and each call returns 1001.
QXEngineLoader::Message::Message(QXEngineLoader& loader)
    : pass_(loader.gate_),
      slots_(loader.slots_),
      handle_(loader.engine_ ? slots_.messageConstructor(loader.engine_) : nullptr) {}

QXEngineLoader::QXEngineLoader(std::string configDir) : folder_(std::move(configDir)) { loadEngine(); }

QXEngineLoader::~QXEngineLoader() {
  if (updateThread_.joinable()) {
    // The thread must end before the gate closes, because its own calls need a pass. Once
    // stopTransfers cuts a download short, the thread finds the stop request at its next wait.
    updateThread_.request_stop();
    call(&EngineSlots::stopTransfers);
    updateThread_.join();
  }
  const CallGate::Closure closure(gate_);
  unloadEngine();
}

// ---- Calls that leave something behind

int QXEngineLoader::setOption(const char* name, const char* value) {
  const CallGate::Pass pass(gate_);
  // One step, or two threads could leave another order than the engine has seen.
  const std::lock_guard lock(mutex_);
  replayOptions_.emplace_back(name, value);
  return invoke(slots_.setOption, engine_, name, value);
}

template <class Result, class... Arguments>
Result QXEngineLoader::Relay::call(void* relay, Arguments... arguments) {
  const Relay& self = *static_cast<const Relay*>(relay);
  // Waiting here could block for ever if the engine's destructor, run under the closure, waits for
  // the thread that calls back. The callback is dropped instead, with 0 as the answer where one is
  // expected.
  const CallGate::Pass pass(self.gate, CallGate::Pass::nowOrNever);
  if (!pass) return Result();
  return reinterpret_cast<Result (*)(void*, Arguments...)>(self.function)(self.userData, arguments...);
}

template <class Slot, class Result, class... Arguments>
int QXEngineLoader::setCallback(Slot EngineSlots::*slot, Result (*function)(void*, Arguments...),
                                void* userData) {
  const CallGate::Pass pass(gate_);
  if (!function) return invoke(slots_.*slot, engine_, nullptr, userData);
  const std::lock_guard lock(mutex_);
  // A list doesn't move its elements, so the engine can keep the address of this one.
  relays_.push_back({gate_, reinterpret_cast<void (*)()>(function), userData});
  return invoke(slots_.*slot, engine_, &Relay::call<Result, Arguments...>, &relays_.back());
}

int QXEngineLoader::setRuleUpdateCallback(void (*function)(void*), void* userData) {
  return setCallback(&EngineSlots::setRuleUpdateCallback, function, userData);
}

int QXEngineLoader::setRetrieveRuleProgressCallback(int (*function)(void*, int, int, int, int, int),
                                                    void* userData) {
  return setCallback(&EngineSlots::setRetrieveRuleProgressCallback, function, userData);
}

// ---- Swapping

int QXEngineLoader::swapEngine(std::stop_token stop) {
  const CallGate::Closure closure(gate_, std::move(stop));
  if (!closure) return QX_ERR_NULL_HANDLE;
  unloadEngine();
  loadEngine();

  const std::lock_guard lock(mutex_);
  relays_.clear();
  for (const auto& [name, value] : replayOptions_)
    invoke(slots_.setOption, engine_, name.c_str(), value.c_str());
  invoke(slots_.initialize, engine_);
  return QX_OK;
}

std::optional<platform::PublicKey> QXEngineLoader::publicKey() const {
  return readSiteSettings(folder_ / "site.conf").settings.enginePublicKey;
}

// One that is bad is removed.
bool QXEngineLoader::hasGoodCandidate() const {
  const auto candidate = readFile(folder_ / kNewEngineLibrary);
  if (!candidate) return false;
  if (const auto key = publicKey(); key && platform::hasGoodSignature(*candidate, *key)) return true;
  // Without a key in site.conf nothing can be checked, so the candidate goes then as well.
  platform::removeFile(folder_ / kNewEngineLibrary);
  return false;
}

void QXEngineLoader::loadEngine() {
  if (hasGoodCandidate()) replaceFile(folder_ / kNewEngineLibrary, folder_ / kEngineLibrary);
  const auto bytes = readFile(folder_ / kEngineLibrary);
  if (const auto key = publicKey(); key && bytes) library_ = platform::SignedLibrary::load(*bytes, *key);

  slots_ = EngineSlots{library_.get()};
  if (slots_.usable()) engine_ = slots_.constructor(folder_.c_str());
  // A second try makes sense only after a library failed, for lack of a needed function or by a
  // null from its constructor; unloadEngine puts the built-in slots back for it.
  if (engine_ || !library_) return;
  unloadEngine();
  engine_ = slots_.constructor(folder_.c_str());
}

// Leaves the built-in slots, without an engine.
void QXEngineLoader::unloadEngine() {
  // The destructor's code lies in the library, which therefore goes last.
  invoke(slots_.destructor, std::exchange(engine_, nullptr));
  slots_ = EngineSlots{};
  library_.reset();
}

// ---- The update thread

std::string QXEngineLoader::effectiveOption(const std::string& name) {
  char value[20] = "";
  unsigned length = sizeof value;
  const int result = call(&EngineSlots::getOption, (name + "_realvalue").c_str(), value, &length);
  return result == QX_OK ? value : "";
}

int QXEngineLoader::callAndConfigure(int (*EngineSlots::*slot)(void*)) {
  const int result = call(slot);
  // Read before the mutex is taken: where both are held, the gate comes first and the mutex
  // second, and these reads pass the gate.
  const bool enabled = equalNoCase(effectiveOption("enable_auto_update_engine_thread"), "yes");
  const std::chrono::seconds interval(enabled ? leadingInt(effectiveOption("engine_update_interval")) : 0);

  const std::lock_guard lock(mutex_);
  updateInterval_ = interval;
  intervalChanged_.notify_all();
  // Once there, it stays and rests: who switches it off doesn't have to wait for a download.
  if (interval > 0s && !updateThread_.joinable())
    updateThread_ = std::jthread([this](std::stop_token stop) { updateLoop(stop); });
  return result;
}

void QXEngineLoader::updateLoop(std::stop_token stop) {
  auto isOn = [this] { return updateInterval_ > 0s; };
  auto waitForTurn = [&] {
    std::unique_lock lock(mutex_);
    while (intervalChanged_.wait(lock, stop, isOn) && !stop.stop_requested()) {
      const auto interval = updateInterval_;
      // A changed interval starts the wait anew: from 3600 to 60 after ten minutes, the turn comes
      // 60 seconds later. A wait that runs out, or a stop, ends the loop.
      if (!intervalChanged_.wait_for(lock, stop, interval, [&] { return updateInterval_ != interval; }))
        break;
    }
    return !stop.stop_requested();
  };
  while (waitForTurn()) {
    try {
      if (call(&EngineSlots::retrieveEngineUpdate) == QX_OK && hasGoodCandidate()) swapEngine(stop);
    } catch (const std::bad_alloc&) {
      // There may be more room at the next turn.
    }
  }
}

}  // namespace Quellex
