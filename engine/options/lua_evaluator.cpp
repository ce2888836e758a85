#include "engine/options/lua_evaluator.h"

#include <algorithm>
#include <chrono>
#include <cstdlib>
#include <lua.hpp>
#include <span>

#include "engine/base/log.h"

namespace Quellex {
namespace {

constexpr int64_t kMaxSteps = 1'000'000;  // about one virtual instruction each
constexpr auto kMaxTime = std::chrono::seconds(1);
// What all programs together may use up at once, and the share of a processor that they have later.
constexpr auto kMaxTimeOfAll = std::chrono::seconds(3);
constexpr int kLaterShare = 100;
constexpr size_t kMaxMemory = 16 << 20;
// Bounds what a single instruction can do, such as comparing two texts.
constexpr size_t kLargestBlock = 256 << 10;
constexpr size_t kLongestText = 64 << 10;  // of a program, of its result, and of a value that it sees
constexpr int kStepsPerCheck = 10;

// All that a program may use. The rest of the libraries loads code, writes, changes the state that
// programs share, or runs unwatched (finalizers, coroutines).
constexpr std::string_view kGlobals[] = {
    "_G",    "_VERSION", "assert",   "error",  "getmetatable", "ipairs", "math",         "next",
    "pairs", "pcall",    "rawequal", "rawget", "rawset",       "select", "setmetatable", "string",
    "table", "tonumber", "tostring", "type",   "unpack",       "xpcall"};
constexpr std::string_view kStringFunctions[] = {"byte",  "char",  "find", "format",  "gmatch", "gsub", "len",
                                                 "lower", "match", "rep",  "reverse", "sub",    "upper"};
constexpr std::string_view kTableFunctions[] = {"concat", "insert", "maxn", "remove", "sort"};
constexpr std::string_view kMathFunctions[] = {"abs",   "acos", "asin",  "atan",  "atan2", "ceil",  "cos",
                                               "cosh",  "deg",  "exp",   "floor", "fmod",  "frexp", "huge",
                                               "ldexp", "log",  "log10", "max",   "min",   "modf",  "pi",
                                               "pow",   "rad",  "sin",   "sinh",  "sqrt",  "tan",   "tanh"};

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
                   Clock::time_point deadline, std::string& result, std::string& error) {
    if (!state_) return Outcome::NoProgram;
    steps_ = kMaxSteps;
    deadline_ = deadline;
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
    if (steps <= static_cast<double>(steps_) && Clock::now() < deadline_) {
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
    if (grows && (newSize > kLargestBlock || sandbox.memory_ + (newSize - oldSize) > kMaxMemory)) {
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
    // Some work long within one instruction, so they pay for it beforehand. Some trust their numbers.
    lua_pushvalue(state, LUA_GLOBALSINDEX);
    keepOnly(state, kGlobals);
    guard(state, "unpack", unpackGuarded);
    lua_getglobal(state, LUA_STRLIBNAME);
    keepOnly(state, kStringFunctions);
    for (const char* name : {"find", "match", "gmatch", "gsub"}) guard(state, name, matchGuarded);
    guard(state, "rep", repeatGuarded);
    lua_getglobal(state, LUA_TABLIBNAME);
    keepOnly(state, kTableFunctions);
    guard(state, "insert", moveGuarded<3>);
    guard(state, "remove", moveGuarded<2>);
    guard(state, "sort", sortGuarded);
    lua_getglobal(state, LUA_MATHLIBNAME);
    keepOnly(state, kMathFunctions);
    return 0;
  }

  // Of the table on top of the stack.
  static void keepOnly(lua_State* state, std::span<const std::string_view> names) {
    const int table = lua_gettop(state);
    for (lua_pushnil(state); lua_next(state, table) != 0;) {
      lua_pop(state, 1);
      if (std::ranges::count(names, std::string_view(lua_tostring(state, -1))) > 0) continue;
      lua_pushvalue(state, -1);
      lua_pushnil(state);
      lua_rawset(state, table);
    }
  }

  static void guard(lua_State* state, const char* name, lua_CFunction guarded) {
    lua_getfield(state, -1, name);
    lua_pushcclosure(state, guarded, 1);
    lua_setfield(state, -2, name);
  }

  // The libraries take numbers for 32-bit ones without a look.
  static double checkNumber(lua_State* state, int argument) {
    const lua_Number number = luaL_checknumber(state, argument);
    luaL_argcheck(state, number >= INT32_MIN && number <= INT32_MAX, argument, "out of range");
    return number;
  }

  static int unpackGuarded(lua_State* state) {
    constexpr double kMostValues = 1000;
    luaL_checktype(state, 1, LUA_TTABLE);
    const double first = lua_isnoneornil(state, 2) ? 1 : checkNumber(state, 2);
    const double last =
        lua_isnoneornil(state, 3) ? static_cast<double>(lua_objlen(state, 1)) : checkNumber(state, 3);
    if (last - first >= kMostValues) return luaL_error(state, "too many results to unpack");
    return callOriginal(state);
  }

  // Told a place, these move all values behind it, and a table with gaps can claim any length.
  template <int argumentsWithPlace>
  static int moveGuarded(lua_State* state) {
    luaL_checktype(state, 1, LUA_TTABLE);
    if (lua_gettop(state) >= argumentsWithPlace) {
      const double moved = static_cast<double>(lua_objlen(state, 1)) - checkNumber(state, 2);
      if (!of(state).spend(std::max(moved, 0.0))) return luaL_error(state, "too many values to move");
    }
    return callOriginal(state);
  }

  static int sortGuarded(lua_State* state) {
    lua_settop(state, 2);
    lua_pushcclosure(state, isBefore, 1);
    return callOriginal(state);
  }

  // Compares for `sort`, by the program's own function where it gave one.
  static int isBefore(lua_State* state) {
    double steps = 1;
    for (const int value : {1, 2}) {
      if (lua_type(state, value) == LUA_TSTRING) steps += static_cast<double>(lua_objlen(state, value)) / 10;
    }
    if (!of(state).spend(steps)) return luaL_error(state, "too much to sort");
    if (!lua_isnil(state, lua_upvalueindex(1))) return callOriginal(state);
    lua_pushboolean(state, lua_lessthan(state, 1, 2));
    return 1;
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
    const double count = checkNumber(state, 2);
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
      if (value.size() > kLongestText) continue;
      lua_pushlstring(state, key.data(), key.size());
      lua_pushlstring(state, value.data(), value.size());
      lua_rawset(state, -3);
    }
    const bool failed = lua_pcall(state, 1, 1, 0) != 0;
    size_t length = 0;
    const char* text = lua_isstring(state, -1) ? lua_tolstring(state, -1, &length) : nullptr;
    if (length > kLongestText) return luaL_error(state, "too long a result");
    if (text) (failed ? evaluation.error : evaluation.result).assign(text, length);
    evaluation.outcome = failed ? Outcome::Error : Outcome::Done;
    return 0;
  }

  size_t memory_ = 0;
  int64_t steps_ = kMaxSteps;
  Clock::time_point deadline_ = Clock::now() + kMaxTime;
  bool exceeded_ = false;
  lua_State* state_ = nullptr;
};

QXLuaEvaluator::QXLuaEvaluator(QXLog& log) : log_(log), allowance_(kMaxTimeOfAll), lastEnd_(Clock::now()) {}
QXLuaEvaluator::~QXLuaEvaluator() = default;

bool QXLuaEvaluator::evaluate(std::string_view program, const std::map<std::string, std::string>& weights,
                              std::string& result) {
  // Compiled chunks can crash the interpreter.
  if (program.starts_with(LUA_SIGNATURE[0]) || program.size() > kLongestText) return false;

  const std::lock_guard turn(turns_);
  const auto start = Clock::now();
  allowance_ = std::min<Clock::duration>(allowance_ + (start - lastEnd_) / kLaterShare, kMaxTimeOfAll);
  if (allowance_ <= Clock::duration::zero()) {
    debugLog(log_, 5, "Lua programs have used up their time, and fail for a while\n");
    return false;
  }
  if (!sandbox_) sandbox_ = std::make_unique<Sandbox>();
  std::string value = result;
  std::string error;
  const auto outcome = sandbox_->evaluate(
      program, weights, start + std::min<Clock::duration>(allowance_, kMaxTime), value, error);
  // Whatever filled the memory must not stay for the next program.
  if (sandbox_->exceeded()) sandbox_.reset();
  lastEnd_ = Clock::now();
  allowance_ -= lastEnd_ - start;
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
