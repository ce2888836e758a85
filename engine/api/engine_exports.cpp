// The built-in engine behind the slots: every call is guarded and counted.
#include "engine/api/engine_exports.h"

#include <memory>

#include "engine/api/engine_slots.h"
#include "engine/core/engine.h"
#include "engine/message/message.h"

using Quellex::QXEngine;
using Quellex::QXMessage;

namespace {

// Two switches of the engine's settings, copied at one moment: whether a fault is reported to the
// caller, and whether faults are to be played for a test.
struct Guard {
  explicit Guard(const QXEngine& engine) {
    // Both switches are read from the same settings, even if others are put in place meanwhile.
    const auto settings = engine.settings();
    reports = settings->statistics.enable_exception_catching;
    tests = settings->statistics.enable_test_exceptions;
  }

  // The result after a step that threw, or that is to be taken as if it had.
  int after(bool fault, int result) const { return fault && reports ? QX_ERR_EXCEPTION : result; }

  // When off, exceptions are still caught, but the result stays as it was: QX_OK if the call threw
  // before it gave one.
  bool reports;
  // Has an effect only together with reports, since after() changes nothing without it.
  bool tests;
};

// The guard of a message is that of the moment in which it was made.
struct Message : QXMessage {
  explicit Message(QXEngine& owner) : QXMessage(owner), engine(owner), guard(owner) {}

  // Only a reference, so the engine must outlive its messages. Their calls are recorded there.
  QXEngine& engine;
  const Guard guard;
};

// These overloads let guarded treat engines and messages alike. The guard of an engine is read
// anew for every call, that of a message is the copy it was made with.
QXEngine& engineOf(QXEngine& engine) { return engine; }
QXEngine& engineOf(Message& message) { return message.engine; }
Guard guardOf(const QXEngine& engine) { return Guard(engine); }
Guard guardOf(const Message& message) { return message.guard; }

// Swallows an exception of any type and tells only that there was one. What the step had written
// before it threw stays as it is.
template <class Step>
bool throws(Step step) {
  try {
    step();
    return false;
  } catch (...) {
    return true;
  }
}

// Says what the record shows when faults are tested. With both switches on and a call that gives
// QX_OK, afterEachStep records QX_ERR_EXCEPTION, while afterTheRecord records QX_OK. The caller
// gets QX_ERR_EXCEPTION either way.
enum class TestFault { afterEachStep, afterTheRecord };

// Runs the call and records its result under the key.
template <class Object, class Call>
int guarded(void* handle, std::string_view key, Call call, TestFault when = TestFault::afterEachStep) {
  // Without an object there is no engine to record the call in, so this result is not counted.
  if (!handle) return QX_ERR_NULL_HANDLE;
  // The handle has lost its type, so it must be one that make returned for this same Object. An
  // engine's handle passed as a message's would not be noticed here.
  Object& object = *static_cast<Object*>(handle);
  int result = QX_OK;
  // If the call throws, result keeps the QX_OK from above until the guard has decided.
  const bool failed = throws([&] { result = call(object); });
  const Guard guard = guardOf(object);  // only now: the call may have changed it
  result = guard.after(failed || (guard.tests && when == TestFault::afterEachStep), result);
  // Recording may throw as well. That counts as a fault of the call, even if the call itself went
  // well.
  const bool unrecorded = throws([&] { engineOf(object).recordApiStat(key, result, 1); });
  return guard.after(unrecorded || guard.tests, result);
}

// `given` says whether the caller passed all that the call needs.
template <class Call>
int onEngine(void* engine, std::string_view key, bool given, Call call) {
  return guarded<QXEngine>(engine, key, [&](QXEngine& it) { return given ? call(it) : QX_ERR_NULL_HANDLE; });
}

// As with onEngine, a call that lacks an argument does not reach the object, but its
// QX_ERR_NULL_HANDLE is recorded under the key, unlike that for a null handle. Pointers may be
// passed as `given`, where null means false.
template <class Call>
int onMessage(void* message, std::string_view key, bool given, Call call) {
  return guarded<Message>(message, key, [&](Message& it) { return given ? call(it) : QX_ERR_NULL_HANDLE; });
}

// Gives null when the constructor throws, so the caller learns that it failed but not why. The
// object belongs to the caller until it is handed to the matching destructor.
template <class Object, class Argument>
void* make(Argument& argument) {
  Object* object = nullptr;
  throws([&] { object = new Object(argument); });
  return object;
}

}  // namespace

// ---- Engine

void* Tolvanew_constructor(const char* configDir) { return configDir ? make<QXEngine>(configDir) : nullptr; }

int Tolvanew_destructor(void* engine) {
  if (!engine) return QX_ERR_NULL_HANDLE;
  // Owns the engine until the function returns. The guard is read from the settings while the
  // engine is still alive, and nothing is recorded, as the record would go with it.
  const std::unique_ptr<QXEngine> it(static_cast<QXEngine*>(engine));
  const Guard guard(*it);
  return guard.after(guard.tests, QX_OK);
}

