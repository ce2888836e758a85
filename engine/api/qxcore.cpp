/*
 * Turns plain C calls on opaque handles into calls on C++ engine and message objects, and hands
 * the outcome back as integer codes. An engine call first checks its pointers, then goes through
 * withEngine, which turns away a handle without an engine and runs the rest inside guarded, where
 * exceptions become a code. The scoring functions also pass through scoreWith, which applies the
 * caller's flags to the raw score. A message handle is built on a reference to its engine, so it
 * has to be deleted before that engine.
 */
#include "engine/api/qxcore.h"

#include <algorithm>
#include <cstring>
#include <ctime>
#include <memory>
#include <string>

#include "engine/base/caller_buffer.h"
#include "engine/base/result.h"
#include "engine/core/engine.h"
#include "engine/message/message.h"

using Quellex::QXEngine;
using Quellex::QXMessage;

// Engine results are returned as plain numbers without translation, so both enums must agree. The
// build stops when either of these two codes drifts apart.
static_assert(int(QX_ERR_NULL_HANDLE) == Quellex::QX_ERR_NULL_HANDLE &&
                  int(QX_NO_UPDATE) == Quellex::QX_NO_UPDATE,
              "the engine's result codes are those of its interface");

namespace {

// Bounds the search for the terminating zero, so a longer text is cut here rather than refused.
constexpr size_t kLongestMessage = 102400;

// The handle is separate from the engine so that a failed construction can still be reported:
// later calls find the null engine and answer with a code.
struct qx_engine_holder {
  std::unique_ptr<QXEngine> engine;  // null when it could not be made
};

// Keeps the text beside the message because scoring reads it again, long after the caller may have
// freed its own.
struct qx_message_holder {
  std::unique_ptr<QXMessage> message;
  std::string text;
};

// Runs a call on behalf of a program that may know nothing of exceptions.
template <class Call>
int guarded(Call call) {
  try {
    return call();
  } catch (...) {
    // This also covers std::bad_alloc from copying a text. What the call had already changed
    // before the exception is not undone here.
    return QX_ERR_EXCEPTION;
  }
}

// Runs `call` on the handle's engine, when there is one.
template <class Call>
int withEngine(void* handle, Call call) {
  auto* holder = static_cast<qx_engine_holder*>(handle);
  // Both cases give the same code, so a caller can't tell a null handle from one whose engine
  // failed to construct. `call` then never runs.
  if (!holder || !holder->engine) return QX_ERR_NULL_HANDLE;
  return guarded([&] { return call(*holder->engine); });
}

unsigned messageLength(const char* text) {
  // Null counts as an empty text. The cast loses nothing, as strnlen never returns more than its
  // bound.
  return text ? static_cast<unsigned>(strnlen(text, kLongestMessage)) : 0;
}

// The length limit applies to the body alone. `headers` must not be null: QX_score replaces null
// by an empty text, the other callers refuse it.
std::string wholeMessage(const char* headers, const char* body) {
  return Quellex::joinMessage(headers, {body, messageLength(body)});
}

const char* orEmpty(const char* text) { return text ? text : ""; }

// Multiplies before dividing, as integer division would otherwise drop the fraction too early: 50
// becomes 4750 / 100 = 47 when lowered and 5250 / 100 = 52 when raised.
unsigned adjusted(unsigned score, int flags) {
  if (flags & QX_SCORE_LOWER) {
    score = score * 95 / 100;
  } else if (flags & QX_SCORE_RAISE) {
    score = score * 105 / 100;
  }
  // Applied after the scaling and together with it, so the order shows in the result: 60 lowered
  // is 57, then 87. The cap comes last: 80 lowered is 76, then 106, returned as 100.
  if (flags & QX_SCORE_ADD_30) score += 30;
  return std::min(score, 100u);
}

// Scores with `compute` and hands the adjusted score on when there is one.
template <class Compute>
int scoreWith(int flags, unsigned* score, Compute compute) {
  // The engine writes to a local, so the caller's score stays untouched when there is no valid
  // result. A missing network check still comes with a score and is passed on.
  unsigned computed = 0;
  const int result = compute(&computed);
  if (result == QX_OK || result == QX_ERR_NETWORK) *score = adjusted(computed, flags);
  return result;
}

}  // namespace

