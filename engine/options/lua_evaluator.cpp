#include "engine/options/lua_evaluator.h"

#include <algorithm>
#include <chrono>
#include <cstdlib>
#include <lua.hpp>

#include "engine/base/log.h"

namespace Quellex {
namespace {

constexpr int64_t kMaxSteps = 1'000'000;  // about one virtual instruction each
constexpr auto kMaxTime = std::chrono::seconds(1);
constexpr size_t kMaxMemory = 16 << 20;
constexpr int kStepsPerCheck = 100;

// What loads code, runs unwatched (finalizers, coroutines) or takes the collector out of
// our hands.
constexpr const char* kWithheld[] = {"load",   "loadstring", "loadfile",  "dofile", "collectgarbage",
                                     "gcinfo", "newproxy",   "coroutine", "require"};

// The most steps that the matcher of the string library can take, since it tries every way
// to share the text between the repetitions of the pattern.
double matchingSteps(std::string_view text, std::string_view pattern) {
  const auto repeats = std::count_if(pattern.begin(), pattern.end(),
                                     [](char c) { return c == '*' || c == '+' || c == '-' || c == '?'; });
  const auto choices = repeats + (pattern.starts_with('^') ? 0 : 1);
  const auto length = static_cast<double>(text.size());
  double steps = static_cast<double>(pattern.size() + text.size());
  for (int i = 1; i <= choices && steps < 1e18; ++i) steps *= (length + i) / i;
  return steps;
}

}  // namespace

// One Lua state with its limits. The library reports errors by jumping over the frames
// between, so functions that it calls own nothing that needs a destructor.
class QXLuaEvaluator::Sandbox {
 public:
  Sandbox() : state_(lua_newstate(allocate, this)) {
    if (state_ && lua_cpcall(state_, openLibraries, this) != 0) close();
  }
  ~Sandbox() { close(); }
  Sandbox(const Sandbox&) = delete;
  Sandbox& operator=(const Sandbox&) = delete;

  enum class Outcome { Done, NoProgram, Error };

  Outcome evaluate(std::string_view program, const std::map<std::string, std::string>& weights,
                   std::string& result, std::string& error) {
    if (!state_) return Outcome::NoProgram;
    steps_ = kMaxSteps;
    deadline_ = std::chrono::steady_clock::now() + kMaxTime;
    lua_sethook(state_, onSteps, LUA_MASKCOUNT, kStepsPerCheck);
    Evaluation evaluation{program, weights, result, error, Outcome::Error};
    if (lua_cpcall(state_, run, &evaluation) != 0) {
      evaluation.outcome = Outcome::Error;
      lua_settop(state_, 0);
    }
    if (exceeded_) {
      error = "limit of steps, time or memory exceeded";
      return Outcome::Error;
    }
    return evaluation.outcome;
  }

  bool exceeded() const { return exceeded_; }

 private:
  struct Evaluation {
    std::string_view program;
    const std::map<std::string, std::string>& weights;
    std::string& result;
    std::string& error;
    Outcome outcome;
  };

  void close() {
    if (state_) lua_close(state_);
    state_ = nullptr;
  }

  // From here on every instruction raises an error: a program may catch one with pcall,
  // but not run on behind it.
  void stop() {
    exceeded_ = true;
    if (state_) lua_sethook(state_, onSteps, LUA_MASKCOUNT, 1);
  }

  bool spend(double steps) {
    if (exceeded_) return false;
    if (steps <= static_cast<double>(steps_) && std::chrono::steady_clock::now() < deadline_) {
      steps_ -= static_cast<int64_t>(steps);
      return true;
    }
    stop();
    return false;
  }

  static Sandbox& of(lua_State* state) {
    void* self = nullptr;
    lua_getallocf(state, &self);
    return *static_cast<Sandbox*>(self);
  }

  static void* allocate(void* self, void* block, size_t oldSize, size_t newSize) {
    Sandbox& sandbox = *static_cast<Sandbox*>(self);
    const bool grows = newSize > oldSize;
    if (grows && sandbox.memory_ + (newSize - oldSize) > kMaxMemory) {
      sandbox.stop();
      return nullptr;
    }
    if (newSize == 0) {
      std::free(block);
    } else {
      void* const moved = std::realloc(block, newSize);
      if (!moved) return nullptr;
      block = moved;
    }
    sandbox.memory_ += newSize;
    sandbox.memory_ -= oldSize;
    return newSize == 0 ? nullptr : block;
  }

  static void onSteps(lua_State* state, lua_Debug*) {
    if (of(state).spend(kStepsPerCheck)) return;
    lua_pushnil(state);
    lua_error(state);
  }

