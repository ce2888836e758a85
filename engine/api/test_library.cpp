// For tests: a small engine library. It scores every message 77 once it is initialised, tells the
// options that it was given as the option "log", and creates $TEST_LIBRARY_TRACE when it is loaded.
#include <cstdio>
#include <cstdlib>
#include <string>

#include "engine/api/engine_exports.h"

namespace {

struct Engine {
  std::string log;
  bool ready = false;
};

Engine& engineAt(void* handle) { return *static_cast<Engine*>(handle); }

[[gnu::constructor]] void leaveATrace() {
  const char* const path = std::getenv("TEST_LIBRARY_TRACE");
  if (std::FILE* file = path ? std::fopen(path, "w") : nullptr) std::fclose(file);
}

}  // namespace

void* Tolvanew_constructor(const char*) { return new Engine; }
int Tolvanew_destructor(void* engine) { return delete &engineAt(engine), QX_OK; }
int Tolvanew_initialize(void* engine) { return engineAt(engine).ready = true, QX_OK; }

int Tolvanew_setOption(void* engine, const char* name, const char* value) {
  engineAt(engine).log += std::string(name) + '=' + value + ' ';
  return QX_OK;
}

int Tolvanew_getOption(void* engine, const char* name, char* buffer, unsigned* length) {
  if (std::string(name) != "log") return QX_ERR_BAD_ARGUMENT;
  std::snprintf(buffer, *length, "%s", engineAt(engine).log.c_str());
  return QX_OK;
}

void* TolvaneMsgw_constructor(void* engine) { return engine; }
#ifndef INCOMPLETE
int TolvaneMsgw_destructor(void*) { return QX_OK; }
#endif

int TolvaneMsgw_computeScore(void* message, const char*, unsigned, unsigned* score) {
  *score = 77;
  return engineAt(message).ready ? QX_OK : QX_ERR_NULL_HANDLE;
}
