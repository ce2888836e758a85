// An engine that does as the mail says, for tests of the programs that use it. Lines of the mail:
//
//   X-Fake-Score: 87           the score; otherwise 1
//   X-Fake-Result: 10016       what scoring and learning return
//   X-Fake-Milliseconds: 300   how long they take
//   X-Fake-Gate: FILE          they add a byte to that file, and go on when it is gone
//   X-Fake-Info-NAME: text     the message information NAME; "\n" stands for a line end
//   X-Fake-Option: NAME        makes the summary the value of that engine option
//
// A mail without "X-Fake-" gives no message handle. The option "fake_reloads" counts the calls of
// QX_reloadOptions. Calls after the engine's end abort the program.

#include "engine/api/qxcore.h"

#include <atomic>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <thread>

namespace {

struct Engine {
  std::mutex mutex;
  std::map<std::string, std::string> options;
  int reloads = 0;
  std::atomic<int> calls = 0;
  std::atomic<bool> ended = false;
};

// Ended engines stay in memory, so that a late call is seen and not only suspected.
class Call {
 public:
  explicit Call(Engine* engine) : engine_(engine) {
    ++engine_->calls;
    check();
  }
  ~Call() {
    check();
    --engine_->calls;
  }

 private:
  void check() const {
    if (!engine_->ended) return;
    std::fputs("The engine was used after its end.\n", stderr);
    std::abort();
  }
  Engine* engine_;
};

std::string lineOf(const std::string& mail, const std::string& name) {
  const std::string start = "X-Fake-" + name + ": ";
  const size_t begin = mail.find(start);
  if (begin == mail.npos) return "";
  const size_t end = mail.find_first_of("\r\n", begin);
  return mail.substr(begin + start.size(), end == mail.npos ? end : end - begin - start.size());
}

std::string optionOf(Engine* engine, const std::string& name) {
  const std::lock_guard lock(engine->mutex);
  if (name == "fake_reloads") return std::to_string(engine->reloads);
  const auto entry = engine->options.find(name);
  return entry != engine->options.end() ? entry->second : "(not set)";
}

struct Message {
  Engine* engine;
  std::string text;
};

void waitAtGate(const std::string& file) {
  if (file.empty()) return;
  std::ofstream(file, std::ios::app) << '.';
  while (std::filesystem::exists(file)) std::this_thread::sleep_for(std::chrono::milliseconds(5));
}

int work(Engine* engine, const std::string& mail) {
  const Call call(engine);
  waitAtGate(lineOf(mail, "Gate"));
  std::this_thread::sleep_for(std::chrono::milliseconds(std::atoi(lineOf(mail, "Milliseconds").c_str())));
  return std::atoi(lineOf(mail, "Result").c_str());
}

int score(Engine* engine, const std::string& mail, unsigned* value) {
  const int result = work(engine, mail);
  const std::string wanted = lineOf(mail, "Score");
  if (result == QX_OK || result == QX_ERR_NETWORK) {
    *value = wanted.empty() ? 1 : static_cast<unsigned>(std::atoi(wanted.c_str()));
  }
  return result;
}

int copyOut(const std::string& text, char* buffer, unsigned* length) {
  const unsigned room = *length;
  *length = static_cast<unsigned>(text.size()) + 1;
  std::snprintf(buffer, room, "%s", text.c_str());
  return *length > room ? QX_ERR_BUFFER_TOO_SMALL : QX_OK;
}

}  // namespace