  static int openLibraries(lua_State* state) {
    const luaL_Reg libraries[] = {{"", luaopen_base},
                                  {LUA_TABLIBNAME, luaopen_table},
                                  {LUA_STRLIBNAME, luaopen_string},
                                  {LUA_MATHLIBNAME, luaopen_math}};
    for (const luaL_Reg& library : libraries) {
      lua_pushcfunction(state, library.func);
      lua_pushstring(state, library.name);
      lua_call(state, 1, 0);
    }
    for (const char* name : kWithheld) {
      lua_pushnil(state);
      lua_setglobal(state, name);
    }
    // These work long within one instruction, so they pay for it beforehand.
    lua_getglobal(state, LUA_STRLIBNAME);
    for (const char* name : {"find", "match", "gmatch", "gsub"}) guard(state, name, matchGuarded);
    guard(state, "rep", repeatGuarded);
    lua_pushnil(state);
    lua_setfield(state, -2, "gfind");  // the old name of gmatch
    return 0;
  }

  static void guard(lua_State* state, const char* name, lua_CFunction guarded) {
    lua_getfield(state, -1, name);
    lua_pushcclosure(state, guarded, 1);
    lua_setfield(state, -2, name);
  }

  static int matchGuarded(lua_State* state) {
    size_t length = 0;
    const char* text = luaL_checklstring(state, 1, &length);
    size_t patternLength = 0;
    const char* pattern = luaL_checklstring(state, 2, &patternLength);
    // The matcher also calls itself for every item of the pattern.
    constexpr size_t kMaxPattern = 1000;
    constexpr double kMatchingStepsPerStep = 20;
    const double steps = matchingSteps({text, length}, {pattern, patternLength}) / kMatchingStepsPerStep;
    if (patternLength > kMaxPattern || !of(state).spend(steps)) {
      return luaL_error(state, "pattern too costly");
    }
    return callOriginal(state);
  }

  static int repeatGuarded(lua_State* state) {
    const lua_Number count = luaL_checknumber(state, 2);
    if (count > 0 && !of(state).spend(count / 10)) return luaL_error(state, "too many repetitions");
    return callOriginal(state);
  }

  static int callOriginal(lua_State* state) {
    lua_pushvalue(state, lua_upvalueindex(1));
    lua_insert(state, 1);
    lua_call(state, lua_gettop(state) - 1, LUA_MULTRET);
    return lua_gettop(state);
  }

  static int run(lua_State* state) {
    Evaluation& evaluation = *static_cast<Evaluation*>(lua_touserdata(state, 1));
    if (of(state).memory_ > kMaxMemory / 2) lua_gc(state, LUA_GCCOLLECT, 0);

    // Without this a program that defines nothing would answer with the previous one's function.
    lua_pushnil(state);
    lua_setglobal(state, "option_eval");
    const std::string_view program = evaluation.program;
    if (luaL_loadbuffer(state, program.data(), program.size(), "option") != 0) {
      evaluation.outcome = Outcome::NoProgram;
      return 0;
    }
    // A failure here counts only if option_eval is missing afterwards.
    lua_pcall(state, 0, 0, 0);
    lua_getglobal(state, "option_eval");
    lua_createtable(state, 0, static_cast<int>(evaluation.weights.size()));
    for (const auto& [key, value] : evaluation.weights) {
      lua_pushlstring(state, key.data(), key.size());
      lua_pushlstring(state, value.data(), value.size());
      lua_rawset(state, -3);
    }
    const bool failed = lua_pcall(state, 1, 1, 0) != 0;
    size_t length = 0;
    const char* text = lua_isstring(state, -1) ? lua_tolstring(state, -1, &length) : nullptr;
    if (text) (failed ? evaluation.error : evaluation.result).assign(text, length);
    evaluation.outcome = failed ? Outcome::Error : Outcome::Done;
    return 0;
  }

  size_t memory_ = 0;
  int64_t steps_ = kMaxSteps;
  std::chrono::steady_clock::time_point deadline_ = std::chrono::steady_clock::now() + kMaxTime;
  bool exceeded_ = false;
  lua_State* state_ = nullptr;
};

QXLuaEvaluator::QXLuaEvaluator(QXLog& log) : log_(log) {}
QXLuaEvaluator::~QXLuaEvaluator() = default;

bool QXLuaEvaluator::evaluate(std::string_view program, const std::map<std::string, std::string>& weights,
                              std::string& result) {
  // Compiled chunks can crash the interpreter.
  if (program.starts_with(LUA_SIGNATURE[0])) return false;

  const std::lock_guard turn(turns_);
  if (!sandbox_) sandbox_ = std::make_unique<Sandbox>();
  std::string value = result;
  std::string error;
  const auto outcome = sandbox_->evaluate(program, weights, value, error);
  // Whatever filled the memory must not stay for the next program.
  if (sandbox_->exceeded()) sandbox_.reset();
  if (outcome == Sandbox::Outcome::Done) {
    result = std::move(value);
    return true;
  }
  if (outcome == Sandbox::Outcome::Error) {
    debugLog(log_, 8, "Lua had runtime error :%s:\n", error.c_str());
  }
  return false;
}

}  // namespace Quellex