// ---- Life of an engine

void* QX_constructor(const char*, const char* configDir) {
  if (!configDir) return nullptr;
  // This allocation lies outside guarded, so it must give null instead of throwing.
  std::unique_ptr<qx_engine_holder> holder(new (std::nothrow) qx_engine_holder);
  if (!holder) return nullptr;
  // The result is ignored on purpose of the handle's design: after an exception the holder stays
  // empty but is still returned, and withEngine then answers for it.
  guarded([&] {
    auto engine = std::make_unique<QXEngine>(configDir);
    for (const char* option : {"extended_rules", "extended_rules2", "enable_fingerprint_cache",
                               "enable_domain_cache", "enable_spamcompiler", "enable_legitrepute_cache"}) {
      engine->options().setOption(option, "no");
    }
    // Handed over only after the options are set. If a step above throws, the local pointer frees
    // the engine and no half-configured one remains in the handle.
    holder->engine = std::move(engine);
    return QX_OK;
  });
  // From here the caller owns the holder, until QX_destructor deletes it.
  return holder.release();
}

int QX_destructor(void* engine) {
  if (!engine) return QX_ERR_NULL_HANDLE;
  // Doesn't go through withEngine, because a holder without an engine has to be freed as well;
  // that too gives QX_OK.
  delete static_cast<qx_engine_holder*>(engine);
  return QX_OK;
}

int QX_initialize(void* engine) {
  return withEngine(engine, [](QXEngine& it) { return it.initialize(); });
}

int QX_setOption(void* engine, const char* name, const char* value) {
  if (!name || !value) return QX_ERR_NULL_HANDLE;
  return withEngine(engine, [&](QXEngine& it) { return it.options().setOption(name, value); });
}

// Only the name is checked here. `buffer` and `length` go on as they are, and getOption judges
// them.
int QX_getOption(void* engine, const char* name, char* buffer, unsigned* length) {
  if (!name) return QX_ERR_NULL_HANDLE;
  return withEngine(engine, [&](QXEngine& it) { return it.options().getOption(name, buffer, length); });
}

int QX_reloadOptions(void* engine) {
  return withEngine(engine, [](QXEngine& it) { return it.options().reloadOptions(); });
}

// ---- Scoring

int QX_score(void* engine, const char* headers, const char* body, int, int flags, int, unsigned* score) {
  if (!score) return QX_ERR_NULL_HANDLE;
  return withEngine(engine, [&](QXEngine& it) {
    std::string text;  // stays too short to be scored when the body is, whatever the headers say
    // The body is measured before the join, since long headers would otherwise lift an empty body
    // over the limit. Null headers count as empty here, whereas QX_addMessage refuses them.
    if (messageLength(body) >= Quellex::kShortestMessage) text = wholeMessage(orEmpty(headers), body);
    return scoreWith(flags, score, [&](unsigned* computed) {
      return it.computeScore(text.data(), static_cast<unsigned>(text.size()), computed);
    });
  });
}

int QX_score2(void* engine, const char* message, int flags, unsigned* score) {
  if (!score) return QX_ERR_NULL_HANDLE;
  return withEngine(engine, [&](QXEngine& it) {
    return scoreWith(flags, score, [&](unsigned* computed) {
      // The flag says what not to do and the parameter what to do, hence the negation. QX_score
      // passes no such argument, so QX_SCORE_NO_LESSON has no effect there.
      return it.computeScore(orEmpty(message), messageLength(message), computed,
                             !(flags & QX_SCORE_NO_LESSON));
    });
  });
}

void* QX_getMessage(void* engine, int, const char* text, int parseNow) {
  // Lives outside the lambda because withEngine can only return a code. If a step inside throws,
  // the result isn't QX_OK and this pointer frees whatever was built.
  auto holder = std::unique_ptr<qx_message_holder>();
  const int result = withEngine(engine, [&](QXEngine& it) {
    holder = std::make_unique<qx_message_holder>();
    holder->message = std::make_unique<QXMessage>(it);
    // The copy must be complete before preparse, which works on the holder's text and not on the
    // caller's.
    holder->text.assign(orEmpty(text), messageLength(text));
    // Only the low byte counts: 1 parses now, 256 does not.
    if (parseNow & 0xff)
      holder->message->preparse(holder->text.c_str(), static_cast<int>(holder->text.size()));
    return QX_OK;
  });
  return result == QX_OK ? holder.release() : nullptr;
}