int Tolvanew_initialize(void* engine) {
  return onEngine(engine, "ENGINITIALIZE", true, [](auto& it) { return it.initialize(); });
}

// The length is not checked, so an empty text is scored like any other; only the two pointers have
// to be there.
int Quellex::builtInComputeScore(void* engine, const char* text, unsigned length, unsigned* score) {
  return onEngine(engine, "ENGCOMPUTESCORE", text && score,
                  [&](auto& it) { return it.computeScore(text, length, score); });
}

int Tolvanew_setOption(void* engine, const char* name, const char* value) {
  return onEngine(engine, "ENGSETOPTION", name && value,
                  [&](auto& it) { return it.options().setOption(name, value); });
}

// A null buffer is let through if the length is 0. The length pointer is tested first, because it
// is read right after.
int Tolvanew_getOption(void* engine, const char* name, char* buffer, unsigned* length) {
  return onEngine(engine, "ENGGETOPTION", name && length && (buffer || *length == 0),
                  [&](auto& it) { return it.options().getOption(name, buffer, length); });
}

int Tolvanew_getVersion(void* engine, char* buffer, unsigned* length) {
  return onEngine(engine, "ENGGETVERSION", true, [&](auto& it) {
    // Logged inside the guarded call, so an exception from the log is caught like one from the
    // engine.
    debugLog(it.log(), 5, "Reliability : Inside QXEngine::getVersion\n");
    return it.getVersion(buffer, length);
  });
}

int Tolvanew_reloadOptions(void* engine) {
  return onEngine(engine, "ENGRELOADOPTIONS", true, [](auto& it) { return it.options().reloadOptions(); });
}

int Tolvanew_reloadRules(void* engine, const char* directory) {
  return onEngine(engine, "ENGRELOADRULES", directory, [&](auto& it) { return it.reloadRules(directory); });
}

// Calls guarded directly, because onEngine cannot ask for afterTheRecord. The test for the
// directory therefore stands in the call itself, and a missing one is recorded as it would be
// there.
int Tolvanew_retrieveRules(void* engine, const char* directory) {
  auto retrieve = [&](auto& it) {
    return directory ? it.retrieveRules(directory, true) : QX_ERR_NULL_HANDLE;
  };
  return guarded<QXEngine>(engine, "ENGRETRIEVERULES", retrieve, TestFault::afterTheRecord);
}

// Does nothing to the engine, but the call is recorded and answers to test faults like the others.
int Tolvanew_reloadEngineUpdate(void* engine) {
  return guarded<QXEngine>(
      engine, "ENGRELOADENGINEUPDATE", [](auto&) { return QX_OK; }, TestFault::afterTheRecord);
}

int Tolvanew_retrieveEngineUpdate(void* engine) {
  return onEngine(engine, "ENGRETRIEVEENGINEUPDATE", true,
                  [](auto& it) { return it.retrieveEngineUpdate(); });
}

// With `true` nothing is checked here: a null address goes on to the engine's own method, whose
// result is passed back. The same holds for the other calls that pass `true` and take pointers.
int Tolvanew_addAddress(void* engine, int kind, const char* address) {
  return onEngine(engine, "ENGADDADDRESS", true, [&](auto& it) { return it.addAddress(kind, address); });
}

int Tolvanew_addMessage(void* engine, int weight, const char* text, unsigned length, int flag) {
  return onEngine(engine, "ENGADDMESSAGE", true,
                  [&](auto& it) { return it.addMessage(weight, text, length, flag); });
}

int Tolvanew_deleteAddress(void* engine, const char* address) {
  return onEngine(engine, "ENGDELETEADDRESS", true, [&](auto& it) { return it.deleteAddress(address); });
}

int Tolvanew_deleteMessage(void* engine, const char* text, unsigned length) {
  return onEngine(engine, "ENGDELETEMESSAGE", true, [&](auto& it) { return it.deleteMessage(text, length); });
}

int Tolvanew_saveScoreOffsets(void* engine) {
  return onEngine(engine, "ENGSAVESCOREOFFSETS", true, [](auto& it) { return it.saveScoreOffsets(); });
}

int Tolvanew_flushTrainingWriteBuffer(void* engine) {
  return onEngine(engine, "ENGFLUSHTRAININGWRITEBUFFER", true,
                  [](auto& it) { return it.flushTrainingWriteBuffer(); });
}

int Tolvanew_getReputeIP(void* engine, const char* ip, unsigned* value) {
  // Both pointers are needed, the address to ask for and the place for the answer. If one is
  // missing, the value is left untouched.
  return onEngine(engine, "ENGGETREPUTEIP", ip && value, [&](auto& it) { return it.getReputeIP(ip, value); });
}

int Tolvanew_getReputeDomain(void* engine, const char* domain, unsigned* value) {
  return onEngine(engine, "ENGGETREPUTEDOMAIN", domain && value,
                  [&](auto& it) { return it.getReputeDomain(domain, value); });
}

