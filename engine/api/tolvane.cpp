#include "engine/api/tolvane.h"

#include "engine/api/engine_loader.h"
#include "engine/message/message.h"

using Quellex::EngineSlots;
using Quellex::QXEngineLoader;

namespace {

// The results of methods whose object could not be made.
constexpr int kRefused = QX_ERR_NULL_HANDLE;
constexpr int kIgnored = QX_OK;

template <class Object, class Argument>
void* make(Argument& argument) try {
  return new Object(argument);
} catch (...) {
  return nullptr;
}

template <class Object = QXEngineLoader, class Call>
int with(void* object, int without, Call call) try {
  return object ? call(*static_cast<Object*>(object)) : without;
} catch (...) {
  return QX_ERR_EXCEPTION;
}

template <class... Arguments>
int toEngine(void* loader, int without, Arguments... arguments) {
  return with(loader, without, [&](auto& it) { return it.call(arguments...); });
}

template <class... Arguments>
int toMessage(void* holder, Arguments... arguments) {
  return with<QXEngineLoader::Message>(holder, kRefused, [&](auto& it) { return it.call(arguments...); });
}

}  // namespace

// ---- Tolvane

Tolvane::Tolvane(const char* configDir) : loader(configDir ? make<QXEngineLoader>(configDir) : nullptr) {}

Tolvane::~Tolvane() { delete static_cast<QXEngineLoader*>(loader); }

int Tolvane::initialize() {
  return with(loader, kRefused, [](auto& it) { return it.callAndConfigure(&EngineSlots::initialize); });
}

int Tolvane::reloadOptions() {
  return with(loader, kIgnored, [](auto& it) { return it.callAndConfigure(&EngineSlots::reloadOptions); });
}

int Tolvane::setOption(const char* name, const char* value) {
  if (!name || !value) return kRefused;
  return with(loader, kRefused, [&](auto& it) { return it.setOption(name, value); });
}

int Tolvane::setRuleUpdateCallback(void (*function)(void*), void* userData) {
  return with(loader, kRefused, [&](auto& it) { return it.setRuleUpdateCallback(function, userData); });
}

int Tolvane::setRetrieveRuleProgressCallback(int (*function)(void*, int, int, int, int, int),
                                             void* userData) {
  return with(loader, kRefused,
              [&](auto& it) { return it.setRetrieveRuleProgressCallback(function, userData); });
}

int Tolvane::reloadEngineUpdate() {
  return with(loader, kIgnored, [](auto& it) { return it.swapEngine(); });
}

int Tolvane::getOption(const char* name, char* buffer, unsigned* length) {
  return toEngine(loader, kRefused, &EngineSlots::getOption, name, buffer, length);
}

int Tolvane::getVersion(char* buffer, unsigned* length) {
  return toEngine(loader, kRefused, &EngineSlots::getVersion, buffer, length);
}

int Tolvane::computeScore(const char* text, unsigned length, unsigned* score) {
  return toEngine(loader, kRefused, &EngineSlots::computeScore, text, length, score);
}

int Tolvane::getReputeIP(const char* ip, unsigned* value) {
  return toEngine(loader, kRefused, &EngineSlots::getReputeIP, ip, value);
}

int Tolvane::getReputeDomain(const char* domain, unsigned* value) {
  return toEngine(loader, kRefused, &EngineSlots::getReputeDomain, domain, value);
}

int Tolvane::dkimSign(const char* a, unsigned b, const char* c, const char* d, const char* e, unsigned f,
                      unsigned g, unsigned h, int i, char* j, int* k) {
  return toEngine(loader, kRefused, &EngineSlots::dkimSign, a, b, c, d, e, f, g, h, i, j, k);
}

int Tolvane::addMessage(int weight, const char* text, unsigned length, int flag) {
  return toEngine(loader, kIgnored, &EngineSlots::addMessage, weight, text, length, flag);
}

int Tolvane::deleteMessage(const char* text, unsigned length) {
  return toEngine(loader, kIgnored, &EngineSlots::deleteMessage, text, length);
}