int QX_score3(void* message, int flags, unsigned* score) {
  auto* holder = static_cast<qx_message_holder*>(message);
  if (!holder || !score) return QX_ERR_NULL_HANDLE;
  // Calls guarded directly, as a message handle is a different holder from the one withEngine
  // expects.
  return guarded([&] {
    return scoreWith(flags, score, [=](unsigned* computed) {
      const int result =
          holder->message->computeScore(holder->text.c_str(), static_cast<unsigned>(holder->text.size()),
                                        computed, !(flags & QX_SCORE_NO_LESSON));
      // The result is held back so that hideLearnt follows the scoring, whatever its outcome. It
      // is asked for anew with each scoring.
      if (flags & QX_SCORE_HIDE_LEARNT) holder->message->hideLearnt();
      return result;
    });
  });
}

int QX_getMessageInfo(void* message, const char* name, char* buffer, unsigned* length) {
  // The order matters: `*length` may be read only after `length` is known not to be null. A size
  // of 0 is refused like a missing buffer.
  if (!message || !name || !buffer || !length || *length == 0) return QX_ERR_NULL_HANDLE;
  return guarded(
      [&] { return static_cast<qx_message_holder*>(message)->message->getExtraInfo(name, buffer, length); });
}

int QX_delMessage(void* message) {
  if (!message) return QX_ERR_NULL_HANDLE;
  delete static_cast<qx_message_holder*>(message);
  return QX_OK;
}

// ---- Training and sender lists

int QX_addMessage(void* engine, const char* headers, const char* body, int weight, int flag) {
  if (!headers || !body) return QX_ERR_NULL_HANDLE;
  return withEngine(engine, [&](QXEngine& it) {
    const std::string text = wholeMessage(headers, body);
    return it.addMessage(weight, text.data(), static_cast<unsigned>(text.size()), flag);
  });
}

int QX_addMessage2(void* engine, const char* message, int weight, int flag) {
  // A null message is not refused here but goes on with length 0, which leaves the answer to
  // addMessage.
  return withEngine(
      engine, [&](QXEngine& it) { return it.addMessage(weight, message, messageLength(message), flag); });
}

int QX_addSpamAddrTo(void* engine, const char* address, int offset, int accumulate) {
  if (!address) return QX_ERR_NULL_HANDLE;
  return withEngine(engine, [&](QXEngine& it) { return it.addSpamAddrTo(address, offset, accumulate); });
}

int QX_addSpamAddrFrom(void* engine, const char* address, int offset, int accumulate) {
  if (!address) return QX_ERR_NULL_HANDLE;
  return withEngine(engine, [&](QXEngine& it) { return it.addSpamAddrFrom(address, offset, accumulate); });
}

int QX_getSpamAddrFrom(void* engine, const char* address, int* offset) {
  if (!address || !offset) return QX_ERR_NULL_HANDLE;
  return withEngine(engine, [&](QXEngine& it) { return it.getSpamAddrFrom(address, offset); });
}

int QX_readOldAddrSettings(void* engine, const char* path) {
  if (!path) return QX_ERR_NULL_HANDLE;
  return withEngine(engine, [&](QXEngine& it) { return it.importAddressSettings(path); });
}

// ---- Reports to the rule server

int QX_reportSenders(void* engine) {
  return withEngine(engine, [](QXEngine& it) { return it.reportSenders(); });
}

int QX_addReportSender(void* engine, int action, const char* sender, const char* headers, const char* body) {
  if (!headers || !body) return QX_ERR_NULL_HANDLE;
  return withEngine(engine, [&](QXEngine& it) {
    const std::string text = wholeMessage(headers, body);
    return it.addReportSender(action != 0, sender, text.data(), static_cast<unsigned>(text.size()));
  });
}

int QX_addReportSender2(void* engine, int action, const char* sender, const char* message) {
  return withEngine(engine, [&](QXEngine& it) {
    // The action goes on unchanged, while QX_addReportSender first reduces it to 0 or 1.
    return it.addReportSender(action, sender, message, messageLength(message));
  });
}

