#pragma once

#include <chrono>
#include <cstdint>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>

struct lua_State;

namespace Quellex {

class QXLog;

// Runs the small Lua 5.1 programs that compute automatic option values.
//
// They come over the network and are not trusted: they see only what computes in the base,
// string, table and math libraries, and neither files nor commands. Steps, memory and time
// of each are limited, and so is the time of all together: programs that use it up make
// the next ones fail for a while. Globals that a program sets stay for the next one, until
// a program exceeds a limit.
//
// Any thread may call; evaluations take turns.
class QXLuaEvaluator {
 public:
  explicit QXLuaEvaluator(QXLog& log);
  ~QXLuaEvaluator();

  // Runs the program, which must define the function `option_eval`, and calls that with a
  // table of the weights, all of them text. A result that is text or a number goes into
  // `result`, which otherwise stays as it was. False when the program is no valid Lua,
  // raises an error or exceeds a limit. It sees no weight of more than 64 KB.
  bool evaluate(std::string_view program, const std::map<std::string, std::string>& weights,
                std::string& result);

 private:
  class Sandbox;
  using Clock = std::chrono::steady_clock;

  QXLog& log_;
  std::mutex turns_;
  std::unique_ptr<Sandbox> sandbox_;
  Clock::duration allowance_;  // what is left of the time of all programs
  Clock::time_point lastEnd_;
};

}  // namespace Quellex