int Tolvanew_getRuleVersion(void* engine, int fileIndex, char* buffer) {
  return onEngine(engine, "ENGGETRULEVERSION", true,
                  [&](auto& it) { return it.getRuleVersion(fileIndex, buffer); });
}

int Tolvanew_verifyRuleFileFormat(void* engine, char* path, int* valid) {
  return onEngine(engine, "ENGVERIFYRULEFILEFORMAT", path && valid,
                  [&](auto& it) { return it.verifyRuleFileFormat(path, valid); });
}

int Tolvanew_getLastRuleUpdateTime(void* engine, long long* time) {
  // The time goes out through the pointer and the result only says that it was set. If
  // getLastRuleUpdateTime throws, the caller's variable keeps its old value.
  return onEngine(engine, "ENGGETLASTRULEUPDATETIME", time, [&](auto& it) -> int {
    *time = it.getLastRuleUpdateTime();
    return QX_OK;
  });
}

int Tolvanew_setRuleUpdateCallback(void* engine, void (*function)(void*), void* userData) {
  return onEngine(engine, "ENGSETRULEUPDATECALLBACK", true,
                  [&](auto& it) { return it.setRuleUpdateCallback(function, userData); });
}

int Tolvanew_setRetrieveRuleProgressCallback(void* engine, int (*function)(void*, int, int, int, int, int),
                                             void* userData) {
  return onEngine(engine, "ENGSETRETRIEVERULEPROGRESSCALLBACK", true,
                  [&](auto& it) { return it.setRetrieveRuleProgressCallback(function, userData); });
}

// Goes to the engine directly, past guarded: the call is not recorded, and test faults do not
// touch it.
int Tolvanew_stopTransfers(void* engine) {
  if (!engine) return QX_ERR_NULL_HANDLE;
  static_cast<QXEngine*>(engine)->stopTransfers();
  return QX_OK;
}

// ---- Message

void* TolvaneMsgw_constructor(void* engine) {
  // The handle is that of a Message, not of its base QXMessage. All functions below cast back to
  // Message, so they take only handles made here.
  return engine ? make<Message>(*static_cast<QXEngine*>(engine)) : nullptr;
}

// Not recorded, and test faults do not change its result, unlike that of the engine's destructor.
int TolvaneMsgw_destructor(void* message) {
  delete static_cast<Message*>(message);
  return message ? QX_OK : QX_ERR_NULL_HANDLE;
}

int TolvaneMsgw_setSmtpIPaddr(void* message, const char* ip) {
  return onMessage(message, "MSGSETSMTPIPADDR", true, [&](auto& it) { return it.setSmtpIPaddr(ip); });
}

int TolvaneMsgw_setSmtpEnvelope(void* message, const char* envelope) {
  return onMessage(message, "MSGSETSMTPENVELOPE", true,
                   [&](auto& it) { return it.setSmtpEnvelope(envelope); });
}

// Recorded under a key of its own, so that scoring through a message and scoring through the
// engine are counted apart.
int TolvaneMsgw_computeScore(void* message, const char* text, unsigned length, unsigned* score) {
  return onMessage(message, "MSGCOMPUTESCORE", text && score,
                   [&](auto& it) { return it.computeScore(text, length, score); });
}

int TolvaneMsgw_greylistCheck(void* message) {
  return onMessage(message, "MSGGREYLISTCHECK", true, [&](auto& it) { return it.greylistCheck(); });
}

int TolvaneMsgw_newsletterCheck(void* message, const char* text, unsigned length, int* result) {
  return onMessage(message, "MSGNEWSLETTERCHECK", text && result,
                   [&](auto& it) { return it.newsletterCheck(text, length, result); });
}

int TolvaneMsgw_getExtraInfo(void* message, const char* name, char* buffer, unsigned* length) {
  return onMessage(message, "MSGGETEXTRAINFO", true,
                   [&](auto& it) { return it.getExtraInfo(name, buffer, length); });
}

int TolvaneMsgw_setOption(void* message, const char* name, const char* value) {
  return onMessage(message, "MSGSETOPTION", true, [&](auto& it) { return it.setOption(name, value); });
}

// Unlike Tolvanew_getOption, this one leaves name, buffer and length to the message to check.
int TolvaneMsgw_getOption(void* message, const char* name, char* buffer, unsigned* length) {
  return onMessage(message, "MSGGETOPTION", true,
                   [&](auto& it) { return it.getOption(name, buffer, length); });
}

int TolvaneMsgw_dkimSign(void* message, const char* text, unsigned length, const char* key,
                         const char* selector, const char* domain, unsigned relaxedHeader,
                         unsigned relaxedBody, unsigned sha256, int bodyLimit, char* buffer, int* size) {
  // Every argument is passed on as it came, and the signature comes back through buffer and size.
  // The result is the message's own unless a fault replaces it.
  return onMessage(message, "MSGDKIMSIGN", true, [&](auto& it) {
    return it.dkimSign(text, length, key, selector, domain, relaxedHeader, relaxedBody, sha256, bodyLimit,
                       buffer, size);
  });
}