int QX_bounce(void* engine, const char* bounceAddress, const char* headers) {
  if (!bounceAddress || !headers) return QX_ERR_NULL_HANDLE;
  return withEngine(
      engine, [&](QXEngine& it) { return it.bounce(bounceAddress, headers) ? QX_OK : QX_ERR_NULL_HANDLE; });
}

int QX_setNetworkCallback(void* engine, void* function, void* userData) {
  return withEngine(engine, [&](QXEngine& it) { return it.setNetworkCallback(function, userData); });
}

int QX_stopTransfers(void* engine) {
  return withEngine(engine, [](QXEngine& it) {
    it.stopTransfers();
    return QX_OK;
  });
}

int QX_setAlarmCallback(void* engine, void (*function)(void*, const char*), void* userData) {
  return withEngine(engine, [&](QXEngine& it) {
    Quellex::QXLog::AlarmListener listener;
    // Captures both pointers by value, because the listener outlives this call. The caller must
    // keep what `userData` points to alive while the listener is set. The text pointer is good
    // only during the call. With a null function the listener stays empty.
    if (function) listener = [=](const std::string& text) { function(userData, text.c_str()); };
    it.log().setAlarmListener(std::move(listener));
    return QX_OK;
  });
}

// ---- Lessons that count once

int QX_lacksLesson(void* engine, unsigned long long lesson, int weight) {
  // The answer shares its range with the error codes, so callers should compare with 1:
  // QX_ERR_NULL_HANDLE is not 0 either. The same goes for QX_hasLostStore.
  return withEngine(engine, [&](QXEngine& it) { return int{it.learning().lacksLesson(lesson, weight)}; });
}

int QX_addLesson(void* engine, unsigned long long lesson, const char* message, int weight,
                 const char* addresses, int asSenders) {
  if (!addresses) return QX_ERR_NULL_HANDLE;
  return withEngine(engine, [&](QXEngine& it) {
    return it.learning().addLesson(lesson, weight, message, messageLength(message), addresses,
                                   asSenders != 0);
  });
}

int QX_takeOverLesson(void* engine, unsigned long long lesson, unsigned long long known) {
  return withEngine(engine, [&](QXEngine& it) { return it.learning().takeOverLesson(lesson, known); });
}

int QX_forgetLesson(void* engine, unsigned long long lesson) {
  return withEngine(engine, [&](QXEngine& it) { return it.learning().forgetLesson(lesson); });
}

int QX_hasLostStore(void* engine) {
  return withEngine(engine, [](QXEngine& it) { return int{it.learning().hasLostStore()}; });
}

// ---- Versions

int QX_getRuleVersion(void* engine, int ruleFile, char* buffer, unsigned* length) {
  if (!buffer || !length) return QX_ERR_NULL_HANDLE;
  return withEngine(engine, [&](QXEngine& it) -> int {
    // getRuleVersion is not told the buffer's size, so this check has to come first. A version
    // takes 19 characters and a zero, which 25 bytes hold with room to spare.
    return *length < 25 ? QX_ERR_BUFFER_TOO_SMALL : it.getRuleVersion(ruleFile, buffer);
  });
}

int QX_getLastRuleUpdateTime(void* engine, int* month, int* day, int* year, int* hour, int* minute,
                             int* second) {
  if (!month || !day || !year || !hour || !minute || !second) return QX_ERR_NULL_HANDLE;
  return withEngine(engine, [&](QXEngine& it) {
    const std::time_t updated = it.getLastRuleUpdateTime();
    std::tm local = {};
    // Fills a struct of this call's own. Plain localtime shares one between threads, and many
    // threads may use an engine at once.
    localtime_r(&updated, &local);
    *month = local.tm_mon;
    *day = local.tm_mday;
    *year = local.tm_year;
    *hour = local.tm_hour;
    *minute = local.tm_min;
    *second = local.tm_sec;
    return QX_OK;
  });
}

int QX_getEngineVersion(void* engine, char* buffer, unsigned* length) {
  if (!length) return QX_ERR_NULL_HANDLE;
  // getVersion is static and needs no engine, yet the call goes through withEngine so that a null
  // handle gets the usual answer.
  return withEngine(engine, [&](QXEngine&) -> int {
    return *length < 15 ? QX_ERR_BUFFER_TOO_SMALL : QXEngine::getVersion(buffer, length);
  });
}