int Tolvane::addAddress(int kind, const char* address) {
  return toEngine(loader, kIgnored, &EngineSlots::addAddress, kind, address);
}

int Tolvane::deleteAddress(const char* address) {
  return toEngine(loader, kIgnored, &EngineSlots::deleteAddress, address);
}

int Tolvane::saveScoreOffsets() { return toEngine(loader, kIgnored, &EngineSlots::saveScoreOffsets); }

int Tolvane::flushTrainingWriteBuffer() {
  return toEngine(loader, kIgnored, &EngineSlots::flushTrainingWriteBuffer);
}

int Tolvane::retrieveRules(const char* directory) {
  return directory ? toEngine(loader, kIgnored, &EngineSlots::retrieveRules, directory) : kIgnored;
}

int Tolvane::reloadRules(const char* directory) {
  return directory ? toEngine(loader, kIgnored, &EngineSlots::reloadRules, directory) : kIgnored;
}

int Tolvane::getRuleVersion(int fileIndex, char* buffer) {
  return toEngine(loader, kRefused, &EngineSlots::getRuleVersion, fileIndex, buffer);
}

int Tolvane::getLastRuleUpdateTime(long long* time) {
  return toEngine(loader, kRefused, &EngineSlots::getLastRuleUpdateTime, time);
}

int Tolvane::verifyRuleFileFormat(char* path, int* valid) {
  return path && valid ? toEngine(loader, kRefused, &EngineSlots::verifyRuleFileFormat, path, valid)
                       : kRefused;
}

int Tolvane::retrieveEngineUpdate() { return toEngine(loader, kIgnored, &EngineSlots::retrieveEngineUpdate); }

// ---- TolvaneMsg

TolvaneMsg::TolvaneMsg(Tolvane* engine) : holder(nullptr) {
  if (engine && engine->loader)
    holder = make<QXEngineLoader::Message>(*static_cast<QXEngineLoader*>(engine->loader));
}

TolvaneMsg::~TolvaneMsg() { delete static_cast<QXEngineLoader::Message*>(holder); }

int TolvaneMsg::setSmtpIPaddr(const char* ip) {
  return ip ? toMessage(holder, &EngineSlots::messageSetSmtpIPaddr, ip) : kRefused;
}

int TolvaneMsg::setSmtpEnvelope(const char* envelope) {
  return envelope ? toMessage(holder, &EngineSlots::messageSetSmtpEnvelope, envelope) : kRefused;
}

int TolvaneMsg::computeScore(const char* text, unsigned length, unsigned* score) {
  return text && score ? toMessage(holder, &EngineSlots::messageComputeScore, text, length, score) : kRefused;
}

int TolvaneMsg::computeScore(const char* headers, const char* body, unsigned length, unsigned* score) {
  if (!headers || !body || !score) return kRefused;
  return with<QXEngineLoader::Message>(holder, kRefused, [&](auto& it) {
    if (length < Quellex::kShortestMessage) return int{QX_ERR_TOO_SHORT};
    const std::string text = Quellex::joinMessage(headers, {body, length});
    return it.call(&EngineSlots::messageComputeScore, text.data(), static_cast<unsigned>(text.size()), score);
  });
}

int TolvaneMsg::greylistCheck() { return toMessage(holder, &EngineSlots::messageGreylistCheck); }

int TolvaneMsg::newsletterCheck(const char* text, unsigned length, int* result) {
  return toMessage(holder, &EngineSlots::messageNewsletterCheck, text, length, result);
}

int TolvaneMsg::getExtraInfo(const char* name, char* buffer, unsigned* length) {
  return name && buffer && length ? toMessage(holder, &EngineSlots::messageGetExtraInfo, name, buffer, length)
                                  : kRefused;
}

int TolvaneMsg::setOption(const char* name, const char* value) {
  return name && value ? toMessage(holder, &EngineSlots::messageSetOption, name, value) : kRefused;
}

int TolvaneMsg::getOption(const char* name, char* buffer, unsigned* length) {
  return name && buffer && length ? toMessage(holder, &EngineSlots::messageGetOption, name, buffer, length)
                                  : kRefused;
}