extern "C" {

void* QX_constructor(const char*, const char* configDir) {
  const char* failure = std::getenv("FAKE_ENGINE_START");
  if (failure != nullptr && std::strcmp(failure, "none") == 0) return nullptr;
  auto* engine = new Engine;
  engine->options["config_dir"] = configDir;
  return engine;
}

int QX_destructor(void* handle) {
  if (handle == nullptr) return QX_ERR_NULL_HANDLE;
  auto* engine = static_cast<Engine*>(handle);
  engine->ended = true;
  static std::map<void*, std::unique_ptr<Engine>> kept;
  kept[handle].reset(engine);
  return QX_OK;
}

int QX_setAlarmCallback(void*, void (*)(void*, const char*), void*) { return QX_OK; }

int QX_initialize(void*) {
  const char* milliseconds = std::getenv("FAKE_ENGINE_START_MILLISECONDS");
  if (milliseconds != nullptr)
    std::this_thread::sleep_for(std::chrono::milliseconds(std::atoi(milliseconds)));
  const char* result = std::getenv("FAKE_ENGINE_START");
  return result != nullptr ? std::atoi(result) : QX_OK;
}

int QX_setOption(void* handle, const char* name, const char* value) {
  auto* engine = static_cast<Engine*>(handle);
  const Call call(engine);
  const std::lock_guard lock(engine->mutex);
  engine->options[name] = value;
  return QX_OK;
}

int QX_getOption(void*, const char* name, char* buffer, unsigned* length) {
  return copyOut(std::strcmp(name, "wordtraining_totalspam") == 0 ? "150" : "30", buffer, length);
}

int QX_reloadOptions(void* handle) {
  auto* engine = static_cast<Engine*>(handle);
  const Call call(engine);
  const std::lock_guard lock(engine->mutex);
  ++engine->reloads;
  return QX_OK;
}

int QX_score2(void* engine, const char* mail, int, unsigned* value) {
  return engine != nullptr ? score(static_cast<Engine*>(engine), mail, value) : QX_ERR_NULL_HANDLE;
}

void* QX_getMessage(void* engine, int, const char* text, int) {
  if (engine == nullptr || std::strstr(text, "X-Fake-") == nullptr) return nullptr;
  return new Message{static_cast<Engine*>(engine), text};
}

int QX_score3(void* handle, int, unsigned* value) {
  const auto* message = static_cast<Message*>(handle);
  return score(message->engine, message->text, value);
}

int QX_getMessageInfo(void* handle, const char* name, char* buffer, unsigned* length) {
  const auto* message = static_cast<Message*>(handle);
  const Call call(message->engine);
  std::string text = lineOf(message->text, std::string("Info-") + name);
  const std::string option = lineOf(message->text, "Option");
  if (std::strcmp(name, "scoring_summary") == 0 && !option.empty()) text = optionOf(message->engine, option);
  if (text.empty()) return QX_ERR_BAD_ARGUMENT;
  for (size_t at; (at = text.find("\\n")) != text.npos;) text.replace(at, 2, "\n");
  return copyOut(text, buffer, length);
}

int QX_delMessage(void* handle) {
  delete static_cast<Message*>(handle);
  return handle != nullptr ? QX_OK : QX_ERR_NULL_HANDLE;
}

// The result tells what was learned: the weight, or the mail's own "X-Fake-Result".
int QX_addMessage2(void* engine, const char* mail, int weight, int) {
  if (engine == nullptr) return QX_ERR_NULL_HANDLE;
  const int result = work(static_cast<Engine*>(engine), mail);
  return result != 0 ? result : weight;
}

// Accepts only a sender and an action that the tests know.
int QX_addReportSender2(void* engine, int action, const char* sender, const char* mail) {
  if (engine == nullptr) return QX_ERR_NULL_HANDLE;
  return action == 1 && std::strcmp(sender, "ann@x.example") == 0 && *mail != 0 ? QX_OK : QX_ERR_BAD_ARGUMENT;
}

int QX_stopTransfers(void*) { return QX_OK; }
int QX_lacksLesson(void*, unsigned long long, int) { return 0; }
int QX_addLesson(void*, unsigned long long, const char*, int, const char*, int) { return QX_ERR_NULL_HANDLE; }
int QX_takeOverLesson(void*, unsigned long long, unsigned long long) { return QX_ERR_NULL_HANDLE; }
int QX_forgetLesson(void*, unsigned long long) { return QX_ERR_NULL_HANDLE; }
int QX_hasLostStore(void*) { return 0; }
int QX_reportSenders(void* engine) { return engine != nullptr ? QX_OK : QX_ERR_NULL_HANDLE; }

int QX_getRuleVersion(void* engine, int ruleFile, char* buffer, unsigned* length) {
  if (engine == nullptr || ruleFile < 1 || ruleFile > 21) return QX_ERR_NULL_HANDLE;
  std::snprintf(buffer, *length, "2024.01.02.03.04.%02d", ruleFile);
  return QX_OK;
}

int QX_getLastRuleUpdateTime(void* engine, int* month, int* day, int* year, int* hour, int* minute,
                             int* second) {
  if (engine == nullptr) return QX_ERR_NULL_HANDLE;
  *month = 0, *day = 2, *year = 124, *hour = 3, *minute = 4, *second = 5;
  return QX_OK;
}

}  // extern "C"
